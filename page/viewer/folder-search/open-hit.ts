// From a hit in a folder to its place in the document.
import { app } from '../../core/app'
import { goPage } from '../navigate'
import { MATCH_CASE, runSearch, WHOLE_WORDS } from '../search/search'
import type { FolderHit, Words } from './folder-texts'

/** Opens the file at the hit's page and finds the words there. */
export async function openHit({ file, page }: FolderHit, words: Words): Promise<void> {
  const doc = await app.openPath(file)
  if (!doc || app.doc !== doc) return
  goPage(doc, page)
  app.ui.find = true
  app.notify()
  const flags = (words.matchCase ? MATCH_CASE : 0) + (words.whole ? WHOLE_WORDS : 0)
  await runSearch(doc, words.query, flags)
}
