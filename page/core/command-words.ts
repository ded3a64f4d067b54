// Tips and search words by command id, merged into the command rows at the start.

/** Tips of commands whose rows have none. */
export const COMMAND_TIPS: Record<string, string> = {}

/** The words that people know from other programs. */
export const COMMAND_KEYWORDS: Record<string, string> = {}
