// What lies on a page without being part of its picture.
import type { Doc } from '../core/doc'
import type { ViewerCtl } from './controller'

export interface LayersProps {
  doc: Doc
  /** Page index. */
  i: number
  ppp: number
  vc: ViewerCtl
}

export function PageLayers(_props: LayersProps) {
  return <div class="page-layers" />
}
