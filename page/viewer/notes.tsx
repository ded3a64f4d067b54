// Note popups: which are open, and how one looks.

/** One text for each open popup: document id, colon, comment id. */
export const openNotes = new Set<string>()
