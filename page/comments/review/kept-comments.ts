// What flattening leaves as it is: comments that nobody knows how to draw.
export const keptComments = (count: number) =>
  count === 1
    ? 'One comment stays a comment: Vellumora cannot draw its kind.'
    : `${count} comments stay comments: Vellumora cannot draw their kinds.`
