// The rows of commands that work on pages.
import { app } from '../core/app'
import { type CommandDef, defs } from '../core/commands'
import type { Doc } from '../core/document/doc'
import { mustShowFilePages } from '../forms/xfa/xfa-state'

/** Registers commands. Those that read or change pages are refused while the file's pages don't show. */
export function pageDefs(rows: CommandDef[]): void {
  const checked = (row: CommandDef): CommandDef => ({
    ...row,
    run(argument) {
      mustShowFilePages(app.doc!)
      return row.run(argument)
    }
  })
  defs(rows.map(row => (row.act ? checked(row) : row)))
}

/** The `run` of any other command whose work takes the pages in the file. */
export const onFilePages = (work: (doc: Doc) => unknown) => () => {
  mustShowFilePages(app.doc!)
  return work(app.doc!)
}
