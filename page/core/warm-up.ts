// The first thing a page does: its first document finds a PDF engine that is ready, because that
// starts while the rest of the page loads.
import { warmEngine } from './engine-client'

warmEngine()
