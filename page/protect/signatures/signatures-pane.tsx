// The side pane with the verdict on each certificate signature.
import type { ComponentChildren } from 'preact'
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { can, run } from '../../core/commands'
import { Icon, IconButton } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { errorText } from '../../core/errors'
import { attempt } from '../../core/job'
import { PaneHeader } from '../../viewer/panes/pane-header'
import { trust } from '../ids/id-files'
import { Additions, isAddedTo } from './additions'
import { compareWithSigned, openSignedVersion, removeLastSignature } from './signed-versions'
import { type SignatureCheck, verifyAll } from './verify'
import './signatures-pane.css'

/**
 * The record is keyed by the status type, so a new status does not compile until it has an icon.
 */
const ICONS: Record<SignatureCheck['status'], IconName> = {
  ok: 'badge-check',
  added: 'badge-plus',
  warn: 'triangle-alert',
  bad: 'circle-x'
}

/** The verdicts or why there are none; null while the file is checked. */
function useChecks(doc: Doc): SignatureCheck[] | string | null {
  // Read while rendering and kept by the effect, so that each result is stored together with the
  // bytes it was made for.
  const { bytes } = doc.saved
  const [found, setFound] = useState<{ bytes: unknown; checks: SignatureCheck[] | string }>()
  // Runs again for another file, another number of signatures or a change in whom the user trusts.
  // If only the trust changes, the bytes are the same and the old verdicts stay up until the new
  // ones arrive.
  useEffect(() => {
    let isWanted = true
    // The failure is turned into text before `then`, so verdicts and errors take the same way into
    // the state. A check that was overtaken by a newer one finds `isWanted` false and stores
    // nothing, however late it ends.
    verifyAll(doc)
      .catch(errorText)
      .then(checks => isWanted && setFound({ bytes, checks }))
    return () => {
      isWanted = false
    }
  }, [doc, bytes, doc.info?.signatureCount, app.settings.trusted])
  // Verdicts on another file must not show for a moment.
  return found?.bytes === bytes ? found.checks : null
}

/**
 * The order of the cases matters: null means still checking, and text has to be told apart before
 * `length` is looked at, since a string has a length too. An empty list is a result of its own.
 * The live region lets a screen reader announce the verdicts when they arrive.
 */
export function SignaturesPane({ doc }: { doc: Doc }) {
  const checks = useChecks(doc)
  return (
    <>
      <PaneHeader title="Signatures">
        <IconButton
          icon="file-signature"
          label="Sign with a certificate"
          disabled={!can('sign-digital')}
          onClick={() => run('sign-digital')}
        />
      </PaneHeader>
      <div class="signatures" aria-live="polite">
        {checks === null ? (
          <p class="pane-empty">Checking signatures…</p>
        ) : typeof checks === 'string' ? (
          <section class="signature signature-bad">
            <Title status="bad" title={`Could not check: ${checks}`} />
          </section>
        ) : checks.length ? (
          <SignatureList doc={doc} checks={checks} />
        ) : (
          <div class="pane-empty">
            <p>This PDF has no digital signatures.</p>
            <p>
              Signatures you draw or type with Fill & Sign are pictures, not certificate signatures,
              so they are not listed here.
            </p>
          </div>
        )}
      </div>
    </>
  )
}

/**
 * `index` is the signature's place in the list from `verifyAll`, and the actions use it to say
 * which signature they mean. The note on unsaved changes needs `canUndo` as well: a document can
 * be dirty with nothing to undo, and then it is not shown.
 */
function SignatureList({ doc, checks }: { doc: Doc; checks: SignatureCheck[] }) {
  return (
    <>
      {doc.dirty && doc.canUndo && (
        <p class="signatures-note">Your unsaved changes are not part of these checks.</p>
      )}
      {checks.map((check, index) => (
        <section key={index} class={`signature signature-${check.status}`}>
          <Title {...check} />
          <Facts {...check}>
            {!!check.additions?.length && <Additions doc={doc} check={check} index={index} />}
          </Facts>
          <Actions doc={doc} check={check} index={index} isLast={index === checks.length - 1} />
        </section>
      ))}
    </>
  )
}

/**
 * Takes just two properties of a check, so the pane can also use it for an error, where there is
 * no check at all.
 */
function Title({ status, title }: Pick<SignatureCheck, 'status' | 'title'>) {
  return (
    <h3>
      <Icon name={ICONS[status]} />
      {title}
    </h3>
  )
}

/** The children follow what is said of the file. */
function Facts({ children, ...check }: SignatureCheck & { children?: ComponentChildren }) {
  // Apart from `integrity`, each fact is shown only if the check has it. Signer, reason and issuer
  // are text from outside in any script; `bdi` keeps a right-to-left name from reordering the
  // words around it.
  const { signer, email, time, stamp, reason, certified, identity, issuer, validTo } = check
  return (
    <>
      <div>
        {signer && (
          <p>
            Signed by{' '}
            <b>
              <bdi>{signer}</bdi>
            </b>
            {email && ` <${email}>`}
          </p>
        )}
        {time && <p class="signature-aside">Signed {time}</p>}
        {stamp && <p class="signature-aside">{stamp}</p>}
        {reason && (
          <p class="signature-aside signature-reason">
            Reason: <bdi>{reason}</bdi>
          </p>
        )}
      </div>
      {certified && (
        <p>
          <b>Certified</b>: {certified}
        </p>
      )}
      <p>{check.integrity}</p>
      {children}
      {identity && <p>{identity}</p>}
      {issuer && (
        <p class="signature-aside">
          Certificate from <bdi>{issuer}</bdi>, valid until {validTo}
        </p>
      )}
    </>
  )
}

interface ActionsProps {
  doc: Doc
  check: SignatureCheck
  index: number
  isLast: boolean
}

function Actions({ doc, check, index, isLast }: ActionsProps) {
  // All the buttons hand their work to `attempt`, so a new action made here is run the same way as
  // the others.
  const action = (label: string, work: () => unknown, tip?: string) => (
    <button type="button" class="button" data-tip={tip} onClick={() => attempt(work)}>
      {label}
    </button>
  )
  // Without a `byteRange` there is no signed version to open, compare with or go back to, so those
  // three buttons are missing. A signature that covers all of a file without unsaved changes has
  // nothing to compare; once the document is dirty, the button appears. Only the last signature
  // can be removed, because later ones are made over the earlier ones and would be lost with them.
  const { canTrust, fingerprint, byteRange, chain, covers } = check
  return (
    <div class="signature-actions">
      {canTrust && action('Trust this signer', () => trust(fingerprint))}
      {byteRange &&
        !isAddedTo(check) &&
        action('Open as signed', () => openSignedVersion(doc, index))}
      {byteRange &&
        (covers !== 'all' || doc.dirty) &&
        action('What changed since', () => compareWithSigned(doc, index))}
      {!!chain?.length && action('Certificate details', () => app.dialog('sig-details', { check }))}
      {isLast &&
        byteRange &&
        action(
          'Remove',
          () => removeLastSignature(doc),
          'Go back to the file as it was before this signature was added'
        )}
    </div>
  )
}
