/**
 * Lets TypeScript callers pass named sources instead of the program's files on disk.
 */
export function gatherWords(sources?: [name: string, source: string][]): Promise<string[]>
