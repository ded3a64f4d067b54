// The built pages of an XFA form as a plain PDF, and printing them.
import { noteFault } from '../../../common/faults'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { Refusal } from '../../core/errors'
import { attempt } from '../../core/job'
import { PX } from '../../core/util'
import { velm } from '../../core/velm'
import { openXfa } from './opening'
import { builtForm, controlsIn, type XfaForm } from './xfa-form'
import './xfa.css'

/** In pixels. */
const SMALLEST_TEXT = 4

/** Runs the work while all pages are drawn outside the window, at this many pixels to the point. */
export async function withPaper<Result>(
  form: XfaForm,
  scale: number,
  work: (paper: HTMLElement, boxes: HTMLElement[]) => Result
): Promise<Awaited<Result>> {
  const paper = Object.assign(document.createElement('div'), {
    className: 'xfa-paper',
    inert: true
  })
  paper.style.setProperty('--xfa-scale', String(scale))
  const boxes = form.pages.map(({ w, h }, page) => {
    const box = Object.assign(document.createElement('div'), { className: 'xfa-page' })
    box.style.cssText = `--w: ${w}px; --h: ${h}px`
    form.draw(page, box, 'print')
    return box
  })
  paper.append(...boxes)
  document.body.append(paper)
  try {
    const pictures = Array.from(paper.querySelectorAll('img'), picture => picture.decode())
    await Promise.allSettled([document.fonts.ready, ...pictures])
    return await work(paper, boxes)
  } finally {
    paper.remove()
  }
}

/** On paper nobody can scroll a list, so its choices stand there alone, in a size at which all have room. */
function listChoices(list: HTMLSelectElement): void {
  const chosen = Array.from(list.selectedOptions, option => option.value && option.text)
  const text = document.createElement('div')
  text.className = `${list.className} xfa-choices`
  text.style.cssText = list.style.cssText
  text.textContent = chosen.filter(Boolean).join(', ')
  let size = Number.parseFloat(getComputedStyle(list.options[0] ?? list).fontSize)
  list.replaceWith(text)
  do text.style.fontSize = `${size--}px`
  while (size > SMALLEST_TEXT && text.scrollHeight > text.clientHeight)
}

/** With `blank`, the fields show nothing. */
export function staticPdf(form: XfaForm, blank: boolean): Promise<Uint8Array> {
  return withPaper(form, PX, (paper, boxes) => {
    const sizes = form.pages.map(({ w, h }) => `${w}pt ${h}pt`)
    const distinct = [...new Set(sizes)]
    for (const [page, box] of boxes.entries())
      box.style.page = `xfa${distinct.indexOf(sizes[page])}`
    const rules = distinct.map((size, i) => `@page xfa${i} { size: ${size}; margin: 0 }`)
    paper.prepend(Object.assign(document.createElement('style'), { textContent: rules.join('\n') }))
    paper.toggleAttribute('data-blank', blank)
    // Text that was only made invisible would still be in the PDF.
    if (blank) for (const control of controlsIn(paper)) control.value = ''
    for (const list of paper.querySelectorAll<HTMLSelectElement>('select[multiple]'))
      listChoices(list)
    const [{ w, h }] = form.pages
    return velm.printSelf({ pageSize: { width: w / 72, height: h / 72 } })
  })
}

/** The pages of a form's file, with the answers saved in it. The file itself has only a placeholder for them. */
export async function builtPagesPdf(
  bytes: Uint8Array,
  name: string,
  password = ''
): Promise<Uint8Array> {
  const doc = new Doc()
  try {
    await doc.open(bytes, password)
    const form = await openXfa(doc).catch(noteFault)
    if (!form) throw new Refusal(`Vellumora could not build the pages of the form ${name}.`)
    return await staticPdf(builtForm(doc), false)
  } finally {
    doc.dispose()
  }
}

export function printXfa(doc: Doc): Promise<void> {
  return attempt(async () => {
    const printed = new Doc()
    printed.name = doc.name
    try {
      await app.working('Getting the form ready to print', async () =>
        printed.open(await staticPdf(builtForm(doc), false))
      )
      // What the form's security says of printing holds for these pages too.
      const { encrypted, permissions, ownerUnlocked, securityRevision } = doc.info!
      printed.setInfo({ ...printed.info!, encrypted, permissions, ownerUnlocked, securityRevision })
      await app.dialog('print', { doc: printed })
    } finally {
      printed.dispose()
    }
  }, 'Vellumora could not print this form.')
}
