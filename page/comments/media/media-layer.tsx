// Clips on a page: a play button over each, and the player over the one that plays.
import { MEDIA_TYPES } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { Icon } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { annotRect } from '../../viewer/controller'
import type { LayerProps } from '../../viewer/overlay/layers'
import { place } from '../../viewer/overlay/place'
import { isShown } from '../../viewer/tools/comment-picking'
import { playing, playMedia } from './media'
import { MediaBox } from './media-box'

const SMALLEST_PLAY_PX = 26

export function MediaLayer({ doc, page, ppp, annots, pointing, front }: LayerProps) {
  // `playing` is a module variable, read afresh on each render; `playMedia` and `stopMedia` call
  // `doc.touch()` after changing it. Comparing document and page keeps the player off other pages.
  const clip = front && playing?.doc === doc.id && playing.page === page ? playing : null
  const waiting = annots.filter(a => MEDIA_TYPES.has(a.type) && a.id !== clip?.id && isShown(a))
  // Looking the comment up again gives the player its present box, and a comment that is gone from
  // the page takes its player with it.
  const played = annots.find(a => a.id === clip?.id)
  return (
    <>
      {pointing &&
        waiting.map(a => <PlayButton key={a.id} doc={doc} page={page} annot={a} ppp={ppp} />)}
      {clip && played && (
        <MediaBox key={clip.url} doc={doc} clip={clip} rect={annotRect(played)} ppp={ppp} />
      )}
    </>
  )
}

function PlayButton(props: { doc: Doc; page: number; annot: Annot; ppp: number }) {
  const { doc, page, annot, ppp } = props
  const { x, y, w, h } = annotRect(annot)
  // A third of the shorter side, at most 18, is doubled and scaled. A box of 180 by 44 gives 29.3
  // pixels at a `ppp` of 1, but at 0.5 the minimum of 26 applies.
  const side = Math.max(SMALLEST_PLAY_PX, 2 * Math.min(18, Math.min(w, h) / 3) * ppp)
  return (
    <button
      type="button"
      class="play-button"
      aria-label="Play"
      data-tip={annot.contents ? `Play: ${annot.contents}` : 'Play the clip'}
      style={place((x + w / 2) * ppp - side / 2, (y + h / 2) * ppp - side / 2, side, side)}
      onClick={() => attempt(() => playMedia(doc, page, annot))}
    >
      <Icon name="play" />
    </button>
  )
}
