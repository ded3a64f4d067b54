// The family behind a PDF font's base name.

/** The name without the tag of an embedded subset (ISO 32000-1, 9.6.4). */
export const withoutSubsetTag = (baseName: string): string => baseName.replace(/^[A-Z]{6}\+/, '')

/** "ABCDEF+TimesNewRomanPSMT" reads "Times New Roman". */
export function friendlyFont(baseName: string): string {
  return withoutSubsetTag(baseName)
    .replace(/[,-].*/s, '')
    .replace(/(PS)?MT$/, '')
    .replace(/PS$/, '')
    .replace(/([a-z])(?=[A-Z])|([A-Za-z])(?=\d)/g, '$& ')
    .trim()
}

/** Equal for the styles of one family. */
export function fontKey(baseName: string): string {
  return friendlyFont(baseName)
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')
}
