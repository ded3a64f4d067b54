// The commands and dialogs for making a form. Their tools load when they are first used.
import { app } from '../../core/app'
import { type CommandDef, defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { loadTool, setTool } from '../../viewer/tools/tools'
import { adding, FIELD_KINDS, type FieldKind, lastRadio } from '../fields/field-kinds'

registerDialog(
  'field-props',
  lazy(async () => (await import('./dialogs/settings-dialog')).SettingsDialog)
)
registerDialog(
  'button-new',
  lazy(async () => (await import('./dialogs/button-dialog')).ButtonDialog)
)
registerDialog(
  'tab-order',
  lazy(async () => (await import('./dialogs/order-dialogs')).TabOrderDialog)
)
registerDialog(
  'calc-order',
  lazy(async () => (await import('./dialogs/order-dialogs')).CalcOrderDialog)
)
registerDialog(
  'fields-copy-pages',
  lazy(async () => (await import('./dialogs/copy-dialogs')).CopyPagesDialog)
)
registerDialog(
  'fields-grid',
  lazy(async () => (await import('./dialogs/copy-dialogs')).GridDialog)
)

function startDesign(): Promise<void> {
  return loadTool(async () => {
    await import('./design-tool')
    setTool('form-design')
  })
}

function addCommand(kind: FieldKind): CommandDef {
  const { label, icon } = FIELD_KINDS[kind]
  const checked = () => app.ui.tool === 'field-add' && adding.kind === kind
  return {
    id: `field-${kind}`,
    label,
    icon,
    tab: 'Forms',
    tip: `Draw a ${label.toLowerCase()} on the page.`,
    act: 'modify',
    filePages: 'edit',
    checked,
    run() {
      lastRadio.group = null
      if (checked()) return startDesign()
      return loadTool(async () => {
        await import('./add-tool')
        adding.kind = kind
        setTool('field-add')
        // The tool may be the same, with another hint.
        app.doc?.touch()
      })
    }
  }
}

defs([
  {
    id: 'form-design',
    label: 'Prepare form',
    icon: 'form',
    tab: 'Forms',
    tip: 'See every field to move, resize, rename or delete it, and set its options.',
    kw: 'edit fields',
    act: 'modify',
    filePages: 'edit',
    checked: () => app.ui.tool === 'form-design' || app.ui.tool === 'field-add',
    run: () => (app.ui.tool === 'form-design' ? setTool('select') : startDesign())
  },
  {
    id: 'form-detect',
    label: 'Find fields',
    icon: 'scan-search',
    tab: 'Forms',
    tip: 'Turn blanks, lines and boxes in a plain PDF into fields you can fill in.',
    kw: 'auto detect recognize fillable',
    act: 'modify',
    filePages: 'edit',
    async run() {
      const doc = app.doc!
      if (await (await import('./detect')).detectFields(doc)) await startDesign()
    }
  },
  ...(['text', 'check', 'radio', 'combo', 'list', 'date', 'sig', 'button', 'image'] as const).map(
    addCommand
  ),
  {
    id: 'form-tab-order',
    label: 'Tab order',
    icon: 'list-ordered',
    tab: 'Forms',
    tip: 'Choose the order the Tab key moves through the fields.',
    act: 'modify',
    filePages: 'edit',
    run: () => app.dialog('tab-order', { doc: app.doc })
  },
  {
    id: 'form-calc-order',
    label: 'Calculation order',
    icon: 'calculator',
    tab: 'Forms',
    tip: 'Choose the order calculated fields are worked out in.',
    act: 'modify',
    filePages: 'edit',
    run: () => app.dialog('calc-order', { doc: app.doc })
  }
])
