// What comments add to the viewer: their layers over the pages, and what the select tool does with them.
import { FILE_ATTACHMENT, FREE_TEXT, MEDIA_TYPES, SOUND } from '../../common/annot-subtypes'
import { attempt } from '../core/job'
import { lazy } from '../core/lazy'
import { unitOf } from '../core/util'
import { registerLayer } from '../viewer/overlay/layers'
import { isTextLocked } from '../viewer/tools/comment-picking'
import { openComment, openContextMenu, reshapedComment } from '../viewer/tools/select-tool'
import { editFreeText, ftEdit } from './tools/free-text'
import { NotePopup, openNote, openNotes } from './tools/notes'
import { FreeTextEditor } from './tools/text-box-editor'
import { noticeCutText } from './tools/text-box-layout'

registerLayer({
  id: 'media',
  // Pages without media comments don't show this layer, so they give no cause to load its module.
  shows: ({ annots }) => annots.some(({ type }) => MEDIA_TYPES.has(type)),
  Show: lazy(async () => (await import('./media/media-layer')).MediaLayer)
})

registerLayer({
  id: 'text-box-editor',
  // ftEdit is a live import that changes as editing starts and ends, so it is read anew on each
  // call.
  shows: ({ doc, page, front }) => front && ftEdit?.doc === doc.id && ftEdit.page === page,
  Show({ doc, ppp, annots }) {
    // Editing may have ended since the layer was found to be showing.
    if (!ftEdit) return null
    const { a } = ftEdit
    // The page's present version of the comment is preferred, and the copy from the start of
    // editing serves when the page has none with that id. The key gives another text box a fresh
    // editor instead of the state of the last one.
    const annot = annots.find(({ id }) => id === a.id) ?? a
    return <FreeTextEditor key={a.id} doc={doc} annot={annot} ppp={ppp} />
  }
})

registerLayer({
  id: 'notes',
  top: true,
  // Asks just whether any note is open, in whatever document. The filter below picks those of this
  // page.
  shows: ({ front }) => front && openNotes.size > 0,
  Show: ({ doc, page, ppp, annots }) => (
    <>
      {annots
        .filter(({ id }) => openNotes.has(`${doc.id}:${id}`))
        .map(annot => (
          <NotePopup key={annot.id} doc={doc} page={page} annot={annot} ppp={ppp} />
        ))}
    </>
  )
})

openContextMenu.answer(event => attempt(async () => (await import('./menu')).contextMenu(event)))

// What is returned is the comment to go on with. Text boxes are looked at first, then a comment
// without a measure goes back unchanged, and a measurement gets its figure worked out anew for its
// page's unit.
reshapedComment.answer(async (annot, doc) => {
  if (annot.type === FREE_TEXT) await noticeCutText(doc, annot)
  if (!annot.custom?.measure) return annot
  const { remeasured } = await import('./measure/measurements')
  return remeasured(annot, unitOf(doc.pages[annot.pageIndex]))
})

// The order matters. A locked text box passes the first test by and ends up with its note, like
// the kinds not named here. Sounds are tested before the media set, so they reach playSound
// whether or not that set contains them.
openComment.answer(async (doc, page, annot) => {
  if (annot.type === FREE_TEXT && !isTextLocked(annot)) return editFreeText(doc, page, annot)
  if (annot.type === FILE_ATTACHMENT)
    return (await import('./attachments/attached-files')).openAttachmentAnnot(doc, page, annot)
  if (annot.type === SOUND) return (await import('./media/sound')).playSound(doc, page, annot)
  if (MEDIA_TYPES.has(annot.type))
    return (await import('./media/media')).playMedia(doc, page, annot)
  return openNote(doc, annot)
})
