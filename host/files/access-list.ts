// Linux' access lists (`setfacl`). They name users and groups beside the file's own group, and Node.js knows
// nothing of them: where a file has one, the group's bits in its mode are the most that the list may give.
import { spawn } from 'node:child_process'
import type { FileHandle } from 'node:fs/promises'
import { runTool } from '../system/tools'

/** Gives an open file the mode and the access list of another. False where that isn't possible. */
export function copyAccess(from: string, { fd }: FileHandle): Promise<boolean> {
  // By its number: the name could lead to another file by now.
  const args = ['--attributes-only', '--preserve=mode', from, '/proc/self/fd/3']
  return new Promise(resolve => {
    const tool = spawn('cp', args, { stdio: ['ignore', 'ignore', 'ignore', fd] })
    tool.on('error', () => resolve(false))
    tool.on('exit', code => resolve(code === 0))
  })
}

/** Whether one of these files has an access list. Where no tool tells, it may have one. */
export async function hasAccessList(...paths: string[]): Promise<boolean> {
  try {
    // The `ls` of BusyBox keeps silent about lists, but whoever makes them there has `getfacl`.
    const told = await runTool('getfacl', ['-csp', ...paths]).catch(() =>
      runTool('ls', ['-ldL', ...paths])
    )
    return /^(user:|\S{10}\+)/m.test(String(told))
  } catch {
    return true
  }
}
