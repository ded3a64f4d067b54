// Bytes that still lie in a file: a request may answer them in place of a byte array.
import { type FileHandle, open } from 'node:fs/promises'

export class FileBytes {
  constructor(
    readonly file: FileHandle,
    readonly size: number
  ) {}
}

/** The bytes of a whole file, sent to the page straight from the disk. Fails when it can't be read. */
export async function fileBytes(path: string): Promise<FileBytes> {
  const file = await open(path)
  try {
    const facts = await file.stat()
    if (facts.isDirectory()) throw new Error(`EISDIR: illegal operation on a directory, read`)
    return new FileBytes(file, facts.size)
  } catch (error) {
    await file.close()
    throw error
  }
}
