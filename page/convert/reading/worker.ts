// The worker behind the reading view: layout analysis makes each page's text one column.
import { addCompounds } from '../../../common/hyphens'
import { bodySize } from '../../../common/layout/lines'
import type { PictureBlock } from '../../../common/layout/model'
import { pageModel } from '../../../common/layout/page-model'
import type { PackedSource } from '../../../common/layout/source-types'
import { serveTasks } from '../../core/task-server'
import type { ReadingTasks } from '../../viewer/reading/reading-pages'
import { groupHtml } from '../export/writers/html-blocks'
import { grouped } from '../export/writers/markup'
import { brokenWords, noteCompounds } from '../layout/compounds'
import { unpack } from '../layout/unpack'

let body = 0
const compounds = new Set<string>()
/** The words that each page divides at a line's end and that nobody has seen with a hyphen yet. */
const broken = new Map<number, string[]>()
/** The addresses of each page's pictures; the others go when this worker ends. */
const pictures = new Map<number, string[]>()

const TASKS: ReadingTasks = {
  begin(sources) {
    const samples = sources.map(unpack)
    body = bodySize(samples)
    noteCompounds(samples, compounds)
  },
  learn(texts) {
    for (const text of texts) addCompounds(text, compounds)
    const isStale = ([, joined]: [number, string[]]) => joined.some(word => compounds.has(word))
    return [...broken].filter(isStale).map(([page]) => page)
  },
  page(packed: PackedSource) {
    const source = unpack(packed)
    noteCompounds([source], compounds)
    broken.set(
      source.i,
      brokenWords(source).filter(word => !compounds.has(word))
    )
    const urls: string[] = []
    pictures.set(source.i, urls)
    const addressOf = ({ png }: Pick<PictureBlock, 'png'>) => {
      const url = URL.createObjectURL(new Blob([png as BlobPart], { type: 'image/png' }))
      urls.push(url)
      return url
    }
    const { blocks } = pageModel(source, body)
    return grouped(blocks)
      .map(group => groupHtml(group, addressOf))
      .join('')
  },
  forget(page) {
    for (const url of pictures.get(page) ?? []) URL.revokeObjectURL(url)
    pictures.delete(page)
    broken.delete(page)
  }
}

serveTasks(TASKS)
