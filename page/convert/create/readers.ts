// How files of other kinds become pages of markup. Strangers write them, and some to block whoever opens
// them: so this runs in a worker, which Cancel ends (convert-file.ts asks it).
import { decodeHtml, decodeText } from '../../../common/text-decoding'
import { archiveToHtml, emlToHtml } from './mail'
import { markdownToHtml } from './markdown'
import { lacksPictures, type Markup, tablePage, textPage, wholePage } from './markup'
import { withoutOutsideLinks } from './outside-links'
import { wordPage } from './word'

/** `name` is the file's, and `title` the same without its ending. */
type Read = (bytes: Uint8Array, name: string, title: string) => Markup | Promise<Markup>

const READERS = {
  table: (bytes, _, title) => tablePage(decodeText(bytes), title),
  text: (bytes, name) => textPage(decodeText(bytes), name),
  markdown: (bytes, _, title) => wholePage(markdownToHtml(decodeText(bytes)), title),
  html: (bytes, _, title) => wholePage(decodeHtml(bytes), title),
  archive: async (bytes, _, title) => wholePage(await archiveToHtml(bytes), title),
  message: async (bytes, _, title) => wholePage(await emlToHtml(bytes, title)),
  word: (bytes, _, title) => wordPage(bytes, title)
} satisfies Record<string, Read>

export type Kind = keyof typeof READERS

async function read(kind: Kind, ...file: Parameters<Read>) {
  const { html, ...paper } = await (READERS[kind] as Read)(...file)
  // As bytes, it goes through the window without holding it up.
  return { ...paper, htmlBytes: new TextEncoder().encode(html), lacksPictures: lacksPictures(html) }
}

export const TASKS = { read, withoutOutsideLinks }
export type Tasks = typeof TASKS
