// Names of results, made from a pattern such as "{name}-done".
import { stripExt } from '../../core/util'

/** The local date as 2025-03-07. */
export function today(): string {
  const now = new Date()
  const parts = [now.getFullYear(), now.getMonth() + 1, now.getDate()]
  return parts.map(part => String(part).padStart(2, '0')).join('-')
}

/** A name without extension for the file with this number in the run, or for a part of it. */
export function nameFrom(pattern: string, file: string, number: number, part?: number): string {
  const name = stripExt(file)
  const given = pattern || '{name}'
  const withPart = part && !given.includes('{part}') ? `${given} part {part}` : given
  const values: Record<string, string> = {
    '{name}': name,
    '{date}': today(),
    '{n}': String(number).padStart(3, '0'),
    '{part}': String(part ?? '')
  }
  const filled = withPart.replace(/\{(name|date|n|part)\}/g, token => values[token]!)
  return (
    filled
      .replace(/[\\/:*?"<>|]+/g, '_')
      .trim()
      .replace(/[. ]+$/, '') || name
  )
}
