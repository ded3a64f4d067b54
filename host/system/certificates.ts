// What signing needs of the system and the network: Windows' personal certificate store, whose keys
// never leave it, time-stamp servers, revocation services, and new keys.
import { generateKeyPair } from 'node:crypto'
import { promisify } from 'node:util'
import { PURPOSES } from '../../common/crypto/oids'
import type { WindowsCertificate } from '../contract'
import type { Handlers } from '../handlers'
import { WebLimit, webRequest } from '../web/request'
import { ps, psq } from './tools'

const THUMBPRINT = /^[0-9a-f]{40}$/i
const BASE64 = /^[A-Za-z0-9+/=]+$/
const WEB_ADDRESS = /^https?:\/\/\S+$/i
const MINUTE_MS = 60_000
const LIMITS = { timeoutMs: 20_000, maxBytes: 8 * 2 ** 20 }

const isWindows = () => process.platform === 'win32'
const isBase64 = (text: unknown) => typeof text === 'string' && BASE64.test(text)

const FIT_FOR_SIGNING = [
  PURPOSES.emailProtection,
  PURPOSES.documentSigning,
  PURPOSES.authenticDocuments,
  PURPOSES.clientAuth,
  PURPOSES.any
]

const X509 = 'Security.Cryptography.X509Certificates'

const LIST_SCRIPT = `$ErrorActionPreference = 'Stop'
$fit = @(${FIT_FOR_SIGNING.map(psq).join(', ')})
$list = @(foreach ($cert in Get-ChildItem Cert:\\CurrentUser\\My) {
  if (-not $cert.HasPrivateKey -or $cert.NotAfter -lt (Get-Date)) { continue }
  $usages = @($cert.EnhancedKeyUsageList | ForEach-Object { $_.ObjectId })
  if ($usages.Count -and -not ($usages | Where-Object { $fit -contains $_ })) { continue }
  $chain = New-Object ${X509}.X509Chain
  $chain.ChainPolicy.RevocationMode = 'NoCheck'
  [void]$chain.Build($cert)
  $issuers = $chain.ChainElements | Select-Object -Skip 1
  @{
    thumb = $cert.Thumbprint
    subject = $cert.Subject
    friendly = [string]$cert.FriendlyName
    notAfter = $cert.NotAfter.ToString('o')
    der = [Convert]::ToBase64String($cert.RawData)
    chain = @(foreach ($link in $issuers) { [Convert]::ToBase64String($link.Certificate.RawData) })
  }
})
ConvertTo-Json -InputObject $list -Compress -Depth 4`

/** What the script prints when the user has closed the question for the PIN. */
const CANCELLED = 'cancelled'
/** SCARD_W_CANCELLED_BY_USER, ERROR_CANCELLED and NTE_USER_CANCELLED. */
const CANCELLED_CODES = ['8010006E', '800704C7', '80090036']

// Left to itself the shell wraps a failure in lines about the script, which hide its reason.
const signScript = (thumbprint: string, data: string) => `$ErrorActionPreference = 'Stop'
try {
  $cert = Get-Item ${psq(`Cert:\\CurrentUser\\My\\${thumbprint}`)}
  $data = [Convert]::FromBase64String(${psq(data)})
  $hash = [Security.Cryptography.HashAlgorithmName]::SHA256
  $rsa = [${X509}.RSACertificateExtensions]::GetRSAPrivateKey($cert)
  if ($rsa) {
    $signature = $rsa.SignData($data, $hash, [Security.Cryptography.RSASignaturePadding]::Pkcs1)
  } else {
    $ec = [${X509}.ECDsaCertificateExtensions]::GetECDsaPrivateKey($cert)
    if (-not $ec) { throw 'Windows has no key for this certificate that can sign.' }
    $signature = $ec.SignData($data, $hash)
  }
  [Convert]::ToBase64String($signature)
} catch {
  $failure = $_.Exception.GetBaseException()
  if (@(${CANCELLED_CODES.map(psq).join(', ')}) -contains $failure.HResult.ToString('X8')) {
    '${CANCELLED}'
    exit
  }
  [Console]::Error.WriteLine($failure.Message)
  exit 1
}`

const unwrapScript = (envelope: string) => `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Security
$cms = New-Object Security.Cryptography.Pkcs.EnvelopedCms
$cms.Decode([Convert]::FromBase64String(${psq(envelope)}))
$cms.Decrypt()
[Convert]::ToBase64String($cms.ContentInfo.Content)`

async function winCerts(): Promise<WindowsCertificate[]> {
  if (!isWindows()) return []
  const output = await ps(LIST_SCRIPT, MINUTE_MS)
  try {
    return [JSON.parse(output.trim())].flat().filter(record => THUMBPRINT.test(record?.thumb))
  } catch {
    return []
  }
}

async function winSign(thumbprint: string, data: string): Promise<string> {
  if (!isWindows()) throw new Error('Certificates from Windows can only be used on Windows.')
  if (!THUMBPRINT.test(thumbprint) || !isBase64(data) || data.length > 20_000)
    throw new Error('Vellumora could not ask Windows to sign.')
  // Windows may ask for a smart card's PIN meanwhile.
  const output = await ps(signScript(thumbprint, data), 5 * MINUTE_MS).catch(failure => {
    throw new Error(`Windows could not sign with this certificate: ${failure.message}`)
  })
  const signature = output.trim()
  if (signature === CANCELLED) throw new Error('Signing was canceled.')
  return signature
}

async function winUnwrap(envelope: string): Promise<string> {
  if (!isWindows() || !isBase64(envelope)) return ''
  const output = await ps(unwrapScript(envelope), 2 * MINUTE_MS).catch(() => '')
  const content = output.trim().split(/\r?\n/).at(-1)!
  return content.length >= 20 && isBase64(content) ? content : ''
}

const TIME_STAMP_LIMITS = {
  address: 'That time-stamp server address is not valid.',
  time: 'The time-stamp server did not answer in time.',
  size: 'The time-stamp server sent an answer Vellumora cannot read.'
}

async function tsaRequest(address: string, body: Uint8Array): Promise<Uint8Array> {
  if (!WEB_ADDRESS.test(address)) throw new Error(TIME_STAMP_LIMITS.address)
  const headers = { 'content-type': 'application/timestamp-query' }
  const answer = await webRequest(address, { ...LIMITS, body, headers }).catch(failure => {
    throw failure instanceof WebLimit ? new Error(TIME_STAMP_LIMITS[failure.code]) : failure
  })
  if (!answer.ok) throw new Error(`The time-stamp server did not answer (${answer.status}).`)
  return answer.data
}

async function ltvFetch(address: string, body?: Uint8Array, type?: string) {
  if (!WEB_ADDRESS.test(address)) return null
  const question = body && { body, headers: { 'content-type': type || 'application/ocsp-request' } }
  const answer = await webRequest(address, { ...LIMITS, ...question }).catch(() => null)
  return answer?.ok ? answer.data : null
}

async function makeKey(): Promise<string> {
  const { privateKey } = await promisify(generateKeyPair)('rsa', { modulusLength: 2048 })
  return String(privateKey.export({ type: 'pkcs8', format: 'pem' }))
}

export const certificateHandlers = {
  winCerts,
  winSign,
  winUnwrap,
  tsaRequest,
  ltvFetch,
  makeKey
} satisfies Partial<Handlers>
