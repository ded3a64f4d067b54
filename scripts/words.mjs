// The interface's English texts, gathered from the sources for translators: "{}" stands for each part
// that the program inserts.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'acorn'
import { transform } from 'esbuild'
import { ROOT } from './root.mjs'

const SLOT = '{}'
const LONGEST = 400
/** A text with conditions inside becomes one text for each way to read it, up to so many. */
const MOST_VARIANTS = 8

/** Properties that hold something for the program, not for people. */
const NOT_SHOWN =
  /^(id|ids|icon|class|cls|className|type|kind|style|key|keys|kw|tab|role|tool|mode|act|font|fontFamily|href|src|name|for|htmlFor|rel|target|cursor|accept|autocomplete|inputMode|code|op|action|provider|base|model|extensions|dir|lang|d|viewBox|fill|stroke|form|slot|pane|menu|aria-(?!label$|description$|valuetext$|roledescription$)[a-z]+|data-(?!tip|tipt|label|hint).*|on[A-Z].*)$/
/** Properties that hold text for people, even when it is a single small word. */
const SHOWN =
  /^(children|label|title|text|tip|hint|placeholder|suffix|prefix|alt|ok|cancel|aria-(label|description|valuetext|roledescription)|data-(tip|tipt|label|hint))$/
/** Functions whose texts are names for the program. */
const NAMES_ONLY =
  /^(call|callT|engineJob|withProgress|run|dialog|registerDialog|registerPane|registerLayer|registerTool|setTool|toolProps|setToolProps|querySelector(All)?|closest|matches|(add|remove)EventListener|getElementById|(get|set|has|remove|toggle)Attribute|setProperty|matchMedia|createElement(NS)?|appUrl|log|warn|hasOwn|of|includes|startsWith|endsWith|indexOf|lastIndexOf|split|join|replace|replaceAll|getContext|postMessage|import|RegExp|lookup|lookupMaybe|entry|focusSoon|can|cmd|on|win|test|exec|match|fetch|URL|Worker|TextDecoder|Headers|FontFace|DateTimeFormat|NumberFormat|toLocaleString|localeCompare|normalize)$/
/** Functions whose texts are always read by people. */
const READ =
  /^(toast|error|confirm|ask|prompt|working|runJob|change|Refusal|Error|cancelled|plural|group)$/

/** Every text that the window can show, each once, in the order of its code units. */
export async function gatherWords() {
  const files = ['page', 'engine', 'host', 'common'].flatMap(folder =>
    readdirSync(join(ROOT, folder), { recursive: true }).map(name => join(folder, String(name)))
  )
  const texts = await Promise.all(
    files
      .filter(name => /\.tsx?$/.test(name) && !/\.(d|test)\.|testing\.ts/.test(name))
      .map(async name => {
        const { code } = await transform(readFileSync(join(ROOT, name), 'utf8'), {
          loader: name.endsWith('x') ? 'tsx' : 'ts',
          jsx: 'automatic',
          jsxImportSource: 'preact'
        })
        const tree = parse(code, { ecmaVersion: 'latest', sourceType: 'module' })
        // Outside the page, only failures reach people.
        return textsOf(tree, !name.startsWith('page'))
      })
  )
  return [...new Set(texts.flat())].sort((a, b) => (a < b ? -1 : 1))
}

/** `failuresOnly`: only the texts of errors. */
export function textsOf(tree, failuresOnly = false) {
  const found = []
  const add = (node, isRead) => {
    for (const variant of variantsOf(node)) {
      const text = variant.replace(/\s+/g, ' ').trim()
      if (isRead ? hasWords(text) : isProse(text)) found.push(text)
    }
  }
  const visit = (node, isRead) => {
    if (isText(node)) add(node, isRead)
    for (const [part, isPartRead] of partsOf(node, isRead)) visit(part, isPartRead)
  }
  if (!failuresOnly) visit(tree, false)
  else
    walk(tree, node => {
      if (/^(Call|New)Expression$/.test(node.type) && /^(Error|Refusal)$/.test(node.callee.name))
        for (const argument of node.arguments) add(argument, false)
    })
  return found
}

/** The nodes inside this one that may hold texts, each with whether people surely read its own. */
function partsOf(node, isRead) {
  switch (node.type) {
    case 'ImportDeclaration':
    case 'ExportAllDeclaration':
    case 'Literal':
      return []
    case 'TemplateLiteral':
      // The words of a condition inside a text are part of that text.
      return node.expressions
        .filter(part => part.type !== 'ConditionalExpression' && !isText(part))
        .map(part => [part, false])
    case 'BinaryExpression':
      // Comparisons hold values, not texts.
      return [node.left, node.right].filter(side => !isText(side)).map(side => [side, false])
    case 'VariableDeclarator':
      // Search words aren't shown.
      return node.init && !/KEYWORDS/.test(node.id.name) ? [[node.init, isRead]] : []
    case 'SwitchCase':
      return node.consequent.map(step => [step, isRead])
    case 'Property': {
      const key = node.key.name ?? String(node.key.value ?? '')
      if (!node.computed && NOT_SHOWN.test(key) && isText(node.value)) return []
      return [[node.value, SHOWN.test(key)]]
    }
    case 'CallExpression':
    case 'NewExpression': {
      const name = node.callee.name ?? node.callee.property?.name ?? ''
      const isElement = /^jsxs?$/.test(name)
      const shown = node.arguments.filter(
        (argument, i) => !isText(argument) || !(NAMES_ONLY.test(name) || (isElement && i !== 1))
      )
      return [[node.callee, false], ...shown.map(argument => [argument, READ.test(name)])]
    }
  }
  const passesOn = isRead && /Conditional|Logical|Array/.test(node.type)
  return Object.entries(node).flatMap(([key, value]) =>
    [value]
      .flat()
      .filter(part => typeof part?.type === 'string')
      .map(part => [part, passesOn && key !== 'test'])
  )
}

function walk(node, see) {
  if (!node || typeof node !== 'object') return
  if (typeof node.type === 'string') see(node)
  for (const child of Object.values(node)) walk(child, see)
}

function isText(node) {
  if (node?.type === 'Literal') return typeof node.value === 'string'
  if (node?.type === 'TemplateLiteral') return true
  return node?.type === 'BinaryExpression' && node.operator === '+'
    ? isText(node.left) || isText(node.right)
    : false
}

/** The ways in which an expression can read. */
function variantsOf(node) {
  switch (node.type) {
    case 'Literal':
      return [typeof node.value === 'string' ? node.value : SLOT]
    case 'TemplateLiteral':
      return joined(
        node.quasis.flatMap(({ value }, i) => [
          [value.cooked ?? ''],
          ...(node.expressions[i] ? [variantsOf(node.expressions[i])] : [])
        ])
      )
    case 'BinaryExpression':
      return isText(node) ? joined([variantsOf(node.left), variantsOf(node.right)]) : [SLOT]
    case 'ConditionalExpression':
      return [...variantsOf(node.consequent), ...variantsOf(node.alternate)]
    case 'CallExpression': {
      const [, one, many] = node.arguments
      if (node.callee.name !== 'plural' || one?.type !== 'Literal') return [SLOT]
      return [`${SLOT} ${one.value}`, `${SLOT} ${many?.value ?? `${one.value}s`}`]
    }
  }
  return [SLOT]
}

function joined(parts) {
  let texts = ['']
  for (const part of parts) {
    const longer = texts.flatMap(text => part.map(next => text + next))
    texts = longer.length > MOST_VARIANTS ? texts.map(text => text + SLOT) : longer
  }
  return texts
}

const bare = text => text.replaceAll(SLOT, ' ')

function hasWords(text) {
  return text.length <= LONGEST && /\p{L}{2}/u.test(bare(text))
}

/** Words as people read them: a capital in front, or several words in a row. */
function isProse(text) {
  if (
    !hasWords(text) ||
    /(serif|monospace|cursive)$/.test(text) ||
    /[;<>=\\{}|]|::|\/\/|^[./#@]/.test(bare(text))
  )
    return false
  return /^[A-Z][a-z]+([ ,.:!?…’'-]|$)/.test(text) || /\p{L}{2,},? \p{L}{2,}/u.test(text)
}
