// Making archival (PDF/A) and print-shop (PDF/X) copies of a document, without asking anything.
import type { PdfxStandard } from '../../../common/print-standards'
import type { CopyResult } from '../../../engine/preflight/copy'
import type { CopyNames } from '../../../engine/preflight/copy-metadata'
import type { InstalledFaces } from '../../../engine/preflight/font-embedding'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { removeSecurity } from '../../core/document/permissions'
import { currentBytes, type Scratch, withScratch } from '../../core/document/scratch'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { stripExt } from '../../core/util'
import { registerFace, systemFonts } from '../../edit/fonts/fonts'
import { matchPdfFont } from '../../edit/fonts/matching'
import { type ColorSettings, colorOptions } from '../colour/profiles'

export interface PdfxOptions extends Pick<ColorSettings, 'profilePath' | 'intent' | 'keepBlack'> {
  std: PdfxStandard
}

export function mustBeUnprotected(doc: Doc, copy: 'An archival copy' | 'A print-shop copy'): void {
  if (!doc.info!.encrypted) return
  throw new Refusal(
    `${copy} cannot have a password. Remove the password first (Protect > Remove security), then try again.`,
    { label: 'Remove security', run: () => removeSecurity(doc), docId: doc.id }
  )
}

export async function makeArchival(doc: Doc, job: Job): Promise<CopyResult> {
  mustBeUnprotected(doc, 'An archival copy')
  const colors = await colorOptions().catch(() => null)
  return makeCopy(doc, job, ({ engine, id, report }, common) =>
    engine.withProgress('makeArchival', report, id, { ...common, colors })
  )
}

export async function makePdfx(
  doc: Doc,
  { std, ...choices }: PdfxOptions,
  job: Job
): Promise<CopyResult> {
  mustBeUnprotected(doc, 'A print-shop copy')
  const colors = await colorOptions(choices)
  return makeCopy(doc, job, ({ engine, id, report }, common) =>
    engine.withProgress('makePdfx', report, id, { ...common, std, colors })
  )
}

/** What both kinds of copies are made with. */
interface CommonOptions extends CopyNames {
  installed: InstalledFaces
}

async function makeCopy(
  doc: Doc,
  job: Job,
  make: (scratch: Scratch, common: CommonOptions) => Promise<CopyResult>
): Promise<CopyResult> {
  const names = {
    title: stripExt(doc.name),
    producer: `Vellumora ${app.info.version ?? ''}`.trim()
  }
  return withScratch(await currentBytes(doc), doc.protection.password, job, async scratch => {
    const installed = await registerInstalled(scratch)
    return make(scratch, { ...names, installed })
  })
}

/** Hands the engine the installed faces of the fonts that the file lacks. */
async function registerInstalled({ engine, id }: Scratch): Promise<InstalledFaces> {
  const names = await engine.call('fontsToFind', id)
  const faces = names.length ? (await systemFonts()).filter(face => face.ttf) : []
  const installed: InstalledFaces = {}
  for (const name of names) {
    const [bold, italic] = [/bold|black|heavy/i.test(name), /italic|oblique/i.test(name)]
    const face = matchPdfFont(faces, name, name.split(/[,-]/)[0], bold, italic)
    const registered = face && (await registerFace(engine, face))
    if (registered) installed[name] = registered
  }
  return installed
}
