// Following links, bookmarks and named places.
import type { LinkTarget, Rect } from '../../engine/types'
import type { Doc } from '../core/doc'
import type { ViewerCtl } from './controller'

/** A link on a page also says where it stands, so that its words can be compared with its address. */
export type FollowedLink = LinkTarget & { page?: number; __rect?: Rect }

export async function followLink(
  _doc: Doc,
  _vc: ViewerCtl | undefined,
  _target: FollowedLink | null | undefined
): Promise<void> {}
