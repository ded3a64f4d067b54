// Time-stamp tokens (RFC 3161): asking for one, and reading one.
import { equal, randomBytes } from './bytes'
import { readSignedData, type SignedData, verifySigner } from './cms'
import { der, readDer, TAG } from './der'
import { digest, type Verified } from './keys'
import { CMS_OIDS, DIGEST_NAMES, type HashName } from './oids'

/** Sends a query to a time-stamp server and gives its answer. */
export type AskTimeStamp = (query: Uint8Array) => Promise<Uint8Array>

interface TstInfo {
  /** Missing when the imprint's algorithm is unknown. */
  hash?: HashName
  imprint: Uint8Array
  time: Date
  nonce?: string
}

/** Null for signed data that is no time-stamp token. */
export function tstInfoOf({ contentType, content }: SignedData): TstInfo | null {
  if (contentType !== CMS_OIDS.tstInfo || !content) return null
  const info = readDer(content)
  return {
    hash: DIGEST_NAMES[info.at(2, 0, 0).oid],
    imprint: info.at(2, 1).octets,
    time: info.at(4).date,
    nonce: info.items.slice(5).find(({ tag }) => tag === TAG.integer)?.digits
  }
}

/** Whether the token is about this data, which is given in pieces. */
export async function isStampOf({ hash, imprint }: TstInfo, data: Uint8Array[]): Promise<Verified> {
  return hash ? equal(imprint, await digest(hash, ...data)) : null
}

/** Whether the token is as its authority signed it. */
export async function verifyToken(token: SignedData): Promise<Verified> {
  const { digest, signature } = await verifySigner(token, [token.content!])
  return digest && signature
}

/** Of the PKIStatus values in RFC 3161, 2.4.2. */
const LAST_STATUS = 5

const UNREADABLE = 'The time-stamp server sent an answer Vellumora cannot read.'

function readable<T>(read: () => T): T {
  try {
    return read()
  } catch {
    throw new Error(UNREADABLE)
  }
}

/** A token over a signature value. */
export async function fetchTimeStamp(value: Uint8Array, ask: AskTimeStamp): Promise<Uint8Array> {
  const hash = der.octets(await digest('SHA-256', value))
  const imprint = der.sequence(der.algorithm(CMS_OIDS.sha256), hash)
  const nonce = der.integer(randomBytes(8))
  const answer = await ask(der.sequence(der.integer(1), imprint, nonce, der.true))
  const status = readable(() => readDer(answer).at(0, 0).number)
  const bytes = readDer(answer).items[1]?.bytes
  if (status > LAST_STATUS) throw new Error(UNREADABLE)
  // 0 is "granted", 1 "granted with modifications".
  if (status > 1 || !bytes) throw new Error(`The time-stamp server refused (status ${status}).`)
  const token = readable(() => readSignedData(bytes))
  const info = readable(() => tstInfoOf(token))
  if (!info || (await verifyToken(token)) === false) throw new Error(UNREADABLE)
  if (info.nonce !== readDer(nonce).digits || !(await isStampOf(info, [value])))
    throw new Error('The time-stamp server sent a time stamp for something else.')
  return bytes
}
