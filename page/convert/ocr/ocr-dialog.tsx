// The dialog that asks which pages to recognise, in which languages, and whether to make them editable.
import { useEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CheckBox, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row } from '../../core/controls/form'
import { choicePages, PageChoice } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { listed } from '../../core/listed'
import { velm } from '../../core/velm'
import { ensureLang, langPath, OCR_LANGS, SHIPPED_OCR_LANGS } from './languages'
import { BEST_DPI, type OcrOptions } from './ocr-doc'
import './ocr.css'

const QUALITIES = [
  [200, 'Faster'],
  [BEST_DPI, 'Best']
] as const
const STYLES = [
  ['none', 'No, keep the scan as it is'],
  ['sans', 'Yes, plain font'],
  ['serif', 'Yes, book font']
] as const

interface OcrDialogProps extends DialogProps<OcrOptions> {
  doc: Doc
  editable?: boolean
}

/**
 * Collects the choices and hands them to `close`, which ends the dialog; closing without a value
 * means that nothing is to be recognized. Languages that aren't on this computer can be fetched
 * from here, and are ticked once they have arrived.
 */
export function OcrDialog({ doc, editable, close }: OcrDialogProps) {
  const { ocrLang, ocrLangs } = app.settings
  const offered = [...SHIPPED_OCR_LANGS, ...ocrLangs]
  const [choice, setChoice] = useState('all')
  // The saved language may not be among those on this computer, in which case English, which is
  // shipped, is ticked instead. The order of this list matters: its first entry is saved as the
  // preferred language.
  const [langs, setLangs] = useState([offered.includes(ocrLang) ? ocrLang : 'eng'])
  const [dpi, setDpi] = useState<(typeof QUALITIES)[number][0]>(BEST_DPI)
  const [skipText, setSkipText] = useState(true)
  const [style, setStyle] = useState<(typeof STYLES)[number][0]>(editable ? 'sans' : 'none')
  // Works on the latest list rather than the one of this render, because a download calls it much
  // later, when other boxes may have been ticked. New codes go to the end: with "eng" ticked,
  // adding "deu" and then removing "eng" leaves "deu" first.
  const tick = (code: string, on: boolean) =>
    setLangs(old => (on ? [...old, code] : old.filter(other => other !== code)))
  const { downloading, download } = useDownload(code => tick(code, true))
  const pages = choicePages(doc, choice)
  const retypes = style !== 'none'

  const start = () => {
    close({
      pages,
      langs,
      dpi,
      skipText: skipText && !retypes,
      editable: retypes ? style : undefined
    })
    // There is a first language, since the button is disabled while none is ticked.
    return attempt(() => app.saveSettings({ ocrLang: langs[0] }))
  }
  return (
    <FormDialog
      title="Recognize text (OCR)"
      icon="scan-text"
      ok={retypes ? 'Make editable' : 'Recognize'}
      disabled={!pages.length || !langs.length || !!downloading}
      onOk={start}
      onClose={() => close()}
    >
      <Hint>
        Vellumora reads the words in scanned pages and puts invisible, searchable text behind them.
        The pages look exactly the same. It all happens on this computer.
      </Hint>
      <Row label="Pages">
        <PageChoice doc={doc} value={choice} onChange={setChoice} />
      </Row>
      <Row label="Language">
        <ul class="ocr-languages">
          {OCR_LANGS.map(([code, name]) => (
            <li key={code}>
              <CheckBox
                label={name}
                value={langs.includes(code)}
                disabled={!offered.includes(code)}
                onChange={on => tick(code, on)}
              />
              {!offered.includes(code) && (
                <button
                  type="button"
                  aria-label={`Download ${listed([name])}`}
                  disabled={!!downloading}
                  onClick={() => download(code)}
                >
                  {downloading === code ? 'Downloading…' : 'Download'}
                </button>
              )}
            </li>
          ))}
        </ul>
      </Row>
      <Row label="Quality">
        <Segmented value={dpi} options={QUALITIES} onChange={setDpi} />
      </Row>
      <Row label="Text you can change">
        <Segmented value={style} options={STYLES} onChange={setStyle} />
      </Row>
      <Row>
        <div class="ocr-style-note">
          {retypes ? (
            <Hint>
              The scanned words are painted out with the paper's color and typed over in the font
              you chose, so they can be changed with Edit text. Pictures and drawings in the scan
              stay as they are.
            </Hint>
          ) : (
            <CheckBox
              label="Skip pages that already have text"
              value={skipText}
              onChange={setSkipText}
            />
          )}
        </div>
      </Row>
    </FormDialog>
  )
}

/** One download at a time, which ends with the dialog. */
function useDownload(arrived: (code: string) => void) {
  // The state redraws the buttons; the ref holds the same code for the cleanup below, which was
  // made in the first render and would see only that render's null.
  const [downloading, setDownloading] = useState<string | null>(null)
  const running = useRef<string | null>(null)
  useEffect(
    () => () => {
      const code = running.current
      // Cleared before the request is stopped, so that the failure this causes finds it null and
      // shows no error for a dialog that is gone.
      running.current = null
      // The path is the one `ensureLang` downloads to, which is how the running request is named.
      if (code) attempt(() => velm.stopRequest(langPath(code)))
    },
    []
  )
  // Must not run twice at once, as there is a single ref for the running code; the disabled
  // buttons see to that.
  const download = async (code: string) => {
    running.current = code
    setDownloading(code)
    try {
      // Returns without a download if the file is already there, and the language is then just
      // added to the settings.
      await ensureLang(code)
      // Saved before the box is ticked, because a language is offered only if the settings list
      // it. The list is read after the download, so changes made meanwhile are kept, and the set
      // prevents a second entry.
      await app.saveSettings({ ocrLangs: [...new Set([...app.settings.ocrLangs, code])] })
      arrived(code)
    } catch (failure) {
      if (running.current)
        app.error(
          failure,
          'Vellumora could not download that language. Check the internet connection.'
        )
    }
    // Reached after success and failure alike, so the buttons work again and a failed download can
    // be retried.
    running.current = null
    setDownloading(null)
  }
  return { downloading, download }
}
