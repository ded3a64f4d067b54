// Rubber stamps that came without a picture: the words that their /Name stands for, in a frame.

import { operands } from '../../../common/operands'
import { dictionary, type EditedFile } from '../../file/edited-file'
import type { PdfEngine } from '../../pdf-engine'
import { appearanceText, RunFonts } from '../../text/appearance-fonts'
import { AppearanceText, type Area } from '../../text/appearance-text'
import type { Appearance, DrawnAnnot } from '../appearance'
import { isVisible, setColor } from './drawing'

const INK = '#1565c0'
const LARGEST = 36
/** Parts of the box: of its height, and of its width. */
const [LETTERS, WORDS] = [0.6, 0.9]

/** ISO 32000-1, table 181: of a stamp that names none. */
const USUAL_NAME = 'Draft'

export function drawStamp(annot: DrawnAnnot, file: EditedFile, engine: PdfEngine): Appearance {
  const { rect, strokeColor, iconName = USUAL_NAME } = annot
  const { width, height } = rect.size
  const color = isVisible(strokeColor) ? strokeColor : INK
  const line = Math.min(2, height / 10)
  const text = appearanceText(wordsIn(iconName).toUpperCase())
  const fonts = new RunFonts(engine, text, 'Helvetica-Bold')
  const size = Math.min(LARGEST, LETTERS * height, (WORDS * width) / fonts.width(text))
  const area: Area = [0, 0, width, height]
  const laid = new AppearanceText(area, { text, size, align: 1, vertical: 1 }, fonts)
  const frame = operands(line, line, width - 2 * line, height - 2 * line)
  const content = [
    `${setColor(color, 'RG')} ${operands(line)} w ${frame} re S`,
    `BT ${setColor(color, 'rg')}`,
    ...laid.contents,
    'ET'
  ]
  const resources = dictionary({ Font: fonts.resources(file) })
  return { rect, content: content.join('\n'), resources }
}

/** "Not Approved" for "NotApproved". */
const wordsIn = (name: string) =>
  name
    .replace(/[#_\s]+/g, ' ')
    .replace(/([a-z])(?=[A-Z])/g, '$1 ')
    .trim()
