// What flattening leaves as it is: comments of which nothing shows on their page.
export const keptComments = (count: number) =>
  count === 1
    ? 'One comment stays a comment: it shows nothing that could become part of its page.'
    : `${count} comments stay comments: they show nothing that could become part of their pages.`
