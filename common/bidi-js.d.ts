// The part of bidi-js that the program uses; the package has no types of its own.
declare module 'bidi-js' {
  interface EmbeddingLevels {
    /** One level for each UTF-16 code unit. */
    levels: Uint8Array
    paragraphs: { start: number; end: number; level: number }[]
  }
  export interface Bidi {
    getEmbeddingLevels(text: string, direction?: 'ltr' | 'rtl'): EmbeddingLevels
    getMirroredCharacter(char: string): string | null
  }
  export default function bidiFactory(): Bidi
}
