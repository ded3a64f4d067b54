// A print service of the tests' own: a real cupsd on a private socket, whose printers keep what they get.
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

interface ArrivedJob {
  title: string
  copies: number
  /** Such as "sides=one-sided". */
  options: string[]
  pdf: Buffer
}

type Papers = Record<string, [w: number, h: number]>

const PAPERS: Papers = { Letter: [612, 792], Legal: [612, 1008], A4: [595, 842] }

function ppdOption(keyword: string, choices: string[]): string {
  const lines = choices.map(choice => `*${keyword} ${choice}: ""`).join('\n')
  return `*OpenUI *${keyword}: PickOne\n*Default${keyword}: ${choices[0]}\n${lines}\n*CloseUI: *${keyword}`
}

/** The first paper is the usual one. */
const ppd = (papers: Papers) => `*PPD-Adobe: "4.3"
*cupsFilter: "application/pdf 0 -"
${ppdOption('PageSize', Object.keys(papers))}
${Object.entries(papers)
  .map(
    ([name, [w, h]]) =>
      `*PaperDimension ${name}: "${w} ${h}"\n*ImageableArea ${name}: "9 18 ${w - 9} ${h - 36}"`
  )
  .join('\n')}
${ppdOption('InputSlot', ['Auto', 'Upper', 'Lower'])}
${ppdOption('Duplex', ['None', 'DuplexNoTumble', 'DuplexTumble'])}
`

/** backend(7): the arguments are job, user, title, copies, options and file. */
const backend = (folder: string) => `#!/bin/sh
cat "$6" > "${folder}/$1.pdf"
printf '%s\\n' "$3" "$4" "$5" > "${folder}/$1.new" && mv "${folder}/$1.new" "${folder}/$1.txt"
`

function configure(folder: string): void {
  const put = (name: string, text: string, mode = 0o600) =>
    writeFileSync(join(folder, name), text, { mode })
  for (const name of ['bin/backend', 'spool/tmp', 'jobs'])
    mkdirSync(join(folder, name), { recursive: true })
  symlinkSync('/usr/lib/cups/daemon', join(folder, 'bin/daemon'))
  put('bin/backend/keep', backend(join(folder, 'jobs')), 0o700)
  put('mime.types', 'application/pdf pdf string(0,%PDF)\n')
  put(
    'cupsd.conf',
    `Listen ${folder}/socket\nBrowsing No\n<Policy default>\n<Limit All>\nOrder deny,allow\n</Limit>\n</Policy>\n`
  )
  const paths = {
    ServerRoot: '',
    ServerBin: 'bin',
    RequestRoot: 'spool',
    TempDir: 'spool/tmp',
    CacheDir: 'cache',
    StateDir: 'state',
    Printcap: 'printcap',
    ErrorLog: 'errors',
    AccessLog: 'access',
    PageLog: 'pages'
  }
  const lines = Object.entries(paths).map(([name, path]) => `${name} ${join(folder, path)}\n`)
  put('cups-files.conf', lines.join(''))
}

export type Cups = Awaited<ReturnType<typeof startCups>>

/** Has the default printer "Office". This process and its children print here from now on. */
export async function startCups() {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-cups-'))
  configure(folder)
  const files = ['-c', join(folder, 'cupsd.conf'), '-s', join(folder, 'cups-files.conf')]
  const server = spawn('cupsd', ['-f', ...files], { stdio: 'ignore' })
  const ended = once(server, 'exit')
  const until = async (name: string) => {
    while (!existsSync(join(folder, name))) {
      if (server.exitCode !== null) throw new Error('cupsd has ended.')
      await wait(10)
    }
  }
  await until('socket')
  process.env.CUPS_SERVER = join(folder, 'socket')
  // A server without a port gives printers no address, so lpoptions has to read their PPD files itself.
  process.env.CUPS_SERVERROOT = folder
  const run = (command: string, ...args: string[]) => execFileSync(command, args, { stdio: 'pipe' })
  const addPrinter = (name: string, papers = PAPERS, ...args: string[]) => {
    const file = join(folder, `${name}.ppd`)
    writeFileSync(file, ppd(papers))
    run('lpadmin', '-p', name, '-E', '-v', 'keep:/', '-P', file, ...args)
  }
  addPrinter('Office', PAPERS, '-D', 'Büro, first floor')
  run('lpadmin', '-d', 'Office')

  let taken = 0
  return {
    run,
    addPrinter,
    /** Waits until the next job has reached its printer. */
    async nextJob(): Promise<ArrivedJob> {
      const stem = `jobs/${++taken}`
      await until(`${stem}.txt`)
      const [title, copies, options] = readFileSync(join(folder, `${stem}.txt`), 'utf8').split('\n')
      const pdf = readFileSync(join(folder, `${stem}.pdf`))
      return { title, copies: Number(copies), options: options.split(' '), pdf }
    },
    async close() {
      server.kill()
      await ended
      rmSync(folder, { recursive: true, force: true })
    }
  }
}
