// Commands for print colours: changing a document to CMYK or RGB, and the ink preview.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'color-convert',
  lazy(async () => (await import('./convert-dialog')).ColorConvertDialog)
)
registerDialog(
  'separations',
  lazy(async () => (await import('./separations-dialog')).SeparationsDialog)
)

const changeColors = (to: 'cmyk' | 'rgb') => async () => {
  const { doc } = app
  if (doc) await (await import('./convert-colors')).askAndConvert(doc, to)
}

defs([
  {
    id: 'colors-to-cmyk',
    label: 'To print colors (CMYK)',
    icon: 'printer',
    tab: 'Convert',
    tip: 'Change screen colors (RGB) in pages and pictures to print colors (CMYK), for a print shop that asks for CMYK files.',
    kw: 'cmyk prepress print shop process colors',
    act: 'modify',
    filePages: 'edit',
    run: changeColors('cmyk')
  },
  {
    id: 'separations',
    label: 'Ink preview (separations)',
    icon: 'layers',
    tab: 'View',
    tip: 'See the page as the four printing inks (cyan, magenta, yellow, black), one or more at a time, and how much ink each spot takes.',
    kw: 'separations plates ink coverage prepress cmyk',
    filePages: 'edit',
    run: () => app.dialog('separations', { doc: app.doc })
  },
  {
    id: 'colors-to-rgb',
    label: 'To screen colors (RGB)',
    icon: 'palette',
    tab: 'Convert',
    tip: 'Change print colors (CMYK) in pages and pictures to screen colors (RGB), for the web, screens and archival copies.',
    kw: 'cmyk rgb convert colors color space preflight print production',
    act: 'modify',
    filePages: 'edit',
    run: changeColors('rgb')
  }
])
