// Components read the store and the documents as they are, so they must be told when to look again.
import { useReducer } from 'preact/hooks'

/** Answers the function that draws the component anew; it stays the same one. */
export function useRedraw(): () => void {
  return useReducer<number, void>(count => count + 1, 0)[1]
}
