// Finding the clip behind a Movie, Screen or RichMedia annotation (ISO 32000-2, 13.2, 13.4 and 13.7).
import { type ClipKind, clipKind, isPlayable, mimeOf } from '../../common/clip-types'
import { textAt } from '../comment-exchange/comment-entries'
import { decodeName, type EditedFile } from '../file/edited-file'
import { embeddedStreams, fileNameIn } from '../file/file-specification'
import { nameTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, textIfString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { findAnnot, wholeData } from './media-annots'

export interface ClipAsset {
  kind: ClipKind
  /** A file name or an address; "clip" when it has none, "" when nothing was found. */
  name: string
  mime: string
  /** Of a clip on the web. */
  url?: string
  /** Of a clip inside the file. */
  bytes?: Uint8Array<ArrayBuffer>
}

/**
 * Shared by several answers, so callers spread it into a new object when a field has to differ.
 */
const NOTHING: ClipAsset = { kind: 'none', name: '', mime: '' }
const WEB_ADDRESS = /^https?:/i
/** The additional actions of a Screen annotation that may start its clip. */
const TRIGGERS = ['PO', 'PV', 'O', 'U', 'D']
/**
 * Selector renditions can nest or even contain themselves; the limit makes the descent end.
 */
const DEEPEST_SELECTOR = 4

export function clipOf(doc: OpenDocument, page: number, name: string): ClipAsset {
  const { file, annot } = findAnnot(doc, page, name)
  const subtype = textAt(file, annot, 'Subtype')
  if (subtype === 'RichMedia') return richMediaClip(file, file.dict(annot.get('RichMediaContent')))
  if (subtype === 'Screen') return screenClip(file, annot)
  return subtype === 'Movie' ? fileClip(file, file.dict(annot.get('Movie')).get('F')) : NOTHING
}

function richMediaClip(file: EditedFile, content: PdfDict): ClipAsset {
  // Just the first configuration and its first instance count as the main clip. The other files
  // are reached through the Assets name tree below.
  const configuration = file.dict(file.list(content.get('Configurations'))[0])
  const subtype = textAt(file, configuration, 'Subtype')
  const asset = file.dict(file.list(configuration.get('Instances'))[0]).get('Asset')
  const main = asset ? fileClip(file, asset) : undefined
  // A 3D model is answered without bytes or address, even when its file was found.
  if (subtype === '3D' || main?.kind === '3d')
    return { kind: '3d', name: main?.name ?? '', mime: main?.mime ?? '' }
  if (main && isPlayable(main.kind)) return main
  // Older files wrap an ordinary video in a Flash player.
  for (const [key, value] of nameTreeEntries(file, content.get('Assets'))) {
    // The asset's key serves as the type hint, which goes ahead of the Subtype of the embedded
    // stream.
    const other = fileClip(file, value, mimeOf(textIfString(file.resolve(key))))
    if (isPlayable(other.kind)) return other
  }
  // Without a playable asset, the main one is still reported with its own kind. If the instance
  // has no asset at all, the configuration's subtype is the last clue, and Flash is told apart
  // from nothing.
  return main ?? { ...NOTHING, kind: subtype === 'Flash' ? 'flash' : 'none' }
}

function screenClip(file: EditedFile, annot: PdfDict): ClipAsset {
  const additional = file.dict(annot.get('AA'))
  // The annotation's own action comes first, then the triggers in their listed order. The first
  // rendition that has a clip dictionary decides, even if its data turns out to be missing.
  for (const value of [annot.get('A'), ...TRIGGERS.map(key => additional.get(key))]) {
    const action = file.dict(value)
    if (textAt(file, action, 'S') !== 'Rendition') continue
    let rendition = file.dict(action.get('R'))
    // Follows the first choice of each selector, at most four levels down.
    for (let depth = 0; depth < DEEPEST_SELECTOR && textAt(file, rendition, 'S') === 'SR'; depth++)
      rendition = file.dict(file.items(rendition.get('R'))[0])
    const clip = file.dict(rendition.get('C'))
    if (!clip.size) continue
    const hint = textAt(file, clip, 'CT')
    const data = clip.get('D')
    // The data may be the media stream itself or a file specification, so the stream is tried
    // first.
    return streamClip(file, data, 'clip', mimeOf('clip', hint)) ?? fileClip(file, data, hint)
  }
  return NOTHING
}

/** The clip that a file specification names. */
function fileClip(file: EditedFile, value: PdfValue | undefined, hint = ''): ClipAsset {
  const spec = file.dict(value)
  // A specification without a file name is still called "clip", so that its embedded stream gets
  // looked for. An empty or absent one leaves the name empty and ends the search.
  const name = fileNameIn(file, value) || (spec.size ? 'clip' : '')
  if (!name) return { ...NOTHING, mime: hint }
  const [embedded] = embeddedStreams(file, value)
  const mime = mimeOf(name, hint || decodeName(textAt(file, file.dict(embedded), 'Subtype')))
  // An address is used just when there is no embedded stream, since the result of streamClip wins.
  const isOnWeb = textAt(file, spec, 'FS') === 'URL' || WEB_ADDRESS.test(name)
  return (
    streamClip(file, embedded, name, mime) ?? {
      kind: clipKind(mime),
      name,
      mime,
      ...(isOnWeb && { url: name })
    }
  )
}

/** Null when the value is no stream. */
function streamClip(
  file: EditedFile,
  value: PdfValue | undefined,
  name: string,
  mime: string
): ClipAsset | null {
  const stream = file.stream(value)
  if (!stream) return null
  const bytes = wholeData(file, stream)
  // Data that can't be had gives kind "none" but keeps name and type. As this isn't null, callers
  // don't fall back to another source.
  return bytes ? { kind: clipKind(mime), name, mime, bytes } : { kind: 'none', name, mime }
}
