// What can be added from the network or is on the system: recognition languages, fonts, voices.
import { useEffect, useState } from 'preact/hooks'
import type { CjkLanguage } from '../../../engine/document/opening-facts'
import { ensureLang, OCR_LANGS, SHIPPED_OCR_LANGS } from '../../convert/ocr/languages'
import { app } from '../../core/app'
import { CJK_FONTS, downloadCjkFont } from '../../core/cjk-fonts'
import { Button, CheckBox } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import { type Voice, voices } from '../../viewer/speech/voices'
import { Section, save } from './rows'

/** One download at a time; its name shows until it ends. */
function useDownload() {
  // The name doubles as the busy flag: while it is empty nothing runs and isBusy is false. Each
  // component that calls this hook gets a state of its own, so a font download does not disable
  // the boxes of the recognition languages.
  const [name, setName] = useState('')
  // Nothing in here refuses a second call. The callers keep to one download by disabling their
  // controls while isBusy is true. A failure of the work is reported with the context and goes no
  // further, so callers need not catch it.
  const download = async (name: string, context: string, work: () => Promise<unknown>) => {
    setName(name)
    try {
      await work()
    } catch (failure) {
      app.error(failure, context)
    }
    // Also reached after a failure, because the catch above ends the error. Otherwise the controls
    // would stay disabled.
    setName('')
  }
  const status = name && <Hint>{`Downloading ${name}…`}</Hint>
  return { isBusy: !!name, download, status }
}

export function RecognitionLanguages() {
  const { isBusy, download, status } = useDownload()
  const { ocrLangs, ocrLang } = app.settings
  // Ticking downloads first and saves afterwards. Clearing the box only edits the settings and
  // asks for no file to be deleted.
  const toggle = (code: string, name: string, on: boolean) => {
    if (on)
      return download(name, `Vellumora could not download ${name}.`, async () => {
        // The language joins the list only once this has resolved, so a failed download leaves the
        // settings as they were.
        await ensureLang(code)
        // Reads the list from app.settings again, not the one from the render, as it may have
        // changed during the download. The Set keeps a code from being listed twice.
        await app.saveSettings({ ocrLangs: [...new Set([...app.settings.ocrLangs, code])] })
      })
    const left = ocrLangs.filter(other => other !== code)
    // The language in use must not be one that was just taken out. With ocrLangs deu and fra and
    // ocrLang fra, clearing fra saves deu alone and falls back to eng; clearing deu leaves fra in
    // use.
    return save({ ocrLangs: left, ocrLang: ocrLang === code ? 'eng' : ocrLang })
  }
  return (
    <Section title="Text recognition (OCR) languages">
      <Hint>
        English is built in. Other languages download once (2–15 MB each) and then work without the
        internet.
      </Hint>
      <div class="options-columns">
        {OCR_LANGS.map(([code, name]) => (
          <CheckBox
            key={code}
            label={name}
            value={SHIPPED_OCR_LANGS.includes(code) || ocrLangs.includes(code)}
            disabled={isBusy || SHIPPED_OCR_LANGS.includes(code)}
            onChange={on => toggle(code, name, on)}
          />
        ))}
      </div>
      {status}
    </Section>
  )
}

/**
 * Object.keys gives plain strings, hence the cast. The order of the keys is the order of the
 * buttons.
 */
const LANGUAGES = Object.keys(CJK_FONTS) as CjkLanguage[]

export function CjkFonts() {
  const { isBusy, download, status } = useDownload()
  const install = (language: CjkLanguage) => {
    const { name } = CJK_FONTS[language]
    return download(name, '', async () => {
      await downloadCjkFont(language)
      // Part of the work, so it shows only when the font has arrived.
      app.toast(`${name} font installed. Reopen documents to use it.`, 'ok')
    })
  }
  return (
    <Section title="Fonts for Chinese, Japanese and Korean">
      <Hint>
        Some PDFs in these languages don’t carry their fonts. Download Noto Sans fonts (about 5 MB
        each) so their text shows correctly.
      </Hint>
      <div class="options-buttons">
        {LANGUAGES.map(language => (
          <Button
            key={language}
            label={`Download ${CJK_FONTS[language].name}`}
            disabled={isBusy}
            onClick={() => install(language)}
          />
        ))}
      </div>
      {status}
    </Section>
  )
}

export function Voices() {
  const [all, setAll] = useState<Voice[]>([])
  // Browsers may fill the list of voices late, so it is read once now and again at each
  // voiceschanged. The clean-up needs the very same function to remove the listener.
  useEffect(() => {
    // If the voices can't be read, the list stays as it was and the default can still be chosen.
    const list = () => void voices().then(setAll, () => {})
    list()
    speechSynthesis.addEventListener('voiceschanged', list)
    return () => speechSynthesis.removeEventListener('voiceschanged', list)
  }, [])
  const usual = app.info.platform === 'win32' ? 'Windows default' : 'System default'
  return (
    <Row label="Voice">
      <Select
        isName={Boolean}
        value={app.settings.readVoice}
        options={[['', usual], ...all.map(({ name }) => [name, name] as const)]}
        onChange={readVoice => save({ readVoice })}
      />
    </Row>
  )
}
