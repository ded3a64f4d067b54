declare module 'nspell' {
  export interface Checker {
    correct(word: string): boolean
    suggest(word: string): string[]
    add(word: string): Checker
  }
  export default function nspell(affixes: string, words: string): Checker
}
