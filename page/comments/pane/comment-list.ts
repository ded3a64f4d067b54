// A document's comments for the pane, kept until they change.
import { useLayoutEffect, useState } from 'preact/hooks'
import { LINK, POPUP, WIDGET } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { useRedraw } from '../../core/redraw'
import { type Thread, threadsOf } from '../review/threads'

interface CommentList {
  /** The document's `annVer` when the list was read. */
  versions: number[]
  comments: Annot[]
  threads: Thread[]
}

/** Up to so many changed pages are read one by one; a tick must not cost a reading of all. */
const FEW_PAGES = 4
const PAGES_AT_ONCE = 20

const lists = new WeakMap<Doc, CommentList>()

const isComment = ({ type }: Annot) => type !== LINK && type !== POPUP && type !== WIDGET

async function read(doc: Doc): Promise<CommentList> {
  const versions = [...doc.annVer]
  const known = lists.get(doc)
  const changed = [...versions.keys()].filter(page => known?.versions[page] !== versions[page])
  let comments: Annot[]
  if (known?.versions.length === versions.length && changed.length <= FEW_PAGES) {
    if (!changed.length) return known
    const fresh = await Promise.all(changed.map(page => doc.annots(page)))
    const kept = known.comments.filter(({ pageIndex }) => !changed.includes(pageIndex))
    comments = [...kept, ...fresh.flat().filter(isComment)]
  } else comments = await readAll(doc)
  return { versions, comments, threads: threadsOf(comments) }
}

/** In parts, so that whoever writes a comment meanwhile needn't wait for thousands of others. */
async function readAll(doc: Doc): Promise<Annot[]> {
  const comments: Annot[][] = []
  for (let page = 0; page < doc.count; page += PAGES_AT_ONCE)
    comments.push(await doc.engine.call('allComments', doc.id, page, page + PAGES_AT_ONCE))
  return comments.flat()
}

/** Enough to fill the pane while the other pages are read. */
async function readFirstPages(doc: Doc): Promise<Thread[]> {
  const pages = [...doc.pages.slice(0, FEW_PAGES).keys()]
  const annots = await Promise.all(pages.map(page => doc.annots(page)))
  return threadsOf(annots.flat().filter(isComment))
}

/** While a newer list is on its way, the former shows. */
export function useThreads(doc: Doc): { threads: Thread[]; loading: boolean } {
  const redraw = useRedraw()
  const [first, setFirst] = useState<Thread[]>([])
  // Versions only rise; the count tells of pages that went.
  const version = `${doc.count} ${doc.annVer.reduce((sum, each) => sum + each, 0)}`
  useLayoutEffect(() => {
    let isWanted = true
    const show = (list: CommentList) => {
      if (!isWanted) return
      lists.set(doc, list)
      redraw()
    }
    // A failure here fails the whole reading too, which tells of it.
    if (!lists.has(doc)) readFirstPages(doc).then(setFirst, () => {})
    read(doc).then(show, failure => {
      if (isWanted && !doc.closed) app.error(failure)
      show({ versions: [], comments: [], threads: [] })
    })
    return () => {
      isWanted = false
    }
  }, [doc, version])
  return { threads: lists.get(doc)?.threads ?? first, loading: !lists.has(doc) }
}
