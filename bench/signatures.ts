// Signing long files, beside pdfsig, and checking a file with 25 signatures.
import { join } from 'node:path'
import type { saveSigned } from '../page/core/files/saving'
import { PASSWORD, startAuthority } from '../tests/authority'
import { judge } from '../tests/judges'
import type { Program } from '../tests/program'
import { nssDatabase } from '../tests/signing'
import { type Bench, beside, type Figure, ms, withCorpus } from './kit'
import { childrenMs, processorMs } from './processes'

type Signing = typeof import('../page/protect/ids/digital-id') &
  typeof import('../page/protect/signatures/sign-pdf') &
  typeof import('../page/protect/signatures/verify') & { saveSigned: typeof saveSigned }

declare const __vellumoraMods: { signing(): Promise<Signing> }

const LONG = ['R-exts.pdf', 'govdocs-616137.pdf', 'linearized_with_object_streams.pdf']

/** Waits until the program has done what follows the opening of a file. */
async function rest(program: Program): Promise<void> {
  for (let before = 0; processorMs(program).all - before > 30; ) {
    before = processorMs(program).all
    await new Promise(resolve => setTimeout(resolve, 1500))
  }
}

export async function signatures(bench: Bench): Promise<Figure[]> {
  const authority = await startAuthority()
  const figures: Figure[] = []
  try {
    const p12 = authority.issue('Ann').p12()
    const file = authority.put('ann.p12', p12)
    const out = join(bench.folder, 'signed.pdf')
    const byPdfsig = (path: string) => {
      const database = nssDatabase(authority)
      judge('pk12util', '-i', file, '-d', database, '-W', PASSWORD)
      const [started, used] = [performance.now(), childrenMs()]
      judge('pdfsig', '-nssdir', database, '-add-signature', '-nick', 'Ann', path, out)
      return `pdfsig ${ms(performance.now() - started)}, processor ${ms(childrenMs() - used)}`
    }
    for (const name of LONG) {
      const measure = (path: string) =>
        bench.withProgram(path, async program => {
          const ours = await timeSigning(program, p12, out)
          return [
            {
              name: `signing ${name}`,
              ...ours,
              beside: `${ours.beside}; ${beside(() => byPdfsig(path))}`
            }
          ]
        })
      figures.push(...(await withCorpus(`long/${name}`, measure)))
    }
  } finally {
    authority.close()
  }
  const checking = (path: string) => bench.withProgram(path, timeChecking)
  return [...figures, ...(await withCorpus('signed/lt-short.pdf', checking))]
}

/** Until the signed file is on the disk and shows. */
async function timeSigning(program: Program, p12: Uint8Array, out: string) {
  const { page } = program
  const id = await page.evaluateHandle(
    async (bytes, password) =>
      (await __vellumoraMods.signing()).openId(Uint8Array.from(bytes), password),
    [...p12],
    PASSWORD
  )
  await rest(program)
  const before = processorMs(program).all
  const [signed, shown] = await page.evaluate(
    async (id, path) => {
      const { signPdf, saveSigned } = await __vellumoraMods.signing()
      const doc = window.__vellumora.doc!
      const started = performance.now()
      const sign = { name: id.name, time: new Date() }
      const bytes = await signPdf(doc, id, { page: 0, name: 'Signature1', sign })
      const signed = performance.now() - started
      await saveSigned(doc, bytes, path, await window.velm.stat(path).catch(() => null))
      return [signed, performance.now() - started]
    },
    id,
    out
  )
  const used = processorMs(program).all - before
  return { value: ms(signed), beside: `saved and reopened ${ms(shown)}, processor ${ms(used)}` }
}

async function timeChecking(program: Program): Promise<Figure[]> {
  await rest(program)
  const before = processorMs(program)
  const [count, time] = await program.page.evaluate(async () => {
    const { verifyAll } = await __vellumoraMods.signing()
    const doc = window.__vellumora.doc!
    // The verdicts on the open file are known by now, but not those on a copy.
    const copy = Object.create(doc, {
      saved: { value: { ...doc.saved, bytes: doc.saved.bytes!.slice() } }
    })
    const started = performance.now()
    const checks = await verifyAll(copy)
    return [checks.length, performance.now() - started]
  })
  const beside = `the page's thread ${ms(processorMs(program).page - before.page)}`
  return [{ name: `checking ${count} signatures`, value: ms(time), beside }]
}
