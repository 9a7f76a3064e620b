const addresses = import.meta.glob<string>('./icons/*.svg', { eager: true, query: '?url', import: 'default' })

/** A picture from the folder ./icons/. It has no `alt` text, since a text beside it says the same. */
export function Icon({ name }: { readonly name: string }) {
  return <img className="icon" src={addresses[`./icons/${name}.svg`]} alt="" draggable={false} />
}
