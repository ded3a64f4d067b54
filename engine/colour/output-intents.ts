// Output intents (ISO 32000-1, 14.11.5): the profile of the device that a file's colours are meant for.
import { type IccProfile, readProfile } from '../../common/icc/profile'
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, textString } from '../file/pdf-syntax'

const REGISTRY = 'http://www.color.org'

/** The profile in a stream; null when colours can't be read with it. */
export function embeddedProfile(file: EditedFile, ref: PdfValue | undefined): IccProfile | null {
  const stream = file.stream(ref)
  try {
    const profile = stream && readProfile(file.decoded(stream))
    profile?.toPCS(0)
    profile?.toPCS(1)
    return profile
  } catch {
    return null
  }
}

/** The first CMYK profile among the file's output intents. */
export function ownProfile(file: EditedFile): IccProfile | null {
  for (const intent of file.list(file.catalog.get('OutputIntents'))) {
    const profile = embeddedProfile(file, file.dict(intent).get('DestOutputProfile'))
    if (profile?.space === 'CMYK') return profile
  }
  return null
}

/** Whether this is the file's only output intent already. */
export function hasOutputIntent(file: EditedFile, { bytes }: IccProfile): boolean {
  const intents = file.list(file.catalog.get('OutputIntents')).map(intent => file.dict(intent))
  if (intents.length !== 1 || file.resolve(intents[0].get('S')) !== '/GTS_PDFX') return false
  const known = embeddedProfile(file, intents[0].get('DestOutputProfile'))?.bytes
  return known?.length === bytes.length && known.every((byte, i) => byte === bytes[i])
}

export const notedProfile = ({ name }: IccProfile): string =>
  `Noted the print color profile “${name}” as the output intent`

/** Makes this the file's only output intent. */
export function addOutputIntent(
  file: EditedFile,
  { name, channels, bytes }: IccProfile,
  subtype = 'GTS_PDFX',
  identifier = name
): void {
  const intent = dictionary({
    Type: '/OutputIntent',
    S: `/${subtype}`,
    OutputConditionIdentifier: textString(identifier),
    OutputCondition: textString(name),
    Info: textString(name),
    RegistryName: textString(REGISTRY),
    DestOutputProfile: file.addCompressed(dictionary({ N: String(channels) }), bytes)
  })
  changeCatalog(file, [], catalog => catalog.set('OutputIntents', [intent]))
}
