// Playing the clip of a comment on its page, and saving it as a file.
import { CLIP_MIME, isPlayable } from '../../../common/clip-types'
import type { ClipAsset } from '../../../engine/media/clip-reading'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { folderOf, safeName } from '../../core/files/results'
import { attempt } from '../../core/job'
import { basename, joinPath } from '../../core/util'
import { velm } from '../../core/velm'
import { clipUrl, hasVideoTrack } from './clip-probe'

export interface PlayingClip {
  /** Document id. */
  doc: string
  page: number
  /** The comment. */
  id: string
  /** The address of the clip's bytes. */
  url: string
  kind: 'video' | 'sound'
  name: string
  /** A video without a picture size is then one that can't be decoded. */
  hasPicture: boolean
}

/** The clip that plays, or null. */
export let playing: PlayingClip | null = null

function clipOf(doc: Doc, page: number, { id }: Pick<Annot, 'id'>): Promise<ClipAsset> {
  return doc.engine.call('clipOf', doc.id, page, id)
}

/** Plays the clip if it can, and else says why not. Null when it can't be read. */
export async function playMedia(doc: Doc, page: number, annot: Annot): Promise<ClipAsset | null> {
  const clip = await clipOf(doc, page, annot).catch(failure =>
    app.error(failure, 'Vellumora could not read the clip.')
  )
  if (!clip || doc.closed) return null
  const { kind, name, mime, url, bytes } = clip
  if (kind === 'flash')
    await app.ask(
      'Flash content',
      'This part of the PDF is made for Adobe Flash, which no program plays any more. Ask the sender for the video as an MP4 file.',
      ['OK']
    )
  else if (kind === '3d')
    await app.ask(
      '3D model',
      'This part of the PDF is a 3D model. Vellumora shows its picture but cannot turn the model.',
      ['OK']
    )
  else if (bytes && isPlayable(kind)) {
    stopMedia()
    const hasPicture = kind === 'video' && hasVideoTrack(bytes)
    playing = { doc: doc.id, page, id: annot.id, url: clipUrl(bytes, mime), kind, name, hasPicture }
    doc.touch()
  }
  // The PDF chooses the address, and other schemes start other programs than the browser.
  else if (url && /^https?:/i.test(url)) await playFromWeb(url)
  else app.toast(unplayable(name))
  return clip
}

async function playFromWeb(url: string): Promise<void> {
  const text = `This clip is not in the file; it is on the web at ${url}. Open it in your web browser?`
  if (await app.confirm('Play from the web?', text, 'Open it')) await velm.openExternal(url)
}

function unplayable(name: string): string {
  if (!name) return 'This part of the PDF has no clip Vellumora can play.'
  return `“${name}” is not a clip Vellumora can play, or it is not in the file.`
}

export function stopMedia(): void {
  if (!playing) return
  playing = null
  for (const doc of app.docs) doc.touch()
}

/** Ends a clip that the player can't decode. Another program may, so saving it is offered. */
export function giveUpPlaying(doc: Doc, clip: PlayingClip): void {
  if (playing !== clip) return
  stopMedia()
  const run = () => attempt(() => saveClip(doc, clip.page, clip))
  app.toast(unplayable(clip.name), 'info', { label: 'Save the clip', run })
}

export async function saveClip(doc: Doc, page: number, annot: Pick<Annot, 'id'>): Promise<void> {
  mustAllow(doc, 'copy')
  const clip = await clipOf(doc, page, annot)
  if (!clip.bytes)
    return app.toast(
      clip.url
        ? `This clip is not in the file; it is on the web at ${clip.url}.`
        : 'This part of the PDF has no clip in it to save.'
    )
  const named = clip.name === 'clip' ? '' : safeName(clip.name, '')
  const own = /\.([a-z\d]{2,5})$/i.exec(named)?.[1]
  const ofType = [...CLIP_MIME].find(([, mime]) => mime === clip.mime)?.[0]
  const extension = (own ?? ofType ?? 'bin').toLowerCase()
  const stem = named || `${doc.name.replace(/\.pdf$/i, '')} clip`
  const path = await velm.saveDialog({
    title: 'Save the clip',
    defaultPath: joinPath(folderOf(doc), own ? named : safeName(`${stem}.${extension}`)),
    filters: [{ name: `${extension.toUpperCase()} file`, extensions: [extension] }]
  })
  if (!path) return
  await velm.writeFile(path, clip.bytes)
  app.toast(`Saved ${basename(path)}.`, 'ok')
}
