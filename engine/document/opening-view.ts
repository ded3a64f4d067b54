// How a document asks to be opened: page, zoom, side pane, layout and window (ISO 32000-1, 7.7.2 and 12.2).

import { byName } from '../../common/by-name'
import { changeCatalog, editDocument, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { findDestination } from './named-destinations'

const PANES = {
  none: '/UseNone',
  bookmarks: '/UseOutlines',
  thumbs: '/UseThumbs',
  attachments: '/UseAttachments',
  layers: '/UseOC'
}

const LAYOUTS = [
  'SinglePage',
  'OneColumn',
  'TwoPageLeft',
  'TwoColumnLeft',
  'TwoPageRight',
  'TwoColumnRight'
] as const

/** The flags among the viewer preferences. */
const PREFERENCES = {
  title: 'DisplayDocTitle',
  hideToolbar: 'HideToolbar',
  hideMenubar: 'HideMenubar',
  center: 'CenterWindow'
}

export interface OpeningView extends Record<keyof typeof PREFERENCES, boolean> {
  /** In a document that opens in full screen: what shows afterwards. */
  pane: keyof typeof PANES
  fullScreen: boolean
  layout: (typeof LAYOUTS)[number] | 'default'
  page: number
  /**
   * Other zooms and kinds of destination read as 'default'. They stay in the file until the page
   * or the fit is changed.
   */
  fit: 'default' | 'page' | 'width' | 'actual'
}

export function openingView(doc: OpenDocument): OpeningView {
  const file = readableFile(doc)
  const { catalog } = file
  const preferences = file.dict(catalog.get('ViewerPreferences'))
  const fullScreen = file.resolve(catalog.get('PageMode')) === '/FullScreen'
  // In full screen, PageMode is already taken by /FullScreen, so the pane stands among the
  // preferences instead.
  const mode = file.resolve(
    fullScreen ? preferences.get('NonFullScreenPageMode') : catalog.get('PageMode')
  )
  // Cuts off the slash of the name. A missing or unknown layout matches nothing in LAYOUTS and
  // becomes 'default'.
  const layout = String(file.resolve(catalog.get('PageLayout'))).slice(1)
  const isOn = (key: keyof typeof PREFERENCES) =>
    file.resolve(preferences.get(PREFERENCES[key])) === 'true'
  return {
    pane: keysOf(PANES).find(pane => PANES[pane] === mode) ?? 'none',
    fullScreen,
    layout: LAYOUTS.find(name => name === layout) ?? 'default',
    ...placeOf(file, pageNumbers(doc)),
    title: isOn('title'),
    hideToolbar: isOn('hideToolbar'),
    hideMenubar: isOn('hideMenubar'),
    center: isOn('center')
  }
}

const keysOf = <Key extends string>(table: Record<Key, unknown>) => Object.keys(table) as Key[]

/**
 * `pages` holds the object numbers of the pages in their order. With [3, 4], the destination [4 0
 * R /XYZ null null 1] gives page 1, and its fifth item, a zoom of 1, gives 'actual'.
 */
function placeOf(file: EditedFile, pages: number[]): Pick<OpeningView, 'page' | 'fit'> {
  const action = file.resolve(file.catalog.get('OpenAction'))
  const isGoTo = action instanceof Map && file.resolve(action.get('S')) === '/GoTo'
  // Without a go-to action the entry itself is tried as a destination. A script has no D, so it
  // yields an empty array and the defaults below.
  const dest = findDestination(file, isGoTo ? action.get('D') : action)
  const [target, kind, , , zoom] = dest.map(item => file.resolve(item))
  // The reference is looked at unresolved, because its number is what identifies the page. A
  // target that isn't a reference is taken as a page index.
  const index = dest[0] instanceof Ref ? pages.indexOf(dest[0].num) : Number(target)
  const fits = byName<OpeningView['fit']>({ '/Fit': 'page', '/FitH': 'width' })
  // A deleted page gives -1 and an empty destination NaN; neither is an index of `pages`, so both
  // fall back to the first page.
  return {
    page: pages[index] === undefined ? 0 : index,
    fit: fits.get(String(kind)) ?? (kind === '/XYZ' && Number(zoom) === 1 ? 'actual' : 'default')
  }
}

/**
 * What follows the page in a destination. A null leaves that value to the reader, so 'default' and
 * 'actual' differ only in the zoom at the end.
 */
const VIEWS: Record<OpeningView['fit'], PdfValue[]> = {
  default: ['/XYZ', 'null', 'null', 'null'],
  page: ['/Fit'],
  width: ['/FitH', 'null'],
  actual: ['/XYZ', 'null', 'null', '1']
}

/** Writes what differs from the document's opening view, and leaves all else there is as it is. */
export function setOpeningView(doc: OpenDocument, wanted: OpeningView): void {
  // Read before the edit, as the state that each part of `wanted` is compared with.
  const now = openingView(doc)
  const pages = pageNumbers(doc)
  const differs = (...keys: (keyof OpeningView)[]) => keys.some(key => wanted[key] !== now[key])
  const write = (file: EditedFile) => {
    const { pane, fullScreen, layout, page, fit } = wanted
    const flags = keysOf(PREFERENCES).filter(key => differs(key))
    const hasPane = differs('pane', 'fullScreen')
    // The pane matters here only if the document opens in full screen now or did so before. When
    // it no longer does, `after` is false and the old NonFullScreenPageMode is deleted.
    if (flags.length || (hasPane && (fullScreen || now.fullScreen)))
      changeCatalog(file, ['ViewerPreferences'], dict => {
        // A flag that is off is deleted, not written as false, since false is what its absence
        // means.
        for (const key of flags) setOrDelete(dict, PREFERENCES[key], wanted[key] && 'true')
        // Attachments can't show after full screen.
        const after = fullScreen && pane !== 'none' && pane !== 'attachments' && PANES[pane]
        if (hasPane) setOrDelete(dict, 'NonFullScreenPageMode', after)
      })
    changeCatalog(file, [], catalog => {
      if (hasPane) catalog.set('PageMode', fullScreen ? '/FullScreen' : PANES[pane])
      if (differs('layout'))
        setOrDelete(catalog, 'PageLayout', layout !== 'default' && `/${layout}`)
      // Leaving early keeps an OpenAction that the view can't express, such as a script, when only
      // other settings were changed.
      if (!differs('page', 'fit')) return
      // `wanted.page` has to be the index of an existing page. The reference needs the generation
      // of the page's object as well as its number.
      const target = new Ref(pages[page], file.object(pages[page])?.gen)
      // The first page at the default zoom is what a reader shows anyway, so the entry is removed.
      const isPlain = page === 0 && fit === 'default'
      setOrDelete(catalog, 'OpenAction', !isPlain && [target, ...VIEWS[fit]])
    })
  }
  // The keys of `now` are all the settings there are. If none differs, the document isn't edited
  // at all.
  if (differs(...keysOf(now))) editDocument(doc, write, true)
}

function setOrDelete(dict: PdfDict, key: string, value: PdfValue | false): void {
  if (value) dict.set(key, value)
  else dict.delete(key)
}
