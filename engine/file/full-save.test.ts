// Writing a file anew, with each kind of encryption.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const pages = Array.from({ length: 150 }, (_, i) => ({ text: [`Page ${i}`] }))
const source = await makePdf(pages, doc => doc.setTitle('Regretted'))

const KINDS: [string, string[], password: string][] = [
  ['plain', [], ''],
  ['RC4, 40 bits', ['--allow-weak-crypto', '--encrypt', 'u', 'o', '40', '--'], 'u'],
  ['RC4, 128 bits', ['--allow-weak-crypto', '--encrypt', 'u', 'o', '128', '--'], 'o'],
  ['AES-128', ['--encrypt', '', 'o', '128', '--use-aes=y', '--cleartext-metadata', '--'], ''],
  ['AES-256', ['--encrypt', 'ü', 'o', '256', '--'], 'ü']
]

for (const [name, options, password] of KINDS)
  test(`a full save stays small and drops what was deleted: ${name}`, needs('qpdf'), () => {
    const packed = judgeBytes('qpdf', '--object-streams=generate', ...options, source, '-')
    docs.open('a', packed, password)
    OPS.annots(docs, 'a', 0)
    OPS.render(docs, 'a', 0, { scale: 0.2, annots: true })
    OPS.setMetadata(docs, 'a', { title: 'Final' })
    OPS.setBookmarks(docs, 'a', [{ title: 'Chapter' }])
    const saved = docs.get('a').save()
    assert.ok(saved.length < packed.length * 1.1, `${packed.length} became ${saved.length}`)
    const flags = ['--qdf', '--decrypt', '--preserve-unreferenced', `--password=${password}`]
    const all = judge('qpdf', ...flags, saved, '-')
    assert.equal(all.match(/\/Title /g)?.length, 2)
    assert.match(all, /\(Final\)/)
    assert.match(all, /4368617074|\(Chapter\)/)
    assert.equal(docs.open('a', saved, password).encrypted, options.length > 0)
  })
