// The media types of clips, and what kind of clip each stands for.

export type ClipKind = 'video' | 'sound' | 'flash' | '3d' | 'none'

/** By file extension. The first row of a type gives its extension when a clip is saved. */
export const CLIP_MIME: ReadonlyMap<string, string> = new Map([
  ['mp4', 'video/mp4'],
  ['m4v', 'video/mp4'],
  ['mov', 'video/quicktime'],
  ['webm', 'video/webm'],
  ['ogv', 'video/ogg'],
  ['mkv', 'video/x-matroska'],
  ['mp3', 'audio/mpeg'],
  ['m4a', 'audio/mp4'],
  ['aac', 'audio/aac'],
  ['wav', 'audio/wav'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['opus', 'audio/ogg'],
  ['flac', 'audio/flac'],
  ['swf', 'application/x-shockwave-flash'],
  ['flv', 'video/x-flv'],
  ['f4v', 'video/mp4'],
  ['u3d', 'model/u3d'],
  ['prc', 'model/prc']
])

const UNKNOWN = 'application/octet-stream'

/** The hinted type if it says anything, else the type of the name's extension. */
export function mimeOf(name: string, hint = ''): string {
  if (hint && hint !== UNKNOWN) return hint.toLowerCase()
  return CLIP_MIME.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? UNKNOWN
}

export function clipKind(mime: string): ClipKind {
  if (/flash|x-flv/.test(mime)) return 'flash'
  if (mime.startsWith('video/')) return 'video'
  if (mime.startsWith('audio/')) return 'sound'
  return mime.startsWith('model/') ? '3d' : 'none'
}

export function isPlayable(kind: ClipKind): kind is 'video' | 'sound' {
  return kind === 'video' || kind === 'sound'
}
