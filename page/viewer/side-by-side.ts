// A second document beside the active one, and scrolling the two together.
import { app } from '../core/app'
import { defs } from '../core/commands'
import type { Doc } from '../core/document/doc'
import { PDF_FILTER } from '../core/files/filters'
import { velm } from '../core/velm'
import { ctl, type ViewerCtl, viewScrolled } from './controller'

const MOST_OFFERED = 6

/** Null ends side by side. With a `partner` the two show beside each other only. */
export function setSide(doc: Doc | null, partner?: Doc): void {
  app.ui.side = doc?.id ?? null
  app.ui.sidePartner = partner?.id
  for (const open of app.docs) open.touch()
  app.notify()
}

export function sideDoc(): Doc | undefined {
  const { side, sidePartner } = app.ui
  const active = app.doc?.id
  const isPaired = !sidePartner || active === sidePartner || active === side
  const beside = sidePartner && active === side ? sidePartner : side
  return isPaired ? app.docs.find(({ id }) => id === beside && id !== active) : undefined
}

/** Makes a document the active one. When it is the side document, the two change roles. */
export function workIn(doc: Doc): void {
  if (doc === sideDoc() && !app.ui.sidePartner) setSide(app.doc)
  app.setActive(app.docs.indexOf(doc))
}

async function pickSideBySide(): Promise<void> {
  if (sideDoc()) return setSide(null)
  const active = app.doc!
  const others = app.docs.filter(doc => doc !== active).slice(0, MOST_OFFERED)
  if (others.length === 1) return setSide(others[0]!)
  if (others.length) {
    const question = `Which document should sit beside ${active.name}?`
    const choice = await app.ask('Side by side', question, [...others.map(d => d.name), 'Cancel'])
    return setSide(others[choice] ?? null)
  }
  const title = 'Choose the PDF to show beside this one'
  const [path] = await velm.openDialog({ title, filters: PDF_FILTER })
  const opened = path && (await app.openPath(path))
  if (!opened || opened === active) return
  workIn(active)
  setSide(opened)
}

/** The view that was moved to follow the other, and where to: that scroll must not be answered. */
let followed: { view: ViewerCtl; top: number } | undefined

viewScrolled.listen((doc, el) => {
  const side = sideDoc()
  // Under a dialog it isn't the user who scrolls, and the dialog may want each at a place of its own.
  if (!app.ui.sideSync || !side || app.dialogs.length) return
  const leader = ctl(doc)
  const view = ctl(doc === side ? app.doc : doc === app.doc ? side : null)
  // The other half of a split view scrolls by itself.
  if (
    !leader ||
    leader.el !== el ||
    !view ||
    (followed?.view === leader && followed.top === leader.top)
  )
    return
  const range = ({ lay, vh }: ViewerCtl) => Math.max(0, lay.H - vh)
  const top = range(leader) ? Math.round((leader.top / range(leader)) * range(view)) : 0
  if (Math.abs(view.top - top) <= 1) return
  view.scrollTo(top)
  followed = { view, top: view.top }
})

defs([
  {
    id: 'side-by-side',
    label: 'Side by side',
    icon: 'columns-2',
    tab: 'View',
    tip: 'Show two documents next to each other.',
    kw: 'split compare two documents',
    run: pickSideBySide,
    checked: () => !!sideDoc()
  },
  {
    id: 'side-sync',
    label: 'Scroll together',
    icon: 'arrow-up-down',
    tab: 'View',
    tip: 'When two documents are side by side, scroll both at once.',
    run: () => {
      app.ui.sideSync = !app.ui.sideSync
      app.notify()
    },
    checked: () => !!app.ui.sideSync,
    enabled: () => !!sideDoc()
  }
])
