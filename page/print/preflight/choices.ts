// What the preflight and print-shop dialogs remember.
import { DEFAULT_INK_LIMIT, STDS, type Standard } from '../../../common/print-standards'
import { app } from '../../core/app'

export function rememberedChoices(): { std: Standard; inkLimit: number } {
  const { std, inkLimit } = app.toolProps('pdfx', { std: 'X-4', inkLimit: DEFAULT_INK_LIMIT })
  return {
    std: STDS.find(([id]) => id === std)?.[0] ?? 'X-4',
    inkLimit: inkLimit || DEFAULT_INK_LIMIT
  }
}
