// The page's entry. Every module that registers commands, tools or dialogs is imported here or by one
// that is, before the window is first drawn.
import './core/whole-texts'
import './window/features'
import './window/edit-menu'
import './window/last-word'
import './window/spelling-marks'
import './window/leaving'
import { showStartFailure, startApp } from './window/start'

startApp().catch(showStartFailure)
