// Comments that belong together: replies, review states and members of a group all name the comment they
// answer in /IRT (ISO 32000-1, 12.5.6.2).

interface Member {
  id: string
  inReplyToId?: string
  replyType?: number
}

/** The reply type of an annotation that forms one comment with another, as a caret with its strike-out. */
export const GROUP = 2

export const isGrouped = ({ replyType }: Member): boolean => replyType === GROUP

/** The chosen comments, then everything in `all` that answers them, however indirectly. */
export function withThreads<Comment extends Member>(all: Comment[], chosen: Comment[]): Comment[] {
  const answers = answersById(all)
  const thread = new Map(chosen.map(comment => [comment.id, comment]))
  for (const id of thread.keys())
    for (const answer of answers.get(id) ?? []) thread.set(answer.id, answer)
  return [...thread.values()]
}

/** The direct answers to each comment that has some. */
export function answersById<Comment extends Member>(all: Comment[]): Map<string, Comment[]> {
  const answers = new Map<string, Comment[]>()
  for (const comment of all) {
    const parent = comment.inReplyToId
    if (parent && !answers.get(parent)?.push(comment)) answers.set(parent, [comment])
  }
  return answers
}
