// The tabs at the top of a dialog.
import { useRef } from 'preact/hooks'
import './tab-list.css'

interface TabListProps<Tab extends string> {
  /** The labels, in order. */
  tabs: Partial<Record<Tab, string>>
  /**
   * The chosen one, kept by the parent: `onChoose` must bring a new value back here.
   */
  tab: Tab
  onChoose: (tab: Tab) => void
}

export function TabList<Tab extends string>({ tabs, tab, onChoose }: TabListProps<Tab>) {
  const ids = Object.keys(tabs) as Tab[]
  const list = useRef<HTMLDivElement>(null)
  const move = (event: KeyboardEvent) => {
    const at = ids.indexOf(tab)
    const to = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 }[event.key]
    if (to === undefined) return
    event.preventDefault()
    // Wraps at both ends: with 4 tabs, left from the first gives -1 and so 3, right from the last
    // 4 and so 0. End's -1 becomes 3 too.
    const index = (to + ids.length) % ids.length
    onChoose(ids[index]!)
    // The buttons stand in the order of `ids`, so the index fits both.
    list.current?.querySelectorAll('button')[index]?.focus()
  }
  return (
    <div class="tab-list" role="tablist" ref={list} onKeyDown={move}>
      {ids.map(id => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === tab}
          tabIndex={id === tab ? 0 : -1}
          onClick={() => onChoose(id)}
        >
          {tabs[id]}
        </button>
      ))}
    </div>
  )
}
