// The interface's English texts, gathered from the sources for translators: "{}" stands for each part
// that the program inserts.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'acorn'
import { transform } from 'esbuild'
import { ROOT } from './root.mjs'
import { isCount, isText, noteCall, SLOT, scopeOf, textsIn } from './word-variants.mjs'

const LONGEST = 400
const SENTENCE = /^(\p{Lu}|\{\})[^$]*\p{Ll}{2}[^$]* \p{Ll}{2}/u

/** Properties that hold something for the program, not for people. */
const NOT_SHOWN =
  /^(id|ids|icon|class|cls|className|type|kind|style|key|keys|kw|tab|role|tool|mode|act|font|fontFamily|href|src|for|htmlFor|rel|target|cursor|accept|autocomplete|inputMode|code|op|action|provider|base|model|extensions|dir|lang|d|viewBox|fill|stroke|form|slot|pane|aria-(?!label$|description$|valuetext$|roledescription$)[a-z]+|data-(?!tip|tipt|label|hint).*|on[A-Z].*)$/
/** Properties whose whole value is for the program, conditions included. */
const NEVER_SHOWN = /^(class|cls|className|icon|style|transform|viewBox|selector)$/
/** Properties that hold text for people, even when it is a single small word. */
const SHOWN =
  /^(children|label|title|text|words|tip|hint|placeholder|suffix|prefix|alt|ok|cancel|aria-(label|description|valuetext|roledescription)|data-(tip|tipt|label|hint))$/
/** Functions whose texts are names for the program. */
const NAMES_ONLY =
  /^(call|callT|engineJob|withProgress|run|dialog|registerDialog|registerPane|registerLayer|registerTool|setTool|toolProps|setToolProps|querySelector(All)?|closest|matches|(add|remove)EventListener|getElementById|(get|set|has|remove|toggle)Attribute|setProperty|matchMedia|createElement(NS)?|appUrl|log|warn|hasOwn|of|includes|startsWith|endsWith|indexOf|lastIndexOf|split|join|replace|replaceAll|getContext|postMessage|import|RegExp|lookup|lookupMaybe|focusSoon|can|cmd|on|win|test|exec|match|fetch|URL|Worker|TextDecoder|Headers|FontFace|DateTimeFormat|NumberFormat|toLocaleString|localeCompare|normalize)$/
/** Functions whose texts are always read by people. */
const READ =
  /^(toast|error|confirm|ask|prompt|working|runJob|change|Refusal|Error|cancelled|plural|group|gridField|said)$/

/** Every text that the window can show, each once, in the order of its code units. */
export async function gatherWords() {
  const files = ['page', 'engine', 'host', 'common'].flatMap(folder =>
    readdirSync(join(ROOT, folder), { recursive: true }).map(name => join(folder, String(name)))
  )
  const modules = await Promise.all(
    files
      .filter(name => /\.tsx?$/.test(name) && !/\.(d|test)\.|testing\.ts/.test(name))
      .map(async name => {
        const { code } = await transform(readFileSync(join(ROOT, name), 'utf8'), {
          loader: name.endsWith('x') ? 'tsx' : 'ts',
          jsx: 'automatic',
          jsxImportSource: 'preact'
        })
        const tree = parse(code, { ecmaVersion: 'latest', sourceType: 'module' })
        return { name, tree, scope: scopeOf(tree, null, name.replace(/\.tsx?$/, '')) }
      })
  )
  for (const { tree, scope } of modules)
    visitAll(tree, scope, (call, scope) => {
      joinTexts(call)
      noteCall(call, scope)
    })
  const texts = modules.map(({ name, tree, scope }) => {
    const texts = textsOf(tree, scope)
    // The engine and the host speak to people in sentences; their other texts are PDF and scripts.
    return /^(engine|host)/.test(name)
      ? texts.filter(text => SENTENCE.test(text) || /^pages? \{\}/.test(text))
      : texts
  })
  return [...new Set(texts.flat())].sort((a, b) => (a < b ? -1 : 1))
}

function visitAll(node, outer, onCall) {
  const scope = node.params || node.type === 'BlockStatement' ? scopeOf(node, outer) : outer
  if (node.type === 'CallExpression') onCall(node, scope)
  for (const key in node) {
    const value = node[key]
    if (typeof value !== 'object') continue
    for (const part of Array.isArray(value) ? value : [value])
      if (part?.type) visitAll(part, scope, onCall)
  }
}

/** Neighbouring texts of an element are shown as one, as `page/core/whole-texts.ts` has it. */
function joinTexts({ callee, arguments: [, props] }) {
  const children = callee.name === 'jsxs' && propertyOf(props, 'children')
  if (children?.type !== 'ArrayExpression') return
  const joined = []
  for (const child of children.elements) {
    const last = joined.at(-1)
    if (!child || (holdsElement(child) && !isInline(child))) joined.push(child)
    else if (last?.type === 'JoinedTexts') last.parts.push(child)
    else joined.push({ type: 'JoinedTexts', parts: [child] })
  }
  children.elements = joined.map(child => (child?.parts ? templateOf(child.parts) : child))
}

/** Bold words, names and code stand inside a sentence, which is translated around them. */
const isInline = ({ type, arguments: given }) =>
  type === 'CallExpression' && /^(b|bdi|code)$/.test(given[0]?.value)

const propertyOf = (node, name) => node?.properties?.find(({ key }) => key?.name === name)?.value

/** Whether the expression gives an element, or a list of them, instead of a text. */
function holdsElement(node) {
  if (node.type === 'CallExpression' && /^jsxs?$/.test(node.callee.name)) return true
  return Object.values(node)
    .flat()
    .some(part => part?.type && holdsElement(part))
}

function templateOf(parts) {
  if (parts.length === 1) return parts[0]
  const texts = ['']
  const expressions = []
  for (const part of parts)
    if (part.type === 'Literal') texts.push(texts.pop() + part.value)
    else {
      expressions.push(part)
      texts.push('')
    }
  const quasis = texts.map(cooked => ({ type: 'TemplateElement', value: { cooked } }))
  return { type: 'TemplateLiteral', quasis, expressions }
}

function textsOf(tree, moduleScope) {
  const found = []
  const add = (node, isRead, scope) => {
    const variants = textsIn(node, scope)
    const isWhole = text => variants.length === 1 || !/\(\)|“”|\{\}\{\}| [.,]( |$)/.test(text)
    for (const variant of variants.filter(isWhole).flatMap(text => text.split(' · '))) {
      const text = variant.replace(/\s+/g, ' ').trim()
      if (isRead ? hasWords(text) : isProse(text)) found.push(...filledIn(text))
    }
  }
  const visit = (node, isRead, outer) => {
    const opens = node.params || node.type === 'BlockStatement'
    const scope = opens ? scopeOf(node, outer) : outer
    if (isText(node)) add(node, isRead, scope)
    else if (isCount(node)) add(node, true, scope)
    for (const [part, isPartRead] of partsOf(node, isRead)) visit(part, isPartRead, scope)
  }
  visit(tree, false, moduleScope)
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
        .filter(part => part.type !== 'ConditionalExpression' && !isText(part.right ?? part))
        .map(part => [part, false])
    case 'BinaryExpression':
      // Comparisons hold values, not texts.
      return [node.left, node.right].filter(side => !isText(side)).map(side => [side, false])
    case 'VariableDeclarator':
      // Search words aren't shown.
      if (/KEYWORDS|SCRIPT_FONTS/.test(node.id.name)) return []
      return [node.id, node.init].filter(Boolean).map(part => [part, isRead])
    case 'SwitchCase':
      return node.consequent.map(step => [step, isRead])
    case 'Property': {
      const key = node.key.name ?? String(node.key.value ?? '')
      // A key with a capital is the heading of what it holds.
      const heading = /^[A-Z][a-z]/.test(key) && !node.computed && { type: 'Literal', value: key }
      if (!node.computed && (NEVER_SHOWN.test(key) || (NOT_SHOWN.test(key) && isText(node.value))))
        return []
      return [...(heading ? [[heading, false]] : []), [node.value, SHOWN.test(key)]]
    }
    case 'CallExpression':
    case 'NewExpression': {
      const name = node.callee.name ?? node.callee.property?.name ?? ''
      // Lists of endings, fonts, codes and search words.
      if (name === 'split' || name === 'words') return []
      const isElement = /^jsxs?$/.test(name)
      const shown = node.arguments.filter(
        (argument, i) => !isText(argument) || !(NAMES_ONLY.test(name) || (isElement && i !== 1))
      )
      return [[node.callee, false], ...shown.map(argument => [argument, READ.test(name)])]
    }
  }
  const passesOn = isRead && /Conditional|Logical|Array/.test(node.type)
  const parts = []
  for (const key in node) {
    const value = node[key]
    if (typeof value !== 'object') continue
    for (const part of Array.isArray(value) ? value : [value])
      if (part?.type) parts.push([part, passesOn && key !== 'test'])
  }
  return parts
}

/** Reports write their templates with "<pages>", or with "#" for a count and "(s)" for its plural. */
function filledIn(text) {
  const filled = text.replaceAll('<pages>', SLOT)
  if (!/# .*\(e?s\)/.test(filled)) return [filled]
  return ['', '$1'].map(ending => filled.replace('#', SLOT).replace(/\((e?s)\)/g, ending))
}

const bare = text => text.replace(/( ?(\{\}|<pages>))+ ?/g, ' ')

/** Command ids, style sheets, content streams and file names. */
const CODE =
  /^[a-z\d]+(-[a-z\d]+)+$|\}px|gradient\(|\[[a-z-]+\]|^(button|input|textarea)[,:]|\b(Tf|BMC)\b|^[^.]+\.(pdf|csv|json|png)$/

function hasWords(text) {
  return text.length <= LONGEST && /\p{L}{2}|\bp\. /u.test(bare(text)) && !CODE.test(text)
}

/** Words as people read them: a capital or a number in front, or several words in a row. */
function isProse(text) {
  // "Home > Hand", and a sentence of two halves; code has no blanks there, or no capital in front.
  const plain = /^\P{Ll}/u.test(text) ? bare(text).replace(/ > |; /g, ', ') : bare(text)
  if (
    !hasWords(text) ||
    /(serif|monospace|cursive)$/.test(text) ||
    /[;<>\\{}|]|[^ +]=|::|\/\/|^[./#@]/.test(plain)
  )
    return false
  return (
    /^[A-Z][a-z]+([ ,.:!?…’'-]|$)/.test(plain) ||
    /^[\p{Lu}\p{N}][^ ]* \(?\p{L}{2}/u.test(plain) ||
    /\p{L}{2,},?( \p{N}+| a| h)? \p{L}{2,}/u.test(plain) ||
    /^(\{\})? \(\p{L}{3}/u.test(text) ||
    /^pages? \{\}|\bp\. \{\}/.test(text)
  )
}
