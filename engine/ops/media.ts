// The operations on sound comments, clips and portfolios.
import { bundleFiles } from '../document/portfolio'
import { clipOf } from '../media/clip-reading'
import { addClip } from '../media/clip-writing'
import { addSound, soundOf } from '../media/sounds'
import { atOnce } from './table'

export const engineMediaOps = {
  ...atOnce({ clipOf, soundOf, addClip, addSound, bundleFiles })
}
