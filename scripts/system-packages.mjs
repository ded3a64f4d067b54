// Programs of the system that the set-up installs where it may: on Debian and Ubuntu, as root or with a
// sudo that asks for no password.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export const isInstalled = program =>
  (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, program)))

function aptGet(...args) {
  const command = ['apt-get', '-o', 'DPkg::Lock::Timeout=120', ...args]
  if (process.getuid() !== 0) command.unshift('sudo', '-n')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  return spawnSync(command[0], command.slice(1), { stdio: 'ignore', env }).status === 0
}

let updated = false

/** False where that isn't possible or didn't work. */
export function installSystemPackages(packages, purpose, options = []) {
  if (process.platform !== 'linux' || !aptGet('--version')) return false
  console.error(`Installing ${packages.join(', ')} ${purpose} …`)
  if (!updated) updated = aptGet('update')
  return aptGet('install', '-y', ...options, ...packages)
}
