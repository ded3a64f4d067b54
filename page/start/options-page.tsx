// How the window looks, and which buttons stand in its title bar.
import type { Settings } from '../core/app'
import { app } from '../core/app'
import { CMDS, cmd } from '../core/commands'
import { CheckBox, Segmented } from '../core/controls'
import './options-page.css'

const THEMES = [
  ['light', 'Light'],
  ['dark', 'Dark'],
  ['contrast', 'High contrast'],
  ['system', 'As the system']
] as const
const SIZES = [
  [1, '100%'],
  [1.15, '115%'],
  [1.3, '130%'],
  [1.5, '150%']
] as const
/** Offered for the title bar beside those that are there already. */
const QUICK = [
  'open',
  'save',
  'save-as',
  'undo',
  'redo',
  'print',
  'email',
  'find',
  'zoom-in',
  'zoom-out'
]

export function OptionsPage() {
  const { theme, uiScale = 1, quickAccess, calm = false } = app.settings
  const offered = [...new Set([...QUICK, ...quickAccess])].filter(id => CMDS.has(id))
  const toggle = (id: string, on: boolean) =>
    save({ quickAccess: on ? [...quickAccess, id] : quickAccess.filter(other => other !== id) })
  return (
    <div class="options">
      <section>
        <h2>Look</h2>
        <div class="options-choice">
          <span>Theme</span>
          <Segmented
            label="Theme"
            value={theme}
            options={THEMES}
            onChange={it => save({ theme: it })}
          />
          <span>Size</span>
          <Segmented
            label="Size of the interface"
            value={uiScale}
            options={SIZES}
            onChange={it => save({ uiScale: it })}
          />
        </div>
        <CheckBox label="Less motion" value={calm} onChange={it => save({ calm: it })} />
      </section>
      <section>
        <h2>Quick Access Toolbar</h2>
        {offered.map(id => (
          <CheckBox
            key={id}
            label={cmd(id)!.label}
            value={quickAccess.includes(id)}
            onChange={on => toggle(id, on)}
          />
        ))}
      </section>
    </div>
  )
}

async function save(patch: Partial<Settings>) {
  try {
    await app.saveSettings(patch)
  } catch (error) {
    app.error(error)
  }
}
