// Answers typed before, offered again in fields of the same meaning.
import { app } from '../../core/app'

const MOST_ANSWERS = 8
const LONGEST_ANSWER = 200

/** What fields of the same meaning have in common: "form1[0].Page1[0].FirstName[0]" is "firstname". */
export function fieldKey(name: string): string {
  const last = name
    .toLowerCase()
    .replace(/\[\d+\]/g, '')
    .split('.')
    .at(-1)!
  return last.replace(/[^a-z0-9]/g, '')
}

/** Answers typed into such a field before, the newest first. */
export function answersFor(name: string): string[] {
  const { rememberAnswers, answers = {} } = app.settings
  const key = fieldKey(name)
  return rememberAnswers && Object.hasOwn(answers, key) ? answers[key]! : []
}

export async function rememberAnswer(name: string, text: string): Promise<void> {
  const key = fieldKey(name)
  if (!key || !app.settings.rememberAnswers || !text.trim() || text.length > LONGEST_ANSWER) return
  const others = answersFor(name).filter(answer => answer !== text)
  const answers = { ...app.settings.answers, [key]: [text, ...others].slice(0, MOST_ANSWERS) }
  await app.saveSettings({ answers })
}

export async function forgetAnswers(words: RegExp): Promise<void> {
  const kept = Object.entries(app.settings.answers ?? {}).map(
    ([key, answers]) => [key, answers.filter(answer => answer.search(words) < 0)] as const
  )
  if (kept.length) await app.saveSettings({ answers: Object.fromEntries(kept) })
}
