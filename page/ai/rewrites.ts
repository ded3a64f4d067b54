// The ways in which the AI helper rewrites a text.

/** As the request words them. */
export const REWRITES = {
  simpler: 'in simpler, plainer words',
  formal: 'in a more formal, professional tone',
  shorter: 'much shorter, keeping the key facts',
  friendly: 'in a warmer, friendlier tone',
  fix: 'with spelling, grammar and punctuation corrected, changing nothing else'
}
export type Rewrite = keyof typeof REWRITES

/** The rewrites as menus and lists show them: "In simpler, plainer words". */
export const REWRITE_CHOICES = Object.entries(REWRITES).map(
  ([kind, phrase]) => [kind as Rewrite, phrase[0]!.toUpperCase() + phrase.slice(1)] as const
)
