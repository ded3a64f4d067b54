// Window properties by which automation drivers reach the page's parts. Only automation mode loads them,
// and all appear at once: a driver waits for `__vellumora`.

import { app } from '../core/app'
import * as commands from '../core/commands'
import * as xfa from '../core/document/file-pages'
import * as messages from '../core/document/messages'
import { plainError } from '../core/errors'
import * as recovery from '../core/files/recovery'
import { saveDoc, saveSigned } from '../core/files/saving'
import * as spelling from '../edit/spelling/spelling'
import * as canvases from '../viewer/drawing/canvases'
import { goPage } from '../viewer/navigate'
import * as search from '../viewer/search/search'
import { setTool } from '../viewer/tools/tools'
import * as ribbon from './ribbon/ribbon'

/**
 * What a dynamic `import()` gives: a promise of the module's exports. Wrapping it in a function
 * puts off the loading until somebody calls it.
 */
type Loader = () => Promise<object>
/**
 * The arguments come from a driver at run time, so the compiler cannot hold them against the real
 * signature of the function that is called.
 */
type Operation = (...args: unknown[]) => unknown

/** The functions of modules that load with the first call. Each call answers a promise. */
function onDemand(...loaders: Loader[]): Record<string, Operation> {
  // Runs with each call, not once. The browser evaluates a module only the first time it is
  // imported, so later calls get the same instance, with the state that the rest of the page
  // shares.
  const load = async () => {
    // If one of the modules fails to load, the call is rejected, even if the operation is in
    // another of them.
    const modules = await Promise.all(loaders.map(loader => loader()))
    // Where two modules export the same name, the later one in the list wins. The copy holds the
    // exported values as they are at this moment.
    return Object.assign({}, ...modules) as Record<string, Operation>
  }
  // Reading a name loads nothing and checks nothing: each name but `then` answers with a function,
  // and only calling that function starts the imports.
  const call =
    (name: string) =>
    async (...args: unknown[]) => {
      // The exports are known only after loading, so a wrong name comes to light here, as a
      // rejected promise and not when the driver reads the property.
      const operation = (await load())[name]
      if (!operation) throw new Error(`There is no operation "${name}".`)
      // If the operation returns a promise, the async function waits for it, and what the
      // operation throws becomes a rejection.
      return operation(...args)
    }
  // A driver that awaits the record must get the record.
  return new Proxy({}, { get: (_, name) => (name === 'then' ? undefined : call(String(name))) })
}

/**
 * The keys become the names under `__vellumoraMods`. Order within a list counts, since later
 * exports replace earlier ones of the same name. A module may stand under several keys, as
 * `print/preflight/copies` does under `archive` and `pdfx`; both then reach the same instance.
 */
const MODULES: Record<string, Loader[]> = {
  media: [() => import('../comments/media/media'), () => import('../comments/media/clip-adding')],
  sound: [() => import('../comments/media/sound'), () => import('../comments/media/recording')],
  safety: [() => import('../viewer/overlay/link-check')],
  review: [
    () => import('../comments/review/markup-review'),
    () => import('../comments/review/threads')
  ],
  strings: [() => import('../backstage/translation/strings')],
  ai: [() => import('../ai/chat'), () => import('../ai/context'), () => import('../ai/translate')],
  edit: [() => import('../edit/blocks/blocks'), () => import('../edit/text/editing')],
  edit2: [() => import('../edit/objects/actions'), () => import('../edit/objects/copies')],
  editDialogs: [() => import('../edit/replacing/replacing')],
  fonts: [() => import('../edit/fonts/fonts'), () => import('../edit/fonts/matching')],
  shaping: [() => import('../edit/fonts/prepare')],
  pagetools: [
    () => import('../pages/organize/page-ops'),
    () => import('../pages/organize/splitting')
  ],
  pages3: [() => import('../pages/tools/page-sets'), () => import('../pages/scans/clean-up')],
  extra: [
    () => import('../pages/marks/page-marks'),
    () => import('../pages/structure/opening-view')
  ],
  layers: [() => import('../pages/layers/layers')],
  tags: [() => import('../pages/accessibility/auto-tag')],
  a11y: [() => import('../pages/accessibility/check')],
  read: [() => import('../viewer/speech/reading')],
  viewtools: [() => import('../viewer/reading/word-count')],
  view3: [() => import('../viewer/split/split')],
  dests: [() => import('../viewer/panes/named-places')],
  forms: [() => import('../forms/fields/new-fields'), () => import('../forms/design/detect')],
  formlogic: [() => import('../forms/logic/form-logic'), () => import('../forms/logic/values')],
  sign: [() => import('../forms/sign/digital-sign'), () => import('../forms/sign/fill-marks')],
  protect: [
    () => import('../protect/passwords/security'),
    () => import('../protect/redaction/applying')
  ],
  protect2: [
    () => import('../protect/sanitizing/sanitize'),
    () => import('../protect/redaction/finding')
  ],
  certs: [() => import('../protect/recipients/encrypting')],
  convert: [
    () => import('../convert/export/export-bytes'),
    () => import('../convert/create/create')
  ],
  convert2: [() => import('../convert/ocr/ocr-doc'), () => import('../convert/reduce/reduce')],
  recipes: [() => import('../convert/batch/recipe'), () => import('../convert/batch/watching')],
  collect: [() => import('../convert/batch/collect')],
  printing: [() => import('../print/paper/printing'), () => import('../print/paper/layouts')],
  colors: [() => import('../print/colour/convert-colors'), () => import('../print/colour/inks')],
  icc: [() => import('../../common/icc/transform'), () => import('../../common/icc/profile')],
  archive: [() => import('../print/preflight/copies'), () => import('../print/preflight/saving')],
  pdfx: [() => import('../print/preflight/copies'), () => import('../print/preflight/preflight')]
}

// One synchronous step, so no script of the page can run between the first property and the last.
// In `__vellumoraMods` the entries after the spread would replace an on-demand record of the same
// name. They are modules that are loaded already, so their functions answer directly, without the
// promise that `onDemand` adds.
Object.assign(window, {
  __vellumora: app,
  __vellumoraCmds: commands,
  __vellumoraPlainError: plainError,
  __vellumoraGo: goPage,
  __vellumoraSave: saveDoc,
  __vellumoraMods: {
    ...Object.fromEntries(
      Object.entries(MODULES).map(([name, loaders]) => [name, onDemand(...loaders)])
    ),
    xfa,
    spelling,
    canvases,
    messages,
    search,
    recovery,
    setTool,
    ribbon,
    commands,
    run: commands.run,
    // Unlike the on-demand records, this is a function: a driver awaits it once and gets a plain
    // object, whose functions then answer as they do in their modules. `saveSigned` comes last and
    // so takes precedence over an export of that name.
    signing: async () => ({
      ...(await import('../protect/ids/digital-id')),
      ...(await import('../protect/signatures/sign-pdf')),
      ...(await import('../protect/signatures/verify')),
      saveSigned
    })
  }
})
