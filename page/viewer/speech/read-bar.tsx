// The bar that floats over the pages while they are read aloud.
import { useEffect, useState } from 'preact/hooks'
import { app, type ReadingState } from '../../core/app'
import { Button, Icon, IconButton } from '../../core/controls'
import { attempt } from '../../core/job'
import { pauseReading, skipSentence, stopReading } from './reading'
import { type Voice, voices } from './voices'
import './read-bar.css'

/**
 * Shows which page is being read and lets the user steer the reading. The buttons act on the
 * current reading in its module, which then sets `app.reading` anew; the bar keeps no pause state
 * of its own. Voice and speed go into the settings instead, and the reading takes them from there
 * at the start of each sentence, so a change is heard from the next one on.
 */
export function ReadBar({ reading: { page, paused } }: { reading: ReadingState }) {
  const [known, setKnown] = useState<Voice[]>([])
  // Asked once, when the bar appears; until the answer comes the list holds just the default
  // entry. `void` keeps the promise from being returned as the effect's cleanup.
  useEffect(() => void attempt(async () => setKnown(await voices())), [])
  const { readVoice, readRate } = app.settings
  const save = (settings: Partial<typeof app.settings>) => attempt(() => app.saveSettings(settings))
  // `map` makes a new array, so sorting leaves the state as it is.
  const names = known.map(({ name }) => name).sort((a, b) => a.localeCompare(b))
  return (
    <div class="read-bar" role="toolbar" aria-label="Reading aloud">
      <span class="read-bar-page">
        <Icon name="volume-2" />
        {`Reading page ${page + 1}`}
      </span>
      <span class="read-bar-buttons">
        <IconButton icon="skip-back" label="Back one sentence" onClick={() => skipSentence(-1)} />
        <Button
          icon={paused ? 'play' : 'pause'}
          label={paused ? 'Resume' : 'Pause'}
          onClick={pauseReading}
        />
        <IconButton icon="skip-forward" label="Next sentence" onClick={() => skipSentence(1)} />
        <Button icon="square" label="Stop" onClick={stopReading} />
      </span>
      <label>
        Voice
        <select value={readVoice} onChange={e => save({ readVoice: e.currentTarget.value })}>
          <option value="">
            {app.info.platform === 'win32' ? 'Windows default voice' : 'Default voice'}
          </option>
          {names.map(name => (
            <option key={name} translate={false}>
              {name}
            </option>
          ))}
        </select>
      </label>
      <label>
        Speed
        <input
          type="range"
          min={0.5}
          max={2}
          step={0.1}
          value={readRate || 1}
          onChange={e => save({ readRate: e.currentTarget.valueAsNumber })}
        />
        <output>{`${(readRate || 1).toFixed(1)}×`}</output>
      </label>
    </div>
  )
}
