// The page's entry. Every module that registers commands, tools or dialogs is imported here or by one
// that is, before the window is first drawn.
import './commands'
import './core/automation'
import './core/edit-menu'
import './core/leaving'
import { showStartFailure, startApp } from './core/start'

startApp().catch(showStartFailure)
