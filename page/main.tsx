// The page's entry.
import { velm } from './core/velm'

await velm.ready()
