// The dialog that makes a QR code or a barcode for the placing tool.
import { useMemo, useState } from 'preact/hooks'
import { typedAddress } from '../../core/addresses'
import { app } from '../../core/app'
import { Icon, NumberField, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { errorText } from '../../core/errors'
import { attempt } from '../../core/job'
import { UNIT_PT } from '../../core/util'
import { valuesByName } from '../../forms/logic/values'
import {
  barcodePdf,
  type CodeDrawing,
  type CodeKind,
  type CodeToPlace,
  type Contact,
  drawCode,
  TEXT_BASELINE,
  TEXT_SIZE,
  vcard
} from './barcodes'
import './barcodes.css'

const KINDS = [
  ['qr', 'QR code'],
  ['code128', 'Code 128 (letters and digits)'],
  ['code39', 'Code 39 (capitals and digits)'],
  ['ean13', 'EAN-13 (products)']
] as const

const HOLDS = [
  ['url', 'Web address'],
  ['text', 'Text'],
  ['contact', 'Contact card'],
  ['answers', 'Form answers']
] as const
/**
 * The union of the first items of HOLDS, which as const keeps as literals; a new entry there
 * widens this type, and the content lookup in the dialog then needs a matching key.
 */
type Holds = (typeof HOLDS)[number][0]

const CONTACT_FIELDS = [
  ['name', 'Name'],
  ['phone', 'Phone'],
  ['email', 'Email'],
  ['org', 'Organization'],
  ['url', 'Website']
] as const

/**
 * Shared by the preview and the placed code, so that both are drawn alike. As a constant outside
 * the component it need not be among the memo's dependencies.
 */
const OPTIONS = { module: 2 }
/** A barcode is this much wider than a QR code of the same chosen size. */
const BARCODE_WIDTH = 1.8

/** The code, or what keeps the content from becoming one. */
function tryCode(
  kind: CodeKind,
  holds: Holds,
  content: string
): { drawing?: CodeDrawing; message?: string; wrong?: boolean } {
  // Empty content gives neither a drawing nor a message: the button is off, but nobody is scolded
  // before typing.
  if (!content) return {}
  if (holds === 'url' && !/^\w+:\/\/\S+\.\S+/.test(content))
    return { message: 'Type the whole web address.' }
  try {
    return { drawing: drawCode(kind, content, OPTIONS) }
  } catch (failure) {
    // Content that the chosen kind cannot hold ends up here as a thrown error. Its text is shown
    // under the form, and the wrong flag marks the field as well.
    return { message: errorText(failure), wrong: true }
  }
}

/**
 * Keeps the typed content apart for contact, answers and text, derives one string from the chosen
 * one, and tries to draw it after each change. The drawing decides whether the dialog can be
 * confirmed; place then makes the PDF anew and hands it over through close.
 */
export function BarcodeDialog({ doc, close }: DialogProps<CodeToPlace> & { doc: Doc }) {
  const stored = app.toolProps('barcode', { kind: 'qr' as CodeKind, size: 1.25 })
  const [kind, setKind] = useState(stored.kind)
  const [size, setSize] = useState(stored.size)
  // Only a QR code offers a choice of what it holds. The other kinds start with plain text, and
  // chooseKind goes back to it when QR is left.
  const [holds, setHolds] = useState<Holds>(kind === 'qr' ? 'url' : 'text')
  const [text, setText] = useState(kind === 'qr' ? 'https://' : '')
  const [contact, setContact] = useState<Contact>({
    name: app.settings.author,
    phone: '',
    email: '',
    org: '',
    url: ''
  })
  const [answers, setAnswers] = useState('')

  // Web address and text share one state, so what was typed can survive a switch between them.
  // Trimming here means that spaces alone count as empty.
  const content = { url: text, text, contact: vcard(contact), answers }[holds].trim()
  // The content is a string and compared by value, so a change of size renders the dialog without
  // drawing the code again.
  const { drawing, message, wrong } = useMemo(
    () => tryCode(kind, holds, content),
    [kind, holds, content]
  )

  const chooseKind = (chosen: CodeKind) => {
    setKind(chosen)
    if (chosen === 'qr') return
    setHolds('text')
    setText(chosen === 'ean13' ? '' : text.replace(/^https?:\/\//, ''))
  }
  const chooseHolds = async (chosen: Holds) => {
    setHolds(chosen)
    // Text that already begins with a scheme is kept; other text gives way to the prefix.
    if (chosen === 'url' && !/^\w+:\/\//.test(text)) setText('https://')
    // Clears the prefix if nothing was added to it, and leaves a typed address alone.
    if (chosen === 'text' && text === 'https://') setText('')
    if (chosen !== 'answers') return
    // Reads the answers at the moment of choosing, not while the dialog is open, so later changes
    // to the form need another choice. Unanswered fields are left out, and each remaining one
    // becomes a line of name, tab and value.
    const filled = [...(await valuesByName(doc))].filter(([, value]) => value)
    setAnswers(filled.map(([name, value]) => `${name}\t${value}`).join('\n'))
  }
  const place = async () => {
    const { bytes, w, h } = await barcodePdf(kind, content, OPTIONS)
    // The size is in inches and w is the drawn width, so this is the factor that makes the code as
    // wide as chosen. At 72 points to the inch, a size of 1.25 is 90 points, and a drawing 100
    // wide gets 0.9.
    const wanted = (size * UNIT_PT.in) / w
    // A barcode with the same numbers gets 0.9 × 1.8 = 1.62 and is 162 wide. It is never made
    // smaller than drawn: at size 0.4 a drawing 200 wide would get about 0.26, which is raised to
    // 1. A QR code may shrink.
    const scale = kind === 'qr' ? wanted : Math.max(1, wanted * BARCODE_WIDTH)
    // Width and height get the same factor, so the code keeps its proportions; the PDF's bytes
    // stay as drawn.
    close({ bytes, w: w * scale, h: h * scale, label: kind === 'qr' ? 'QR code' : 'barcode' })
    // Stored after closing, so the placing tool need not wait for it. The next dialog starts with
    // this kind and size.
    await app.setToolProps('barcode', { kind, size })
  }

  const textLabel = kind === 'ean13' ? 'Number' : 'Text'
  return (
    <FormDialog
      title="QR code or barcode"
      icon="qr-code"
      ok="Place on page"
      disabled={!drawing}
      onOk={() => attempt(place)}
      onClose={close}
    >
      <div class="barcode-dialog">
        <div class="form">
          <Row label="Kind">
            <Select value={kind} options={KINDS} onChange={chooseKind} />
          </Row>
          {kind === 'qr' && (
            <Row label="Holds">
              <Segmented
                value={holds}
                options={HOLDS}
                onChange={chosen => attempt(() => chooseHolds(chosen))}
              />
            </Row>
          )}
          {holds === 'contact' &&
            CONTACT_FIELDS.map(([key, label]) => (
              <Row key={key} label={label}>
                <TextField
                  value={contact[key]}
                  onChange={value => setContact({ ...contact, [key]: value })}
                />
              </Row>
            ))}
          {holds === 'answers' && (
            <Row label="Answers">
              <textarea
                class="text-field"
                aria-label="Answers"
                rows={5}
                readOnly
                value={answers || '(no answers in this form yet)'}
              />
              <Hint>
                A picture of the answers as they are now: add it after the form is filled in.
              </Hint>
            </Row>
          )}
          {(holds === 'url' || holds === 'text') && (
            <Row label={textLabel}>
              <TextField
                focus
                placeholder={kind === 'ean13' ? '12 digits' : undefined}
                rows={kind === 'qr' ? 3 : 1}
                value={text}
                wrong={wrong}
                onChange={typed => setText(holds === 'url' ? typedAddress(typed) : typed)}
              />
            </Row>
          )}
          <Row label="Size">
            <NumberField
              value={size}
              min={0.4}
              max={8}
              step={0.25}
              suffix="in"
              onChange={setSize}
            />
          </Row>
          {message && (
            <Row>
              <Hint wrong={wrong}>{message}</Hint>
            </Row>
          )}
        </div>
        <div class="barcode-preview">
          {drawing ? <Preview {...drawing} /> : <Icon name="qr-code" size={64} />}
        </div>
      </div>
    </FormDialog>
  )
}

function Preview({ w, h, bars, texts }: CodeDrawing) {
  // Bars are measured from the bottom, as in a PDF, but SVG counts down from the top, so each path
  // starts at the flipped lower edge and goes up. In a drawing 50 high, a bar at y 5 with height
  // 30 starts at 45 and reaches 15. One path holds all the bars.
  const path = bars.map(bar => `M${bar.x} ${h - bar.y}h${bar.w}v${-bar.h}h${-bar.w}z`).join('')
  return (
    <svg
      class="barcode-picture"
      viewBox={`0 0 ${w} ${h}`}
      role="img"
      aria-label="Preview of the code"
    >
      <rect width={w} height={h} />
      <path d={path} />
      {texts.map(({ text, x }) => (
        <text key={x} x={x} y={h - TEXT_BASELINE} font-size={TEXT_SIZE}>
          {text}
        </text>
      ))}
    </svg>
  )
}
