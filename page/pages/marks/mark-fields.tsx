// What the dialogs for text marks and for watermarks have in common.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button } from '../../core/controls'
import { Row, Select, TextField } from '../../core/controls/form'
import { rangeFault } from '../../core/controls/page-range'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { type PageSubset, pagesOf } from './mark-specs'
import './mark-dialogs.css'

/** `base` with the entries of `stored` that have the same type: stored records may come from any file. */
export function takeOver<Fields extends object>(base: Fields, stored: unknown): Fields {
  const entries = Object.entries(base).map(([key, value]) => {
    const other = (stored as Record<string, unknown> | null | undefined)?.[key]
    if (typeof value === 'object') return [key, takeOver(value, other)]
    return [key, typeof other === typeof value ? other : value]
  })
  return Object.fromEntries(entries)
}

const SUBSETS = [
  ['all', 'All of them'],
  ['odd', 'Odd pages only'],
  ['even', 'Even pages only']
] as const

interface PageSubsetProps {
  doc: Doc
  value: PageSubset
  onChange: (value: PageSubset) => void
}

export function PageSubsetField({ doc, value, onChange }: PageSubsetProps) {
  return (
    <Row label="Pages">
      <span class="mark-range">
        <TextField
          placeholder="all"
          value={value.range}
          wrong={
            !pagesOf(doc, value) &&
            (rangeFault(value.range, doc.count) || 'None of these pages fits.')
          }
          onChange={range => onChange({ ...value, range })}
        />
      </span>
      <Select
        label="Which of them"
        value={value.subset}
        options={SUBSETS}
        onChange={subset => onChange({ ...value, subset })}
      />
    </Row>
  )
}

interface SavedSettingsProps {
  /** The key among the tool settings. */
  id: string
  current: () => object
  apply: (saved: unknown) => void
}

/** A dialog's choices, kept under names. */
export function SavedSettings({ id, current, apply }: SavedSettingsProps) {
  const [saved, setSaved] = useState(() => app.settings.tools[id] ?? {})
  const [name, setName] = useState('')
  const names = Object.keys(saved)
  const store = (all: typeof saved, chosen: string) => {
    setSaved(all)
    setName(chosen)
    return app.saveSettings({ tools: { ...app.settings.tools, [id]: all } })
  }
  const save = async () => {
    const title = 'Save these settings'
    const typed = (
      await app.prompt(title, 'Name for these settings', name || 'My settings')
    )?.trim()
    if (typed) await store({ ...saved, [typed]: current() }, typed)
  }
  const remove = () => {
    const { [name]: _, ...rest } = saved
    return store(rest, '')
  }
  const none = names.length ? 'Saved settings…' : 'No saved settings yet'
  return (
    <div class="mark-saved">
      <Select
        label="Saved settings"
        value={name}
        disabled={!names.length}
        options={[['', none], ...names.map(one => [one, one] as const)]}
        isName={Boolean}
        onChange={chosen => {
          setName(chosen)
          if (chosen) apply(saved[chosen])
        }}
      />
      <Button label="Save these settings…" onClick={() => attempt(save)} />
      {name && <Button label="Delete" onClick={() => attempt(remove)} />}
    </div>
  )
}

/** Runs a dialog's work while it stays open; after a failure it can be tried again. */
export function useWork(failed: string): [busy: boolean, (work: () => Promise<void>) => void] {
  const [busy, setBusy] = useState(false)
  const run = async (work: () => Promise<void>) => {
    setBusy(true)
    await attempt(work, failed)
    setBusy(false)
  }
  return [busy, run]
}
