// The band of command buttons under the title bar: a strip of tabs, and the groups of the chosen one.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { formatTabLabel } from '../../comments/tools/format-title'
import { app } from '../../core/app'
import { cmd, run } from '../../core/commands'
import {
  Icon,
  type MenuItem,
  marks,
  onPressOutside,
  RibbonColumn,
  RibbonGroup,
  StripEnds,
  scrollAcross,
  startRibbonPass,
  useFocusReturn
} from '../../core/controls'
import { lazy } from '../../core/lazy'
import { keyTipsOn, moveKeyTips } from './key-tips'
import {
  bigCommandButton,
  bigMenuButton,
  smallCommandButton,
  smallMenuButton
} from './ribbon-buttons'
import { useFolding } from './ribbon-folding'
import {
  FULL_RIBBON,
  type RibbonGroupRow,
  type RibbonItem,
  SIMPLE_RIBBON,
  SIMPLE_TABS,
  TABS,
  type TabId
} from './ribbon-layout'
import './ribbon.css'

export { TABS } from './ribbon-layout'

/**
 * The import runs only when the loader is called, so the format tab's code isn't loaded along with
 * the ribbon.
 */
const FormatTab = lazy(async () => (await import('../../comments/tools/format-tab')).FormatTab)

/**
 * The answer changes with the simple mode setting, so ask again at each draw and don't keep it.
 */
function tabsNow(): [id: TabId, title: string][] {
  return app.settings.simple ? SIMPLE_TABS : TABS
}

/** The tab that shows; `app.ui.tab` may name one that isn't there now. */
export function shownTab(): TabId | 'format' {
  const { tab } = app.ui
  // The format tab counts only while it has a title. Any other tab missing from the present list
  // falls back to Home, but `app.ui.tab` stays as it was, so the tab returns as soon as it is
  // available again.
  if (tab === 'format' && formatTabLabel()) return 'format'
  return tabsNow().find(([id]) => id === tab)?.[0] ?? 'home'
}

/** Shows only the tabs, or everything again; the next start knows it. */
export function toggleRibbon(): Promise<void> {
  // The switch and the redraw come before saving, so the ribbon doesn't wait for the settings to
  // be written. The promise is that of the save.
  app.ui.collapsed = !app.ui.collapsed
  app.notify()
  return app.saveSettings({ ribbonCollapsed: app.ui.collapsed })
}

/**
 * The width is 0 until the observer first reports, which it does soon after it starts observing.
 * The caller must put `element` on a node that is there from the first draw.
 */
function useWidth() {
  const element = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    // Rounding spares redraws for fractions of a pixel: 800.2 and 800.4 both give 800.
    const observer = new ResizeObserver(([entry]) => setWidth(Math.round(entry!.contentRect.width)))
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [])
  return { element, width }
}

export function Ribbon() {
  const { element, width } = useWidth()
  // While only the tabs show, a click on one shows its body for a moment.
  const [peek, setPeek] = useState(false)
  const { collapsed } = app.ui
  const tab = shownTab()
  // `peek` matters only while the ribbon is collapsed; pinned open, the body shows anyway and
  // needs no closing.
  const peeking = collapsed && peek

  useEffect(() => {
    if (!peeking) return
    const inside = (target: Node) => !!element.current?.contains(target)
    const release = onPressOutside(inside, () => setPeek(false))
    // Listening in the capture phase hears Escape even if something deeper in the page stops it.
    // The timeout lets the other handlers of the key finish first; if letters still show after
    // that, the body stays open.
    const escaped = (event: KeyboardEvent) => {
      // The first Escape may only bring back the letters of the tabs.
      if (event.key === 'Escape') setTimeout(() => keyTipsOn() || setPeek(false))
    }
    window.addEventListener('keydown', escaped, true)
    return () => {
      release()
      window.removeEventListener('keydown', escaped, true)
    }
  }, [peeking, element])

  const choose = (id: string) => {
    // This must come before `app.ui.tab` changes, as it compares with the old tab. With Home open,
    // a click on Home gives false and closes the body, while a click on Edit gives true and keeps
    // it open. With the body closed, any tab opens it.
    if (collapsed) setPeek(!peek || id !== app.ui.tab)
    app.ui.tab = id
    app.notify()
  }
  // Ending the peek first keeps a leftover one from showing the body when the ribbon is collapsed
  // again.
  const toggle = () => {
    setPeek(false)
    return toggleRibbon()
  }
  const clickedInBody = (event: MouseEvent) => {
    // The button of a folded group opens more buttons in the body.
    const opens = (event.target as Element).closest('[aria-expanded]')
    // The short delay lets the click run its course before the button it came from is taken out of
    // the page.
    if (peeking && !opens) setTimeout(() => setPeek(false), 10)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu's items are in the File view too
    <div
      class={peeking ? 'ribbon ribbon-peek' : 'ribbon'}
      ref={element}
      onContextMenu={ribbonMenu}
      onMouseLeave={() => peek && setPeek(false)}
    >
      <div class="ribbon-strip">
        <button
          type="button"
          class="ribbon-file"
          data-tab="file"
          onClick={() => {
            // File is no tab of the strip: it opens the backstage and leaves the chosen tab alone.
            app.ui.backstage = 'home'
            app.notify()
          }}
        >
          File
        </button>
        <TabList tab={tab} onChoose={choose} onToggle={toggle} />
        <ModeSwitch />
        <CollapseButton onToggle={toggle} />
      </div>
      {(!collapsed || peek) && (
        // biome-ignore lint/a11y/useKeyWithClickEvents: clicks rise here from real buttons
        // biome-ignore lint/a11y/noStaticElementInteractions: as above
        <div class="ribbon-place" onClick={clickedInBody}>
          <Body tab={tab} width={width} />
        </div>
      )}
    </div>
  )
}

interface TabListProps {
  tab: string
  onChoose: (id: string) => void
  onToggle: () => void
}

function TabList({ tab, onChoose, onToggle }: TabListProps) {
  const title = formatTabLabel()
  // The copy matters: pushing the format tab onto the shared list would add it again at every
  // draw.
  const tabs: [id: string, title: string][] = [...tabsNow()]
  if (title) tabs.push(['format', title])
  const list = useRef<HTMLDivElement>(null)
  // In a very narrow window the strip scrolls.
  useLayoutEffect(() => {
    // With 'nearest', a tab that is already in view doesn't move the strip.
    const shown = list.current?.querySelector('[aria-selected="true"]')
    shown?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [tab])

  const moved = (event: KeyboardEvent) => {
    const at = tabs.findIndex(([id]) => id === tab)
    // Home and End here are the keys. The numbers may lie one step outside the list and are
    // wrapped below; any other key gives undefined.
    const to = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key]
    const list = event.currentTarget as HTMLElement
    if (to !== undefined) {
      // Adding the length before the remainder wraps both ends. With six tabs, End gives (-1 + 6)
      // % 6 = 5, and ArrowRight on the last gives (6 + 6) % 6 = 0. The strip's children must be
      // the tabs alone, in the order of `tabs`, for the index to fit.
      const next = list.children[(to + tabs.length) % tabs.length] as HTMLElement
      next.focus()
      // The click goes through the tab's own handler, so arrow keys choose a tab just as the mouse
      // does.
      next.click()
    } else if (event.key === 'ArrowDown')
      list.closest('.ribbon')?.querySelector<HTMLElement>('.ribbon-body button:enabled')?.focus()
    else return
    // Only keys handled above get here; the rest, such as Tab, keep their usual effect.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      class="ribbon-tabs"
      role="tablist"
      aria-label="Ribbon"
      ref={list}
      onKeyDown={moved}
      onWheel={scrollAcross}
    >
      {tabs.map(([id, label]) => (
        <button
          key={id}
          type="button"
          role="tab"
          class={id === 'format' ? 'ribbon-tab ribbon-tab-format' : 'ribbon-tab'}
          data-tab={id}
          aria-selected={id === tab}
          tabIndex={id === tab ? 0 : -1}
          onClick={() => onChoose(id)}
          onDblClick={onToggle}
        >
          {label}
        </button>
      ))}
    </div>
  )
}

function ModeSwitch() {
  // The label names what a click will bring, not the mode that is on.
  const { simple } = app.settings
  const label = simple ? 'All buttons' : 'Fewer buttons'
  const tip = simple ? 'Show every button again' : 'Show only the everyday buttons'
  return (
    <button
      type="button"
      class="ribbon-mode"
      onClick={() => run('simple-mode')}
      {...marks(label, { tip, id: 'simple-mode' })}
    >
      {label}
    </button>
  )
}

function CollapseButton({ onToggle }: { onToggle: () => void }) {
  // A peek doesn't count as expanded here: the button speaks of the pinned state alone.
  const { collapsed } = app.ui
  const tip = collapsed ? 'Pin the ribbon open' : 'Collapse the ribbon (Ctrl+F1)'
  return (
    <button
      type="button"
      class="ribbon-fold"
      aria-label={tip}
      aria-expanded={!collapsed}
      onClick={onToggle}
      {...marks(tip, {})}
    >
      <Icon name={collapsed ? 'chevron-down' : 'chevron-up'} />
    </button>
  )
}

function Body({ tab, width }: { tab: TabId | 'format'; width: number }) {
  const { simple, uiScale } = app.settings
  // Set once the words of another language are there.
  const { lang } = document.documentElement
  // One string holds what the folding depends on, so two draws can be compared by value. Anything
  // new that changes the width of the buttons belongs in it too.
  const drawnFor = [width, tab, formatTabLabel(), simple, uiScale, lang].join('|')
  const { body, folded } = useFolding(drawnFor)
  // Closing it for one command must not leave the keyboard nowhere.
  useFocusReturn()
  // A layout effect runs once the new buttons are in the page but before they are painted, so the
  // letters can follow them without a visible jump.
  useLayoutEffect(moveKeyTips, [folded, tab])
  // This is called while drawing, before the groups below are drawn. In an effect it would come
  // too late for them.
  startRibbonPass(folded)
  // The tab as key gives each one a fresh body element, so the scroll position of one isn't
  // carried over to the next.
  return (
    <>
      <div
        class="ribbon-body"
        role="tabpanel"
        aria-label={tabsNow().find(([id]) => id === tab)?.[1] ?? formatTabLabel()}
        key={tab}
        ref={body}
        onWheel={scrollAcross}
      >
        {tab === 'format' ? (
          <FormatTab />
        ) : (
          (simple ? SIMPLE_RIBBON : FULL_RIBBON)[tab]?.map(drawGroup)
        )}
      </div>
      <StripEnds strip={body} drawn={folded} />
    </>
  )
}

/**
 * An item that is itself a list becomes a column of small buttons; one that stands alone becomes a
 * big button.
 */
function drawGroup({ label, items }: RibbonGroupRow) {
  return (
    <RibbonGroup key={label} label={label}>
      {items.map((item, at) =>
        Array.isArray(item) ? (
          <RibbonColumn key={at}>{item.map(smallItem)}</RibbonColumn>
        ) : (
          bigItem(item)
        )
      )}
    </RibbonGroup>
  )
}

/**
 * A plain string is a command's id, an object with `id` gives that command another label, and what
 * remains is a menu of several commands.
 */
function bigItem(item: RibbonItem) {
  if (typeof item === 'string') return bigCommandButton(item)
  if ('id' in item) return bigCommandButton(item.id, item.label)
  return bigMenuButton(item.icon, item.menu, item.ids, item.tip)
}

/**
 * The cases are those of `bigItem`, so a new kind of item has to be added to both.
 */
function smallItem(item: RibbonItem) {
  if (typeof item === 'string') return smallCommandButton(item)
  if ('id' in item) return smallCommandButton(item.id, item.label)
  return smallMenuButton(item.icon, item.menu, item.ids, item.tip)
}

/** The menu of a right click on the ribbon or on a quick access button. */
export function ribbonMenu(event: MouseEvent): void {
  event.preventDefault()
  // The click may land on an icon inside the button, so the search goes upwards. Beside the
  // buttons it finds nothing, and the menu then has only its general entries.
  const id = (event.target as Element).closest<HTMLElement>('[data-cmd]')?.dataset.cmd
  app.openMenu(event.clientX, event.clientY, [
    ...(id && cmd(id) ? quickAccessItems(id) : []),
    {
      label: 'Customize Quick Access Toolbar…',
      icon: 'settings',
      run: () => run('options')
    },
    {
      label: app.ui.collapsed ? 'Pin the ribbon open' : 'Collapse the ribbon',
      icon: app.ui.collapsed ? 'pin' : 'chevron-up',
      run: toggleRibbon
    }
  ])
}

function quickAccessItems(id: string): MenuItem[] {
  const { quickAccess } = app.settings
  // Whether the command is there is settled when the menu opens, and both the label and the action
  // follow from it.
  const there = quickAccess.includes(id)
  return [
    {
      label: there ? 'Remove from Quick Access Toolbar' : 'Add to Quick Access Toolbar',
      icon: there ? 'minus' : 'plus',
      // Both ways build a new list and leave the one in the settings untouched. Removing 'b' from
      // ['a', 'b'] saves ['a']; adding 'c' saves ['a', 'b', 'c'], with the new one last.
      run: () =>
        app.saveSettings({
          quickAccess: there ? quickAccess.filter(other => other !== id) : [...quickAccess, id]
        })
    },
    { sep: true }
  ]
}
