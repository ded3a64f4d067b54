// The operations that carry comments from one place or file to another.
import { copyComment, pasteComment, repeatComment } from './comments/comment-clipboard'
import { flattenComments } from './comments/comment-flattening'
import { importComments } from './comments/comment-import'
import { mergeComments } from './comments/comment-merging'
import { exportXfdf } from './comments/xfdf-writer'
import type { OpTable } from './table'

export const engineCommentOps = {
  copyComment,
  exportXfdf,
  flattenComments,
  importComments,
  mergeComments,
  pasteComment,
  repeatComment
} satisfies OpTable
