// Trying a clip in the browser's player: its length, the size of its picture and a poster frame.
import type { Poster } from '../../../engine/media/clip-writing'
import { endPlayer } from '../../core/end-player'

interface ProbedClip {
  /** 0 when the file doesn't say. */
  seconds: number
  /** Height over width; a clip without a picture has none. */
  proportion?: number
  poster?: Poster
}

const UNPLAYABLE = 'That file cannot be played here (its format or its codec).'
const LOAD_LIMIT_MS = 15_000
const SEEK_LIMIT_MS = 4000
const WIDEST_POSTER_PX = 960
/** Matroska and Ogg list their tracks within this many bytes from the start. */
const HEADER_BYTES = 65_536

/** An address for the bytes, which `endPlayer` revokes. */
export function clipUrl(bytes: Uint8Array, mime: string): string {
  // The player knows the QuickTime container only by its other name.
  const type = mime === 'video/quicktime' ? 'video/mp4' : mime
  return URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }))
}

export async function probeClip(bytes: Uint8Array, mime: string): Promise<ProbedClip> {
  const player = document.createElement(mime.startsWith('video/') ? 'video' : 'audio')
  try {
    Object.assign(player, { muted: true, preload: 'auto', src: clipUrl(bytes, mime) })
    if (!(await reaches(player, 'loadedmetadata', LOAD_LIMIT_MS)))
      throw new Error('The clip took too long to read.')
    const seconds = Number.isFinite(player.duration) ? player.duration : 0
    if (!(player instanceof HTMLVideoElement)) return { seconds }
    if (!player.videoWidth) {
      if (hasVideoTrack(bytes)) throw new Error(UNPLAYABLE)
      return { seconds }
    }
    player.currentTime = Math.min(1, seconds / 10)
    await reaches(player, 'seeked', SEEK_LIMIT_MS)
    return {
      seconds,
      proportion: player.videoHeight / player.videoWidth,
      poster: await posterOf(player)
    }
  } finally {
    endPlayer(player)
  }
}

/** Whether the event comes in time; fails when the player does. */
function reaches(player: HTMLMediaElement, event: string, limitMs: number): Promise<boolean> {
  return new Promise((resolve, reject) => {
    player.addEventListener(event, () => resolve(true), { once: true })
    player.addEventListener('error', () => reject(new Error(UNPLAYABLE)), { once: true })
    setTimeout(resolve, limitMs, false)
  })
}

async function posterOf(video: HTMLVideoElement): Promise<Poster> {
  const scale = Math.min(1, WIDEST_POSTER_PX / video.videoWidth)
  const widthPx = Math.round(video.videoWidth * scale)
  const heightPx = Math.max(1, Math.round(video.videoHeight * scale))
  const canvas = new OffscreenCanvas(widthPx, heightPx)
  canvas.getContext('2d')!.drawImage(video, 0, 0, widthPx, heightPx)
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 })
  return { jpeg: new Uint8Array(await blob.arrayBuffer()), widthPx, heightPx }
}

/**
 * Whether the container lists a video track. The player doesn't say: it loads a video whose codec it
 * lacks (HEVC, MPEG-4 part 2, Theora) without an error, as if there were only the sound.
 */
export function hasVideoTrack(bytes: Uint8Array): boolean {
  const text = (from: number, length: number) =>
    new TextDecoder('latin1').decode(bytes.subarray(from, from + length))
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  // ISO 14496-12: the movie box, which may come last, has a handler box for each track.
  for (let at = 0, size = 8; at + 16 <= bytes.length && size >= 8; at += size) {
    size = view.getUint32(at) || bytes.length - at
    if (size === 1) size = Number(view.getBigUint64(at + 8))
    if (text(at + 4, 4) === 'moov') return /hdlr.{8}vide/s.test(text(at, size))
  }
  // A Matroska video codec ID, or the Theora header in Ogg.
  return /V_(AV1|VP[89]|MPEG|MJPEG|MS\/|THEORA|PRORES|FFV1|REAL|QUICKTIME|UNCOMPRESSED)|theora/.test(
    text(0, HEADER_BYTES)
  )
}
