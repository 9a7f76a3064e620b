interface EmptyListProps {
  readonly picture: string
  readonly text: string
}

export function EmptyList({ picture, text }: EmptyListProps) {
  return (
    <>
      <img src={picture} alt="" />
      <div className="table-empty-txt">{text}</div>
    </>
  )
}
