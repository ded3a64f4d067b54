// Searching a folder in the real program, with files that nobody can read among the others.
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { AppStore } from '../../core/app'

declare global {
  interface Window {
    __vellumora: AppStore
  }
}

const folder = join(testFolder(), 'papers')
mkdirSync(join(folder, 'inside'), { recursive: true })
/**
 * Every fiftieth page has the word, so 200 pages give four matches, on pages 50, 100, 150 and 200.
 */
const pages = (count: number) =>
  Array.from({ length: count }, (_, at) => ({
    text: [`Sheet ${at + 1}`, at % 50 === 49 ? 'pears' : '']
  }))
writeFileSync(join(folder, 'long.pdf'), await makePdf(pages(200)))
writeFileSync(join(folder, 'short.pdf'), await makePdf([{ text: ['No fruit'] }]))
writeFileSync(join(folder, 'inside', 'deep.pdf'), await makePdf([{ text: ['Pears'] }]))
// Two files that can't be read: one starts with the signature of a GIF, the other starts like a
// PDF but ends after a single object.
writeFileSync(join(folder, 'picture.pdf'), 'GIF89a')
writeFileSync(join(folder, 'damaged.pdf'), '%PDF-1.7\n1 0 obj <</Type /Catalog>> endobj')

const program = await openProgram()
const { page, userData } = program
const indexes = () => readdirSync(join(userData, 'indexes'))
/** The files that the page has read since the last question. */
const filesRead = () =>
  page.evaluate(() => window.__read.splice(0).map(path => path.split('/').at(-1)))
const status = () => page.$eval('.form-extra', line => line.textContent)
const begin = async () => {
  await page.focus('.modal .text-field')
  await page.keyboard.press('Enter')
}
/** Searches from beginning to end, however short that is. */
const search = async () => {
  // The observer is set up before the search begins, so that even a very short one is noticed. The
  // footer must have shown "Stop" and then lost it; its absence alone could mean that nothing has
  // started yet.
  await page.evaluate(() => {
    const footer = document.querySelector('.modal-footer')!
    let hasBegun = false
    window.__searched = new Promise(resolve => {
      new MutationObserver(() => {
        if (footer.textContent!.includes('Stop')) hasBegun = true
        else if (hasBegun) resolve()
      }).observe(footer, { subtree: true, childList: true, characterData: true })
    })
  })
  await begin()
  await page.evaluate(() => window.__searched)
}

declare global {
  interface Window {
    __read: string[]
    __searched: Promise<void>
  }
}

test('a folder is searched around its bad files, and the next time without opening any', async () => {
  await page.evaluate(folder => {
    const { readFile } = window.velm
    window.__read = []
    // The replacement notes each path and then reads the file as usual, so the test can tell
    // reading from a use of the index.
    window.__velmTest = {
      readFile: path => {
        window.__read.push(path)
        return readFile(path)
      }
    }
    // Setting the choices directly spares the test the system's folder dialog.
    window.__vellumora.settings.tools.folderSearch = { folder, deep: true, index: true }
    void window.__vellumora.dialog('search-folder')
  }, folder)
  await page.waitForSelector('.modal .text-field')
  await page.type('.modal .text-field', 'pears')
  await search()
  // Four matches come from long.pdf and one from deep.pdf. The third readable file, short.pdf, has
  // none yet.
  const found = '5 matches in 2 of 3 PDFs · 2 could not be read'
  assert.equal(await status(), found)
  assert.equal((await filesRead()).length, 5)
  assert.equal(indexes().length, 1)

  await search()
  // Nothing is read again, not even the two bad files, because the index keeps their problem too.
  assert.deepEqual([await status(), await filesRead()], [found, []])

  // One file changes and one goes. Only the changed one is read, and its match makes 4 + 1 + 1 =
  // 6.
  writeFileSync(join(folder, 'short.pdf'), await makePdf([{ text: ['Two pears'] }]))
  rmSync(join(folder, 'damaged.pdf'))
  await search()
  assert.deepEqual(
    [await status(), await filesRead()],
    ['6 matches in 3 of 3 PDFs · 1 could not be read', ['short.pdf']]
  )
  // The bad picture.pdf counts among the four. The facts are fetched after the search has ended,
  // hence the wait.
  await page.waitForFunction(() =>
    document.querySelector('.folder-index')?.textContent?.includes('4 files')
  )
})

test('a search stops at once and leaves no index', async () => {
  // The dialog is still open from the test before, with its folder and words, so the tests here
  // depend on their order.
  await page.locator('.folder-index .button').click()
  await page.waitForFunction(() => !document.querySelector('.folder-index'))
  assert.deepEqual(indexes(), [])
  await page.evaluate(() => {
    // The disk never answers.
    window.__velmTest = { readFile: () => new Promise(() => {}) }
  })
  // Not `search`, which would wait for the end of a search that can't finish by itself.
  await begin()
  await page.locator('.modal-footer ::-p-text(Stop)').click()
  await page.waitForFunction(() =>
    document.querySelector('.form-extra')?.textContent?.includes('stopped')
  )
  assert.deepEqual(indexes(), [])
  // Without this, the following tests would still wait for the disk that never answers.
  await page.evaluate(() => {
    window.__velmTest = undefined
  })
})

test('a click on a match opens its file there', async () => {
  // This search also writes the index again, which the next test needs.
  await search()
  await page.locator('.folder-hits ::-p-text(p. 150)').click()
  await page.waitForFunction(() => window.__vellumora.doc?.search?.done)
  const opened = await page.evaluate(() => {
    const { name, view, search } = window.__vellumora.doc!
    return [name, view.page, search!.total]
  })
  // The row said page 150, which is index 149. The search in the document counts all four matches.
  assert.deepEqual(opened, ['long.pdf', 149, 4])
})

test('the text of a file that was redacted or locked leaves the index with the next save', async () => {
  const indexed = () => readFileSync(join(userData, 'indexes', indexes()[0]!), 'utf8')
  assert.match(indexed(), /long\.pdf/)
  await page.evaluate(() => {
    // The open document is still long.pdf, from the click in the test before.
    window.__vellumora.doc!.contentRemoved()
    return window.__vellumoraCmds.run('save')
  })
  assert.doesNotMatch(indexed(), /long\.pdf/)
  assert.match(indexed(), /short\.pdf/)
})

test('nor does a search bring it back that was under way meanwhile', async () => {
  // A changed file gives the search something new to read and store.
  writeFileSync(join(folder, 'short.pdf'), await makePdf([{ text: ['Three pears'] }]))
  await page.evaluate(folder => {
    const { folderIndex } = window.velm
    let isSaved = false
    window.__velmTest = {
      async folderIndex(what, ...more) {
        // The search has read the file, and is about to store its text.
        if (what === 'write' && !isSaved) {
          // Set before the save is awaited, so that later writes pass straight through and the
          // save happens just once.
          isSaved = true
          window.__vellumora.doc!.contentRemoved()
          await window.__vellumoraCmds.run('save')
        }
        // The write goes on with the arguments made before the save, which is the late arrival
        // being tested.
        return folderIndex(what, ...more)
      }
    }
    window.__vellumora.settings.tools.folderSearch = { folder, deep: true, index: true }
    void window.__vellumora.dialog('search-folder')
  }, folder)
  await page.waitForSelector('.modal .text-field')
  await page.type('.modal .text-field', 'pears')
  await search()
  const indexed = readFileSync(join(userData, 'indexes', indexes()[0]!), 'utf8')
  // That short.pdf is still there shows that long.pdf was taken out by itself and the index not
  // simply dropped.
  assert.match(indexed, /short\.pdf/)
  assert.doesNotMatch(indexed, /long\.pdf/)
})
