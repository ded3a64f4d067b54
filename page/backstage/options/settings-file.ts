// Moving the settings to another computer, and putting them back to how they were at first.
import { decodeText } from '../../../common/text-decoding'
import { app, type Settings } from '../../core/app'
import { attempt } from '../../core/job'
import { defaultSettings } from '../../core/settings'
import { isRecord, usableSettings } from '../../core/settings-checks'
import { plural } from '../../core/util'
import { velm } from '../../core/velm'

/**
 * The same filter for both dialogs, so that an exported file is offered again when importing.
 */
const FILTERS = [{ name: 'Settings', extensions: ['json'] }]

/** They are about this computer's files, or private: what was typed into forms. */
const STAYS_HERE = new Set<keyof Settings>(['views', 'session', 'answers'])

/**
 * Writes all settings but those in STAYS_HERE, so a new setting is exported unless it is added
 * there. The errors of every step end in the one message given to attempt.
 */
export const exportSettings = () =>
  attempt(async () => {
    const path = await velm.saveDialog({
      title: 'Export settings',
      defaultPath: 'Vellumora settings.json',
      filters: FILTERS
    })
    if (!path) return
    // The keys come back as plain strings, while the set is typed by the names of settings; the
    // cast only quiets the type check.
    const kept = Object.entries(app.settings).filter(([key]) => !STAYS_HERE.has(key as never))
    const file = {
      vellumoraSettings: 1,
      saved: new Date().toISOString(),
      settings: Object.fromEntries(kept)
    }
    // The file must keep the shape that readSettings asks for: the marker vellumoraSettings with
    // the number 1, and the settings one level down. The date is written but not read back.
    await velm.writeFile(path, new TextEncoder().encode(JSON.stringify(file, null, 1)))
    app.toast('Settings exported.', 'ok')
  }, 'Vellumora could not export the settings.')

export const importSettings = () =>
  attempt(async () => {
    const [path] = await velm.openDialog({ title: 'Import settings', filters: FILTERS })
    if (!path) return
    // Read and checked before the question, so a wrong file ends in an error without asking and
    // without changing anything.
    const settings = readSettings(decodeText(await velm.readFile(path)))
    const text = [
      'Your options, stamps, saved signatures, recipes and toolbar are replaced with the ones in the file. Recent files and digital IDs stay.',
      ...warnings(settings)
    ]
    if (!(await app.confirm('Import settings?', text.join('\n\n'), 'Import'))) return
    // Only a patch: settings that the file lacks, or that were left out as unusable, keep their
    // present values.
    await app.saveSettings(settings)
    app.toast('Settings imported.', 'ok')
  }, 'Vellumora could not import the settings.')

/** The settings in a file's text, without any that this program doesn't know or couldn't use. */
export function readSettings(text: string): Partial<Settings> {
  const file = parsed(text)
  // Text that isn't JSON arrives here as null and gets the same error as JSON of another shape.
  // The marker must be the number 1; the string "1" is refused.
  if (!isRecord(file) || file.vellumoraSettings !== 1 || !isRecord(file.settings))
    throw new Error('That file is not a Vellumora settings file.')
  // Left out here as well as in the export, so a file that does hold views, a session or answers
  // can't replace those of this computer.
  const wanted = Object.entries(file.settings).filter(([key]) => !STAYS_HERE.has(key as never))
  return usableSettings(Object.fromEntries(wanted))
}

/**
 * Null stands for a failed parse. The text "null" gives the same result, which does no harm
 * because the caller refuses both.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** What the user would trust from then on, and where their text would go. */
export function warnings(imported: Partial<Settings>): string[] {
  // Any of these may be absent from the file. The comparison is with the settings in use, so this
  // has to run before the imported ones are saved.
  const { trusted, trustedCertificates, dontAsk = {}, ai } = imported
  const { settings } = app
  const found: string[] = []
  const isNew = (list: string[] = [], known: string[]) => list.filter(it => !known.includes(it))
  // A set, so that a value in both lists counts once: with A in trusted, A and B in
  // trustedCertificates and none known yet, the text speaks of 2.
  const signers = new Set([
    ...isNew(trusted, settings.trusted),
    ...isNew(trustedCertificates, settings.trustedCertificates)
  ])
  if (signers.size)
    found.push(`Signatures will count as trusted for ${plural(signers.size, 'more certificate')}.`)
  // Only questions that are still asked now and would be silent afterwards. One already silenced
  // here, or false in the file, is not counted.
  const silenced = Object.keys(dontAsk).filter(key => dontAsk[key] && !settings.dontAsk[key])
  if (silenced.length)
    found.push(`Vellumora will no longer ask ${plural(silenced.length, 'more question')}.`)
  if (!ai) return found
  // Names where the text goes by the most exact thing that is set: the address, else the preset,
  // else the provider.
  const service = (of: Settings['ai']) => of.base || of.preset || of.provider
  if (service(ai) !== service(settings.ai))
    found.push(`The AI helper will send what you ask to: ${service(ai)}.`)
  // Only an explicit false means not asking; a missing value counts as asking.
  if (ai.ask === false && settings.ai.ask !== false)
    found.push('The AI helper will no longer ask before it sends text.')
  return found
}

/** What the Options page offers, and how the window was arranged. */
const RESET = [
  ...(['theme', 'simple', 'uiScale', 'calm', 'units', 'gridStep', 'spelling', 'miniBar'] as const),
  ...(['defaultZoom', 'defaultMode', 'restoreView', 'highlightFields', 'reopen'] as const),
  ...(['messageBar', 'pdfaReadOnly', 'pageTheme', 'backupOnSave', 'embedFonts'] as const),
  ...([
    'rememberAnswers',
    'snap',
    'touch',
    'penDraws',
    'dontAsk',
    'readVoice',
    'readRate'
  ] as const),
  ...(['quickAccess', 'tools', 'ribbonCollapsed', 'views'] as const)
]

/**
 * Only the keys in RESET are put back, so a new option has to be added to that list to take part.
 * What the question promises to keep is kept by not being in it.
 */
export async function resetOptions(): Promise<void> {
  const text =
    'Put every option back the way it was when Vellumora was installed? Recent files, saved signatures and digital IDs are kept, and so are your name, the language, downloads, keyboard shortcuts and the AI helper.'
  if (!(await app.confirm('Reset options?', text, 'Reset'))) return
  // Copies: settings are changed in place.
  const usual = structuredClone(defaultSettings)
  await app.saveSettings(Object.fromEntries(RESET.map(key => [key, usual[key]])))
  // The ribbon's state in the running window is separate from the saved ribbonCollapsed, so it is
  // set here too, and notify then has the window drawn again.
  app.ui.collapsed = false
  app.notify()
}
