// A line of a check's or a copy's report: a sign for its kind, its sentence and maybe buttons.
import type { ComponentChildren } from 'preact'
import { Icon } from '../../core/controls'
import './findings.css'

const KINDS = {
  error: { icon: 'circle-x', label: 'Problem' },
  warn: { icon: 'triangle-alert', label: 'Warning' },
  info: { icon: 'info', label: 'Note' },
  ok: { icon: 'check', label: 'Done' }
} as const

interface FindingProps {
  kind: keyof typeof KINDS
  text: string
  children?: ComponentChildren
}

export function Finding({ kind, text, children }: FindingProps) {
  return (
    <li class="finding" data-kind={kind}>
      <span class="finding-sign" role="img" aria-label={KINDS[kind].label}>
        <Icon name={KINDS[kind].icon} />
      </span>
      <span class="finding-text">{text}</span>
      {children}
    </li>
  )
}
