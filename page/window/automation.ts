// Window properties by which automation drivers reach the page's parts.

import { app } from '../core/app'
import * as commands from '../core/commands'
import * as messages from '../core/document/messages'
import { plainError } from '../core/errors'
import { saveDoc } from '../core/files/files'
import * as recovery from '../core/files/recovery'
import * as xfa from '../forms/xfa'
import { goPage } from '../viewer/navigate'
import * as search from '../viewer/search/search'
import { setTool } from '../viewer/tools/tools'
import * as ribbon from './ribbon/ribbon'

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
