// One windowed copy for each user: a later start hands its command line to the copy that runs.
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { userFolder } from './this-run'

/** A start of the program: its arguments, and the folder in which their names are meant. */
export interface Start {
  args: string[]
  cwd: string
}

/**
 * Whether this copy is the first one. If another runs, that one has got this start's command line by
 * then; if this is the first, the later starts arrive at `onSecondInstance`. One that it doesn't take,
 * because the program is about to end, waits for that and goes on by itself.
 */
export async function isFirstInstance(
  start: Start,
  onSecondInstance: (start: Start) => Promise<boolean>
): Promise<boolean> {
  const address = tryInstanceAddress()
  if (!address) return true
  const server = createServer({ allowHalfOpen: true }, async socket => {
    const said = await hear(socket).catch(() => '')
    // A start that only wants to know whether somebody is here says nothing.
    const isTaken = !said || (await onSecondInstance(JSON.parse(said)))
    socket.end(isTaken ? 'taken' : 'ending')
  })
  for (;;) {
    if (await handOver(address, start)) return false
    if (await takePlace(server, address)) return true
    await wait(20)
  }
}

/** Nothing without a folder to write into, as for a user without a home: each start is then one of its own. */
function tryInstanceAddress(): string | null {
  try {
    return instanceAddress(userFolder())
  } catch {
    return null
  }
}

/**
 * Where the running copy listens: at a socket in the user's own folder. Windows keeps the pipes of all
 * users in one place, so the name of this one comes from a secret in that folder.
 */
function instanceAddress(folder: string): string {
  if (process.platform !== 'win32') return join(folder, 'instance.sock')
  const secret = join(folder, 'instance.key')
  try {
    writeFileSync(secret, randomUUID(), { flag: 'wx' })
  } catch {
    // An earlier start has written it.
  }
  const name = createHash('sha256').update(readFileSync(secret)).digest('hex')
  return `\\\\.\\pipe\\vellumora-${name}`
}

async function listens(server: Server, address: string): Promise<boolean> {
  // Only its owner may write into the socket, whatever the user's habit is for new files.
  const habit = process.platform === 'win32' ? null : process.umask(0o077)
  server.listen(address)
  if (habit !== null) process.umask(habit)
  try {
    await once(server, 'listening')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return false
    // Some disks hold no sockets. Two copies side by side are better than none.
  }
  return true
}

/** Gives the running copy this start's command line. False when there is none after all. */
async function handOver(address: string, start: Start | null): Promise<boolean> {
  const socket = connect({ path: address, allowHalfOpen: true })
  socket.setTimeout(10_000, () =>
    socket.destroy(new Error("Vellumora is running but doesn't answer. End it and start it again."))
  )
  socket.end(start ? JSON.stringify(start) : '')
  try {
    return (await hear(socket)) === 'taken'
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code) return false
    throw error
  }
}

/** Everything that the other side says. The socket stays open for the answer. */
function hear(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let said = ''
    socket.setEncoding('utf8')
    socket.on('data', piece => {
      said += piece
    })
    socket.on('end', () => resolve(said))
    socket.on('error', reject)
  })
}

const isTaken = (address: string) => handOver(address, null)

/** Listens where no copy does. False when another start got there first, or is at it. */
export async function takePlace(
  server: Server,
  address: string,
  answers = isTaken
): Promise<boolean> {
  // Windows removes a pipe with its process.
  if (process.platform === 'win32') return listens(server, address)
  // Every start that listens holds the lock: otherwise its new socket could be taken for the one that
  // a killed copy has left, and be removed.
  const lock = `${address}.lock`
  const unlock = () => rmSync(lock, { recursive: true, force: true })
  try {
    mkdirSync(lock)
  } catch (error) {
    // On a full or read-only disk the program starts all the same.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST')
      return listensAnew(server, address, answers)
    // Another start is at it, or was killed over it.
    const since = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
    if (Date.now() - since > 5000) unlock()
    return false
  }
  try {
    return await listensAnew(server, address, answers)
  } finally {
    unlock()
  }
}

/** Listens in place of the socket that a killed copy may have left, unless a copy answers there. */
async function listensAnew(
  server: Server,
  address: string,
  answers: typeof isTaken
): Promise<boolean> {
  if (await listens(server, address)) return true
  if (await answers(address)) return false
  rmSync(address, { force: true })
  return listens(server, address)
}
