// Asks for the language of a document's text; closes with its code.
import { useState } from 'preact/hooks'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { DOC_LANGUAGES } from './describe'

/**
 * Stands for a language that isn't listed, so it must differ from each code in DOC_LANGUAGES.
 */
const OTHER = ''

/**
 * Closing without a code means no choice was made, and the caller then leaves the language alone.
 */
export function LanguageDialog({ close }: DialogProps<string>) {
  const [lang, setLang] = useState(DOC_LANGUAGES[0]![0])
  const [code, setCode] = useState('')
  // A typed " nl-NL " becomes "nl-NL"; one of only spaces keeps the OK button disabled.
  const chosen = lang === OTHER ? code.trim() : lang
  return (
    <FormDialog
      title="Language"
      icon="languages"
      disabled={!chosen}
      onOk={() => close(chosen)}
      onClose={() => close()}
    >
      <Hint>Which language is most of the text in?</Hint>
      <Row label="Language">
        <Select value={lang} options={[...DOC_LANGUAGES, [OTHER, 'Other…']]} onChange={setLang} />
      </Row>
      {lang === OTHER && (
        <Row label="Language code">
          <TextField
            placeholder="for example nl-NL, pl-PL, hi-IN"
            value={code}
            onChange={setCode}
          />
        </Row>
      )}
    </FormDialog>
  )
}
