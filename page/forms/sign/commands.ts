// The Fill & Sign tab.
import { chooseTool } from '../../comments/tools/choose'
import { app } from '../../core/app'
import { type CommandArgument, type CommandDef, defs } from '../../core/commands'
import type { IconName } from '../../core/controls/icons'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { plural } from '../../core/util'
import { loadTool, setTool } from '../../viewer/tools/tools'
import { signField } from '../fill/hooks'
import { FILL_MARKS, type FillMark, markPick } from './fill-marks'
import type { Profile } from './profile'

const tab = 'Fill & Sign'

// Dialog code is imported when first needed, so registering it here costs little at start.
registerDialog(
  'profile',
  lazy(async () => (await import('./profile-dialog')).ProfileDialog)
)
registerDialog(
  'prepare-sign',
  lazy(async () => (await import('./prepare-dialog')).PrepareSignDialog)
)

// Gives the hook its answer, so the code that draws fields needn't import signing. The module is
// loaded on the first click, and the click's arguments pass through unchanged.
signField.answer(async (...click) => (await import('./digital-sign')).signField(...click))

/** A second click puts the tool down again, unless the two were a double click. */
async function toggleTool(id: string, isOn: boolean, { lock }: CommandArgument = {}) {
  // The second click of a double click comes with `lock` while the tool is already on; it must go
  // on to `chooseTool`, which then gets the lock, instead of ending the tool.
  if (isOn && !lock) return setTool('select')
  await loadTool(async () => {
    await import('./fill-tools')
    await chooseTool(id, { lock })
  })
  // The hint over the pages names the mark.
  for (const doc of app.docs) doc.touch()
}

/**
 * Builds the command for one mark. All marks share the tool "fill-mark", so a command counts as
 * checked only if that tool is on and its own mark is the picked one.
 */
function markCommand(mark: FillMark): CommandDef {
  const { label, icon } = FILL_MARKS[mark]
  const checked = () => app.ui.tool === 'fill-mark' && markPick.mark === mark
  return {
    id: `sign-${mark}`,
    label,
    icon,
    tab,
    tip: `Put a ${label.toLowerCase()} on the page, for paper forms that are not fillable.`,
    act: 'annotate',
    checked,
    // `isOn` has to be read before the mark changes. Otherwise, going from one mark to another
    // while the tool is on would look like a second click on the same mark and put the tool down.
    run(argument) {
      const isOn = checked()
      markPick.mark = mark
      return toggleTool('fill-mark', isOn, argument)
    }
  }
}

/**
 * Builds the command that places one entry of the profile. The key serves as part of the id, in
 * the tip and in the hint, and in the label unless one is given: "phone" becomes "detail-phone"
 * and "My phone".
 */
function detailCommand(key: keyof Profile, icon: IconName, label = `My ${key}`): CommandDef {
  return {
    id: `detail-${key}`,
    label,
    icon,
    tab,
    tip: `Click on the page to put your saved ${key} there.`,
    act: 'annotate',
    // The profile module is loaded only on use, and decides itself what happens when nothing is
    // saved under the key.
    async run() {
      const hint = `Click where your ${key} should go.`
      await (await import('./profile')).placeDetail(key, hint)
    }
  }
}

/**
 * The commands that work on the page. They get their common `filePages` when they are registered
 * below, so a new row here needs none.
 */
const PAGE_COMMANDS: CommandDef[] = [
  {
    id: 'sign-add',
    label: 'Sign',
    icon: 'signature',
    tab,
    tip: 'Draw, type or pick a picture of your signature and put it on the page.',
    kw: 'signature e-sign',
    act: 'annotate',
    // Signature and initials take the same path; only the argument tells them apart.
    run: async () => (await import('./hand-signature')).placeHandSignature('sign')
  },
  {
    id: 'sign-initials',
    label: 'Initials',
    icon: 'pen-line',
    tab,
    tip: 'Put your initials on the page.',
    act: 'annotate',
    run: async () => (await import('./hand-signature')).placeHandSignature('initials')
  },
  {
    id: 'sign-date',
    label: 'Date',
    icon: 'calendar',
    tab,
    tip: "Put today's date on the page.",
    act: 'annotate',
    // The state is read at the click, before the tool changes, so that a second click puts the
    // tool down.
    run: argument => toggleTool('fill-date', app.ui.tool === 'fill-date', argument),
    checked: () => app.ui.tool === 'fill-date'
  },
  ...(Object.keys(FILL_MARKS) as FillMark[]).map(markCommand),
  {
    id: 'initials-all',
    label: 'Initial every page',
    icon: 'pen-line',
    tab,
    tip: 'Put your saved initials at the bottom of every page.',
    act: 'annotate',
    // A count of 0 shows no message, since there is nothing to report.
    async run() {
      const count = await (await import('./hand-signature')).initialsEveryPage(app.doc!)
      if (count) app.toast(`Initialed ${plural(count, 'page')}. Drag any of them to move it.`, 'ok')
    }
  },
  {
    id: 'prepare-sign',
    label: 'Get it signed',
    icon: 'signature',
    tab,
    tip: 'Add a signature box and date for each person who must sign, then email the PDF.',
    kw: 'request signature send for signing prepare',
    act: 'modify',
    // The dialog gets the document that is current at the click.
    run: () => app.dialog('prepare-sign', { doc: app.doc })
  },
  detailCommand('name', 'user'),
  detailCommand('initials', 'user', 'My initials (text)'),
  detailCommand('company', 'user'),
  detailCommand('address', 'map-pin'),
  detailCommand('email', 'mail'),
  detailCommand('phone', 'phone'),
  {
    id: 'sign-flatten',
    label: 'Make final',
    icon: 'stamp',
    tab,
    tip: 'Turn filled-in fields, signatures you placed and comments into ordinary page content, so they cannot be moved or changed.',
    act: 'modify',
    run: async () => (await import('./make-final')).makeFinal(app.doc!)
  }
]

// Registers the rows above together with those that aren't tied to form pages. The spread copies
// each row, so the list itself stays as it was.
defs([
  ...PAGE_COMMANDS.map(row => ({ ...row, filePages: 'form' }) as const),
  {
    id: 'profile-edit',
    label: 'My details',
    icon: 'contact',
    tab,
    tip: 'Save your name, address, email and phone to put on forms with one click.',
    kw: 'profile identity autofill',
    needsDoc: false,
    // Needs no document, as the details belong to the user and not to a file.
    run: () => app.dialog('profile')
  },
  {
    id: 'sign-digital',
    label: 'Certificate signature',
    icon: 'file-key',
    tab,
    tip: 'Sign with a digital ID (certificate). Others can check who signed and that nothing changed afterwards.',
    kw: 'digital signature certify pki',
    act: 'fill',
    // Passes no target, so `digitalSign` asks for the right to modify as well, beyond the `fill`
    // named here.
    run: async () => (await import('./digital-sign')).digitalSign(app.doc!)
  },
  {
    id: 'ids-manage',
    label: 'Digital IDs',
    icon: 'id-card',
    tab,
    tip: 'Make, import, export or delete the digital IDs you sign with.',
    needsDoc: false,
    run: () => app.dialog('digital-ids')
  }
])
