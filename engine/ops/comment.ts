// The operations that carry comments from one place or file to another.
import { copyComment, pasteComment, repeatComment } from '../comment-exchange/comment-clipboard'
import { flattenComments } from '../comment-exchange/comment-flattening'
import { importComments } from '../comment-exchange/comment-import'
import { mergeComments } from '../comment-exchange/comment-merging'
import { exportXfdf } from '../comment-exchange/xfdf-writer'
import { atOnce, inSteps } from './table'

export const engineCommentOps = {
  ...atOnce({ copyComment, exportXfdf, flattenComments, pasteComment, repeatComment }),
  ...inSteps({ importComments, mergeComments })
}
