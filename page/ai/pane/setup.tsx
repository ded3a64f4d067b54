// The form that sets up the AI helper: the service, its key and its model.
import { useEffect, useRef, useState } from 'preact/hooks'
import type { AiKeyState, AiModelInfo } from '../../../host/contract'
import { app } from '../../core/app'
import { Button, CheckBox, useFieldName } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import { errorText } from '../../core/errors'
import { attempt } from '../../core/job'
import type { AiSettings } from '../../core/settings'
import { velm } from '../../core/velm'
import {
  aiBase,
  forgetKeyCache,
  hasOwnAddress,
  isLocal,
  keyState,
  listModels,
  PRESETS,
  presetOf,
  saveKey,
  serviceName
} from '../services'
import { aiSettings, saveAi } from '../settings'
import './ai.css'

const AMOUNTS = [
  [30_000, 'About 10 pages (cheapest)'],
  [120_000, 'About 40 pages'],
  [300_000, 'About 100 pages'],
  [800_000, 'About 250 pages (costs more)']
] as const

const SERVICES = [['', 'Choose…'], ...PRESETS.map(({ id, label }) => [id, label] as const)] as const

interface AiSetupProps {
  /** Called on every change. */
  changed?: () => void
  /** Makes the form show "Done". */
  done?: () => void
}

export function AiSetup({ changed, done }: AiSetupProps) {
  const settings = aiSettings()
  const preset = presetOf()
  const base = aiBase()
  const place = `${preset?.id}|${base}`
  const shown = useRef(place)
  shown.current = place

  const [key, setKey] = useState('')
  const [saved, setSaved] = useState<AiKeyState>()
  const [listed, setListed] = useState<{ of: string; models: AiModelInfo[] }>()
  const [isBusy, setBusy] = useState(false)
  const [message, setMessage] = useState<{ text: string; isGood?: boolean }>()

  useEffect(() => {
    setMessage(undefined)
    setSaved(undefined)
    void attempt(async () => {
      const state = await keyState(true)
      if (shown.current === place) setSaved(state)
    })
  }, [place])

  const change = (patch: Partial<AiSettings>) => {
    changed?.()
    forgetKeyCache()
    return attempt(() => saveAi(patch))
  }
  /** Runs a request of the form's. What goes wrong shows in its message line. */
  const request = async (work: () => Promise<void>) => {
    setBusy(true)
    try {
      await work()
    } catch (failure) {
      // Of a service that was left meanwhile, nobody wants to hear.
      if (shown.current === place) setMessage({ text: errorText(failure) })
    }
    setBusy(false)
  }
  const list = async () => {
    const models = await listModels()
    if (shown.current !== place) return
    setListed({ of: place, models })
    if (!models.length) setMessage({ text: 'The service listed no models.' })
    else if (!models.some(({ id }) => id === aiSettings().model))
      await change({ model: models[0]!.id })
  }
  const keep = () =>
    request(async () => {
      setSaved(await saveKey(key))
      setKey('')
      setMessage({ text: 'Key saved.', isGood: true })
      changed?.()
      await list()
    })
  const remove = () =>
    request(async () => {
      setSaved(await saveKey(''))
      setListed(undefined)
      setMessage({ text: 'Key removed.', isGood: true })
      changed?.()
    })

  const lacksAddress = !base && hasOwnAddress(preset)
  const models = listed?.of === place ? listed.models : []
  return (
    <div class="form ai-setup">
      <Row label="AI service">
        <Select
          value={preset?.id ?? ''}
          options={SERVICES}
          onChange={id => {
            const { provider = 'anthropic', suggest = '' } = presetOf(id) ?? {}
            return change({ preset: id, provider, base: '', model: suggest })
          }}
        />
      </Row>
      {preset && (
        <Hint>
          {preset.local && !isLocal()
            ? 'This address is not on this computer: what you ask and the document text go there.'
            : preset.note}{' '}
          {preset.site && (
            <button
              type="button"
              class="ai-link"
              onClick={() => attempt(() => velm.openExternal(preset.site!))}
            >
              {`Open ${new URL(preset.site).hostname}`}
            </button>
          )}
        </Hint>
      )}
      {hasOwnAddress(preset) && (
        <Row label="Server address">
          <TypedField
            value={base}
            placeholder="https://…/v1"
            onChange={typed => change({ base: typed === preset!.base ? '' : typed })}
          />
        </Row>
      )}
      {preset?.needsKey && (
        <>
          <Row label="Your key">
            <input
              type="password"
              class="text-field"
              aria-label="Your key"
              autocomplete="off"
              spellcheck={false}
              placeholder={saved?.saved ? 'A key is saved (type to replace it)' : 'Paste your key'}
              value={key}
              onInput={event => setKey(event.currentTarget.value)}
              onKeyDown={event => {
                if (event.key !== 'Enter' || !key.trim() || isBusy) return
                event.preventDefault()
                void keep()
              }}
            />
            <Button label="Save" disabled={!key.trim() || isBusy || lacksAddress} onClick={keep} />
            {saved?.saved && <Button label="Remove" disabled={isBusy} onClick={remove} />}
          </Row>
          {saved && !lacksAddress && <Hint>{keyNote(saved)}</Hint>}
        </>
      )}
      {preset && (
        <Row label="Model">
          {models.length ? (
            <Select
              value={settings.model}
              options={models.map(({ id, name }) => [id, name === id ? id : `${name} (${id})`])}
              isName={Boolean}
              onChange={model => change({ model })}
            />
          ) : (
            <TypedField
              value={settings.model}
              placeholder="Model name"
              onChange={model => change({ model })}
            />
          )}
          <Button
            label={isBusy ? 'Loading…' : 'List models'}
            disabled={isBusy || lacksAddress || (preset.needsKey && !saved?.saved)}
            onClick={() => request(list)}
          />
        </Row>
      )}
      {message && (
        <p class={message.isGood ? 'ai-good' : 'form-hint form-wrong'} role="status">
          {message.text}
        </p>
      )}
      <Row label="Most text to send at once">
        <Select
          value={settings.maxChars}
          options={AMOUNTS}
          onChange={maxChars => change({ maxChars })}
        />
      </Row>
      <CheckBox
        label="Ask before sending text to an online AI service"
        value={settings.ask !== false}
        onChange={ask => change({ ask })}
      />
      {done && (
        <div class="ai-done">
          <Button label="Done" kind="main" onClick={done} />
        </div>
      )}
    </div>
  )
}

function keyNote({ saved, encrypted, canEncrypt }: AiKeyState): string {
  const account = app.info.platform === 'win32' ? 'your Windows account' : 'your account'
  const where = !saved
    ? 'No key saved yet.'
    : encrypted
      ? `Your key is saved on this computer, locked to ${account}.`
      : canEncrypt
        ? 'Your key is not encrypted. Save it again to lock it to your account.'
        : 'This system offers no way to encrypt your key, so Vellumora forgets it when it closes.'
  return `${where} It is only ever sent to ${serviceName().replace(/ \(.*\)$/, '')}.`
}

interface TypedFieldProps {
  value: string
  placeholder: string
  onChange: (text: string) => unknown
}

/** Reports its text when the user has finished it. Until then no redraw may take it away. */
function TypedField({ value, placeholder, onChange }: TypedFieldProps) {
  const [typed, setTyped] = useState<string>()
  return (
    <input
      type="text"
      class="text-field"
      aria-label={useFieldName()}
      spellcheck={false}
      placeholder={placeholder}
      value={typed ?? value}
      onInput={event => setTyped(event.currentTarget.value)}
      onChange={event => onChange(event.currentTarget.value.trim())}
      onBlur={() => setTyped(undefined)}
    />
  )
}
