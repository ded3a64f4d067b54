// The installed faces that text can be set in, and handing them to an engine. The engine embeds a
// subset of a face when it sets text in it.
import type { SystemFontFace } from '../../../host/contract'
import type { Doc } from '../../core/document/doc'
import type { Engine } from '../../core/document/engine-client'
import { velm } from '../../core/velm'

let listing: Promise<SystemFontFace[]> | undefined
let faces: SystemFontFace[] = []
let families: string[] = []

/** The installed faces that may be embedded; none when they can't be listed. */
export function systemFonts(): Promise<SystemFontFace[]> {
  listing ??= listUsable()
  return listing
}

async function listUsable(): Promise<SystemFontFace[]> {
  const installed = await velm.fonts().catch(() => [])
  faces = installed.filter(face => face.embed && (face.ttf || (face.cff && !face.variable)))
  families = [...new Set(faces.map(face => face.family))].sort((a, b) => a.localeCompare(b))
  return faces
}

/** What `systemFonts` has answered; empty until then. */
export const facesNow = (): SystemFontFace[] => faces
export const familiesNow = (): string[] => families

/** A family name for a CSS font list. */
export const cssName = (family: string): string => `"${family.replace(/["\\]/g, '')}"`

/** The whole file that holds a face. */
const faceBytes = (face: SystemFontFace): Promise<Uint8Array> => velm.readFile(face.file)

/** By engine and not by document: a document whose engine was restarted starts without fonts. */
const registered = new WeakMap<Engine, Map<string, Promise<string | null>>>()

/** Registers a face once; answers its name in the engine's requests, or null when it can't be used. */
export function registerFace(engine: Engine, face: SystemFontFace): Promise<string | null> {
  const names = registered.get(engine) ?? new Map<string, Promise<string | null>>()
  registered.set(engine, names)
  // The upright and the italic file of a variable font may have one PostScript name.
  const name = `sys:${face.ps || face.full || face.family}:${face.style}`
  const register = async () => {
    try {
      const bytes = await faceBytes(face)
      await engine.callT('registerFont', [bytes.buffer], name, bytes, face.index)
      return name
    } catch {
      // The text is then set in the next font that has its characters.
      return null
    }
  }
  if (!names.has(name)) names.set(name, register())
  return names.get(name)!
}

/** The name for a run's `face`, or null when the face can't be used. */
export function useFace(doc: Doc, face: SystemFontFace): Promise<string | null> {
  return registerFace(doc.engine, face)
}
