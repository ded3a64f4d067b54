// A labelled group of ribbon buttons, which folds into one button when the window is narrow.
import {
  type ComponentChildren,
  isValidElement,
  type RefObject,
  toChildArray,
  type VNode
} from 'preact'
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { onEscape } from './escape'
import { useFocusReturn } from './focus'
import type { IconName } from './icons'
import { onPressOutside } from './press-outside'
import { BigButton } from './ribbon-button'
import './ribbon-group.css'

/** Which groups fold, and the numbers that the groups take as they are drawn. */
const folding = { folded: new Set<number>(), next: 0, pass: 0 }

/** Call before each drawing of a ribbon body: groups are numbered from 0 in drawing order. */
export function startRibbonPass(folded: ReadonlySet<number>): void {
  folding.folded = new Set(folded)
  folding.next = 0
  folding.pass++
}

interface RibbonGroupProps {
  label: string
  children: ComponentChildren
}

export function RibbonGroup({ label, children }: RibbonGroupProps) {
  const own = useRef({ pass: -1, number: 0 })
  if (own.current.pass !== folding.pass)
    own.current = { pass: folding.pass, number: folding.next++ }
  if (folding.folded.has(own.current.number))
    return <FoldedGroup label={label}>{children}</FoldedGroup>
  return (
    <section class="ribbon-group" aria-label={label}>
      <GroupBody label={label}>{children}</GroupBody>
    </section>
  )
}

/** Small buttons, one under the other. */
export function RibbonColumn({ children }: { children: ComponentChildren }) {
  return <div class="ribbon-column">{children}</div>
}

function GroupBody({ label, children }: RibbonGroupProps) {
  return (
    <>
      <div class="ribbon-group-items">{children}</div>
      <div class="ribbon-group-label" aria-hidden="true">
        {label}
      </div>
    </>
  )
}

function FoldedGroup({ label, children }: RibbonGroupProps) {
  const group = useRef<HTMLElement>(null)
  const [open, setOpen] = useState(false)
  return (
    <section class="ribbon-group ribbon-group-folded" aria-label={label} ref={group}>
      <div class="ribbon-group-items">
        <BigButton
          icon={firstIcon(children) ?? 'ellipsis'}
          label={label}
          onClick={() => setOpen(!open)}
          expanded={open}
        />
      </div>
      {open && (
        <FlyOut group={group} label={label} onClose={() => setOpen(false)}>
          {children}
        </FlyOut>
      )}
    </section>
  )
}

interface FlyOutProps extends RibbonGroupProps {
  group: RefObject<HTMLElement | null>
  onClose: () => void
}

/** What a folded group holds, under its button. */
function FlyOut({ group, label, onClose, children }: FlyOutProps) {
  const fly = useRef<HTMLDivElement>(null)
  useFocusReturn()

  useLayoutEffect(() => {
    const el = fly.current!
    const button = group.current!.querySelector('button')!.getBoundingClientRect()
    const right = window.innerWidth - Math.max(420, el.offsetWidth + 4)
    el.style.left = `${Math.max(4, Math.min(button.left, right))}px`
    el.style.top = `${button.bottom + 2}px`
  }, [group])

  useLayoutEffect(() => {
    fly.current?.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true })
    const inside = (target: Node) => !!group.current?.contains(target)
    const releases = [onPressOutside(inside, onClose), onEscape(onClose)]
    return () => {
      for (const release of releases) release()
    }
  }, [])

  const clicked = (event: MouseEvent) => {
    const target = event.target as Element
    if (target.closest('button') && !target.closest('select, input')) setTimeout(onClose)
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: clicks rise here from real buttons
    // biome-ignore lint/a11y/noStaticElementInteractions: as above
    <div class="ribbon-fly" ref={fly} onClick={clicked}>
      <GroupBody label={label}>{children}</GroupBody>
    </div>
  )
}

/** The first icon named among the items, searched through each item's contents in order. */
export function firstIcon(items: ComponentChildren): IconName | null {
  for (const item of toChildArray(items)) {
    if (!isValidElement(item)) continue
    const props = (item as VNode<{ icon?: IconName }>).props
    const icon = props.icon ?? firstIcon(props.children)
    if (icon) return icon
  }
  return null
}
