// What is missing of a damaged file.
import type { Loss } from '../../../engine/file/saving'

export const LOSSES: Record<Loss, string> = {
  end: 'The end of this file is missing, as after a download that broke off.',
  pages: 'This file is damaged: some of its pages are missing.',
  parts: 'This file is damaged: parts of it are missing.'
}
