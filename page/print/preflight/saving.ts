// The commands that save a print-shop or an archival copy: the questions before and the report after.
import { PDFX_NAMES, type PdfxStandard } from '../../../common/print-standards'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { Refusal } from '../../core/errors'
import { folderOf, safeName } from '../../core/files/results'
import { attempt, runJob } from '../../core/job'
import { joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { rememberColors } from '../colour/profiles'
import { makeArchival, makePdfx, mustBeUnprotected, type PdfxOptions } from './copies'
import { preflight } from './preflight'
import type { CopyOutcome } from './report-dialog'

/**
 * Asks for the options and then for the target before any work starts; cancelling either question
 * ends the command without a report. `given` preselects a standard in the options dialog.
 */
export function savePdfx(doc: Doc, given?: PdfxStandard): Promise<void> {
  return attempt(async () => {
    mustBeUnprotected(doc, 'A print-shop copy')
    const options = await app.dialog<PdfxOptions>('pdfx', { doc, std: given })
    if (!options) return
    const { std, ...colors } = options
    // The choices are stored before the file question, so they are remembered even if the user
    // cancels there or the copy is refused.
    await rememberColors(colors)
    await app.setToolProps('pdfx', { std })
    const file = await askTarget(doc, std, `Save a print-shop copy (PDF/${std})`)
    if (!file) return
    const outcome = await runJob('Making the print-shop copy', async job => {
      const { bytes, report } = await makePdfx(doc, options, job)
      // Empty bytes mean that the copy was refused, with the reasons in the report. Nothing is
      // written then, but the report dialog still opens.
      if (!bytes.length) return { ok: false, report }
      // Checks the finished copy, not the document. preflight hands its engine a duplicate of
      // `bytes`, so the array is still intact for writeFile. Errors found here do not prevent
      // saving; they go into the report, while lesser findings are filtered out.
      const found = await preflight(doc, std, { bytes }, job)
      await velm.writeFile(file, bytes)
      return { ok: true, report, file, issues: found.filter(({ sev }) => sev === 'error') }
    })
    await showReport({ ...outcome, kind: 'pdfx', std: PDFX_NAMES[std] })
  }, 'Vellumora could not make the print-shop copy.')
}

/**
 * Same course as savePdfx, but without options or a check afterwards. Signatures bring one more
 * question, asked before the target, and declining it ends the command.
 */
export function saveArchivalCopy(doc: Doc): Promise<void> {
  return attempt(async () => {
    mustBeUnprotected(doc, 'An archival copy')
    if (doc.info?.signatureCount && !(await agreesToLoseSignatures())) return
    const file = await askTarget(doc, 'archival', 'Save an archival copy (PDF/A-2b)')
    if (!file) return
    const outcome = await runJob('Making the archival copy', async job => {
      const { bytes, report } = await makeArchival(doc, job)
      if (!bytes.length) return { ok: false, report }
      await velm.writeFile(file, bytes)
      return { ok: true, report, file }
    })
    await showReport(outcome)
  }, 'Vellumora could not make the archival copy.')
}

function agreesToLoseSignatures(): Promise<boolean> {
  return app.confirm(
    'Signed file',
    'The archival copy is a rewritten file, so the certificate signatures in it will no longer be valid. The original stays as it is.',
    'Make the copy',
    'Cancel'
  )
}

/**
 * Proposes a name in the document's folder, so `flyer.pdf` with the suffix `X-1a` becomes `flyer
 * (X-1a).pdf`. Gives null when the user cancels, and throws a Refusal when the original itself is
 * chosen, before any copy is made.
 */
async function askTarget(doc: Doc, suffix: string, title: string): Promise<string | null> {
  const defaultPath = joinPath(folderOf(doc), safeName(`${stripExt(doc.name)} (${suffix}).pdf`))
  const path = await velm.saveDialog({
    title,
    defaultPath,
    filters: [{ name: 'PDF', extensions: ['pdf'] }]
  })
  // The copy lacks comments, attachments or signatures that only the original has.
  if (path && path === doc.path)
    throw new Refusal('The copy cannot replace its original. Choose another name.')
  return path
}

/**
 * Both kinds of copy end in the same dialog. It tells them apart by `kind`, which savePdfx adds
 * and saveArchivalCopy leaves out.
 */
const showReport = (outcome: CopyOutcome) => app.dialog('archive-report', { ...outcome })
