// The dialog that chooses a scanner and its settings.
import { useEffect, useState } from 'preact/hooks'
import type { ScannerInfo } from '../../../host/contract'
import { app } from '../../core/app'
import { Button, CheckBox, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { SCAN_PRESETS, type ScanSettings } from './scan-settings'

type SavedPresets = Record<string, ScanSettings>

const COLORS = [
  ['color', 'Color'],
  ['gray', 'Gray'],
  ['bw', 'Black and white']
] as const
const RESOLUTIONS = [
  [150, '150 dpi'],
  [200, '200'],
  [300, '300'],
  [600, '600']
] as const
const SOURCES = [
  ['flatbed', 'The glass'],
  ['feeder', 'The feeder'],
  ['duplex', 'The feeder, both sides']
] as const
const PAPERS = [
  ...['Letter', 'Legal', 'A4', 'A5'].map(name => [name, name] as const),
  ['', 'The size the scanner gives'] as const
]
const AFTERWARDS = [
  ['straight', 'Straighten crooked pages'],
  ['clean', 'Clean up the pages (whiter paper, darker ink, no dark edges or punch holes)'],
  ['dropBlank', 'Drop blank pages (such as empty backs)'],
  ['ocr', 'Make the text searchable (recognize text)']
] as const

export function ScanDialog({ insert, close }: DialogProps<ScanSettings> & { insert?: boolean }) {
  const { scanLast, scanPreset, scanPresets } = app.settings
  const [first] = SCAN_PRESETS
  const [scanners, setScanners] = useState<ScannerInfo[]>()
  const [chosen, setChosen] = useState({
    device: '',
    ...first!.settings,
    ...(scanLast as Partial<ScanSettings>)
  })
  const [preset, setPreset] = useState((scanPreset as string | undefined) ?? first!.id)
  const [saved, setSaved] = useState((scanPresets ?? {}) as SavedPresets)
  const [name, setName] = useState('')
  useEffect(() => {
    velm.scanDevices().then(setScanners, () => setScanners([]))
  }, [])

  // A scanner that is gone shows as "The first scanner found", and has to mean that too.
  const isGone = scanners && !scanners.some(({ id }) => id === chosen.device)
  const settings: ScanSettings = isGone ? { ...chosen, device: '' } : chosen
  const hasOwnWindow = app.info.platform === 'win32'
  const isSaved = Object.hasOwn(saved, preset)

  // The user may have saved settings as "photo". Their names never end in a space.
  const readyId = (id: string) => (Object.hasOwn(saved, id) ? `${id} ` : id)

  const field = <Key extends keyof ScanSettings>(key: Key) => ({
    value: settings[key],
    onChange(value: ScanSettings[Key]) {
      setChosen({ ...chosen, [key]: value })
      if (key !== 'device') setPreset('')
    }
  })
  const choosePreset = (id: string) => {
    const ready = SCAN_PRESETS.find(row => readyId(row.id) === id)?.settings
    setChosen({ ...chosen, ...(Object.hasOwn(saved, id) ? saved[id] : ready) })
    setPreset(id)
  }
  const keep = (presets: SavedPresets, current: string) => {
    setSaved(presets)
    setPreset(current)
    return attempt(() =>
      app.saveSettings({ scanPresets: presets, scanPreset: current, scanLast: settings })
    )
  }
  const save = () => {
    if (name.trim()) keep({ ...saved, [name.trim()]: settings }, name.trim())
    setName('')
  }
  const forget = () => {
    const { [preset]: _, ...others } = saved
    keep(others, '')
  }
  const scan = (driver: boolean) => {
    close({ ...settings, driver })
    return attempt(() => app.saveSettings({ scanLast: settings, scanPreset: preset }))
  }

  return (
    <FormDialog
      title={insert ? 'Add pages from a scanner' : 'Scan to PDF'}
      icon="scan-line"
      size="mid"
      ok="Scan"
      disabled={scanners?.length === 0}
      // Enter in the name's field must not start the scanner.
      onOk={() =>
        document.activeElement?.matches('.text-field') && name.trim() ? save() : scan(false)
      }
      onClose={() => close()}
      extra={
        hasOwnWindow && (
          <span title="Use the scanner's own window and its settings">
            <Button label="Use the scanner's window…" onClick={() => scan(true)} />
          </span>
        )
      }
    >
      <Row label="Scanner">
        {scanners?.length ? (
          <Select
            options={[
              ['', 'The first scanner found'],
              ...scanners.map(({ id, name }) => [id, name] as const)
            ]}
            isName={Boolean}
            {...field('device')}
          />
        ) : (
          <Hint>{scanners ? noScanner(hasOwnWindow) : 'Looking for scanners…'}</Hint>
        )}
      </Row>
      <Row label="Ready-made">
        <select
          aria-label="Settings"
          value={preset}
          onChange={event => choosePreset(event.currentTarget.value)}
        >
          <option value="">My settings below</option>
          {SCAN_PRESETS.map(({ id, label }) => (
            <option key={id} value={readyId(id)}>
              {label}
            </option>
          ))}
          {Object.keys(saved).length > 0 && (
            <optgroup label="Saved">
              {Object.keys(saved).map(id => (
                <option key={id} value={id} translate={false}>
                  {id}
                </option>
              ))}
            </optgroup>
          )}
        </select>
      </Row>
      <Row label="Colors">
        <Segmented options={COLORS} {...field('color')} />
      </Row>
      <Row label="Resolution">
        <Segmented<number> options={RESOLUTIONS} {...field('dpi')} />
      </Row>
      <Row label="Paper from">
        <Segmented options={SOURCES} {...field('source')} />
      </Row>
      <Row label="Page size">
        <Select options={PAPERS} {...field('paper')} />
      </Row>
      <Row label="Afterwards">
        <div class="radio-group">
          {AFTERWARDS.map(([key, label]) => (
            <CheckBox key={key} label={label} {...field(key)} />
          ))}
        </div>
      </Row>
      <Row label="Save these as">
        <TextField
          label="Name for these settings"
          placeholder="A name, such as Receipts"
          value={name}
          onChange={setName}
        />
        <Button label="Save" disabled={!name.trim()} onClick={save} />
        {isSaved && <Button label={`Forget “${preset}”`} onClick={forget} />}
      </Row>
    </FormDialog>
  )
}

function noScanner(hasOwnWindow: boolean): string {
  const other = hasOwnWindow
    ? "or use the scanner's own window"
    : 'and that scanimage (package sane-utils) is installed'
  return `No scanner was found. Check that it is turned on and connected, ${other}.`
}
