/** Where an engine can fetch parts of a large file, which the host keeps open for it. */
export interface FilePlace {
  address: string
  size: number
}
