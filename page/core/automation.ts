// Window properties by which automation drivers reach the page's parts.
import * as xfa from '../forms/xfa'
import { goPage } from '../viewer/navigate'
import * as search from '../viewer/search'
import { app } from './app'
import * as commands from './commands'
import { plainError } from './errors'
import { saveDoc } from './files'
import * as messages from './messages'
import * as recovery from './recovery'
import * as ribbon from './ribbon'
import { setTool } from './tools'

// Puts the app object, the command table and several page modules on the window object, where
// scripts that import nothing can reach them. Importing the module is enough, and the references
// are the page's own live objects, not copies.
Object.assign(window, {
  __vellumora: app,
  __vellumoraCmds: commands,
  __vellumoraPlainError: plainError,
  __vellumoraGo: goPage,
  __vellumoraSave: saveDoc,
  __vellumoraMods: {
    xfa,
    messages,
    search,
    recovery,
    setTool,
    ribbon,
    commands,
    run: commands.run
  }
})
