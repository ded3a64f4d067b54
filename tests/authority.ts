// A certificate authority with time-stamp, OCSP and CRL services on a loopback port. Everything it
// hands out is made by openssl, so it is independent of the code under test.
//
//   const authority = await startAuthority()   // in a test with needs('openssl')
//   t.after(authority.close)
//   const id = await openId(authority.issue('Ann').p12(), PASSWORD)
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { type ParsedCertificate, readCertificate } from '../common/crypto/x509'

export const PASSWORD = 'secret'

export interface Holder {
  cert: ParsedCertificate
  /** The paths of its certificate and its key, both PEM. */
  certFile: string
  keyFile: string
  /** Its ID file with its issuer's certificate, under `PASSWORD` unless the arguments say otherwise. */
  p12(...args: string[]): Uint8Array
}

export interface IssueOptions {
  key?: 'rsa' | 'ec'
  /** A section of the configuration below. */
  profile?:
    | 'person'
    | 'authority'
    | 'partner'
    | 'stampingAuthority'
    | 'lister'
    | 'stamper'
    | 'server'
    | 'responder'
  issuer?: Holder
  /** As "20200101000000Z". From 2020 to 2060 unless given. */
  from?: string
  to?: string
}

const configuration = (address: string) => `[ca]
default_ca=own
[own]
database=index
serial=serial
new_certs_dir=.
default_md=sha256
default_crl_days=1
unique_subject=no
policy=any
[any]
commonName=supplied
[person]
basicConstraints=CA:false
keyUsage=digitalSignature,nonRepudiation,keyEncipherment
extendedKeyUsage=emailProtection
authorityInfoAccess=OCSP;URI:${address}/ocsp
crlDistributionPoints=URI:${address}/crl
[lister]
basicConstraints=critical,CA:true
keyUsage=cRLSign
[authority]
basicConstraints=critical,CA:true
keyUsage=keyCertSign,cRLSign
[partner]
basicConstraints=critical,CA:true
keyUsage=digitalSignature,keyCertSign
[stampingAuthority]
basicConstraints=critical,CA:true
keyUsage=keyCertSign
extendedKeyUsage=critical,timeStamping
[stamper]
extendedKeyUsage=critical,timeStamping
[server]
extendedKeyUsage=serverAuth
[responder]
extendedKeyUsage=OCSPSigning
[tsa]
default_tsa=stamps
[stamps]
serial=stamp-serial
signer_digest=sha256
default_policy=1.2.3.4
digests=sha256,sha384,sha512
ess_cert_id_alg=sha256
`

const KEYS = { rsa: 'rsa:2048', ec: 'ec -pkeyopt ec_paramgen_curve:P-256' }

export type Authority = Awaited<ReturnType<typeof startAuthority>>

export async function startAuthority() {
  // Where it is missing, this fails before there is anything to close.
  execFileSync('openssl', ['version'])
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-authority-'))
  /** Runs openssl in the authority's folder: the words of `line`, then `args` as they stand. */
  const openssl = (line: string, ...args: string[]): Uint8Array =>
    execFileSync('openssl', [...line.split(' '), ...args], { cwd: folder, stdio: 'pipe' })
  const put = (name: string, data: string | Uint8Array) => {
    writeFileSync(join(folder, name), data)
    return join(folder, name)
  }
  const as = (holder: Holder) => ['-cert', holder.certFile, '-keyfile', holder.keyFile]

  let count = 0
  function make(name: string, options: IssueOptions): Holder {
    const { key = 'rsa', profile = 'person', issuer } = options
    const { from = '20200101000000Z', to = '20600101000000Z' } = options
    const [certFile, keyFile] = ['pem', 'key'].map(end => join(folder, `${count}.${end}`))
    count++
    const request = `req -new -utf8 -nodes -newkey ${KEYS[key]} -out request`
    openssl(request, '-keyout', keyFile, '-subj', `/CN=${name}`)
    const sign = `ca -batch -notext -config ca.cnf -in request -extensions ${profile}`
    const signer = issuer ? as(issuer) : ['-selfsign', '-keyfile', keyFile]
    openssl(`${sign} -startdate ${from} -enddate ${to}`, ...signer, '-out', certFile)
    const files = ['-inkey', keyFile, '-in', certFile, '-name', name]
    if (issuer) files.push('-certfile', issuer.certFile)
    return {
      cert: readCertificate(readFileSync(certFile)),
      certFile,
      keyFile,
      p12: (...args) => openssl(`pkcs12 -export -passout pass:${PASSWORD}`, ...files, ...args)
    }
  }

  const services = {
    /** The TimeStampResp to a query. */
    stamp(query: Uint8Array, by = stamper): Uint8Array {
      const signer = ['-signer', by.certFile, '-inkey', by.keyFile, '-chain', root.certFile]
      return openssl('ts -reply -config ca.cnf -queryfile', put('query', query), ...signer)
    },
    ocsp(query: Uint8Array, by = root): Uint8Array {
      const files = ['-CA', root.certFile, '-rsigner', by.certFile, '-rkey', by.keyFile]
      openssl('ocsp -index index -ndays 1 -respout answer -reqin', put('query', query), ...files)
      return readFileSync(join(folder, 'answer'))
    },
    crl(by = root): Uint8Array {
      openssl('ca -config ca.cnf -gencrl -out crl.pem', ...as(by))
      return openssl('crl -in crl.pem -outform DER')
    }
  }

  const server = createServer(async (request, response) => {
    const [, service, inPath] = /^\/(\w*)\/?(.*)/.exec(request.url!)!
    // NSS asks OCSP questions with GET, the question in the path.
    const query = inPath ? Buffer.from(decodeURIComponent(inPath), 'base64') : await buffer(request)
    const answers: Record<string, [type: string, () => Uint8Array]> = {
      tsa: ['timestamp-reply', () => services.stamp(query)],
      ocsp: ['ocsp-response', () => services.ocsp(query)],
      crl: ['pkix-crl', () => services.crl()]
    }
    try {
      const [type, answer] = answers[service]
      response.setHeader('content-type', `application/${type}`).end(answer())
    } catch {
      response.writeHead(400).end()
    }
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  put('index', '')
  put('serial', '80\n')
  put('stamp-serial', '01\n')
  put('ca.cnf', configuration(address))
  const root = make('Test root', { profile: 'authority' })
  const stamper = make('Test time', { profile: 'stamper', key: 'ec', issuer: root })

  return {
    folder,
    /** Its services are at /tsa, /ocsp and /crl. */
    address,
    root,
    stamper,
    openssl,
    put,
    ...services,
    issue: (name: string, options: IssueOptions = {}) => make(name, { issuer: root, ...options }),
    revoke: ({ certFile }: Holder) => openssl('ca -config ca.cnf -revoke', certFile, ...as(root)),
    close() {
      server.close().closeAllConnections()
      rmSync(folder, { recursive: true, force: true })
    }
  }
}
