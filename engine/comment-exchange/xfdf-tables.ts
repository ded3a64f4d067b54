// How the entries of an annotation's dictionary are named in XFDF (ISO 19444-1, 6.6).

export const XFDF_NAMESPACE = 'http://ns.adobe.com/xfdf/'

/** For what XFDF has no place for; other programs pass it over. */
export const OWN_NAMESPACE = 'urn:tindlecraft:vellumora:xfdf'
export const OWN_ELEMENT = 'vellumora:entries'
/** The appearance stream, the blend mode, the scale, and what the engine keeps with a comment. */
export const OWN_ENTRIES = /^(AP|AS|BM|Measure|TextColor|RC|EPDF.*|TC.*)$/

/** An element's name is its subtype in lower case. */
export const SUBTYPES = [
  ...['Text', 'FreeText', 'Line', 'Square', 'Circle', 'Polygon', 'PolyLine'],
  ...['Highlight', 'Underline', 'Squiggly', 'StrikeOut', 'Stamp', 'Caret', 'Ink'],
  ...['FileAttachment', 'Redact']
]

/** From the lowest bit of /F. */
export const FLAGS = [
  ...['invisible', 'hidden', 'print', 'nozoom', 'norotate', 'noview', 'readonly', 'locked'],
  ...['togglenoview', 'lockedcontents']
]

export type Form = 'text' | 'name' | 'number' | 'numbers' | 'color'

/** Attributes that hold one entry as it is. */
export const ATTRIBUTES: [attribute: string, key: string, form: Form][] = [
  ['title', 'T', 'text'],
  ['date', 'M', 'text'],
  ['creationdate', 'CreationDate', 'text'],
  ['color', 'C', 'color'],
  ['opacity', 'CA', 'number'],
  ['subject', 'Subj', 'text'],
  ['state', 'State', 'text'],
  ['statemodel', 'StateModel', 'text'],
  ['interior-color', 'IC', 'color'],
  ['coords', 'QuadPoints', 'numbers'],
  ['fringe', 'RD', 'numbers'],
  ['callout', 'CL', 'numbers'],
  ['intent', 'IT', 'name'],
  ['icon', 'Name', 'name'],
  ['rotation', 'Rotate', 'number'],
  ['leaderLength', 'LL', 'number'],
  ['leaderExtend', 'LLE', 'number'],
  ['leader-offset', 'LLO', 'number'],
  ['caption-style', 'CP', 'name'],
  ['overlay-text', 'OverlayText', 'text']
]

/** Child elements that hold a text string. */
export const TEXT_ELEMENTS = { contents: 'Contents', defaultappearance: 'DA', defaultstyle: 'DS' }

/** By the /S of a border style. */
export const STYLES = { S: 'solid', D: 'dash', B: 'bevelled', I: 'inset', U: 'underline' }

/** By /Q. */
export const JUSTIFICATIONS = ['left', 'centered', 'right']
