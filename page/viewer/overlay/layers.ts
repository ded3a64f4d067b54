// What features draw over the pages, whichever tool is current.
import type { ComponentType } from 'preact'
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'

export interface LayerProps {
  doc: Doc
  page: number
  /** Screen pixels per point. */
  ppp: number
  annots: Annot[]
  /** The select or the hand tool is current, so things on the page take clicks. */
  pointing: boolean
  /** False in the half of a split view that the user doesn't work in: editors open in the other. */
  front: boolean
}

interface Layer {
  id: string
  /** Over what the current tool draws; else under it. */
  top?: boolean
  /** Whether the page has anything of this layer; asked on every redraw. A `lazy` one loads only then. */
  shows(props: LayerProps): boolean
  Show: ComponentType<LayerProps>
}

export const LAYERS: Layer[] = []

export function registerLayer(layer: Layer): void {
  LAYERS.push(layer)
}
