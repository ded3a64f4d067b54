// The ZIP package around workbooks, documents and presentations (ECMA-376, part 2).
import { strToU8, type Zippable, zipSync } from 'fflate'
import { escapeXml } from '../../../common/xml'

export const SCHEMAS = 'http://schemas.openxmlformats.org'
export const RELATIONS = `${SCHEMAS}/officeDocument/2006/relationships`
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const OFFICE_TYPES = 'application/vnd.openxmlformats-officedocument'

/** The relationship's type, without its namespace, and where it leads. */
export type Relationship = [type: string, target: string]

/**
 * `path` has no leading slash: it is the name of the ZIP entry as it stands, and the slash is
 * added where the content types need it.
 */
export interface PackagePart {
  path: string
  /** The middle of an XML part's content type: "spreadsheetml.styles". None for pictures. */
  type?: string
  /**
   * A string is taken for XML and gets the declaration in front, so it must not bring its own.
   * Bytes go in as they are.
   */
  data: string | Uint8Array
  /** Their ids are "rId1", "rId2" and so on. */
  relationships?: Relationship[]
}

interface PackageProperties {
  title: string
  creator: string
  description: string
}

/**
 * Ids follow the order of the list, so whoever writes "rId2" into a part means its second
 * relationship. Only hyperlinks are marked as external; without that mark a reader would look for
 * their address inside the package.
 */
function relationshipsXml(relationships: Relationship[]): string {
  const rows = relationships.map(([type, target], i) => {
    const namespace = type.startsWith('metadata/')
      ? `${SCHEMAS}/package/2006/relationships`
      : RELATIONS
    const mode = type === 'hyperlink' ? ' TargetMode="External"' : ''
    return `<Relationship Id="rId${i + 1}" Type="${namespace}/${type}" Target="${escapeXml(target)}"${mode}/>`
  })
  return `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${rows.join('')}</Relationships>`
}

/** The first part is the main one. */
export function zipPackage(parts: PackagePart[], properties?: PackageProperties): Uint8Array {
  const overrides = parts.flatMap(({ path, type }) =>
    type ? `<Override PartName="/${path}" ContentType="${OFFICE_TYPES}.${type}+xml"/>` : []
  )
  // Needs at least one part, for an empty list has no path to read here.
  const roots: Relationship[] = [['officeDocument', parts[0].path]]
  // The empty entry holds the first place in the archive, as an object keeps the order in which
  // its keys were added. Its content comes later, once `overrides` is complete.
  const files: Zippable = { '[Content_Types].xml': new Uint8Array() }
  const addXml = (path: string, xml: string) => {
    files[path] = strToU8(DECLARATION + xml)
  }
  if (properties) {
    const entries = Object.entries(properties).map(
      ([key, text]) => `<dc:${key}>${escapeXml(text)}</dc:${key}>`
    )
    addXml(
      'docProps/core.xml',
      `<cp:coreProperties xmlns:cp="${SCHEMAS}/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/">${entries.join('')}</cp:coreProperties>`
    )
    // The properties are not among `parts`, so their type and their root relationship are added by
    // hand, before either list is written out.
    overrides.push(
      '<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>'
    )
    roots.push(['metadata/core-properties', 'docProps/core.xml'])
  }
  addXml(
    '[Content_Types].xml',
    `<Types xmlns="${SCHEMAS}/package/2006/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Default Extension="xml" ContentType="application/xml"/>
<Default Extension="png" ContentType="image/png"/><Default Extension="jpg" ContentType="image/jpeg"/>
${overrides.join('')}</Types>`
  )
  addXml('_rels/.rels', relationshipsXml(roots))
  for (const { path, data, relationships } of parts) {
    if (typeof data === 'string') addXml(path, data)
    // Pictures are compressed already.
    else files[path] = [data, { level: 0 }]
    // "xl/workbook.xml" gets its relationships in "xl/_rels/workbook.xml.rels"; `$&` is the file's
    // name that the pattern matched.
    if (relationships?.length)
      addXml(path.replace(/[^/]+$/, '_rels/$&.rels'), relationshipsXml(relationships))
  }
  return zipSync(files)
}
