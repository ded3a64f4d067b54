// An open XFA form: its built pages, and the answers that were typed into them.
import type { XfaAnswer } from '../../../common/forms/form-types'
import type { Doc, XfaState } from '../../core/document/doc'
import { xfaOf } from '../../core/document/file-pages'
import { uid } from '../../core/util'
import type { BuiltForm } from './renderer'
import type { XfaField } from './xfa-fields'

export type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

const LETTER = { w: 612, h: 792 }

export const controlsIn = (root: Element) => [...root.querySelectorAll<Control>('[fieldid]')]

export const isToggle = (control: Control): control is HTMLInputElement =>
  control.type === 'checkbox' || control.type === 'radio'

/** Fails for a document without a built form. */
export function builtForm(doc: Doc): XfaForm {
  const form = xfaOf(doc)
  if (!(form instanceof XfaForm)) throw new Error('This is not a LiveCycle (XFA) form.')
  return form
}

export class XfaForm implements XfaState {
  show = true
  page = 0
  goPage?: (page: number) => void
  readonly pages: { w: number; h: number }[]
  /** By data id: the answers as the form opened, and those typed since. */
  readonly #opened = new Map<string, string>()
  readonly #typed = new Map<string, string>()
  /** Keeps its radio groups apart from those of other documents. */
  readonly #key = uid()

  constructor(
    private readonly doc: Doc,
    private readonly built: BuiltForm,
    /** By field id. */
    private readonly fields: Map<string, XfaField>,
    /** The answers that the renderer doesn't tell, by path. */
    stored: Map<string, string>
  ) {
    this.pages = built.pages.map(({ attributes }) => ({
      w: Number.parseFloat(attributes?.style?.width ?? '') || LETTER.w,
      h: Number.parseFloat(attributes?.style?.height ?? '') || LETTER.h
    }))
    // Of a radio group's buttons, only the chosen one knows the answer.
    for (const { path, dataId, initial } of this.fields.values())
      this.#opened.set(dataId, this.#opened.get(dataId) || (stored.get(path) ?? initial))
  }

  /** It stays so after a save: Undo can bring back a copy of the document from before the answers. */
  get changed(): boolean {
    return this.#typed.size > 0
  }

  fieldOf(control: Element): XfaField | undefined {
    return this.fields.get(control.getAttribute('fieldid') ?? '')
  }

  answerTo({ dataId }: XfaField): string {
    return this.#typed.get(dataId) ?? this.#opened.get(dataId) ?? ''
  }

  /** Draws a page with its answers at one pixel to the point, and answers the new layer. */
  draw(page: number, container: HTMLElement, intent: 'display' | 'print'): HTMLElement {
    const layer = document.createElement('div')
    this.built.draw(this.built.pages[page], layer)
    for (const control of controlsIn(layer)) {
      control.setAttribute('autocomplete', 'off')
      if (control.type === 'radio')
        control.name = `${this.#key} ${intent} ${this.fieldOf(control)?.dataId}`
      if (!control.closest('.xfaReadOnly, .xfaDisabled, .xfaNonInteractive')) continue
      if (isToggle(control) || control instanceof HTMLSelectElement) control.disabled = true
      else control.readOnly = true
    }
    this.showAnswers(controlsIn(layer))
    container.replaceChildren(layer)
    return layer
  }

  showAnswers(controls: Control[]): void {
    for (const control of controls) {
      const field = this.fieldOf(control)
      if (!field) continue
      const answer = this.answerTo(field)
      if (isToggle(control)) control.checked = answer === field.on
      else if (control instanceof HTMLSelectElement && control.multiple)
        for (const option of control.options)
          option.selected = !!option.value && answer.split('\n').includes(option.value)
      // Setting the same text would move the cursor.
      else if (control.value !== answer) control.value = answer
    }
  }

  /** Takes what a control holds now as the answer to its field. */
  take(control: Control): void {
    const field = this.fieldOf(control)
    if (!field) return
    let answer = control.value
    if (isToggle(control)) answer = (control.checked ? field.on : field.off) ?? ''
    else if (control instanceof HTMLSelectElement)
      // The renderer adds an empty option to a list without a choice.
      answer = Array.from(control.selectedOptions, ({ value }) => value)
        .filter(Boolean)
        .join('\n')
    this.#typed.set(field.dataId, answer)
    const wasDirty = this.doc.dirty
    this.doc.dirty = true
    if (!wasDirty) this.doc.touch()
  }

  async sync(): Promise<void> {
    if (!xfaOf(this.doc)) return
    const answers = Array.from(this.fields.values(), (field): XfaAnswer => {
      return {
        path: field.path,
        value: this.answerTo(field),
        touched: this.#typed.has(field.dataId)
      }
    })
    await this.doc.engine.call('setXfaAnswers', this.doc.id, answers)
  }

  release(): void {
    this.built.close()
  }
}
