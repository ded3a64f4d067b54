// A small script ahead of the page's own: the PDF engine starts while the rest still loads, so that the
// first document finds it ready.
import { warmEngine } from '../core/document/engine-client'

warmEngine()
