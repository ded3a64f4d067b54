/** The browser maps this name to the page server; an address below "localhost" counts as secure. */
export const NAME = 'vellumora.localhost'
export const ORIGIN = `http://${NAME}`
