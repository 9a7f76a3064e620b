interface NameRules {
  readonly mostLetters?: number
  /** "Photos" and "photos" are one name. */
  readonly ignoresCase?: boolean
}

/** The name, or with "(1)", "(2)" … behind it when a sibling has it already. A number never makes it too long. */
export function takeFreeName(
  name: string,
  taken: Set<string>,
  { mostLetters = Number.POSITIVE_INFINITY, ignoresCase = false }: NameRules = {},
): string {
  const toKey = (text: string) => (ignoresCase ? text.toLowerCase() : text)
  let free = name
  for (let number = 1; taken.has(toKey(free)); number++) {
    const mark = `(${number})`
    free = name.slice(0, mostLetters - mark.length) + mark
  }
  taken.add(toKey(free))
  return free
}
