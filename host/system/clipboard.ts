// The system's clipboard. A page in front reaches all of it, several kinds at once; when no page may,
// the system's own tools still carry text.
import type { ClipboardContent } from '../contract'
import type { Handlers } from '../handlers'
import { askingWindow } from '../requests'
import type { View } from '../runtime/view'
import { viewOf } from '../windows'
import { feedTool, runTool } from './tools'

type Tool = [command: string, ...args: string[]]

const READERS: Record<string, Tool[]> = {
  win32: [
    [
      'powershell.exe',
      '-NoProfile',
      '-Command',
      '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-Clipboard -Raw'
    ]
  ],
  darwin: [['env', 'LC_CTYPE=UTF-8', 'pbpaste']],
  linux: [
    ['wl-paste', '--no-newline', '--type', 'text'],
    ['xclip', '-selection', 'clipboard', '-out']
  ]
}
/** The browser reads only PNG from these clipboards. Other systems convert a picture themselves. */
const JPEG_READERS: Record<string, Tool[]> = {
  win32: [],
  darwin: [],
  linux: [
    ['wl-paste', '--type', 'image/jpeg'],
    ['xclip', '-selection', 'clipboard', '-target', 'image/jpeg', '-out']
  ]
}
const WRITERS: Record<string, Tool[]> = {
  win32: [['clip.exe']],
  darwin: [['env', 'LC_CTYPE=UTF-8', 'pbcopy']],
  linux: [['wl-copy'], ['xclip', '-selection', 'clipboard', '-in']]
}

/** The tools of this system, in the order to try them. */
function tools(table: Record<string, Tool[]>): Tool[] {
  const all = table[process.platform] ?? table.linux
  return all.filter(([name]) => !name.startsWith('wl-') || process.env.WAYLAND_DISPLAY)
}

async function readWith(readers: Record<string, Tool[]>): Promise<Buffer> {
  for (const [command, ...args] of tools(readers)) {
    try {
      return await runTool(command, args, { timeoutMs: 3000 })
    } catch {
      // Not installed, or there is nothing of this kind.
    }
  }
  return Buffer.alloc(0)
}

async function writeText(text: string): Promise<void> {
  // Windows' own tool takes other letters than English ones only in its own encoding.
  const input = process.platform === 'win32' ? Buffer.from(`\ufeff${text}`, 'utf16le') : text
  for (const [command, ...args] of tools(WRITERS)) {
    try {
      return await feedTool(command, args, input)
    } catch {
      // Not installed, or it doesn't reach the clipboard of this screen.
    }
  }
  throw new Error('Vellumora could not reach the clipboard.')
}

/** What travels between host and page: bytes as Base64. */
interface Carried {
  text: string
  html: string
  image: string
}

async function readInPage(): Promise<Carried> {
  const found: Carried = { text: '', html: '', image: '' }
  const read = async (item: ClipboardItem | undefined, type: string) => {
    const blob = await item?.getType(type).catch(() => undefined)
    return blob ?? new Blob()
  }
  const items = await navigator.clipboard.read()
  const first = (type: string) =>
    read(
      items.find(item => item.types.includes(type)),
      type
    )
  found.text = await (await first('text/plain')).text()
  found.html = await (await first('text/html')).text()
  const picture = new Uint8Array(await (await first('image/png')).arrayBuffer())
  for (let i = 0; i < picture.length; i += 32_768)
    found.image += String.fromCharCode(...picture.subarray(i, i + 32_768))
  found.image = btoa(found.image)
  return found
}

async function writeInPage({ text, html, image }: Carried): Promise<void> {
  const kinds: Record<string, Blob> = {}
  if (text || !(html || image)) kinds['text/plain'] = new Blob([text], { type: 'text/plain' })
  if (html) kinds['text/html'] = new Blob([html], { type: 'text/html' })
  if (image) {
    const bytes = Uint8Array.from(atob(image), letter => letter.charCodeAt(0))
    kinds['image/png'] = new Blob([bytes], { type: 'image/png' })
  }
  await navigator.clipboard.write([new ClipboardItem(kinds)])
}

async function toPngInPage(picture: string): Promise<string> {
  const bytes = Uint8Array.from(atob(picture), letter => letter.charCodeAt(0))
  const bitmap = await createImageBitmap(new Blob([bytes])).catch(() => null)
  if (!bitmap) return ''
  const { width, height } = bitmap
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
  return canvas.toDataURL().split(',')[1]
}

function front(): Promise<View> {
  const window = askingWindow()
  if (!window) throw new Error('No window is open.')
  return viewOf(window)
}

let kept: unknown = null

export const clipboardHandlers = {
  keepCopied(copied): true {
    kept = copied
    return true
  },
  keptCopy: () => kept,
  async readClipboard(): Promise<ClipboardContent> {
    try {
      const view = await front()
      const found = await view.run(readInPage)
      const jpeg = found.text || found.html || found.image ? null : await readWith(JPEG_READERS)
      if (jpeg?.length) found.image = await view.run(toPngInPage, jpeg.toString('base64'))
      const image = found.image ? Buffer.from(found.image, 'base64') : undefined
      return { text: found.text, html: found.html, image, files: [] }
    } catch {
      return { text: String(await readWith(READERS)), html: '', files: [] }
    }
  },
  async writeClipboard({ text = '', html = '', image }): Promise<true> {
    try {
      await (await front()).run(writeInPage, {
        text,
        html,
        image: image ? Buffer.from(image).toString('base64') : ''
      })
    } catch {
      // The browser lets only the page in front write.
      await writeText(text)
    }
    return true
  }
} satisfies Partial<Handlers>
