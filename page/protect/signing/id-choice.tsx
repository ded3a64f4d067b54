// The digital IDs that the signer can choose from: files, and certificates that Windows keeps.
import { useEffect, useState } from 'preact/hooks'
import type { DigitalIdEntry, WindowsCertificate } from '../../../host/contract'
import { app } from '../../core/app'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { type DigitalId, windowsId } from '../ids/digital-id'
import { idName, importId, unlockId } from '../ids/id-files'

/**
 * One shape for both kinds, so that the dialog can list and open an ID without asking where it is
 * kept.
 */
interface IdOption {
  /** A file's path, or "win:" and a thumbprint. */
  key: string
  label: string
  /** The name that its signatures bear, when that is known without the password. */
  who?: string
  inWindows: boolean
  open(password: string): Promise<DigitalId>
}

function fileOption(entry: DigitalIdEntry): IdOption {
  const { name, email } = entry.meta
  return {
    key: entry.path,
    label: name && email ? `${name} <${email}>` : idName(entry),
    who: name,
    inWindows: false,
    open: password => unlockId(entry.path, password)
  }
}

function windowsOption(cert: WindowsCertificate): IdOption {
  // The quoted form may hold commas: `CN="A, B", O=C` gives `A, B`, while the plain form ends at
  // the first comma. A subject without a CN leaves both undefined.
  const [, quoted, plain] = /(?:^|,\s*)CN=(?:"([^"]*)"|([^,]*))/.exec(cert.subject) ?? []
  const who = quoted || plain
  const name = cert.friendly || who || cert.subject || 'Certificate'
  return {
    key: `win:${cert.thumb}`,
    label: `${name} (until ${new Date(cert.notAfter).toLocaleDateString()})`,
    who,
    inWindows: true,
    // The password is ignored here. `async` turns a throw into a rejection, as callers of `open`
    // expect.
    open: async () => windowsId(cert, velm.winSign)
  }
}

export function useIdChoice() {
  // Undefined means not answered yet, and an empty list means that there are none. `isListed`
  // depends on the difference.
  const [files, setFiles] = useState<IdOption[]>()
  const [windows, setWindows] = useState<IdOption[]>()
  const [key, setKey] = useState('')
  const [password, setPassword] = useState('')
  const readFiles = async () => setFiles((await velm.idsList()).map(fileOption))
  useEffect(() => {
    readFiles().catch(failure => {
      // The empty list lets the dialog go on with what Windows has; left undefined, it would keep
      // the dialog from showing.
      app.error(failure)
      setFiles([])
    })
    // Windows can take seconds to answer, and the files don't wait for it.
    velm.winCerts().then(
      certs => setWindows(certs.map(windowsOption)),
      () => setWindows([])
    )
  }, [])

  const options = [...(files ?? []), ...(windows ?? [])]
  // Without a match for `key`, as at the start, the last file wins, then the first Windows
  // certificate. Certificates that arrive late therefore don't displace a file.
  const chosen = options.find(option => option.key === key) ?? files?.at(-1) ?? options.at(0)
  const who = useHolder(chosen, password)
  // Switching empties the password unless a new one comes along, so what was typed for one ID
  // isn't tried on the next.
  const choose = (key: string, password = '') => {
    setKey(key)
    setPassword(password)
  }
  const add = async (path?: string | null, password?: string) => {
    if (!path) return
    // The list has to hold the new file before its path is chosen, or `chosen` would fall back to
    // another entry.
    await readFiles()
    choose(path, password)
  }
  const make = async () => {
    const made = await app.dialog<{ path: string; password: string }>('make-id')
    await add(made?.path, made?.password)
  }
  // `isListed` is true as soon as there is one file. With none it waits for Windows, so that the
  // invitation to make an ID doesn't flash up before a certificate appears.
  return {
    isListed: !!files && (files.length > 0 || !!windows),
    options,
    chosen,
    who,
    choose,
    password,
    setPassword,
    make: () => attempt(make),
    importFile: () => attempt(async () => add(await importId()))
  }
}

/** An imported file tells its holder only to whoever types the password. */
function useHolder(chosen: IdOption | undefined, password: string): string | undefined {
  // The key is kept with the name, so a name read from one ID isn't shown for another that is
  // chosen later.
  const [read, setRead] = useState<{ key: string; name: string }>()
  const isUnknown = !!chosen && !chosen.who && !chosen.inWindows
  useEffect(() => {
    if (!isUnknown || !password) return
    let isWanted = true
    chosen.open(password).then(
      ({ name }) => isWanted && setRead({ key: chosen.key, name }),
      // Not typed to its end yet, or wrong, which "Sign" will say.
      () => {}
    )
    // Each change of the password starts another opening. This drops the answer of the one before,
    // which may arrive later.
    return () => {
      isWanted = false
    }
  }, [chosen?.key, isUnknown, password])
  return chosen?.who || (read && read.key === chosen?.key ? read.name : undefined)
}

const GROUPS = [
  ['Digital ID files', false],
  ['Kept by Windows (smart cards too)', true]
] as const

export function IdSelect({ ids }: { ids: ReturnType<typeof useIdChoice> }) {
  return (
    <select
      class="sign-id"
      aria-label="Digital ID"
      value={ids.chosen?.key}
      onChange={event => ids.choose(event.currentTarget.value)}
    >
      {GROUPS.map(([title, inWindows]) => {
        const members = ids.options.filter(option => option.inWindows === inWindows)
        // A group without members is left out, heading included.
        if (!members.length) return null
        return (
          <optgroup key={title} label={title}>
            {members.map(({ key, label }) => (
              <option key={key} value={key} translate={inWindows}>
                {label}
              </option>
            ))}
          </optgroup>
        )
      })}
    </select>
  )
}
