// The tabs of the document properties that only tell: security, fonts and pages.
import type { ComponentChildren } from 'preact'
import type { PageBox, PageInfo } from '../../../engine/types'
import { app } from '../../core/app'
import { can, run } from '../../core/commands'
import { Button, NumberField } from '../../core/controls'
import { Hint, Row } from '../../core/controls/form'
import type { Doc } from '../../core/document/doc'
import { fmtLen, paperName, plural, sizeOf } from '../../core/util'
import { allowedUses, FONT_PAGES, type FontRow, securityText } from './facts'
import { NotRead, type Reading } from './reading'

const LISTED_PAGES = 500

interface FactProps {
  label: string
  text?: ComponentChildren
  tone?: 'yes' | 'no' | 'soft'
  /** The text comes from the file, so no translation touches it. */
  own?: boolean
}

/** A row with a text that can be selected and copied. */
export function Fact(props: FactProps) {
  return (
    <Row label={props.label}>
      <span class="properties-fact" data-tone={props.tone} translate={!props.own}>
        {props.text || '—'}
      </span>
    </Row>
  )
}

export function SecurityTab({ doc, close }: { doc: Doc; close: () => void }) {
  const info = doc.info!
  const access = info.ownerUnlocked
    ? `Full${doc.protection.lock ? '' : ' (opened with the permissions password)'}`
    : 'Limited by the permissions below'
  const command = info.encrypted ? 'protect-remove' : 'protect-password'
  return (
    <>
      <Fact label="Security" text={securityText(info)} />
      {info.encrypted && <Fact label="Your access" text={access} />}
      {allowedUses(info).map(([use, allowed]) => (
        <Fact
          key={use}
          label={use}
          text={allowed ? 'Allowed' : 'Not allowed'}
          tone={allowed ? 'yes' : 'no'}
        />
      ))}
      <Fact
        label="Signatures"
        text={info.signatureCount ? plural(info.signatureCount, 'certificate signature') : 'None'}
      />
      <Row>
        <Button
          label={info.encrypted ? 'Remove security…' : 'Add a password…'}
          disabled={!can(command)}
          onClick={() => {
            close()
            return run(command)
          }}
        />
      </Row>
    </>
  )
}

export function FontsTab({ doc, fonts }: { doc: Doc; fonts: Reading<FontRow[]> }) {
  if (fonts.failure) return <NotRead what="the fonts" failure={fonts.failure} />
  if (!fonts.value) return <Hint>Reading fonts…</Hint>
  return (
    <>
      {fonts.value.length ? (
        <Table rows={fonts.value} own={0} />
      ) : (
        <Hint>No text, so no fonts.</Hint>
      )}
      {doc.count > FONT_PAGES && <Hint>{`From the first ${FONT_PAGES} pages.`}</Hint>}
    </>
  )
}

export function PageTab(props: { doc: Doc; page: number; onPage: (page: number) => void }) {
  const { doc, page, onPage } = props
  const { rot, label, mediaBox, cropBox } = doc.pages[page]!
  const { w, h } = sizeOf(doc.pages[page]!)
  const { units } = app.settings
  // The paper's name is translated for itself.
  const size = (
    <>
      {`${fmtLen(w, units)} × ${fmtLen(h, units)} (`}
      <span>{paperName(w, h) || 'custom'}</span>)
    </>
  )
  return (
    <>
      <Row label="Page">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: Enter shows the page and doesn't press OK */}
        <span onKeyDown={event => event.key === 'Enter' && event.preventDefault()}>
          <NumberField
            value={page + 1}
            min={1}
            max={doc.count}
            whole
            onChange={number => onPage(number - 1)}
          />
        </span>
      </Row>
      <Fact label="Size" text={size} />
      <Fact label="Turned" text={`${rot * 90}°`} />
      <Fact label="Label" text={label || String(page + 1)} own />
      {mediaBox && <Fact label="Media box" text={boxText(mediaBox)} own tone="soft" />}
      {cropBox && <Fact label="Crop box" text={boxText(cropBox)} own tone="soft" />}
    </>
  )
}

/** Rounded, because PDFium's single precision makes 595.28 read 595.280029296875. */
function boxText(box: PageBox): string {
  return JSON.stringify(box, (_, side) => (typeof side === 'number' ? +side.toFixed(2) : side))
}

export function PageLabelsTab({ doc }: { doc: Doc }) {
  const row = (info: PageInfo, page: number) => {
    const { w, h } = sizeOf(info)
    const size = paperName(w, h) || `${Math.round(w)}×${Math.round(h)} pt`
    return [`Page ${page + 1}`, info.label || String(page + 1), size]
  }
  return (
    <>
      <Table rows={doc.pages.slice(0, LISTED_PAGES).map(row)} own={1} />
      {doc.count > LISTED_PAGES && <Hint>{`The first ${LISTED_PAGES} pages are listed.`}</Hint>}
    </>
  )
}

/** The column `own` comes from the file, so no translation touches it. */
function Table({ rows, own }: { rows: string[][]; own: number }) {
  return (
    <table class="properties-table">
      <tbody>
        {rows.map((cells, row) => (
          <tr key={row}>
            {cells.map((text, column) => (
              <td key={column} translate={column !== own}>
                {text}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  )
}
