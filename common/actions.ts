/** PDFium's numbers for what links and bookmarks do (ISO 32000-1, 12.6.4). */
export const ACTION = { goTo: 1, otherFile: 2, web: 3, launch: 4, attachedFile: 5 } as const
