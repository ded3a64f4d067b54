import assert from 'node:assert/strict'
import { test } from 'node:test'
import { zipSync } from 'fflate'
import { toBytes } from '../file/pdf-syntax'
import { attachedText } from './attached-text'

const encode = (text: string) => new TextEncoder().encode(text)
const utf16 = (text: string) => toBytes(`\xff\xfe${Array.from(text, char => `${char}\0`).join('')}`)
const base64 = Buffer.from('Harriet Montgomery '.repeat(20)).toString('base64')

const FILES: Record<string, [file: Uint8Array, text: string | null]> = {
  'an invoice in XML': [encode('<Name>Müller</Name>\r\n'), '<Name>Müller</Name>\r\n'],
  'a text in UTF-16': [utf16('Montgomery\r\n'), 'Montgomery\r\n'],
  'an empty file': [new Uint8Array(), ''],
  'a Word file': [zipSync({ 'word/document.xml': encode('Montgomery') }), null],
  'a PDF without binary data': [encode('%PDF-1.4\n1 0 obj (Mont) endobj'), null],
  'an RTF letter': [encode("{\\rtf1 M\\'fcller}"), null],
  'a mail': [encode('Content-Transfer-Encoding: quoted-printable\n\nMontgo=\nmery'), null],
  'XML with a document in it': [encode(`<File>${base64}</File>`), null],
  'a text in an old encoding': [toBytes('M\xfcller'), null]
}
for (const [name, [file, text]] of Object.entries(FILES))
  test(`${name} can${text === null ? "'t" : ''} be searched`, () => {
    const found = attachedText(file)
    assert.equal(found && new TextDecoder().decode(found), text)
  })
