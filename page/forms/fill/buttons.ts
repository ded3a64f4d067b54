// What a click on a push button does.
import type { ButtonAction } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { emailDoc } from '../../core/files/mail'
import { choosePicture } from '../../core/files/pictures'
import { ctl } from '../../viewer/controller'
import { goPage } from '../../viewer/navigate'
import { askToOpen } from '../../viewer/overlay/links'
import { maySend } from '../data/required'
import { readLogic } from '../logic/form-logic'
import { emptyFields } from '../logic/values'

export async function buttonClick(doc: Doc, page: number, widget: FieldWidget): Promise<void> {
  const { action, js, otherFile } = (await readLogic(doc)).fields.get(widget.field.name) ?? {}
  switch (action?.kind) {
    case 'reset':
      return reset(doc, action)
    case 'print':
      return run('print')
    case 'url':
      if (/^https?:/i.test(action.url)) await askToOpen(action.url, 'button')
      return
    case 'page':
      // The button leaves the window with its page, and would take the focus along.
      ctl(doc)?.el?.focus({ preventScroll: true })
      return goPage(doc, action.page)
    case 'email':
      if (!(await maySend(doc))) return
      await emailDoc(doc, { to: recipientsOf(action.to), subject: `Filled form: ${doc.name}` })
      return
    case 'show': {
      const { fields, hide } = action
      const change = () => doc.engine.call('hideFields', doc.id, fields, hide)
      return doc.change(hide ? 'Hide fields' : 'Show fields', change, 'all', 'fill')
    }
    case 'image':
      return pictureIntoField(doc, page, widget)
    default:
      if (otherFile !== undefined)
        app.toast(
          `This button leads to another file. Open that file to see it${otherFile && `: ${otherFile}`}`
        )
      else if (js)
        app.toast(
          'This button runs a script. Vellumora does not run scripts in PDFs, to keep your computer safe.'
        )
  }
}

/** The addresses of a mailto URI, which are percent-encoded (RFC 6068). */
function recipientsOf(target: string): string {
  const [encoded] = target.split('?')
  try {
    return decodeURIComponent(encoded).replace(/\p{Cc}/gu, '')
  } catch {
    // Some authors write a bare percent sign.
    return encoded
  }
}

async function reset(doc: Doc, { fields, exclude }: ButtonAction & { kind: 'reset' }) {
  const count = fields?.length ?? 0
  if (fields && !count && !exclude) return
  mustAllow(doc, 'fill')
  const listed = `${count} ${count === 1 ? 'field' : 'fields'}`
  const which = !count ? 'every field' : exclude ? `all but ${listed}` : listed
  if (!(await app.confirm('Clear the form?', `Empty ${which} of this form?`, 'Clear'))) return
  await emptyFields(doc, count ? 'Clear fields' : 'Clear form', { fields, exclude, resets: true })
}

async function pictureIntoField(doc: Doc, page: number, { id }: FieldWidget): Promise<void> {
  mustAllow(doc, 'fill')
  const picture = await choosePicture('Choose a picture')
  if (!picture) return
  const put = () => doc.engine.call('putFieldPicture', doc.id, page, id, picture)
  await doc.change('Add picture to field', put, [page], 'fill')
  app.toast(`Added ${picture.name}.`, 'ok')
}
