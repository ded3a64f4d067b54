// The PDFs of a folder that is added to a list of files.
import { app } from '../app'
import { basename, firstOf } from '../util'
import { velm } from '../velm'

const MOST_NAMED = 5
/** What systems put into folders for themselves. */
const UNSEEN = /^(\..*|desktop\.ini|thumbs\.db)$/i

/** Those directly in the folder, by name. A notice says what else there is. */
export async function pdfsIn(folder: string): Promise<string[]> {
  const all = await velm.listDir(folder)
  const isPdf = (path: string) => /\.pdf$/i.test(path)
  const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare
  const names = all.map(basename).sort(byName)
  const others = names.filter(name => !isPdf(name) && !UNSEEN.test(name))
  const found = all.filter(isPdf).sort((a, b) => byName(basename(a), basename(b)))
  if (!found.length) app.toast(`There are no PDFs in ${basename(folder)}.`)
  else if (others.length) {
    const named = firstOf(others, MOST_NAMED)
    app.toast(`Left out, because only PDFs are added from a folder: ${named}.`)
  }
  return found
}
