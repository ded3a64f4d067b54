// The interface's English texts, gathered from the sources for translators: "{}" stands for each part
// that the program inserts.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'acorn'
import { transform } from 'esbuild'
import { ROOT } from './root.mjs'
import {
  isCount,
  isText,
  noteCall,
  noteMethod,
  parametersOf,
  SLOT,
  scopeOf,
  textsIn
} from './word-variants.mjs'

const LONGEST = 400
/** What is found by its name, in these files. Renamed there alone, it would lose its texts. */
const FOUND_BY_NAME = {
  'page/core/util': ['plural'],
  'host/ai/connector': ['capital'],
  'page/core/command-words': ['COMMAND_KEYWORDS'],
  'page/edit/fonts/fallback': ['SCRIPT_FONTS']
}
const SENTENCE = /^(\p{Lu}|\{\})[^$]*\p{Ll}{2}[^$]* \p{Ll}{2}/u

/** Properties that hold something for the program, not for people. */
const NOT_SHOWN =
  /^(id|ids|icon|class|cls|className|type|kind|style|key|keys|kw|tab|role|tool|mode|act|font|fontFamily|href|src|for|htmlFor|rel|target|cursor|accept|autocomplete|inputMode|code|op|action|provider|base|model|extensions|dir|lang|d|viewBox|fill|stroke|form|slot|pane|aria-(?!label$|description$|valuetext$|roledescription$)[a-z]+|data-(?!tip|tipt|label|hint).*|on[A-Z].*)$/
/** Properties whose whole value is for the program, conditions included. */
const NEVER_SHOWN = /^(class|cls|className|icon|style|transform|viewBox|selector)$/
/** Properties that hold text for people, even when it is a single small word. */
const SHOWN =
  /^(children|label|title|text|words|tip|hint|placeholder|suffix|prefix|alt|ok|cancel|aria-(label|description|valuetext|roledescription)|data-(tip|tipt|label|hint))$/
/** Parameters whose texts people read, even when they are single small words. */
const SHOWN_PARAMETER = /^(label|title|message|word|one|many|buttons)$/
/** Functions of the platform, and the log, whose texts are for the program. */
const NOT_READ =
  /^(log|warn|matchMedia|closest|matches|querySelector(All)?|includes|startsWith|endsWith|indexOf|replace|replaceAll|of)$/

/** The program's own files, each with its name. */
const sourcesOf = folders =>
  folders
    .flatMap(folder =>
      readdirSync(join(ROOT, folder), { recursive: true }).map(name => join(folder, String(name)))
    )
    .filter(name => /\.tsx?$/.test(name) && !/\.(d|test)\.|testing\.ts/.test(name))
    .map(name => [name, readFileSync(join(ROOT, name), 'utf8')])

/** Every text that the window can show, each once, in the order of its code units. */
export async function gatherWords(sources = sourcesOf(['page', 'engine', 'host', 'common'])) {
  const modules = await Promise.all(
    sources.map(async ([name, source]) => {
      const { code } = await transform(source, {
        loader: name.endsWith('x') ? 'tsx' : 'ts',
        jsx: 'automatic',
        jsxImportSource: 'preact'
      })
      const tree = parse(code, { ecmaVersion: 'latest', sourceType: 'module' })
      return { name, source, tree, scope: scopeOf(tree, null, name.replace(/\.tsx?$/, '')) }
    })
  )
  for (const [file, names] of Object.entries(FOUND_BY_NAME))
    for (const name of names)
      if (!modules.some(({ scope }) => scope.file === file && scope.names.has(name)))
        throw new Error(
          `${file} has no ${name}, by which scripts/words.mjs finds texts for people. If it has another name or place now, write that there, too.`
        )
  for (const { tree, scope } of modules)
    visitAll(tree, scope, (node, scope) => {
      noteMethod(node, scope)
      if (node.type !== 'CallExpression') return
      joinTexts(node)
      noteCall(node, scope)
    })
  const unclear = []
  const texts = modules.map(({ name, source, tree, scope }) => {
    const { found, doubtful } = textsOf(tree, scope)
    // The engine and the host speak to people in sentences; their other texts are PDF and scripts.
    if (/^(engine|host)/.test(name))
      return found.filter(text => SENTENCE.test(text) || /^pages? \{\}/.test(text))
    if (name.startsWith('page'))
      for (const text of doubtful) unclear.push(`${name}:${lineOf(text, source)}: ${text}`)
    return found
  })
  if (unclear.length) throw new Error(`${UNCLEAR}\n${unclear.join('\n')}`)
  return [...new Set(texts.flat())].sort((a, b) => (a < b ? -1 : 1))
}

const UNCLEAR = `Are these texts for people or for the program? Translators need to know.
Give one for people to a property or parameter that scripts/words.mjs lists as SHOWN, such as "label";
one for the program to a property of NOT_SHOWN, such as "style", or tell CODE there what it looks like.`

/** Where most of a text stands in its file. */
function lineOf(text, source) {
  const [longest] = text.split(SLOT).sort((one, other) => other.length - one.length)
  return source.slice(0, Math.max(0, source.indexOf(longest.trim()))).split('\n').length
}

function visitAll(node, outer, see) {
  const scope = node.params || node.type === 'BlockStatement' ? scopeOf(node, outer) : outer
  see(node, scope)
  for (const key in node) {
    const value = node[key]
    if (typeof value !== 'object') continue
    for (const part of Array.isArray(value) ? value : [value])
      if (part?.type) visitAll(part, scope, see)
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
  const doubtful = []
  const add = (node, isRead, scope) => {
    const variants = textsIn(node, scope)
    const isWhole = text => variants.length === 1 || !/\(\)|“”|\{\}\{\}| [.,]( |$)/.test(text)
    for (const variant of variants.filter(isWhole).flatMap(text => text.split(' · '))) {
      const text = variant.replace(/\s+/g, ' ').trim()
      if (isRead ? hasWords(text) : isProse(text)) found.push(...filledIn(text))
      else if (SEVERAL_WORDS.test(bare(text)) && !CODE.test(text)) doubtful.push(text)
    }
  }
  const visit = (node, isRead, outer) => {
    const opens = node.params || node.type === 'BlockStatement'
    const scope = opens ? scopeOf(node, outer) : outer
    if (isText(node)) add(node, isRead, scope)
    else if (isCount(node)) add(node, true, scope)
    for (const [part, isPartRead] of partsOf(node, isRead, scope)) visit(part, isPartRead, scope)
  }
  visit(tree, false, moduleScope)
  return { found, doubtful }
}

/** The nodes inside this one that may hold texts, each with whether people surely read its own. */
function partsOf(node, isRead, scope) {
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
      if (name === 'split') return []
      const isElement = /^jsxs?$/.test(name)
      const parameters = isElement ? [] : parametersOf(node, scope)
      const given = node.arguments.filter(
        (argument, i) => !isText(argument) || !(NOT_READ.test(name) || (isElement && i !== 1))
      )
      return [
        [node.callee, false],
        ...given.map(argument => {
          const at = node.arguments.indexOf(argument)
          return [argument, parameters.some(names => SHOWN_PARAMETER.test(names[at]))]
        })
      ]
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

/** Command ids, style sheets, selectors, fonts, markup, content streams and file names. */
const CODE = new RegExp(
  [
    /^[a-z\d]+(-[a-z\d]+)+$|^[a-z]+[A-Z]\w*$/,
    /[\d}]p[xt]\b|gradient\(|^content: |^[a-z-]+: ?[^ ]+;|[{;] ?[a-z-]+(\[[^\]]*\])?:/,
    /^[.#:@[]\S|^(a|button|input|textarea|select)[,:[]|\[[a-z-]+\]$/,
    /(serif|monospace|cursive)$/,
    /<(?!pages>)[a-zA-Z!/?]|\/>/,
    /\b(Tf|BMC)\b/,
    /^[^.]+\.(pdf|csv|json|png)$/
  ]
    .map(({ source }) => source)
    .join('|')
)
const SEVERAL_WORDS = /\p{L}{2,}[,.:;]? \p{L}{2,}/u
/** It may name an address or a sign of code: "… a name pattern that is not just {name}." */
const WHOLE_SENTENCE = /^(\p{Lu}|\{\})[^<>]*\p{Ll}{2},? \p{Ll}{2}[^<>]*[.?!]$/u

function hasWords(text) {
  return text.length <= LONGEST && /\p{L}{2}|\bp\. /u.test(bare(text)) && !CODE.test(text)
}

/** Words as people read them: a capital or a number in front, or several words in a row. */
function isProse(text) {
  if (WHOLE_SENTENCE.test(text)) return text.length <= LONGEST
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
