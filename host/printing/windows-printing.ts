// Printing on Windows, through the classes of System.Drawing.Printing. They measure in hundredths of an inch.
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PrinterInfo, PrinterPapers } from '../contract'
import { ps, psq } from '../system/tools'
import {
  LIST_LIMIT_MS,
  linesOf,
  NO_PRINTER,
  NO_SUCH_PRINTER,
  PAPER_TOLERANCE,
  PRINT_LIMIT_MS,
  type SpoolJob
} from './spool-job'

const START = `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Drawing`
const DUPLEX = { simplex: 'Simplex', longEdge: 'Vertical', shortEdge: 'Horizontal' }

const hundredths = (inches: number) => Math.round(inches * 100)

export async function listPrinters(): Promise<PrinterInfo[]> {
  const script = `${START}
$usual = (New-Object Drawing.Printing.PrinterSettings).PrinterName
foreach ($name in [Drawing.Printing.PrinterSettings]::InstalledPrinters) {
  $name + [char]9 + ($name -eq $usual)
}`
  return linesOf(await ps(script, LIST_LIMIT_MS)).map(line => {
    const [name, isDefault] = line.split('\t')
    return { name, displayName: name, isDefault: isDefault === 'True' }
  })
}

export async function listTrays(printer: string): Promise<string[]> {
  const script = `${START}
$settings = New-Object Drawing.Printing.PrinterSettings
$settings.PrinterName = ${psq(printer)}
if ($settings.IsValid) { $settings.PaperSources | ForEach-Object { $_.SourceName } }`
  return linesOf(await ps(script, LIST_LIMIT_MS))
}

export async function listPapers(printer: string): Promise<PrinterPapers> {
  const script = `${START}
$settings = New-Object Drawing.Printing.PrinterSettings
${printer && `$settings.PrinterName = ${psq(printer)}`}
if ($settings.IsValid) {
  $usual = $settings.DefaultPageSettings
  $usual.Landscape = $false
  $margin = [string]$usual.HardMarginX + [char]9 + $usual.HardMarginY
  @($usual.PaperSize) + @($settings.PaperSizes) |
    ForEach-Object { [string]$_.Width + [char]9 + $_.Height + [char]9 + $margin + [char]9 + $_.PaperName }
}`
  const papers = linesOf(await ps(script, LIST_LIMIT_MS)).map(line => {
    const fields = line.split('\t')
    const [w, h, across, down] = fields.map(field => Number(field) / 100)
    return { name: fields[4], w, h, hardMargin: { w: across, h: down } }
  })
  // "Custom" sizes that nobody has set up yet measure nothing.
  return { papers: papers.filter(({ w, h }) => w > 0 && h > 0), takesOthers: false }
}

/** The form is never shown; it keeps the print window in front of the program's. */
const PRINT_WINDOW = `Add-Type -AssemblyName System.Windows.Forms
$window = New-Object Windows.Forms.PrintDialog -Property @{ Document = $document; UseEXDialog = $true }
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($window.ShowDialog($owner) -ne 'OK') { 'cancel'; exit }`

/** A sheet's settings stay for the next one, so each sets all of them. */
const DRAW_SHEETS = `$usual = $document.DefaultPageSettings.Clone()
$sources = @($document.PrinterSettings.PaperSources)
$papers = @($document.PrinterSettings.PaperSizes)
$state = @{ next = 0; isOwnPaper = $false }
$document.add_QueryPageSettings({
  param($origin, $page)
  $sheet = $sheets[$state.next]
  $source = $sources | Where-Object { $sheet.tray -and $_.SourceName.Trim() -eq $sheet.tray } | Select-Object -First 1
  $paper = $papers | Where-Object {
    $short = [Math]::Min($_.Width, $_.Height) - [Math]::Min($sheet.w, $sheet.h)
    $long = [Math]::Max($_.Width, $_.Height) - [Math]::Max($sheet.w, $sheet.h)
    [Math]::Max([Math]::Abs($short), [Math]::Abs($long)) -le ${hundredths(PAPER_TOLERANCE)}
  } | Select-Object -First 1
  $state.isOwnPaper = [bool]$paper
  if (-not $source) { $source = $usual.PaperSource }
  if (-not $paper) { $paper = $usual.PaperSize }
  $page.PageSettings.PaperSource = $source
  $page.PageSettings.PaperSize = $paper
  $page.PageSettings.Landscape = ($sheet.w -gt $sheet.h) -ne ($paper.Width -gt $paper.Height)
})
$document.add_PrintPage({
  param($origin, $page)
  $sheet = $sheets[$state.next]
  $bounds = $page.PageBounds
  $scale = [Math]::Min([double]$bounds.Width / $sheet.w, [double]$bounds.Height / $sheet.h)
  if ($scale -gt 1 -or $sheet.exact -or $state.isOwnPaper) { $scale = 1 }
  $w = $sheet.w * $scale
  $h = $sheet.h * $scale
  $x = ($bounds.Width - $w) / 2 - $page.PageSettings.HardMarginX
  $y = ($bounds.Height - $h) / 2 - $page.PageSettings.HardMarginY
  $picture = [Drawing.Image]::FromFile($sheet.file)
  try { $page.Graphics.DrawImage($picture, [single]$x, [single]$y, [single]$w, [single]$h) }
  finally { $picture.Dispose() }
  $state.next += 1
  $page.HasMorePages = $state.next -lt $sheets.Count
})
$document.Print()
'ok'`

function printScript(job: SpoolJob, sheetList: string): string {
  const resolution = `$resolution = $settings.PrinterResolutions | Where-Object { $_.X -eq ${job.dpi} } | Select-Object -First 1
if ($resolution) { $document.DefaultPageSettings.PrinterResolution = $resolution }`
  return `${START}
$sheets = ConvertFrom-Json ([IO.File]::ReadAllText(${psq(sheetList)}))
$document = New-Object Drawing.Printing.PrintDocument
$document.DocumentName = ${psq(job.title)}
$document.PrintController = New-Object Drawing.Printing.StandardPrintController
$document.OriginAtMargins = $false
$settings = $document.PrinterSettings
${job.printer && `$settings.PrinterName = ${psq(job.printer)}`}
if (-not $settings.IsValid) { 'noprinter'; exit }
$settings.Copies = ${job.copies}
$settings.Collate = $${job.collate}
$settings.Duplex = '${DUPLEX[job.duplex]}'
$document.DefaultPageSettings.Color = $${job.color}
${job.dpi ? resolution : ''}
${job.dialog ? PRINT_WINDOW : ''}
${DRAW_SHEETS}`
}

export async function spool(job: SpoolJob, folder: string): Promise<boolean> {
  // A command line holds 32,767 characters: too few for the paths of a long job.
  const sheetList = join(folder, 'sheets.json')
  const sheets = job.sheets.map(one => ({ ...one, w: hundredths(one.w), h: hundredths(one.h) }))
  await writeFile(sheetList, JSON.stringify(sheets))
  const answer = linesOf(await ps(printScript(job, sheetList), PRINT_LIMIT_MS)).at(-1)
  if (answer === 'noprinter') throw new Error(job.printer ? NO_SUCH_PRINTER : NO_PRINTER)
  if (answer !== 'ok' && answer !== 'cancel') throw new Error('Windows did not take the print job.')
  return answer === 'ok'
}
