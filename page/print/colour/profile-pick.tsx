// The choices that the colour and print-shop dialogs share: the CMYK profile and the rendering intent.
import { useEffect, useState } from 'preact/hooks'
import type { Intent } from '../../../common/icc/profile'
import { Hint, Select } from '../../core/controls/form'
import { sentenceOf } from '../../core/errors'
import { attempt } from '../../core/job'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { cmykProfile, colorSettings, rememberProfile } from './profiles'
import './profile-pick.css'

const BUILT_IN = ''
/** No path can be this. */
const CHOOSE = '*'

interface ProfilePickProps {
  /** Null for the built-in profile. */
  path: string | null
  onChange: (path: string | null) => void
}

export function ProfilePick({ path, onChange }: ProfilePickProps) {
  const [about, setAbout] = useState({ text: '', wrong: false })
  const [isChoosing, setChoosing] = useState(false)
  useEffect(() => {
    let isCurrent = true
    cmykProfile(path).then(
      ({ name }) => isCurrent && setAbout({ text: name, wrong: false }),
      failure => isCurrent && setAbout({ text: sentenceOf(failure), wrong: true })
    )
    return () => {
      isCurrent = false
    }
  }, [path])

  const pick = async (value: string) => {
    if (value !== CHOOSE) return onChange(value || null)
    if (isChoosing) return
    setChoosing(true)
    await attempt(() => chooseProfile(onChange), 'That profile cannot be used.')
    setChoosing(false)
  }
  const paths = new Set([...colorSettings().recentProfiles, ...(path ? [path] : [])])
  return (
    <div class="profile-pick">
      <Select
        label="Print color profile"
        value={isChoosing ? CHOOSE : (path ?? BUILT_IN)}
        options={[
          [BUILT_IN, 'Tindlecraft Coated (built in, ISO 12647-2 coated paper)'],
          ...Array.from(paths, one => [one, basename(one)] as const),
          [CHOOSE, 'Choose a profile file…']
        ]}
        isName={one => paths.has(one)}
        onChange={pick}
      />
      {/* The list already has the name of the built-in one. */}
      {(path || about.wrong) && (
        <Hint wrong={about.wrong}>
          {/* The profile's own description, unless it can't be used. */}
          <span translate={!!about.wrong}>{about.text}</span>
        </Hint>
      )}
    </div>
  )
}

async function chooseProfile(onChosen: (path: string) => void): Promise<void> {
  const [path] = await velm.openDialog({
    title: 'Choose a CMYK color profile',
    filters: [{ name: 'Color profiles', extensions: ['icc', 'icm'] }]
  })
  if (!path) return
  await cmykProfile(path)
  await rememberProfile(path)
  onChosen(path)
}

const INTENTS = [
  [1, 'Keep the colors that can be printed as they are (relative colorimetric)'],
  [0, 'Keep how the colors look together, for photos (perceptual)']
] as const

export function IntentPick(props: { value: Intent; onChange: (intent: Intent) => void }) {
  return (
    <div class="profile-pick">
      <Select label="Rendering intent" options={INTENTS} {...props} />
    </div>
  )
}
