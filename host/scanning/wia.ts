// Scanning on Windows, through Windows Image Acquisition.
import { ps, psq } from '../system/tools'
import {
  LIST_LIMIT_MS,
  NO_SCANNER,
  SCAN_LIMIT_MS,
  type ScanOutcome,
  type ScanRequest
} from './options'

const PNG_FORMAT = "'{B96B3CAF-0728-11D3-9D7B-0000F81EF32E}'"
const SCANNERS =
  '(New-Object -ComObject WIA.DeviceManager).DeviceInfos | Where-Object { $_.Type -eq 1 }'
const WINDOW_LIMIT_MS = 10 * 60_000
const INTENT = { color: 1, gray: 2, bw: 4 }
const HANDLING = { flatbed: 2, feeder: 1, duplex: 5 }
/** WIA_ERROR_PAPER_EMPTY, 0x80210003. */
const PAPER_EMPTY = -2_145_320_957
const PROPERTY = {
  handling: 3088,
  pages: 3096,
  intent: 6146,
  xResolution: 6147,
  yResolution: 6148,
  xExtent: 6151,
  yExtent: 6152,
  brightness: 6154,
  contrast: 6155
}

/** A line for each scanner: its identifier, a tab and its name. */
export function listScanners(): Promise<string> {
  const line = `$_.DeviceID + [char]9 + $_.Properties.Item('Name').Value`
  return ps(`${SCANNERS} | ForEach-Object { ${line} }`, LIST_LIMIT_MS)
}

/** False when the user cancelled. */
export async function scanInWindow(file: string, signal: AbortSignal): Promise<boolean> {
  const script = `$ErrorActionPreference = 'Stop'
$dialog = New-Object -ComObject WIA.CommonDialog
$picture = $dialog.ShowAcquireImage(1, 0, 131072, ${PNG_FORMAT}, $false, $true, $false)
if ($picture) { $picture.SaveFile(${psq(file)}); 'ok' } else { 'cancel' }`
  return (await ps(script, WINDOW_LIMIT_MS, signal)).trim().endsWith('ok')
}

function scanScript(request: ScanRequest, folder: string): string {
  const { device, dpi, color, source, inches = [], brightness, contrast } = request
  const [xExtent, yExtent] = inches.map(side => Math.round(side * dpi))
  const ofItem = { xResolution: dpi, yResolution: dpi, xExtent, yExtent, brightness, contrast }
  const settings = Object.entries({ intent: INTENT[color], ...ofItem })
    .filter(([, value]) => value)
    .map(([name, value]) => `Set-Wia $item ${PROPERTY[name as keyof typeof PROPERTY]} (${value})`)
  return `$ErrorActionPreference = 'Stop'
function Set-Wia($owner, $id, $value) {
  foreach ($property in $owner.Properties) {
    if ($property.PropertyID -eq $id) { try { $property.Value = $value } catch { } }
  }
}
$wanted = ${psq(device)}
$info = ${SCANNERS} | Where-Object { -not $wanted -or $_.DeviceID -eq $wanted } | Select-Object -First 1
if (-not $info) { 'none'; exit }
$device = $info.Connect()
Set-Wia $device ${PROPERTY.handling} ${HANDLING[source]}
Set-Wia $device ${PROPERTY.pages} ${source === 'flatbed' ? 1 : 0}
$count = 0
do {
  $item = $device.Items.Item(1)
  ${settings.join('\n  ')}
  try { $picture = $item.Transfer(${PNG_FORMAT}) } catch {
    if ($count -eq 0) { throw }
    $cause = $_.Exception.GetBaseException()
    if ($cause.HResult -ne ${PAPER_EMPTY}) { 'problem ' + $cause.Message }
    break
  }
  $count++
  $picture.SaveFile([IO.Path]::Combine(${psq(folder)}, 'page-' + $count.ToString('000') + '.png'))
  $item.Properties | Where-Object { $_.PropertyID -eq ${PROPERTY.xResolution} } | ForEach-Object { 'dpi ' + $_.Value }
} while (${source === 'flatbed' ? '$false' : '$true'})
'ok ' + $count`
}

export async function scanPages(
  request: ScanRequest,
  folder: string,
  signal: AbortSignal
): Promise<ScanOutcome> {
  const output = (await ps(scanScript(request, folder), SCAN_LIMIT_MS, signal)).trim()
  if (output.endsWith('none'))
    throw new Error(`${NO_SCANNER}, and that its Windows driver is installed.`)
  return {
    dpi: Number(/^dpi (\d+)/m.exec(output)?.[1]) || request.dpi,
    problem: /^problem (.*)/m.exec(output)?.[1].trim()
  }
}
