// The pages of another PDF laid over or under a document's pages, as they show: with their comments,
// filled-in fields and layers. Each is stored once, however many pages get it.
import { type Matrix, multiply } from '../../common/matrix'
import type { OverlaySpec } from '../content/content-types'
import { transform } from '../content/graphics-state'
import { frameMatrix } from '../content/placing'
import { addLayer } from '../document/layers'
import { putChanges, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { inheritance } from '../file/page-tree'
import { decimal, type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { withOtherPdf } from '../other-pdf'
import { pacer } from '../pacing'
import { ObjectCopier } from '../pages/copying/object-copier'
import { openWithAppearances } from '../pages/missing-appearances'
import { pageToXObject } from '../pages/page-xobjects'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry, Rect } from '../types'
import { beginArtifact, pageWith } from './page-marks'
import { resourceChanger } from './shared-resources'

/** Answers how many pages got one of the other PDF's. The document changes only at the very end. */
export async function overlayPdf(
  doc: OpenDocument,
  pages: number[],
  spec: OverlaySpec,
  progress?: number
): Promise<number> {
  const pace = pacer(doc, progress)
  const refs = pages.map(page => new Ref(doc.page(page).objectNumber))
  const source = readSource(doc.engine, spec)
  const file = readableFile(doc)
  const copier = new ObjectCopier(source.file, file)
  const inherited = inheritance(source.file)
  const name = freeName(file, refs)
  const alpha = decimal(spec.opacity ?? 1)
  const state = file.add(dictionary({ ca: alpha, CA: alpha }))
  const layer = spec.layer ? addLayer(file, spec.layer) : null

  const importPage = (from: number) => {
    const page = source.file.dict(source.pages[from])
    const form = pageToXObject(copier, page, inherited, source.geo[from])
    copier.finishRun()
    // As a transparency group it fades as a whole, whatever opacity its own content sets.
    if (alpha !== '1') {
      const group = new Map(file.dict(form)).set('Group', dictionary({ S: '/Transparency' }))
      file.set(form.num, group, file.stream(form)!.data)
    }
    const entry = (resource: PdfValue) => new Map([[name, resource]])
    const added = new Map().set('XObject', entry(form)).set('ExtGState', entry(state))
    if (layer) added.set('Properties', entry(layer))
    return resourceChanger(file, added)
  }

  const imported: ReturnType<typeof importPage>[] = []
  const { length } = source.pages
  const count = spec.pick === 'first' || spec.pick === 'repeat' ? pages.length : length
  const targets = pages.slice(0, count)
  for (const [i, page] of targets.entries()) {
    await pace(i, targets.length)
    const from = spec.pick === 'first' ? 0 : i % length
    imported[from] ??= importPage(from)
    const matrix = placement(doc.geo(page), source.geo[from], spec.fit)
    const drawn = `q /${name} gs ${transform(matrix)} /${name} Do Q`
    const paint = layer ? `/OC /${name} BDC ${drawn} EMC` : drawn
    const stream = file.addShared(
      spec.mark ? `${beginArtifact(spec.mark)}\n${paint}\nEMC\n` : `${paint}\n`
    )
    const dict = pageWith(file, file.dict(refs[i]), stream, spec.behind)
    file.set(refs[i].num, dict.set('Resources', imported[from](dict)))
  }
  copier.finish()
  putChanges(doc, file)
  return targets.length
}

function readSource(engine: PdfEngine, { data, password = '' }: OverlaySpec) {
  return withOtherPdf(engine, data, password, other => ({
    ...openWithAppearances(other),
    geo: other.geometries
  }))
}

/** A name that none of these pages has for one of its resources. */
function freeName(file: EditedFile, pages: Ref[]): string {
  const taken = pages.flatMap(page => {
    const resources = file.dict(file.inherited(file.dict(page), 'Resources'))
    return ['XObject', 'ExtGState', 'Properties'].map(kind => file.dict(resources.get(kind)))
  })
  for (let number = 0; ; number++) {
    const name = `VelmOverlay${number}`
    if (!taken.some(names => names.has(name))) return name
  }
}

/** From the displayed source page to the target page's user space. */
function placement(target: PageGeometry, { w, h }: PageGeometry, fit?: string): Matrix {
  const scale = fit === 'actual' ? 1 : Math.min(target.w / w, target.h / h)
  const [width, height] = fit === 'stretch' ? [target.w, target.h] : [w * scale, h * scale]
  const frame: Rect = { x: (target.w - width) / 2, y: (target.h - height) / 2, w: width, h: height }
  return multiply([1 / w, 0, 0, 1 / h, 0, 0], frameMatrix(target, frame))
}
