// The dialog that chooses a page template, the paper and the number of pages.
import { useState } from 'preact/hooks'
import { Icon, NumberField } from '../../core/controls'
import { FormDialog, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { openUnsaved } from '../../core/files/results'
import { attempt, runJob } from '../../core/job'
import type { PaperName } from '../../core/util'
import { TEMPLATES } from './templates'
import './templates-dialog.css'

const PAPERS = (['Letter', 'A4', 'Legal'] as const).map(name => [name, name] as const)

export function TemplatesDialog({ close }: DialogProps) {
  const [[id, label], choose] = useState<(typeof TEMPLATES)[number]>(TEMPLATES[0])
  const [paper, setPaper] = useState<PaperName>('Letter')
  const [pages, setPages] = useState(1)
  const make = async () => {
    close()
    const bytes = await runJob('Making the page', async job =>
      (await import('./template-pdf')).templatePdf(id, { paper, pages }, job)
    )
    await openUnsaved(bytes, `${label.replace(/\s*\(.*\)$/, '')}.pdf`)
  }
  return (
    <FormDialog
      title="New from a template"
      icon="layout-template"
      size="mid"
      ok="Make"
      onOk={() => attempt(make)}
      onClose={close}
    >
      <div class="template-grid" role="radiogroup" aria-label="Template">
        {TEMPLATES.map(template => (
          <label key={template[0]}>
            <input
              type="radio"
              name="template"
              checked={template[0] === id}
              onChange={() => choose(template)}
            />
            <Icon name={template[2]} size={24} />
            {template[1].replace(/ (?=inch|mm)/, '\u00a0')}
          </label>
        ))}
      </div>
      <Row label="Paper">
        <Select value={paper} options={PAPERS} onChange={setPaper} />
      </Row>
      <Row label="Pages">
        <NumberField value={pages} min={1} max={200} whole onChange={setPages} />
        {id === 'month' && (
          <span class="form-extra">Each page is the next month, starting with this one.</span>
        )}
      </Row>
    </FormDialog>
  )
}
