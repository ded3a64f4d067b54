// The ribbon's buttons, each drawn from the row of its command.
import { app } from '../../core/app'
import { type CommandDef, can, cmd, on, run } from '../../core/commands'
import { BigButton, type MenuItem, SmallButton } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'

// These are plain functions, not components: a folded group looks for an icon among its items.

/** A double click runs the command twice and locks a comment tool. */
function click(id: string) {
  return (event: MouseEvent) => run(id, { lock: event.detail === 2 })
}

function shared(id: string, row: CommandDef, label = row.label) {
  return {
    id,
    label,
    tip: row.tip,
    keys: row.keys,
    // Only commands with an on state are drawn as switches.
    on: row.checked && on(id),
    disabled: !can(id),
    onClick: click(id)
  }
}

export function bigCommandButton(id: string, label?: string) {
  const row = cmd(id)
  return row && <BigButton key={id} icon={row.icon ?? 'file'} {...shared(id, row, label)} />
}

export function smallCommandButton(id: string, label?: string) {
  const row = cmd(id)
  return row && <SmallButton key={id} icon={row.icon} {...shared(id, row, label)} />
}

/** Menu rows of commands; "-" is a separator. */
function commandItems(ids: string[]): MenuItem[] {
  return ids.map(id => {
    const row = cmd(id)
    if (!row) return { sep: true }
    return {
      label: row.label,
      icon: row.icon,
      keys: row.keys,
      disabled: !can(id),
      checked: row.checked && on(id),
      run: () => run(id)
    }
  })
}

export function smallMenuButton(icon: IconName, label: string, ids: string[], tip?: string) {
  return <SmallButton key={label} {...menuButton(icon, label, ids, tip)} />
}

export function bigMenuButton(icon: IconName, label: string, ids: string[], tip?: string) {
  return <BigButton key={label} {...menuButton(icon, label, ids, tip)} />
}

function menuButton(icon: IconName, label: string, ids: string[], tip?: string) {
  return { icon, label, tip, disabled: !app.doc, menu: () => commandItems(ids) }
}
