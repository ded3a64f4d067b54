/*
 * Runs an embedded file through listing, reading and removal, with its name and its data under
 * varying entries of the file specification. Each row of SPECIFICATIONS becomes one test. The same
 * specification hangs in the /EmbeddedFiles tree and on a paper clip comment, so both ways to the
 * data meet the same entries.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { toBytes } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const BYTES = toBytes('one,two,'.repeat(40))

/** [the entries that name the file, the entries of /EF, the name shown] */
const SPECIFICATIONS: [string[], string[], string][] = [
  [['F'], ['F'], 'F.csv'],
  [['UF'], ['UF'], 'UF.csv'],
  [['F'], ['UF'], 'F.csv'],
  [['F', 'UF'], ['F'], 'UF.csv'],
  [['DOS'], ['DOS'], 'DOS.csv'],
  [['F', 'Unix'], ['Mac'], 'F.csv'],
  [['UF'], ['broken', 'F'], 'UF.csv'],
  [[], ['Unix'], 'listed.csv']
]

for (const [names, streams, shown] of SPECIFICATIONS)
  test(`a file named by /${names.join(' /')} whose stream is in /${streams.join(' /')}`, async () => {
    const file = await makePdf([{}], doc => {
      const { context, catalog } = doc
      const whole = context.register(context.flateStream(BYTES))
      // Claims to be deflated but holds plain text. The row with 'broken' puts it under /UF and
      // the whole stream under /F, so reading has to get past the first to find the data.
      const cut = context.stream('no deflated data', { Filter: 'FlateDecode' })
      const EF = streams.map(key =>
        key === 'broken' ? ['UF', context.register(cut)] : [key, whole]
      )
      const specification = context.register(
        context.obj({
          ...Object.fromEntries(names.map(key => [key, PDFString.of(`${key}.csv`)])),
          EF: Object.fromEntries(EF)
        })
      )
      // This key is the last resort for a name: it shows only in the row whose specification names
      // nothing.
      const tree = { EmbeddedFiles: { Names: [PDFString.of('listed.csv'), specification] } }
      catalog.set(PDFName.of('Names'), context.obj(tree))
      const clip = { Subtype: 'FileAttachment', NM: PDFString.of('clip'), FS: specification }
      doc.getPage(0).node.addAnnot(context.register(context.obj({ ...clip, Rect: [9, 9, 29, 29] })))
    })
    docs.open('a', file)
    const [found] = OPS.attachments(docs, 'a')
    assert.equal(found.name, shown)
    if (!streams.includes('broken')) assert.equal(found.size, BYTES.length)
    assert.deepEqual(OPS.attachmentData(docs, 'a', found), BYTES)
    const clip = OPS.fileAttachmentData(docs, 'a', 0, 'clip')
    // A comment has no name tree key to fall back on, so its name is empty where the list shows
    // 'listed.csv'.
    assert.deepEqual(clip, { name: names.length ? shown : '', data: BYTES })
    OPS.removeAttachment(docs, 'a', found)
    assert.equal(docs.get('a').info().attachmentCount, 0)
  })
