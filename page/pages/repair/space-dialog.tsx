// Shows what makes the file big, and removes extras.
import { useEffect, useState } from 'preact/hooks'
import type { SpaceKind, SpaceReport } from '../../../engine/document/space-report'
import type { SlimChoices } from '../../../engine/sanitizing/slimming'
import { app } from '../../core/app'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { saveAction } from '../../core/files/saving'
import { attempt, runJob } from '../../core/job'
import { fmtBytes } from '../../core/util'
import { slimDown, spaceAudit } from './slimming'
import './space-dialog.css'

const KINDS: Record<SpaceKind, string> = {
  pictures: 'Pictures',
  fonts: 'Fonts',
  content: 'Page content',
  drawings: 'Drawings, stamps and form looks',
  attachments: 'Attached files',
  metadata: 'Metadata',
  rest: 'Everything else'
}

const CHOICES: readonly (readonly [kind: keyof SlimChoices, label: string])[] = [
  ['unused', 'Parts nothing uses any more (old pictures, fonts, earlier versions)'],
  ['thumbs', 'Stored page pictures (thumbnails)'],
  ['scripts', 'Scripts'],
  ['metadata', 'Metadata and editing leftovers'],
  ['bookmarks', 'Bookmarks'],
  ['links', 'Links'],
  ['attachments', 'Attached files']
]

const FIRST_CHOICES: SlimChoices = {
  unused: true,
  thumbs: true,
  scripts: true,
  metadata: false,
  bookmarks: false,
  links: false,
  attachments: false
}

export function SpaceDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  const [report, setReport] = useState<SpaceReport | null>(null)
  const [failure, setFailure] = useState(false)
  const [chosen, choose] = useState(FIRST_CHOICES)
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    let isWaiting = true
    const done = (show: () => void) => {
      if (isWaiting) show()
      isWaiting = false
    }
    spaceAudit(doc).then(
      found => done(() => setReport(found)),
      () => done(() => setFailure(true))
    )
    return () => {
      // Nobody waits for the rest any more.
      if (isWaiting) doc.engine.call('stopWork', doc.id).catch(() => {})
      isWaiting = false
    }
  }, [])

  const remove = async () => {
    setBusy(true)
    await attempt(async () => {
      const result = await runJob('Removing extras', job => slimDown(doc, chosen, job))
      const [now, old] = [result?.after, result?.before].map(bytes => fmtBytes(bytes ?? 0))
      if (!result) app.toast('Nothing more to remove.')
      else if (result.after < result.before && now !== old)
        app.toast(`The file will be ${now} instead of ${old} when you save.`, 'ok', saveAction(doc))
      else app.toast('The chosen extras are removed. The file does not get smaller.', 'ok')
      close(true)
    }, 'Vellumora could not remove those extras.')
    setBusy(false)
  }
  const isForm = !!doc.info?.formType
  return (
    <FormDialog
      title="What takes space"
      icon="pie-chart"
      size="mid"
      cancel="Close"
      ok="Remove chosen extras"
      disabled={isBusy || !Object.values(chosen).some(Boolean)}
      onOk={remove}
      onClose={() => close()}
    >
      {report && <SpaceBars report={report} />}
      {!report && !failure && <p role="status">Looking through the file…</p>}
      {failure && <Hint wrong>Vellumora could not find out what takes space in this file.</Hint>}
      <h3>Remove</h3>
      <div class="space-choices">
        {CHOICES.map(([kind, label]) => (
          <CheckBox
            key={kind}
            label={label}
            value={chosen[kind]}
            onChange={on => choose({ ...chosen, [kind]: on })}
          />
        ))}
      </div>
      {isForm && chosen.scripts && (
        <Hint>The scripts of a form may work out its sums and check what is typed.</Hint>
      )}
      <Hint>
        To shrink pictures as well, use Reduce size. You can Undo until you close the file.
      </Hint>
    </FormDialog>
  )
}

function SpaceBars({ report: { total, parts } }: { report: SpaceReport }) {
  const largest = parts[0]?.bytes ?? 1
  return (
    <div class="space" role="status">
      <p>{fmtBytes(total)} in all</p>
      <ul>
        {parts.map(({ kind, bytes }) => (
          <li key={kind}>
            <span>{KINDS[kind]}</span>
            <i>
              <b style={{ width: `${(100 * bytes) / largest}%` }} />
            </i>
            <small>{`${fmtBytes(bytes)} · ${Math.round((100 * bytes) / total)}%`}</small>
          </li>
        ))}
      </ul>
    </div>
  )
}
