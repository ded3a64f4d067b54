// npm start [-- arguments]: sets up what is missing, then runs the program.
import { setUp } from './setup.mjs'

const isJob = process.argv.some(arg => /^--(convert|merge|print)$/i.test(arg))
await setUp({ hasWindow: !isJob })
// npm has gone into the project's folder, but the names of files are meant where the user is.
if (process.env.npm_lifecycle_event === 'start') process.chdir(process.env.INIT_CWD ?? '.')
await import('../dist/host/main.js')
