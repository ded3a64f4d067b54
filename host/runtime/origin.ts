/** The browser maps this name to the page server; an address below "localhost" counts as secure. */
export const NAME = 'vellumora.localhost'
export const ORIGIN = `http://${NAME}`
/** What the program is among the browser's installed web apps. */
export const MANIFEST_ID = `${ORIGIN}/vellumora`
