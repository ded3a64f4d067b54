declare module 'nspell' {
  export interface Checker {
    correct(word: string): boolean
    suggest(word: string): string[]
    add(word: string): Checker
    dictionary(words: string): Checker
    compoundRules: unknown[]
  }
  export default function nspell(affixes: string): Checker
}
