// What the AI helper does with the text that is selected on the pages.
import { app } from '../core/app'
import type { MenuItem } from '../core/controls'
import type { Doc } from '../core/document/doc'
import { attempt } from '../core/job'
import { selectedText } from '../viewer/tools/text-selection'
import { REWRITES, type Rewrite } from './rewrites'
import { aiSettings } from './settings'

const LONGEST = 12_000

interface Selected {
  text: string
  page: number
}

/** Hands the selected text to `work`, or says that there is none. */
export async function withSelection(
  doc: Doc,
  work: (selected: Selected) => unknown
): Promise<void> {
  const { start } = await import('./chat')
  const text = start((await selectedText(doc)).trim(), LONGEST)
  if (!text) return app.toast('Select some text on the page first.')
  await work({ text, page: doc.sel?.kind === 'text' ? doc.sel.page : doc.view.page })
}

async function askAbout(doc: Doc, { text }: Selected): Promise<void> {
  const question = await app.prompt('Ask the AI helper', 'Your question about the selected text')
  if (!question?.trim()) return
  const request = `${question}\n\nThe text I mean:\n"${text}"`
  await (await import('./chat')).ask(doc, request, { shown: question })
}

/** The rows of the text menu's "AI helper". */
export function aiMenu(doc: Doc): MenuItem[] {
  const { lang } = aiSettings()
  const item = (
    label: string,
    work: (chat: typeof import('./chat'), selected: Selected) => unknown
  ): MenuItem => ({
    label,
    run: () =>
      void attempt(() =>
        withSelection(doc, async selected => work(await import('./chat'), selected))
      )
  })
  return [
    item('Explain this', ({ explain }, { text, page }) => explain(doc, text, page)),
    item(`Translate into ${lang}`, ({ translateText }, { text }) => translateText(doc, text, lang)),
    item('Ask about this…', (_, selected) => askAbout(doc, selected)),
    { sep: true },
    // Sub-menus have none of their own.
    ...Object.entries(REWRITES).map(([kind, phrase]) =>
      item(`Rewrite ${phrase.replace(', changing nothing else', '')}`, ({ rewrite }, { text }) =>
        rewrite(doc, text, kind as Rewrite)
      )
    )
  ]
}
