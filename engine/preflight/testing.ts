// Small hand-written files for the tests of preflight and of the copies.
import { readFileSync } from 'node:fs'
import type { PdfxStandard } from '../../common/print-standards'
import { fileOf, stream } from '../../tests/raw-pdf'
import type { ColorOptions } from '../colour/converter'
import { startDocuments } from '../testing'
import { makeArchival } from './pdfa'
import { makePdfx } from './pdfx'

export const docs = await startDocuments()

export const colors: ColorOptions = {
  profile: new Uint8Array(readFileSync('icc/Tindlecraft-Coated.icc')),
  intent: 1,
  keepBlack: true
}

export interface Fixture {
  content?: string
  resources?: string
  /** Further entries of the page and of the catalog. */
  page?: string
  catalog?: string
  /** Numbered from 5. */
  objects?: string[]
}

/** A file with one page of 100 by 50 points. */
export function fixture({
  content = '',
  resources = '',
  page = '',
  catalog = '',
  objects = []
}: Fixture) {
  return fileOf([
    `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 50]/Contents 4 0 R/Resources<<${resources}>>${page}>>`,
    stream(content),
    ...objects
  ])
}

export const form = (content: string, entries = '') =>
  stream(content, `/Subtype/Form/BBox[0 0 20 20]${entries}`)

/** Opens the file under the id that it answers. */
export function opened(file: Fixture | Uint8Array): string {
  docs.open('test', file instanceof Uint8Array ? file : fixture(file))
  return 'test'
}

const NAMES = { title: 'Zoë & <Co>', producer: 'Vellumora 1.0', installed: {}, colors }

export const archival = (file: Fixture, installed = {}) =>
  makeArchival(docs.get(opened(file)), { ...NAMES, installed })

export const printShop = (file: Fixture | Uint8Array, std: PdfxStandard) =>
  makePdfx(docs.get(opened(file)), { ...NAMES, std })
