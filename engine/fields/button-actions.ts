// What a push button does (ISO 32000-1, 12.6.4 and 12.7.5).

import type { ButtonAction, FieldLogic } from '../../common/forms/form-types'
import { dictionary, named } from '../file/edited-file'
import { fileNameIn } from '../file/file-specification'
import { nameTreeEntries } from '../file/name-tree'
import { hexString, type PdfDict, type PdfValue, Ref, textString } from '../file/pdf-syntax'
import { scriptAction } from './field-scripts'
import { dictAt, type Field, numberOf, textOf } from './field-tree'
import type { Form } from './open-form'
import { parseButtonScript } from './standard-scripts'

/** A reset action's flag: its fields are the ones to keep. */
const EXCLUDE = 1
/** A submit action's flags. */
const SUBMIT_AS_XFDF = 36

export function readAction(
  form: Form,
  field: Field
): Pick<FieldLogic, 'action' | 'js' | 'otherFile'> {
  const { file } = form
  const dict = file.dict(field.widgets[0] && dictAt(file, field.widgets[0].num).get('A'))
  const kind = file.resolve(dict.get('S'))
  if (kind === '/GoToR' || kind === '/Launch') return { otherFile: fileNameIn(file, dict.get('F')) }
  if (kind === '/GoToE') return { otherFile: textOf(file, file.dict(dict.get('T')).get('N')) }
  if (kind !== '/JavaScript') {
    const action = standardAction(form, dict)
    return action ? { action } : {}
  }
  const action = parseButtonScript(textOf(file, dict.get('JS')))
  return action ? { action } : { js: true }
}

function standardAction(form: Form, action: PdfDict): ButtonAction | undefined {
  const { file, names } = form
  const fieldsIn = (key: string) =>
    file
      .items(action.get(key))
      .map(item => (item instanceof Ref && names.get(item.num)) || textOf(file, item))
      .filter(Boolean)
  switch (file.resolve(action.get('S'))) {
    case '/ResetForm': {
      if (!action.has('Fields')) return { kind: 'reset' }
      const exclude = !!(numberOf(file, action.get('Flags')) & EXCLUDE)
      return { kind: 'reset', fields: fieldsIn('Fields'), ...(exclude && { exclude }) }
    }
    case '/URI':
      return addressAction(textOf(file, action.get('URI')))
    case '/SubmitForm':
      return addressAction(textOf(file, file.dict(action.get('F')).get('F') ?? action.get('F')))
    case '/GoTo':
      return { kind: 'page', page: destinationPage(form, action.get('D')) }
    case '/Named':
      return { kind: file.resolve(action.get('N')) === '/Print' ? 'print' : 'none' }
    case '/Hide':
      return {
        kind: 'show',
        fields: fieldsIn('T'),
        hide: file.resolve(action.get('H')) !== 'false'
      }
    default:
      return undefined
  }
}

const addressAction = (url: string): ButtonAction =>
  /^mailto:/i.test(url) ? { kind: 'email', to: url.slice('mailto:'.length) } : { kind: 'url', url }

/** The first page when the destination names none. */
function destinationPage({ file, pages }: Form, value: PdfValue | undefined): number {
  let destination = file.resolve(value)
  if (typeof destination === 'string') {
    const name = textOf(file, destination)
    const tree = nameTreeEntries(file, file.dict(file.catalog.get('Names')).get('Dests'))
    destination =
      tree.find(([key]) => textOf(file, key) === name)?.[1] ??
      named(file.dict(file.catalog.get('Dests')), destination)
  }
  const [page] = file.list(file.dict(destination).get('D') ?? destination)
  return page instanceof Ref ? Math.max(0, pages.indexOf(page.num)) : 0
}

/** A URI is 7-bit ASCII. */
const addressString = (address: string) =>
  hexString(address.replace(/[^ -~\p{Cs}]+/gu, encodeURIComponent))

export function actionDict({ pages }: Form, action: ButtonAction): PdfDict | undefined {
  switch (action.kind) {
    case 'none':
      return undefined
    case 'reset':
      return dictionary({
        S: '/ResetForm',
        ...(action.fields && { Fields: action.fields.map(textString) }),
        ...(action.exclude && { Flags: String(EXCLUDE) })
      })
    case 'print':
      return dictionary({ S: '/Named', N: '/Print' })
    case 'url':
      return dictionary({ S: '/URI', URI: addressString(action.url) })
    case 'page':
      return dictionary({ S: '/GoTo', D: [new Ref(pages[action.page] ?? pages.at(-1)), '/Fit'] })
    case 'email': {
      const target = dictionary({ FS: '/URL', F: addressString(`mailto:${action.to}`) })
      return dictionary({ S: '/SubmitForm', F: target, Flags: String(SUBMIT_AS_XFDF) })
    }
    case 'show':
      return dictionary({ S: '/Hide', T: action.fields.map(textString), H: String(action.hide) })
    case 'image':
      return scriptAction('event.target.buttonImportIcon();')
  }
}
