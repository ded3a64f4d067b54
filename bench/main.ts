// Measures the real program in the headless browser and prints a table for each group of figures.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { type Bench, type Figure, type Group, makeBench, missingTool } from './kit'

/** A feature keeps its figures in a file of its own and adds a line here. */
const GROUPS: Record<string, Group> = {
  ocr: async bench => (await import('./ocr')).ocr(bench),
  filling: async bench => (await import('./filling')).filling(bench),
  fields: async () => (await import('./field-finding')).fieldFinding(),
  merging: async bench => (await import('./merging')).merging(bench),
  scans: async bench => (await import('./scans')).scans(bench),
  comments: async bench => (await import('./comments')).comments(bench),
  start: async bench => (await import('./start')).start(bench),
  drawing: async bench => (await import('./drawing')).drawing(bench),
  reading: async bench => (await import('./drawing')).reading(bench),
  'reading-view': async bench => (await import('./reading-view')).readingView(bench),
  editing: async bench => (await import('./editing')).editing(bench),
  pages: async bench => (await import('./pages')).pages(bench),
  signatures: async bench => (await import('./signatures')).signatures(bench),
  structure: async bench => (await import('./structure')).structure(bench),
  marks: async bench => (await import('./marks')).marks(bench),
  tagging: async bench => (await import('./tagging')).tagging(bench),
  export: async bench => (await import('./exporting')).exporting(bench),
  compare: async bench => (await import('./comparing')).comparing(bench),
  jobs: async bench => (await import('./jobs')).jobs(bench),
  folders: async bench => (await import('./folder-search')).folderSearch(bench),
  printing: async bench => (await import('./printing')).printing(bench),
  tidying: async bench => (await import('./tidying')).tidying(bench),
  recipes: async bench => (await import('./recipes')).recipes(bench),
  large: async bench => (await import('./large')).large(bench),
  everyday: async bench => (await import('./everyday')).everyday(bench)
}

/** `args`: the groups to run (all, when none is named) and a PDF in place of the made one. */
export async function bench(args: string[], cwd: string): Promise<void> {
  const file = args.find(arg => /\.pdf$/i.test(arg))
  const chosen = args.filter(arg => arg !== file)
  const unknown = chosen.find(name => !(name in GROUPS))
  if (unknown) {
    console.error(`There is no group "${unknown}". Choose from: ${Object.keys(GROUPS).join(', ')}.`)
    process.exitCode = 1
    return
  }
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-bench-'))
  try {
    const given = makeBench(folder, file && resolve(cwd, file))
    for (const name of chosen.length ? chosen : Object.keys(GROUPS))
      print(name, await measure(name, given))
  } finally {
    // The browser may still be writing its last files.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** A group that can't do without a program that is missing says so, and the others follow. */
async function measure(group: string, given: Bench): Promise<Figure[]> {
  try {
    return await GROUPS[group]!(given)
  } catch (failure) {
    const tool = missingTool(failure)
    if (!tool) throw failure
    return [{ name: 'all figures', value: 'skipped', beside: `${tool} is not installed` }]
  }
}

function print(group: string, figures: Figure[]): void {
  const width = Math.max(...figures.map(({ name }) => name.length))
  console.log(`\n${group}`)
  for (const { name, value, beside = '' } of figures)
    console.log(`  ${name.padEnd(width)}  ${value.padStart(9)}  ${beside}`.trimEnd())
}
