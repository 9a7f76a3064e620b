import { expect, it } from 'vitest'
import { docx, xlsx, zip } from '../samples/documents.ts'
import { officeText } from './office-text.ts'

const WORDS = 'wordprocessingml'
const TABLE = 'spreadsheetml'
const SHEET = 'xl/worksheets/sheet1.xml'

it('reads the text of documents and tables that office programs have written', async () => {
  expect(await officeText(WORDS, await docx('林\n<a> & "b"'))).toBe('林\n<a> & "b"')
  expect(await officeText(TABLE, await xlsx([['房租', 3200], ['<水>']]))).toBe('房租\t3200\n<水>')
  const document = `<w:p w:rsid="1"><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr><w:r><w:t>a</w:t><w:tab/>
    <w:t xml:space="preserve"> b&#x4e2d;</w:t><w:br/><w:t>c</w:t></w:r></w:p><w:p w:rsid="2"/><w:p><w:r><w:t/></w:r></w:p>`
  expect(await officeText(WORDS, await zip({ 'word/document.xml': document }))).toBe('a\t b中\nc\n\n')
  const sheet = `<row r="1"><c r="B1" t="s"><v>1</v></c><c r="D1"><f>1+1</f><v>2</v></c><c r="E1"/></row><row/>`
  const shared = '<sst><si><t>x</t></si><si><r><t>湖</t></r><r><t>水</t></r></si></sst>'
  const table = await zip({ [SHEET]: sheet, 'xl/sharedStrings.xml': shared })
  expect(await officeText(TABLE, table)).toBe('\t湖水\t\t2\t')
})

it.each([
  {
    made: 'paragraphs without an end',
    type: WORDS,
    part: 'word/document.xml',
    xml: '<w:p><w:t '.repeat(500_000),
  },
  { made: 'cells without an end', type: TABLE, part: SHEET, xml: '<row><c '.repeat(500_000) },
  {
    made: 'a cell far to the right',
    type: TABLE,
    part: SHEET,
    xml: '<row><c r="ZZZZZZ1"><v>1</v></c></row>',
  },
])('reads a document with $made as fast as any other document', async ({ type, part, xml }) => {
  const bytes = await zip({ [part]: xml })
  const text = await officeText(type, bytes)
  expect(text.length).toBeLessThan(10)
})

it('refuses a table whose text would be too large', async () => {
  const sheet = `<row>${'<c t="s"><v>0</v></c>'.repeat(10_000)}</row>`
  const shared = `<si><t>${'x'.repeat(1_000_000)}</t></si>`
  const bytes = await zip({ [SHEET]: sheet, 'xl/sharedStrings.xml': shared })
  await expect(officeText(TABLE, bytes)).rejects.toThrow('too large')
})

it('refuses a document that consists of too many parts', async () => {
  const count = 60_000
  const entry = Buffer.alloc(47, 'a')
  entry.fill(0, 0, 46).writeUInt32LE(0x02014b50)
  entry.writeUInt16LE(1, 28)
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50)
  end.writeUInt16LE(count, 8)
  end.writeUInt16LE(count, 10)
  end.writeUInt32LE(count * entry.length, 12)
  const bytes = Buffer.concat([Buffer.alloc(count * entry.length, entry), end])
  await expect(officeText(WORDS, bytes)).rejects.toThrow('too many parts')
})
