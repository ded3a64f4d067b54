// Dates as a PDF file writes them.

/** ISO 32000-1, 7.9.4: everything after the year may be missing. */
const DATE = /^(?:D:)?(\d{4})(\d\d)?(\d\d)?(\d\d)?(\d\d)?(\d\d)?(?:([+-])(\d\d)'?(\d\d)?|Z|$)/

export function parsePdfDate(text = ''): Date | undefined {
  const parts = DATE.exec(text.trim())
  if (!parts) return undefined
  // Some programs write zeros for a date that they don't know.
  if (!Number(parts[1])) return undefined
  const [, year, month = 1, day = 1, hour = 0, minute = 0, second = 0, sign] = parts
  const [zoneHours = 0, zoneMinutes = 0] = parts.slice(8)
  const east = (sign === '-' ? -1 : 1) * (60 * +zoneHours + +zoneMinutes)
  return new Date(Date.UTC(+year, (+month || 1) - 1, +day || 1, +hour, +minute - east, +second))
}

/** "D:20240305140709+01'00'": local time with its offset. */
export function pdfDate(date: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const east = -date.getTimezoneOffset()
  const offset = Math.abs(east)
  return [
    `D:${String(date.getFullYear()).padStart(4, '0')}`,
    ...[date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()].map(two),
    two(date.getSeconds()),
    east < 0 ? '-' : '+',
    `${two(Math.floor(offset / 60))}'${two(offset % 60)}'`
  ].join('')
}
