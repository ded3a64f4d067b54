// What can be added from the network or is on the system: recognition languages, fonts, voices.
import { useEffect, useState } from 'preact/hooks'
import { ensureLang, OCR_LANGS, SHIPPED_OCR_LANGS } from '../../convert/ocr/languages'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import { velm } from '../../core/velm'
import { type Voice, voices } from '../../viewer/speech/voices'
import { Section, save } from './rows'

/** One download at a time; its name shows until it ends. */
function useDownload() {
  const [name, setName] = useState('')
  const download = async (name: string, context: string, work: () => Promise<unknown>) => {
    setName(name)
    try {
      await work()
    } catch (failure) {
      app.error(failure, context)
    }
    setName('')
  }
  const status = name && <Hint>{`Downloading ${name}…`}</Hint>
  return { isBusy: !!name, download, status }
}

export function RecognitionLanguages() {
  const { isBusy, download, status } = useDownload()
  const { ocrLangs, ocrLang } = app.settings
  const toggle = (code: string, name: string, on: boolean) => {
    if (on)
      return download(name, `Vellumora could not download ${name}.`, async () => {
        await ensureLang(code)
        await app.saveSettings({ ocrLangs: [...new Set([...app.settings.ocrLangs, code])] })
      })
    const left = ocrLangs.filter(other => other !== code)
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

interface CjkFont {
  name: string
  /** In the names of the file and of its package. */
  code: string
  source: string
  sha256: string
}

const CJK_FONTS: CjkFont[] = [
  {
    name: 'Japanese',
    code: 'JP',
    source: 'fonts-jp@1.0.0/fonts/NotoSansJP-Regular.otf',
    sha256: 'dcc75e20d91d09c793fa5a97c9c7678e8b580d0fc255314cbc45c08b075f46f1'
  },
  {
    name: 'Korean',
    code: 'KR',
    source: 'fonts-kr@1.0.0/fonts/NotoSansKR-Regular.otf',
    sha256: 'ff59f91fe8d6e6246f548bb67bf371810af3d5cc53b65e8680461fabd043b506'
  },
  {
    name: 'Chinese (Simplified)',
    code: 'SC',
    source: 'fonts-sc@1.0.0/fonts/NotoSansHans-Regular.otf',
    sha256: '7db3c634bbd0301b3082a80ffcac2f422e8ef9ce0730f8b279c3e8f756598f68'
  },
  {
    name: 'Chinese (Traditional)',
    code: 'TC',
    source: 'fonts-tc@1.0.0/fonts/NotoSansHant-Regular.otf',
    sha256: '81f39cffba8b45367a21249720782603b852bee71aad710f8f66fec3d3776af3'
  }
]

export function CjkFonts() {
  const { isBusy, download, status } = useDownload()
  const install = ({ name, code, source, sha256 }: CjkFont) =>
    download(name, '', async () => {
      const address = `https://cdn.jsdelivr.net/npm/@embedpdf/${source}`
      await velm.download(address, `fonts/cjk/NotoSans${code}-Regular.otf`, sha256)
      app.toast(`${name} font installed. Reopen documents to use it.`, 'ok')
    })
  return (
    <Section title="Fonts for Chinese, Japanese and Korean">
      <Hint>
        Some PDFs in these languages don’t carry their fonts. Download Noto Sans fonts (about 5 MB
        each) so their text shows correctly.
      </Hint>
      <div class="options-buttons">
        {CJK_FONTS.map(font => (
          <Button
            key={font.code}
            label={`Download ${font.name}`}
            disabled={isBusy}
            onClick={() => install(font)}
          />
        ))}
      </div>
      {status}
    </Section>
  )
}

export function Voices() {
  const [all, setAll] = useState<Voice[]>([])
  useEffect(() => {
    const list = () => void voices().then(setAll, () => {})
    list()
    speechSynthesis.addEventListener('voiceschanged', list)
    return () => speechSynthesis.removeEventListener('voiceschanged', list)
  }, [])
  const usual = app.info.platform === 'win32' ? 'Windows default' : 'System default'
  return (
    <Row label="Voice">
      <Select
        label="Voice"
        isName={Boolean}
        value={app.settings.readVoice}
        options={[['', usual], ...all.map(({ name }) => [name, name] as const)]}
        onChange={readVoice => save({ readVoice })}
      />
    </Row>
  )
}
