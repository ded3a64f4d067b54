// The worker behind the reading view: layout analysis makes each page's text one column.
import type { PackedSource } from '../../../engine/layout/source-types'
import { serveTasks } from '../../core/task-server'
import type { ReadingTasks } from '../../viewer/reading/reading-pages'
import { groupHtml } from '../export/writers/html-blocks'
import { grouped } from '../export/writers/markup'
import { bodySize } from '../layout/lines'
import type { PictureBlock } from '../layout/model'
import { pageModel } from '../layout/page-model'
import { unpack } from '../layout/unpack'

let body = 0
/** The addresses of each page's pictures; the others go when this worker ends. */
const pictures = new Map<number, string[]>()

const TASKS: ReadingTasks = {
  begin(sources) {
    body = bodySize(sources.map(unpack))
  },
  page(source: PackedSource) {
    const urls: string[] = []
    pictures.set(source.i, urls)
    const addressOf = ({ png }: PictureBlock) => {
      const url = URL.createObjectURL(new Blob([png as BlobPart], { type: 'image/png' }))
      urls.push(url)
      return url
    }
    const { blocks } = pageModel(unpack(source), body)
    return grouped(blocks)
      .map(group => groupHtml(group, addressOf))
      .join('')
  },
  forget(page) {
    for (const url of pictures.get(page) ?? []) URL.revokeObjectURL(url)
    pictures.delete(page)
  }
}

serveTasks(TASKS)
