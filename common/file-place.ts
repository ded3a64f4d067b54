/** Where an engine can fetch parts of a large file, which the host keeps open for it. */
export interface FilePlace {
  address: string
  size: number
  /** It lies where reading may take for ever: an engine that waits for a part would seem to hang. */
  isFar?: boolean
}
