// Taking the layers (optional content, ISO 32000-1, 8.11) out of a document.
import { layerProperties } from '../document/layer-visibility'
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import { removeActions } from './actions'
import { changeEveryDict } from './dictionaries'

export function countLayers(file: EditedFile): number {
  return file.list(layerProperties(file).get('OCGs')).filter(group => file.dict(group).size).length
}

/** Removes the groups and all that speaks of them. What they hide has to be deleted first. */
export function removeLayers(file: EditedFile): void {
  const groups = file.list(layerProperties(file).get('OCGs'))
  changeCatalog(file, [], catalog => {
    catalog.delete('OCProperties')
    if (catalog.get('PageMode') === '/UseOC') catalog.delete('PageMode')
  })
  removeActions(file, type => type === 'SetOCGState')
  changeEveryDict(file, dict => {
    dict.delete('OC')
    // "Not" a group that is gone would hide its content for ever.
    if (dict.get('Type') === '/OCMD') dict.delete('VE')
  })
  // Resource dictionaries may list groups that no content uses.
  for (const group of groups)
    if (group instanceof Ref && file.dict(group).has('Name')) file.set(group.num, 'null')
}
