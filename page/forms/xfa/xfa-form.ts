// An open XFA form: its built pages, and the answers that were typed into them.
import type { FieldFormat, XfaAnswer, XfaStored } from '../../../common/forms/form-types'
import {
  answerFromData,
  answerInData,
  editedAnswer,
  readAnswer,
  shownAnswer
} from '../../../common/forms/xfa/values'
import type { Doc } from '../../core/document/doc'
import { type XfaState, xfaOf } from '../../core/document/file-pages'
import { uid } from '../../core/util'
import type { BuiltForm } from './renderer'
import { scriptFormat } from './script-formats'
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

/** The text in a field for numbers or dates while somebody types it. */
interface Draft {
  control: Control
  text: string
  /** The answer before it was typed. */
  before: string
  /** Why the field refuses it. */
  error?: string
}

export class XfaForm implements XfaState {
  show = true
  page = 0
  goPage?: (page: number) => void
  readonly pages: { w: number; h: number }[]
  /**
   * By data id: the answers as the form opened, and those typed since. Numbers and dates are in the form in
   * which the data have them in every country.
   */
  readonly #opened = new Map<string, string>()
  readonly #typed = new Map<string, string>()
  #draft: Draft | null = null
  /** Keeps its radio groups apart from those of other documents. */
  readonly #key = uid()

  constructor(
    private readonly doc: Doc,
    private readonly built: BuiltForm,
    /** By field id. */
    private readonly fields: Map<string, XfaField>,
    /** By path. */
    private readonly stored: Map<string, XfaStored>
  ) {
    this.pages = built.pages.map(({ attributes }) => ({
      w: Number.parseFloat(attributes?.style?.width ?? '') || LETTER.w,
      h: Number.parseFloat(attributes?.style?.height ?? '') || LETTER.h
    }))
    // Of a radio group's buttons, only the chosen one knows the answer.
    for (const { path, dataId, initial } of this.fields.values()) {
      const { value, format } = stored.get(path) ?? { value: initial }
      const answer = format ? answerFromData(format, value) : value
      this.#opened.set(dataId, this.#opened.get(dataId) || answer)
    }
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

  /** How an ordinary field would show such answers; undefined for text. */
  scriptFormatOf({ path }: XfaField): FieldFormat | undefined {
    const format = this.stored.get(path)?.format
    return format && scriptFormat(format)
  }

  /** As people read it. */
  textFor(field: XfaField): string {
    const format = this.stored.get(field.path)?.format
    const answer = this.answerTo(field)
    return format ? shownAnswer(format, answer) : answer
  }

  #textIn(control: Control, field: XfaField): string {
    if (this.#draft?.control === control) return this.#draft.text
    const format = this.stored.get(field.path)?.format
    if (!format || document.activeElement !== control) return this.textFor(field)
    return editedAnswer(format, this.answerTo(field))
  }

  /** Why the field that is being typed in refuses its text. */
  get refusal(): string | undefined {
    return this.#draft?.control.isConnected ? this.#draft.error : undefined
  }

  /** The field that refuses its text gets back the answer that it had before. */
  giveUpRefused(): void {
    if (!this.refusal) return
    const { control } = this.#draft!
    this.endDraft()
    this.showAnswers([control])
  }

  /** From now on, a field that has been left shows its answer in its own format. */
  endDraft(): void {
    this.#draft = null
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
      else {
        const text = this.#textIn(control, field)
        // Setting the same text would move the cursor.
        if (control.value !== text) control.value = text
      }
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
    const format = this.stored.get(field.path)?.format
    if (format) {
      const read = readAnswer(format, control.value)
      const error = 'error' in read ? read.error : undefined
      const before = this.#draft?.control === control ? this.#draft.before : this.answerTo(field)
      this.#draft = { control, text: control.value, before, error }
      answer = 'raw' in read ? read.raw : before
    }
    this.#typed.set(field.dataId, answer)
    const { dirty } = this.doc
    // What the field refuses is for the recovery copy only.
    if (this.refusal) this.doc.edits++
    else this.doc.dirty = true
    if (!dirty) this.doc.touch()
  }

  /** Only a copy of the document gets what its field refuses. */
  async sync(into = this.doc): Promise<void> {
    if (!xfaOf(this.doc)) return
    const refused = into !== this.doc && this.refusal ? this.#draft : null
    const refusing = refused && this.fieldOf(refused.control)?.dataId
    const answers = Array.from(this.fields.values(), (field): XfaAnswer => {
      const { path, dataId } = field
      const format = this.stored.get(path)?.format
      const answer = dataId === refusing ? refused!.text : this.answerTo(field)
      const value = format ? answerInData(format, answer) : answer
      return { path, value, touched: this.#typed.has(dataId) }
    })
    await into.engine.call('setXfaAnswers', into.id, answers)
  }

  release(): void {
    this.built.close()
  }
}
