const addresses = import.meta.glob<string>('./icons/*.svg', { eager: true, query: '?url', import: 'default' })

/** A picture from the folder ./icons/. It has no `alt` text, since the element around it has a text or a label. */
export function Icon({ name }: { readonly name: string }) {
  return <img className="icon" src={addresses[`./icons/${name}.svg`]} alt="" draggable={false} />
}
