// The document properties: seven tabs of facts, some of which can be changed.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { FormDialog } from '../../core/controls/form'
import { TabList } from '../../core/controls/tab-list'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { AdvancedTab, CustomTab, DescriptionTab, type Edits } from './editable-tabs'
import { readExtras, writeDescription, writeExtras } from './extras'
import { FontsTab, PageLabelsTab, PageTab, SecurityTab } from './fact-tabs'
import { readFonts } from './facts'
import { useReading } from './reading'
import './properties-dialog.css'

const TABS = {
  desc: 'Description',
  custom: 'Custom',
  security: 'Security',
  fonts: 'Fonts',
  page: 'Page',
  pages: 'Page labels',
  advanced: 'Advanced'
}
type Tab = keyof typeof TABS

interface PropertiesProps extends DialogProps<true> {
  doc: Doc
  tab?: Tab
  /** What the Page tab shows first. */
  page?: number
}

export function PropertiesDialog({ doc, close, ...first }: PropertiesProps) {
  const [tab, setTab] = useState(first.tab ?? 'desc')
  const [page, setPage] = useState(first.page ?? doc.view.page)
  const [edits, setEdits] = useState<Edits>({})
  const [applying, setApplying] = useState(false)
  const extras = useReading(tab === 'custom' || tab === 'advanced', () => readExtras(doc))
  const fonts = useReading(tab === 'fonts', signal => readFonts(doc, signal))

  const apply = async () => {
    const { description = {}, rows, ...others } = edits
    const custom = rows && new Map(rows.filter(([name]) => name.trim()))
    setApplying(true)
    try {
      await writeDescription(doc, description)
      await writeExtras(doc, custom ? { ...others, custom } : others)
      close(true)
    } catch (failure) {
      app.error(failure, 'Vellumora could not change the properties.')
      setApplying(false)
    }
  }
  const onEdit = (more: Edits) => setEdits(earlier => ({ ...earlier, ...more }))
  const editing = { doc, edits, onEdit, extras }
  return (
    <FormDialog
      title="Document properties"
      icon="info"
      size="mid"
      disabled={applying}
      onOk={apply}
      onClose={() => close()}
    >
      <TabList tabs={TABS} tab={tab} onChoose={setTab} />
      <div key={tab} class="form properties-panel" role="tabpanel" aria-label={TABS[tab]}>
        {tab === 'desc' && <DescriptionTab {...editing} />}
        {tab === 'custom' && <CustomTab {...editing} />}
        {tab === 'security' && <SecurityTab doc={doc} close={close} />}
        {tab === 'fonts' && <FontsTab doc={doc} fonts={fonts} />}
        {tab === 'page' && <PageTab doc={doc} page={page} onPage={setPage} />}
        {tab === 'pages' && <PageLabelsTab doc={doc} />}
        {tab === 'advanced' && <AdvancedTab {...editing} />}
      </div>
    </FormDialog>
  )
}
