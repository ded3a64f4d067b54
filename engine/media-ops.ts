// The operations on sound comments, clips and portfolios.
import { bundleFiles } from './document/portfolio'
import { clipOf } from './media/clip-reading'
import { addClip } from './media/clip-writing'
import { addSound, soundOf } from './media/sounds'
import type { OpTable } from './table'

export const engineMediaOps = { addClip, addSound, bundleFiles, clipOf, soundOf } satisfies OpTable
