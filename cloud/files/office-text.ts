import { configure, type FileEntry, TextWriter, Uint8ArrayReader, ZipReader } from '@zip.js/zip.js'

configure({ useWebWorkers: false })

const LARGEST_PART = 20 * 1024 * 1024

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
 * What stands in a document, or in the first sheet of a table: a line each, cells divided by tabs. Rejects for slides and
 * for what is damaged.
 */
export async function officeText(type: string, bytes: Uint8Array): Promise<string> {
  const read = Object.entries(READERS).find(([format]) => type.includes(format))?.[1]
  if (!read) throw new Error(`${type} has no text to show`)
  const reader = new ZipReader(new Uint8ArrayReader(bytes))
  try {
    const entries = await reader.getEntries()
    return await read(async name => {
      const entry = entries.find(({ filename }) => filename === name) as FileEntry | undefined
      if (!entry || entry.uncompressedSize > LARGEST_PART) throw new Error(`${name} can't be read`)
      return entry.getData(new TextWriter())
    })
  } finally {
    await reader.close()
  }
}

function paragraphs(xml: string): string {
  const lines = xml.matchAll(/<w:p[ >](.*?)<\/w:p>/gs)
  return [...lines].map(([, line]) => texts(line!, 'w:t', { 'w:tab': '\t', 'w:br': '\n' })).join('\n')
}

function rows(sheet: string, shared: string): string {
  const strings = [...shared.matchAll(/<si>(.*?)<\/si>/gs)].map(([, text]) => texts(text!, 't'))
  const lines = [...sheet.matchAll(/<row[ >](.*?)<\/row>/gs)].map(([, row]) => {
    const cells: string[] = []
    for (const [, about = '', content = ''] of row!.matchAll(/<c( [^>]*?)?(?:\/>|>(.*?)<\/c>)/gs)) {
      const column = /\br="([A-Z]+)/.exec(about)?.[1]
      const value = texts(content, 'v') || texts(content, 't')
      cells[column ? columnNumber(column) : cells.length] = /\bt="s"/.test(about)
        ? (strings[Number(value)] ?? '')
        : value
    }
    return Array.from(cells, cell => cell ?? '').join('\t')
  })
  return lines.join('\n')
}

const SIGNS: Readonly<Record<string, string>> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

function decodeMarkup(text: string): string {
  return text.replace(/&(?:#(x?)([\da-f]+)|(\w+));/gi, (whole, hex, code, name) =>
    code ? String.fromCodePoint(Number.parseInt(code, hex ? 16 : 10)) : (SIGNS[name] ?? whole),
  )
}

const columnNumber = (letters: string) =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1

function texts(xml: string, tag: string, signs: Readonly<Record<string, string>> = {}): string {
  const wanted = new RegExp(`<${tag}(?: [^>]*)?>(.*?)</${tag}>|<([\\w:]+) ?/>`, 'gs')
  return [...xml.matchAll(wanted)]
    .map(([, text, sign]) => (text === undefined ? (signs[sign!] ?? '') : decodeMarkup(text)))
    .join('')
}
