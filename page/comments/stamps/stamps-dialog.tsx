// The gallery of stamps: pick one for the stamp tool, or for many pages at once.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, IconButton, Modal } from '../../core/controls'
import { Hint, TextField } from '../../core/controls/form'
import { rangeFault } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { parseRanges } from '../../core/util'
import { chooseTool } from '../tools/choose'
import { deleteStamp, pendingOwn, stampFromClipboard, stampFromFile } from './own-stamps'
import { type PendingStamp, setStamp, stampPages } from './placing'
import { drawStamp, pendingStandard, STAMP_GROUPS } from './standard-stamps'
import './stamps-dialog.css'

/** A standard stamp or one of the user's own. */
interface Choice {
  id: string
  name: string
  /** Absent until it has been drawn. */
  url?: string
  own?: boolean
  pending: () => PendingStamp | Promise<PendingStamp>
}

const favorites = () => app.toolProps('stampFav', { ids: [] as string[] }).ids

function toggleFavorite(id: string): Promise<void> {
  const ids = favorites()
  const toggled = ids.includes(id) ? ids.filter(other => other !== id) : [...ids, id]
  return app.setToolProps('stampFav', { ids: toggled })
}

/** The gallery's sections, each with its heading. */
function useSections(): [heading: string, choices: Choice[]][] {
  const [urls, setUrls] = useState<Record<string, string>>({})
  useEffect(() => {
    void attempt(async () => {
      const drawn = Object.values(STAMP_GROUPS)
        .flat()
        .map(async stamp => [stamp.id, (await drawStamp(stamp)).url])
      setUrls(Object.fromEntries(await Promise.all(drawn)))
    })
  }, [])
  const sections = Object.entries(STAMP_GROUPS).map(([heading, stamps]): [string, Choice[]] => [
    heading,
    stamps.map(stamp => {
      const { id, text } = stamp
      return { id, name: text, url: urls[id], pending: () => pendingStandard(stamp) }
    })
  ])
  const own = app.settings.stamps.map(stamp => {
    const { id, name, data } = stamp
    return { id, name, url: data, own: true, pending: () => pendingOwn(stamp) }
  })
  sections.push(['Your stamps', own])
  const starred = sections
    .flatMap(([, choices]) => choices)
    .filter(({ id }) => favorites().includes(id))
  sections.unshift(['Favorites', starred])
  return sections.filter(([, choices]) => choices.length)
}

export function StampsDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  const sections = useSections()
  const [many, setMany] = useState(false)
  const [range, setRange] = useState(`1-${doc.count}`)
  const pages = parseRanges(range, doc.count)

  const pick = async ({ pending }: Choice) => {
    if (many && !pages?.length) return app.toast('Type the pages, such as 1-5, 8.', 'error')
    const stamp = await pending()
    close(true)
    if (many) return stampPages(doc, pages!, stamp)
    setStamp(stamp)
    await chooseTool('stamp')
  }
  /** The user's own come last, so a new one would be out of sight. */
  const adding = (add: () => Promise<void>) => () =>
    attempt(async () => {
      const before = app.settings.stamps
      await add()
      if (app.settings.stamps === before) return
      requestAnimationFrame(() =>
        document.querySelector('.stamps section:last-of-type')?.scrollIntoView({ block: 'end' })
      )
    })

  const footer = (
    <>
      <span class="form-extra">
        <Button label="From a picture or PDF…" onClick={adding(stampFromFile)} />
        <Button label="Paste a picture" onClick={adding(stampFromClipboard)} />
      </span>
      <Button label="Cancel" onClick={close} />
    </>
  )
  return (
    <Modal title="Stamps" icon="stamp" size="wide" footer={footer} onClose={close}>
      <div class="form stamps">
        <div class="stamps-pages">
          <CheckBox label="Put the stamp on these pages at once:" value={many} onChange={setMany} />
          {many && (
            <TextField
              label="Pages"
              value={range}
              wrong={rangeFault(range, doc.count)}
              onChange={setRange}
            />
          )}
        </div>
        {sections.map(([heading, choices]) => (
          <section key={heading}>
            <h3>{heading}</h3>
            <ul>
              {choices.map(choice => (
                <StampTile
                  key={choice.id}
                  {...choice}
                  deletes={choice.own && heading !== 'Favorites'}
                  onPick={() => attempt(() => pick(choice))}
                />
              ))}
            </ul>
          </section>
        ))}
        <Hint>
          Click a stamp, then click on the page. Stamps with name and date use the author name from
          Options.
        </Hint>
      </div>
    </Modal>
  )
}

function StampTile(props: Choice & { deletes?: boolean; onPick: () => void }) {
  const { id, name, url, own, deletes, onPick } = props
  const starred = favorites().includes(id)
  return (
    <li>
      <button type="button" class="stamp-picture" title={name} translate={!own} onClick={onPick}>
        {url ? <img src={url} alt="" draggable={false} /> : name}
      </button>
      <span class="stamp-actions">
        <IconButton
          icon="star"
          size={14}
          label={starred ? 'Remove from favorites' : 'Add to favorites'}
          class={starred ? 'starred' : ''}
          onClick={() => attempt(() => toggleFavorite(id))}
        />
        {deletes && (
          <IconButton
            icon="trash"
            size={14}
            label="Delete"
            onClick={() => attempt(() => deleteStamp(id))}
          />
        )}
      </span>
    </li>
  )
}
