// Files as they are put together, before anybody needs them in one array.

/** A stretch of a file: syntax as a binary string, or a stream's data. */
export type Piece = string | Uint8Array

export function joinPieces(pieces: readonly Piece[]): Uint8Array<ArrayBuffer> {
  const file = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const piece of pieces) {
    if (typeof piece !== 'string') file.set(piece, at)
    else for (let i = 0; i < piece.length; i++) file[at + i] = piece.charCodeAt(i)
    at += piece.length
  }
  return file
}
