/** Who owns a site stands at the end of its name: one that is too long loses its beginning. */
export function HostName({ children }: { readonly children: string }) {
  return (
    <span className="host-name">
      <bdi dir="ltr">{children}</bdi>
    </span>
  )
}
