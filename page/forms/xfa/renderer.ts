// The XFA renderer, pdf.js: it lays out a form in its worker and draws the pages as HTML. It runs no
// script of the form, and has no part in saving: it loses the answers that have no data node yet.
import type * as PdfJs from 'pdfjs-dist'
import { appUrl } from '../../core/addresses'
import { attempt } from '../../core/job'
import { askToOpen } from '../../viewer/overlay/links'

/** An HTML element, as the renderer describes it. */
export interface XfaNode {
  name: string
  value?: string
  attributes?: {
    id?: string
    class?: string[]
    style?: { width?: string; height?: string }
    xfaName?: string
    fieldId?: string
    dataId?: string
    type?: string
    value?: string
    textContent?: string
    xfaOn?: string
    xfaOff?: string
    checked?: boolean
    selected?: boolean
    multiple?: boolean
    hidden?: boolean
  }
  children?: (XfaNode | null)[]
}

export interface BuiltForm {
  pages: XfaNode[]
  /** Draws at one pixel to the point. */
  draw(page: XfaNode, layer: HTMLDivElement): void
  /** The form's fonts go with it. */
  close(): void
}

const shipped = (name: string) => appUrl('bundle', `xfa/${name}`)

let loaded: Promise<typeof PdfJs> | undefined

async function load(): Promise<typeof PdfJs> {
  const styles = new Promise((onload, onerror) => {
    const sheet = { rel: 'stylesheet', href: shipped('layer.css'), onload, onerror }
    document.head.append(Object.assign(document.createElement('link'), sheet))
  })
  const [pdfjs] = await Promise.all([import(shipped('pdf.js')), styles])
  pdfjs.GlobalWorkerOptions.workerSrc = shipped('pdf.worker.js')
  return pdfjs
}

const linkService = {
  addLinkAttributes(link: HTMLAnchorElement, address = '') {
    link.title = address
    if (!/^(https?|mailto):/i.test(address)) return
    const open = () => attempt(() => askToOpen(address))
    Object.assign(link, { role: 'link', tabIndex: 0, onclick: open })
    link.addEventListener('keydown', ({ key }) => key === 'Enter' && open())
    link.addEventListener('click', event => event.preventDefault())
  }
}

/** Null for a file that isn't pure XFA or builds no pages. The bytes move to the renderer. */
export async function buildForm(data: Uint8Array, password: string): Promise<BuiltForm | null> {
  loaded ??= load()
  const { getDocument, XfaLayer } = await loaded
  const task = getDocument({
    data,
    password,
    enableXfa: true,
    isEvalSupported: false,
    useSystemFonts: true,
    verbosity: 0,
    stopAtErrors: false,
    standardFontDataUrl: `${shipped('fonts')}/`
  })
  const close = () => void task.destroy().catch(() => {})
  const draw: BuiltForm['draw'] = (xfaHtml, div) => {
    XfaLayer.render({ xfaHtml, div, linkService } as unknown as Parameters<
      typeof XfaLayer.render
    >[0])
  }
  let pages: XfaNode[] = []
  try {
    const { isPureXfa, allXfaHtml } = await task.promise
    if (isPureXfa) pages = ((allXfaHtml as XfaNode | null)?.children ?? []).filter(page => !!page)
    return pages.length ? { pages, draw, close } : null
  } finally {
    if (!pages.length) close()
  }
}
