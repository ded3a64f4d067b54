/** PDFium's numbers for the kinds of objects that a page's content paints. */
export const OBJECT = { text: 1, path: 2, image: 3, shading: 4, form: 5 } as const
