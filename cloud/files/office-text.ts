import {
  configure,
  type Entry,
  type FileEntry,
  TextWriter,
  Uint8ArrayReader,
  ZipReader,
} from '@zip.js/zip.js'

configure({ useWebWorkers: false })

const LARGEST_PART = 20 * 1024 * 1024
/** How many files the archive of a document may contain. Office programs write only a few dozen. */
const MOST_PARTS = 10_000

const READERS: Readonly<Record<string, (parts: Parts) => Promise<string>>> = {
  wordprocessingml: async parts => paragraphs(await parts('word/document.xml')),
  spreadsheetml: async parts =>
    rows(await parts('xl/worksheets/sheet1.xml'), await parts('xl/sharedStrings.xml').catch(() => '')),
}

type Parts = (name: string) => Promise<string>

export function isOffice(type: string): boolean {
  return type.includes('openxmlformats')
}

/**
 * Returns the text of a document, or of the first sheet of a table: one line for each paragraph or row, with tabs
 * between the cells. Rejects for slides and for damaged files.
 */
export async function officeText(type: string, bytes: Uint8Array): Promise<string> {
  const read = Object.entries(READERS).find(([format]) => type.includes(format))?.[1]
  if (!read) throw new Error(`${type} has no text to show`)
  const reader = new ZipReader(new Uint8ArrayReader(bytes))
  try {
    const entries: Entry[] = []
    for await (const entry of reader.getEntriesGenerator()) {
      if (entries.push(entry) > MOST_PARTS) throw new Error('the document has too many parts')
    }
    return await read(async name => {
      const entry = entries.find(({ filename }) => filename === name) as FileEntry | undefined
      if (!entry || entry.uncompressedSize > LARGEST_PART) throw new Error(`${name} can't be read`)
      return entry.getData(new TextWriter())
    })
  } finally {
    await reader.close()
  }
}

interface Tag {
  /** The name of the element, with "/" before it if the tag ends the element. */
  readonly name: string
  readonly about: string
  readonly isEmpty: boolean
  /** The text up to the next tag. */
  readonly text: string
}

/** Reads all tags in one pass. In a document with unclosed tags, searching for the end of each tag would take hours. */
function* tags(xml: string): Generator<Tag> {
  for (const [, tag = '', text = ''] of xml.matchAll(/<([^<>]*)>([^<]*)/g)) {
    const isEmpty = tag.endsWith('/')
    const whole = isEmpty ? tag.slice(0, -1) : tag
    const [name = ''] = /^\S*/.exec(whole) ?? []
    yield { name, about: whole.slice(name.length).trim(), isEmpty, text }
  }
}

function paragraphs(xml: string): string {
  const lines: string[] = []
  let line = ''
  for (const { name, about, isEmpty, text } of tags(xml)) {
    if (name === 'w:t' && !isEmpty) line += decodeMarkup(text)
    else if (isEmpty && about === '') line += SIGNS_OF_TEXT[name] ?? ''
    if (name !== '/w:p' && !(name === 'w:p' && isEmpty)) continue
    lines.push(line)
    line = ''
  }
  return lines.join('\n')
}

const SIGNS_OF_TEXT: Readonly<Record<string, string>> = { 'w:tab': '\t', 'w:br': '\n' }

function rows(sheet: string, shared: string): string {
  const strings = sharedStrings(shared)
  const lines: string[] = []
  let cells: string[] = []
  let cell = { column: 0, isShared: false, value: '', inline: '' }
  let length = 0
  for (const { name, about, isEmpty, text } of tags(sheet)) {
    if (name === 'row') cells = []
    else if (name === 'c') {
      const letters = /\br="([A-Z]{1,3})\d/.exec(about)?.[1]
      const column = letters ? columnNumber(letters) : cells.length
      cell = { column, isShared: /\bt="s"/.test(about), value: '', inline: '' }
      if (isEmpty) cells[column] = ''
    } else if (name === 'v') cell.value += decodeMarkup(text)
    else if (name === 't') cell.inline += decodeMarkup(text)
    else if (name === '/c') {
      const { column, isShared, value, inline } = cell
      const shown = isShared ? (strings[Number(value)] ?? '') : value || inline
      cells[column] = shown
      length += shown.length
    } else if (name === '/row') {
      length += cells.length
      lines.push(Array.from(cells, cell => cell ?? '').join('\t'))
    }
    // A million cells may share one long text, so even a small file can contain a huge table.
    if (length > LARGEST_PART) throw new Error('the table is too large')
  }
  return lines.join('\n')
}

function sharedStrings(xml: string): string[] {
  const strings: string[] = []
  let string = ''
  for (const { name, text } of tags(xml)) {
    if (name === 't') string += decodeMarkup(text)
    else if (name === '/si') {
      strings.push(string)
      string = ''
    }
  }
  return strings
}

const SIGNS: Readonly<Record<string, string>> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

function decodeMarkup(text: string): string {
  return text.replace(/&(?:#(x?)([\da-f]+)|(\w+));/gi, (whole, hex, code, name) =>
    code ? String.fromCodePoint(Number.parseInt(code, hex ? 16 : 10)) : (SIGNS[name] ?? whole),
  )
}

const columnNumber = (letters: string) =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
