// Window properties by which automation drivers reach the page's parts. Only automation mode loads them,
// and all appear at once: a driver waits for `__vellumora`.

import { app } from '../core/app'
import * as commands from '../core/commands'
import * as messages from '../core/document/messages'
import { plainError } from '../core/errors'
import { saveDoc, saveSigned } from '../core/files/files'
import * as recovery from '../core/files/recovery'
import * as spelling from '../edit/spelling/spelling'
import * as xfa from '../forms/xfa/xfa-state'
import * as canvases from '../viewer/drawing/canvases'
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
    spelling,
    canvases,
    messages,
    search,
    recovery,
    setTool,
    ribbon,
    commands,
    run: commands.run,
    signing: async () => ({
      ...(await import('../protect/ids/digital-id')),
      ...(await import('../protect/signatures/sign-pdf')),
      ...(await import('../protect/signatures/verify')),
      saveSigned
    })
  }
})
