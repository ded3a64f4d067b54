// The root of the page's interface: it arranges everything that a window shows.
import { useLayoutEffect } from 'preact/hooks'
import { Backstage } from '../backstage/backstage'
import { StartPage } from '../backstage/start-page'
import { app } from '../core/app'
import { ColorPopover, ContextMenu, IconButton, Tooltip } from '../core/controls'
import { DialogHost } from '../core/dialogs'
import type { Doc } from '../core/document/doc'
import { shownXfa } from '../core/document/file-pages'
import { lazy } from '../core/lazy'
import { useRedraw } from '../core/redraw'
import { LeftPane, PaneRail } from '../viewer/panes/panes'
import { setSide, sideDoc, workIn } from '../viewer/side-by-side'
import { DocViews } from '../viewer/split/doc-views'
import { currentTool } from '../viewer/tools/tools'
import { DocTabs } from './bars/doc-tabs'
import { FindBar } from './bars/find-bar'
import { MessageBar } from './bars/message-bar'
import { BusyBox, Notices } from './bars/notices'
import { StatusBar } from './bars/status-bar'
import { TitleBar } from './bars/title-bar'
import { ToolHint } from './bars/tool-hint'
import { DropCover } from './file-drop'
import { KeyTipLayer } from './ribbon/key-tips'
import { Ribbon } from './ribbon/ribbon'
import './tokens.css'
import './base.css'
import './window.css'

/**
 * Composes the whole window from the shared app object, which holds the documents, the current one
 * and the interface state. AppWindow subscribes to that object and reads it again at each redraw,
 * so a change made elsewhere shows once the subscription calls back. It gives every open document
 * a DocColumn and lets the mode flags decide which bars, panes and overlays surround them. The
 * views declared here import their modules inside functions, so that code is not fetched merely
 * because this module loads.
 */
const AiPane = lazy(async () => (await import('../ai/pane/ai-pane')).AiPane)
const EditBar = lazy(async () => (await import('../edit/bar/edit-bar')).EditBar)
const ReadBar = lazy(async () => (await import('../viewer/speech/read-bar')).ReadBar)
const PresentExtras = lazy(
  async () => (await import('../viewer/presenting/present-extras')).PresentExtras
)
const ReadingView = lazy(async () => (await import('../viewer/reading/reading-view')).ReadingView)
const Loupe = lazy(async () => (await import('../viewer/reading/loupe')).Loupe)
const PanZoom = lazy(async () => (await import('../viewer/reading/pan-zoom')).PanZoom)
const XfaView = lazy(async () => (await import('../forms/xfa/xfa-view')).XfaView)
const OrganizeView = lazy(
  async () => (await import('../pages/organize/organize-view')).OrganizeView
)

export function AppWindow() {
  const redraw = useRedraw()
  // The empty list subscribes once for each mounting. What onUI returns goes to Preact as the
  // effect's cleanup, so braces around the call would lose it.
  useLayoutEffect(() => app.onUI(redraw), [])
  const { doc, ui } = app
  // What lies under a dialog or a long task takes neither the pointer nor the keyboard.
  const covered = app.dialogs.length > 0 || !!app.busy
  // While the organizer is open the left pane gives way, but the rail beside it stays. Presenting
  // wins over organizing.
  const organizing = doc && ui.organize && !ui.presenting
  // Both modes drop the ribbon, tabs, panes and status bar. They differ in the title bar, which
  // read mode keeps and presenting removes.
  const onlyPages = ui.readMode || ui.presenting
  return (
    <>
      <div class="window" inert={covered}>
        {!ui.presenting && <TitleBar />}
        {!onlyPages && <Ribbon />}
        {!onlyPages && <DocTabs />}
        <main class="work-area">
          {doc && !onlyPages && <PaneRail doc={doc} />}
          {doc && !onlyPages && ui.leftPane && !organizing && <LeftPane doc={doc} />}
          <div class="columns">
            {app.docs.map(shown => (
              <DocColumn key={shown.id} doc={shown} active={shown === doc} />
            ))}
            {!doc && !app.starting && <StartPage />}
            {organizing && <OrganizeView doc={doc} />}
          </div>
          {doc && !onlyPages && ui.aiPane && <AiPane doc={doc} />}
          {doc && hasPanZoom(doc) && <PanZoom doc={doc} />}
          {app.reading && <ReadBar reading={app.reading} />}
        </main>
        {!onlyPages && <StatusBar />}
        {ui.presenting && <PresentExtras />}
        {ui.loupe && <Loupe />}
        <KeyTipLayer />
        {ui.backstage && <Backstage />}
      </div>
      <DialogHost />
      <ContextMenu />
      <ColorPopover />
      <Tooltip />
      <Notices />
      <BusyBox />
      <DropCover />
    </>
  )
}

/** Where its box would have no pages to move over, the window waits. */
function hasPanZoom(doc: Doc): boolean {
  // Reflow holds the id of the document being reflowed, not a flag: with reflow at another
  // document's id the box still shows here. The setting itself is left untouched, so the box
  // returns when the hindrance ends.
  const { panzoom, presenting, reflow, organize } = app.ui
  return !!panzoom && !presenting && !organize && reflow !== doc.id && !shownXfa(doc)
}

/** A document's messages, its pages and what floats over them. Each stays where it was left. */
function DocColumn({ doc, active }: { doc: Doc; active: boolean }) {
  const { presenting } = app.ui
  // Presenting leaves no side document, so a second column disappears for that time without the
  // pairing being ended.
  const side = presenting ? undefined : sideDoc()
  // With A, B and C open, A active and B at its side, A and B are visible. C stays mounted but
  // hidden, which is how its view keeps its state until it is chosen again.
  const isShown = active || doc === side
  // With two columns visible, just the active one carries the message and edit bars.
  const hasBars = active && !presenting
  return (
    <section
      class="doc-column"
      hidden={!isShown}
      data-doc={doc.id}
      onPointerDownCapture={({ target }) => {
        // The capture phase makes this document the active one before the pressed element handles
        // the event, so a tool already works on the right document. The close button is excepted,
        // because ending side by side must not first switch documents.
        if (!active && !(target as Element).closest('.doc-name button')) workIn(doc)
      }}
    >
      {side && isShown && (
        <div class="doc-name" translate={false} data-active={active} title={doc.path ?? doc.name}>
          <span>
            {doc.name}
            {!active && <span translate> (click to work in it)</span>}
          </span>
          {!active && (
            <IconButton icon="x" label="End side by side" onClick={() => setSide(null)} />
          )}
        </div>
      )}
      {hasBars && <MessageBar doc={doc} />}
      {hasBars && currentTool()?.bar && <EditBar doc={doc} />}
      <div class="viewer-box">
        {shownXfa(doc) ? (
          <XfaView doc={doc} active={active} />
        ) : (
          <DocViews doc={doc} active={active} />
        )}
        {app.ui.reflow === doc.id && !presenting && <ReadingView doc={doc} />}
        {active && app.ui.find && <FindBar key={doc.id} doc={doc} />}
        {hasBars && app.ui.readMode && <ToolHint floats />}
      </div>
    </section>
  )
}
