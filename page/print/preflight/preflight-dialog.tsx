// The preflight list: what was found, the way to its page, and the button that mends it.
import { useEffect, useRef, useState } from 'preact/hooks'
import { STDS, type Standard } from '../../../common/print-standards'
import type { Fix, PreflightIssue } from '../../../engine/preflight/check'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Button, Modal, NumberField } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { cancelled } from '../../core/errors'
import { attempt, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { ProfilePick } from '../colour/profile-pick'
import { colorSettings } from '../colour/profiles'
import { rememberedChoices } from './choices'
import { Finding } from './findings'
import { preflight, setTrimBoxes, thickenLines } from './preflight'
import { savePdfx } from './saving'

const FIX_LABELS: Record<Fix, string> = {
  pdfx: 'Make a PDF/X copy',
  cmyk: 'Change to print colors',
  hairlines: 'Thicken them',
  trim: 'Set trim boxes',
  flatten: 'Draw them into the pages',
  password: 'Remove security'
}

/** The fixes that change the document itself. */
const FIXES: Record<Exclude<Fix, 'pdfx'>, (doc: Doc) => Promise<unknown>> = {
  cmyk: () => run('colors-to-cmyk'),
  flatten: () => run('flatten-all'),
  password: () => run('protect-remove'),
  async hairlines(doc) {
    const count = await runJob('Thickening thin lines', job => thickenLines(doc, job))
    if (count) app.toast(`Made ${plural(count, 'thin line')} 0.25 pt.`, 'ok')
    else app.toast('No thin lines to change.')
  },
  async trim(doc) {
    const count = await app.working('Setting trim boxes', () => setTrimBoxes(doc))
    app.toast(`Set the trim box on ${plural(count, 'page')}.`, 'ok')
  }
}

function summaryOf(issues: PreflightIssue[]): string {
  if (!issues.length) return 'Nothing to report.'
  const errors = issues.filter(({ sev }) => sev === 'error').length
  return `${plural(errors, 'problem')}, ${plural(issues.length - errors, 'note')}`
}

export function PreflightDialog({ doc, close }: { doc: Doc } & DialogProps) {
  const [choices, setChoices] = useState(() => ({
    ...rememberedChoices(),
    profilePath: colorSettings().profilePath
  }))
  const [result, setResult] = useState<{ std: Standard; issues: PreflightIssue[] }>()
  const [isChecking, setChecking] = useState(true)
  const [{ page, pages }, setProgress] = useState({ page: 0, pages: 0 })
  const list = useRef<HTMLDivElement>(null)
  const running = useRef<AbortController | null>(null)
  const set = (change: Partial<typeof choices>) => setChoices(old => ({ ...old, ...change }))
  const { std, inkLimit, profilePath } = choices

  const check = async () => {
    running.current?.abort(cancelled())
    running.current = new AbortController()
    const { signal } = running.current
    setChecking(true)
    setProgress({ page: 0, pages: 0 })
    await attempt(async () => {
      await app.setToolProps('pdfx', { std, inkLimit })
      const job = {
        signal,
        step: (page: number, pages: number) => setProgress({ page, pages })
      }
      setResult({ std, issues: await preflight(doc, std, { profilePath, inkLimit }, job) })
    }, 'Vellumora could not check the file.')
    if (!signal.aborted) setChecking(false)
  }
  useEffect(() => {
    check()
    return () => running.current?.abort(cancelled())
  }, [])

  // The button that was pressed may have gone with its line.
  useEffect(() => {
    if (!isChecking && document.activeElement === document.body) list.current?.focus()
  }, [isChecking])

  const mend = (fix: Fix) =>
    attempt(async () => {
      if (fix === 'pdfx') {
        close()
        return savePdfx(doc, std === 'basic' ? undefined : std)
      }
      await FIXES[fix](doc)
      await check()
    })
  const goTo = (page: number) => {
    doc.goTo({ page })
  }

  return (
    <Modal
      title="Preflight"
      icon="clipboard-check"
      size="wide"
      onClose={() => close()}
      footer={
        <>
          <span class="form-extra" role="status">
            {result && summaryOf(result.issues)}
          </span>
          {std !== 'basic' && (
            <Button label="Make a print-shop copy…" onClick={() => mend('pdfx')} />
          )}
          <Button label="Close" kind="main" onClick={() => close()} />
        </>
      }
    >
      <div class="form preflight">
        <Row label="Check against">
          <Select value={std} options={STDS} onChange={std => set({ std })} />
        </Row>
        <Row label="Print colors">
          <ProfilePick path={profilePath} onChange={profilePath => set({ profilePath })} />
        </Row>
        <Row label="Ink limit">
          <NumberField
            label="Total ink limit"
            value={inkLimit}
            min={200}
            max={400}
            step={10}
            suffix="%"
            whole
            onChange={inkLimit => set({ inkLimit })}
          />
          <span class="preflight-again">
            {isChecking && page > 0 && (
              <>
                {`Page ${page + 1} of ${pages}`}
                <progress max={pages} value={page} aria-label="Checking" />
              </>
            )}
            <Button
              label={isChecking ? 'Checking…' : 'Check again'}
              disabled={isChecking}
              onClick={check}
            />
          </span>
        </Row>
        <div class="preflight-results" aria-busy={isChecking} tabIndex={-1} ref={list}>
          {!result && isChecking && <Hint>Checking…</Hint>}
          <ul class="findings">
            {result?.issues.length === 0 && (
              <Finding kind="ok" text={`Nothing to report for ${new Map(STDS).get(result.std)}.`} />
            )}
            {result?.issues.map(({ sev, text, pages: [page], fix }) => (
              <Finding key={text} kind={sev} text={text}>
                {page !== undefined && (
                  <Button label={`Page ${page + 1}`} onClick={() => goTo(page)} />
                )}
                <span class="preflight-fix">
                  {fix && (
                    <Button
                      label={FIX_LABELS[fix]}
                      disabled={isChecking}
                      onClick={() => mend(fix)}
                    />
                  )}
                </span>
              </Finding>
            ))}
          </ul>
        </div>
      </div>
    </Modal>
  )
}
