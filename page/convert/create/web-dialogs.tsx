// The dialogs that ask for a web address.
import { useState } from 'preact/hooks'
import { typedAddress } from '../../core/addresses'
import { app } from '../../core/app'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { createFromWeb, openFromWeb } from './web'

const SCHEME = 'https://'

function useAddress(isWhole: (address: string) => boolean) {
  const [text, setText] = useState(SCHEME)
  const change = (typed: string) => setText(typedAddress(typed))
  const address = text.trim()
  const isReady = isWhole(address)
  const isUnfinished = !isReady && !SCHEME.startsWith(address)
  const row = (
    <Row label="Web address">
      <TextField
        value={text}
        wrong={isUnfinished && 'This is no whole address yet: https://www.example.com is one.'}
        onChange={change}
      />
    </Row>
  )
  return { address, isReady, row }
}

export function WebDialog({ close }: DialogProps<boolean>) {
  const { address, isReady, row } = useAddress(it => /^https?:\/\/[^\s.]+\.\S/i.test(it))
  const [fetching, setFetching] = useState(false)
  const make = async () => {
    setFetching(true)
    try {
      if (await createFromWeb(address)) close(true)
    } catch (failure) {
      app.error(failure, 'Vellumora could not get that web page.')
    }
    setFetching(false)
  }
  return (
    <FormDialog
      title="PDF from a web page"
      icon="globe"
      size="mid"
      ok={fetching ? 'Working…' : 'Make PDF'}
      disabled={fetching || !isReady}
      onOk={make}
      onClose={() => close()}
    >
      {row}
      <Hint>The page is printed the way your browser would print it, with links kept.</Hint>
    </FormDialog>
  )
}

export function OpenUrlDialog({ close }: DialogProps) {
  const { address, isReady, row } = useAddress(it => /^(https?:\/\/)?[^\s/]+\.\S+$/i.test(it))
  const open = () => {
    close()
    return attempt(() => openFromWeb(address), 'Vellumora could not open that address.')
  }
  return (
    <FormDialog
      title="Open from the web"
      icon="globe"
      size="mid"
      ok="Open"
      disabled={!isReady}
      onOk={open}
      onClose={() => close()}
    >
      {row}
      <Hint>
        For example https://www.example.com/report.pdf. Vellumora connects to that site only to get
        the file.
      </Hint>
    </FormDialog>
  )
}
