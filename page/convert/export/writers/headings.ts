// The headings of a document, for an outline.

import { isText } from '../../../../common/layout/model'
import type { PageSource } from '../../../../common/layout/source-types'
import { richModel } from '../../layout/running-lines'

export interface Heading {
  title: string
  /** 1 to 3. */
  level: number
  page: number
  /** Its upper edge, from the top of the page as it shows. */
  top: number
}

/** Running heads and page numbers aren't among them. */
export function headingsOf(sources: PageSource[]): Heading[] {
  return richModel(sources).pages.flatMap(({ blocks }) =>
    blocks.filter(isText).flatMap(({ kind, text, page, bb }): Heading[] => {
      const title = text.replace(/\s+/g, ' ').trim()
      if (!/^h\d$/.test(kind) || /^(.|\d*)$/su.test(title)) return []
      return [{ title, level: Number(kind[1]), page, top: bb.y }]
    })
  )
}
