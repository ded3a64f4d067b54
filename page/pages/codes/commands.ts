// The command that puts a QR code or a barcode on a page.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { loadTool, setTool } from '../../viewer/tools/tools'
import type { CodeToPlace } from './barcodes'

registerDialog(
  'barcode',
  lazy(async () => (await import('./barcode-dialog')).BarcodeDialog)
)

defs([
  {
    id: 'barcode-add',
    label: 'QR code or barcode',
    icon: 'qr-code',
    tab: 'Edit',
    tip: 'Put a QR code (web address, text, contact card or form answers) or a barcode on the page.',
    kw: 'qr code128 code39 ean upc barcode vcard',
    act: 'modify',
    filePages: 'edit',
    async run() {
      const code = await app.dialog<CodeToPlace>('barcode', { doc: app.doc })
      if (!code) return
      await loadTool(async () => {
        const { setBarcode } = await import('./barcode-tool')
        setBarcode(code)
        setTool('barcode')
      })
    }
  }
])
