// Chooses the language and the pages for a translated copy.
import { useState } from 'preact/hooks'
import { FormDialog, Hint, Row, TextField } from '../core/controls/form'
import { PageRangeField } from '../core/controls/page-range'
import type { DialogProps } from '../core/dialogs'
import type { Doc } from '../core/document/doc'
import { attempt } from '../core/job'
import { parseRanges, plural } from '../core/util'
import { isLocal } from './services'
import { aiSettings, saveAi } from './settings'
import { translateDocument } from './translate'

const LANGUAGES = [
  'English',
  'Spanish',
  'French',
  'German',
  'Italian',
  'Portuguese',
  'Russian',
  'Ukrainian',
  'Polish',
  'Tagalog',
  'Vietnamese',
  'Korean',
  'Japanese',
  'Chinese (Simplified)',
  'Arabic',
  'Hindi'
]

export function TranslateDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [language, setLanguage] = useState(aiSettings().lang)
  const [range, setRange] = useState('all')
  const pages = parseRanges(range, doc.count)
  const translate = () => {
    const lang = language.trim()
    close()
    return attempt(async () => {
      await saveAi({ lang })
      await translateDocument(doc, lang, pages!)
    })
  }
  return (
    <FormDialog
      title="Translate document"
      icon="languages"
      ok="Translate"
      disabled={!pages?.length || !language.trim()}
      onOk={translate}
      onClose={() => close()}
    >
      <p>
        Makes a new PDF with the text of each page translated by the AI helper. Pictures and layout
        are not kept; the original stays as it is.
      </p>
      <Row label="Into">
        <TextField
          value={language}
          wrong={!language.trim() && 'Type a language.'}
          suggestions={LANGUAGES}
          focus
          onChange={setLanguage}
        />
      </Row>
      <Row label="Pages">
        <PageRangeField count={doc.count} value={range} onChange={setRange} />
      </Row>
      <Hint>
        Each page is sent on its own{pages && `: ${plural(pages.length, 'request')}`}.
        {!isLocal() && ' The AI service charges for each one.'}
      </Hint>
    </FormDialog>
  )
}
