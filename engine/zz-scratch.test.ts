// biome-ignore-all lint: scratch
// @ts-nocheck
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { OPS } from './ops'
import { startDocuments } from './testing'

const docs = await startDocuments()
const IN = process.env.XIN ?? '/tmp/xc/in'
const OUT = process.env.XOUT ?? '/tmp/xc/out'
const SCALE = 1.5
function draw(id: string, dir: string) {
  mkdirSync(dir, { recursive: true })
  const { pages } = docs.get(id).settle().record
  for (const { index } of pages) {
    try {
      const {
        data,
        w: width,
        h: height
      } = OPS.render(docs, id, index, { scale: SCALE, annots: true }) as any
      const rgb = Buffer.alloc(width * height * 3)
      for (let i = 0; i < width * height; i++) {
        rgb[3 * i] = data[4 * i]
        rgb[3 * i + 1] = data[4 * i + 1]
        rgb[3 * i + 2] = data[4 * i + 2]
      }
      writeFileSync(
        `${dir}/${String(index + 1).padStart(4, '0')}.ppm`,
        Buffer.concat([Buffer.from(`P6\n${width} ${height}\n255\n`), rgb])
      )
    } catch (e) {
      console.log('RENDER', id, index, String(e))
    }
  }
}
for (const name of readdirSync(IN).filter(
  n => n.endsWith('.pdf') && (!process.env.XONLY || n.includes(process.env.XONLY))
))
  test(name, () => {
    const base = `${OUT}/${name.slice(0, -4)}`
    try {
      OPS.open(docs, name, new Uint8Array(readFileSync(`${IN}/${name}`)), '')
    } catch (e) {
      console.log('OPEN', name, String(e))
      return
    }
    try {
      draw(name, `${base}/own`)
      const before = OPS.allComments(docs, name)
      writeFileSync(`${base}/comments.json`, JSON.stringify(before, null, 1))
      const answer = OPS.flattenComments(docs, name)
      const after = OPS.allComments(docs, name)
      console.log(name, before.length, JSON.stringify(answer), after.length)
      writeFileSync(`${base}/left.json`, JSON.stringify(after.map(a => a.pageIndex)))
      draw(name, `${base}/flat`)
      writeFileSync(`${base}/flat.pdf`, OPS.save(docs, name) as Uint8Array)
    } catch (e) {
      console.log('FAIL', name, (e as Error).stack)
    }
  })
