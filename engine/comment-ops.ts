// The operations that carry comments from one place or file to another.
import { copyComment, pasteComment, repeatComment } from './comments/comment-clipboard'
import { flattenComments } from './comments/comment-flattening'
import { importComments } from './comments/comment-import'
import { mergeComments } from './comments/comment-merging'
import { exportXfdf } from './comments/xfdf-writer'
import { changes, reads } from './table'

export const engineCommentOps = {
  ...reads({ copyComment, exportXfdf }),
  ...changes({ flattenComments, importComments, mergeComments, pasteComment, repeatComment })
}
