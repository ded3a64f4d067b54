// The player of a sound or video clip, over its place on the page.
import { useEffect, useRef } from 'preact/hooks'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { endPlayer } from '../../core/end-player'
import { place } from '../../viewer/overlay/place'
import { giveUpPlaying, type PlayingClip, playing, stopMedia } from './media'
import './media.css'

const BAR_PX = 54
const NARROWEST_BAR_PX = 260
const NARROWEST_VIDEO_PX = 120

interface MediaBoxProps {
  doc: Doc
  clip: PlayingClip
  /** The comment's box. */
  rect: Rect
  ppp: number
}

export function MediaBox({ doc, clip, rect, ppp }: MediaBoxProps) {
  const player = useRef<HTMLVideoElement & HTMLAudioElement>(null)
  useEffect(() => {
    const own = player.current!
    own.focus({ preventScroll: true })
    const stop = (e: KeyboardEvent) => {
      if (e.key !== 'Escape' || app.dialogs.length) return
      e.stopPropagation()
      stopMedia()
    }
    addEventListener('keydown', stop, true)
    return () => {
      removeEventListener('keydown', stop, true)
      endPlayer(own)
      // Its page has left the screen: the clip must not start again when the page comes back.
      if (playing === clip) stopMedia()
    }
  }, [clip])
  // A tab in the background has no player to stop it with.
  useEffect(() => app.onUI(() => app.doc !== doc && stopMedia()), [doc])

  const { x, y, w, h } = rect
  const sound = clip.kind === 'sound'
  const width = Math.max(sound ? NARROWEST_BAR_PX : NARROWEST_VIDEO_PX, w * ppp)
  const left = (x + w / 2) * ppp - width / 2
  const area = sound
    ? place(left, (y + h / 2) * ppp - BAR_PX / 2, width, BAR_PX)
    : place(left, y * ppp, width, h * ppp)
  const props = {
    ref: player,
    src: clip.url,
    controls: true,
    autoplay: true,
    controlslist: 'nodownload',
    onError: () => giveUpPlaying(doc, clip),
    onLoadedMetadata: () =>
      clip.hasPicture && !player.current?.videoWidth && giveUpPlaying(doc, clip),
    muted: !!window.__vellumoraNoSound,
    'aria-label': clip.name || (sound ? 'Sound' : 'Video')
  }
  return (
    <div class="media-box" data-own-presses style={area}>
      {sound ? <audio {...props} /> : <video {...props} playsInline />}
      <IconButton icon="x" label="Stop and close" tip="Stop and close (Esc)" onClick={stopMedia} />
    </div>
  )
}
