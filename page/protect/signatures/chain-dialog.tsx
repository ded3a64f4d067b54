// The dialog "Certificate details": the chain of a checked signature, from the signer upwards.
import { app } from '../../core/app'
import { Button, Modal } from '../../core/controls'
import { Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import type { SignatureCheck } from './verify'
import '../ids/certificates.css'

/**
 * Lists the certificates of a checked signature, the signer first and each issuer below, with
 * their dates and fingerprints. Everything comes from the check that is passed in, and a missing
 * chain gives an empty list. The button for copying appears only when the check has the
 * certificate's PEM text.
 */
export function ChainDialog({ check, close }: DialogProps & { check: SignatureCheck }) {
  const { chain = [], certPem } = check
  // The notice waits for the clipboard, so a failed write is not announced as copied.
  const copy = async () => {
    await velm.writeClipboard({ text: certPem })
    app.toast('Copied the certificate (PEM text).', 'ok')
  }
  const footer = (
    <>
      {certPem && <Button label="Copy certificate" onClick={() => attempt(copy)} />}
      <Button label="Close" kind="main" onClick={close} />
    </>
  )
  return (
    <Modal title="Certificate details" icon="file-key" size="mid" footer={footer} onClose={close}>
      <div class="form">
        <Hint>
          Each certificate was issued by the one below it. A signature is trusted when you trust one
          of these.
        </Hint>
        <ol class="certificates">
          {chain.map(({ name, issuer, from, to, fingerprint }, at) => {
            // Being last is not enough: a chain that ends at an authority issued by another one
            // shows “Issued by” there. A lone certificate made by itself passes this test, yet
            // reads “Signer”, because position 0 is looked at first.
            const isTop = at === chain.length - 1 && name === issuer
            return (
              <li key={fingerprint}>
                <div>
                  <p>{!at ? 'Signer' : isTop ? 'Top authority' : 'Issued by'}</p>
                  <b translate={false}>{name}</b>
                  {name === issuer ? ' · made by itself' : ` · issued by ${issuer}`}
                  <p>{`Good from ${from} to ${to}`}</p>
                  <p>
                    Fingerprint (SHA-256) <code>{fingerprint.match(/\w\w/g)?.join(':')}</code>
                  </p>
                </div>
              </li>
            )
          })}
        </ol>
      </div>
    </Modal>
  )
}
