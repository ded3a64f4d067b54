// The ways in which an expression of the sources can read, as far as the sources tell: constants, tables
// and small functions are looked up, and "{}" stands for what only the running program knows.
import { dirname, join } from 'node:path'

export const SLOT = '{}'
/** One inserted part with more ways to read it, such as a language's name, stays a "{}". */
const MOST_PARTS = 24
const MOST_VARIANTS = 64
const DEEPEST = 8
/** Stands around a whole sentence that was put into a text. */
const SENTENCE_ENDS = '\u0001'

/** A function that is called from more places has any text as its argument. */
const MOST_CALLS = 20

/** What only the running program knows. */
const UNKNOWN = { type: 'Unknown' }

/** Each file's module scope, by its path without ending. */
const modules = new Map()
/** From a function to the arguments with which it is called. */
const calls = new Map()
/** Functions by the name of the property that holds them. */
const methods = new Map()

/** The names that a module, a function or a block declares; `call` has a function's arguments, if known. */
export function scopeOf(node, parent, file = parent?.file, call = null) {
  const names = new Map()
  const declare = (pattern, value) => {
    const member = (inner, key) =>
      inner && declare(inner, value && key !== undefined ? { ...value, member: key } : null)
    if (pattern?.type === 'Identifier') names.set(pattern.name, value)
    if (pattern?.type === 'AssignmentPattern')
      declare(pattern.left, value && { ...value, otherwise: pattern.right })
    for (const { key, value: inner } of pattern?.properties ?? []) member(inner, key?.name)
    for (const [at, inner] of (pattern?.elements ?? []).entries()) member(inner, at)
  }
  const scope = { names, parent, file }
  for (const [at, parameter] of (node.params ?? []).entries())
    declare(
      parameter,
      call
        ? call.given[at] && { node: call.given[at], scope: call.scope }
        : { parameterOf: node, at }
    )
  for (const step of Array.isArray(node.body) ? node.body : []) {
    const declaration = step.declaration ?? step
    if (/^(Function|Class)Declaration$/.test(declaration?.type) && declaration.id)
      names.set(declaration.id.name, { node: declaration, scope })
    if (declaration?.type === 'VariableDeclaration')
      for (const { id, init } of declaration.declarations)
        declare(id, declaration.kind === 'const' && init ? { node: init, scope } : null)
    if (step.type === 'ImportDeclaration')
      for (const { local, imported } of step.specifiers)
        names.set(local.name, {
          module: join(dirname(file), step.source.value),
          name: imported?.name
        })
  }
  if (!parent) modules.set(file, scope)
  return scope
}

/** Remembers the call, so that the function's parameters can be looked up. */
export function noteCall(node, scope) {
  const { callee, arguments: given } = node
  const [first, second] = given
  const note = (made, call) => {
    if (!/Function/.test(made?.type)) return
    if (!calls.has(made)) calls.set(made, [])
    calls.get(made).push({ ...call, scope })
  }
  if (callee.type === 'MemberExpression' && /^(map|flatMap|forEach)$/.test(callee.property.name))
    note(first, { each: callee.object })
  else if (/^jsxs?$/.test(callee.name) && first?.type === 'Identifier')
    note(lookUp(first.name, scope)?.node, { given: [second] })
  else if (callee.type === 'Identifier') note(lookUp(callee.name, scope)?.node, { given })
}

/** Remembers a method, so that its parameters can be looked up. */
export function noteMethod({ type, key, value }, scope) {
  if (!/^(MethodDefinition|Property)$/.test(type) || !/Function/.test(value?.type)) return
  const name = key.name ?? key.value
  methods.set(name, [...(methods.get(name) ?? []), { node: value, scope }])
}

/** The parameters' names of each function that a call may mean. Methods are known by their names alone. */
export function parametersOf({ callee }, scope) {
  const found = callee.type === 'Identifier' ? lookUp(callee.name, scope) : null
  if (callee.name === 'Error' && !found) return [['message']]
  const meant = found
    ? [found]
    : (callee.type === 'MemberExpression' && methods.get(callee.property.name)) || []
  return meant.flatMap(({ node, scope }) => {
    if (node?.type === 'ClassDeclaration') {
      const made = node.body.body.find(({ kind }) => kind === 'constructor')
      if (made) return namesOf(made.value)
      return node.superClass ? parametersOf({ callee: node.superClass }, scope) : []
    }
    return node?.params ? namesOf(node) : []
  })
}

const namesOf = ({ params }) => [params.map(it => (it.left ?? it.argument ?? it).name)]

function argumentsFor({ parameterOf, at }, depth) {
  const sites = calls.get(parameterOf) ?? []
  if (sites.length > MOST_CALLS) return []
  return sites.flatMap(({ each, given, scope }) => {
    if (!each) return given[at] ? meantBy({ node: given[at], scope }, depth + 1) : []
    if (at > 0) return []
    return meantBy({ node: each, scope }, depth + 1).flatMap(list =>
      membersOf(list, undefined, depth)
    )
  })
}

function lookUp(name, scope) {
  for (let at = scope; at; at = at.parent)
    if (at.names.has(name)) {
      const found = at.names.get(name)
      if (!found?.module) return found
      const module = modules.get(found.module) ?? modules.get(`${found.module}/index`)
      return module && found.name ? lookUp(found.name, module) : null
    }
  return null
}

/** The expressions that this one may stand for; one that can't be looked up stands for itself. */
function meantBy({ node, scope }, depth) {
  const itself = [{ node, scope }]
  if (!node || depth > DEEPEST) return itself
  const meant = (inner, at = scope) => meantBy({ node: inner, scope: at }, depth + 1)
  switch (node.type) {
    case 'Identifier': {
      const found = lookUp(node.name, scope)
      if (!found) return itself
      const whole = found.parameterOf ? argumentsFor(found, depth) : meant(found.node, found.scope)
      if (!whole.length) return itself
      const values =
        found.member === undefined
          ? whole
          : whole.flatMap(value => membersOf(value, found.member, depth))
      return found.otherwise ? [...values, ...meant(found.otherwise)] : values
    }
    case 'ChainExpression':
      return meant(node.expression)
    case 'ConditionalExpression':
      return [...meant(node.consequent), ...meant(node.alternate)]
    case 'LogicalExpression':
      if (node.operator === '&&' || node.right.value === '') return itself
      return [...meant(node.left), ...meant(node.right)]
    case 'MemberExpression': {
      const key = node.computed ? node.property.value : node.property.name
      const values = meant(node.object).flatMap(value => membersOf(value, key, depth))
      return values.length ? values : itself
    }
    case 'CallExpression': {
      const { callee } = node
      // Numbers with their units are the same in any language.
      if (isCount(node) || /^fmt/.test(callee.name)) return itself
      if (callee.object?.name === 'Object' && callee.property.name === 'entries')
        return meant(node.arguments[0]).map(entriesOf)
      // One row of a table.
      if (callee.type === 'MemberExpression' && /^(find|get|at)$/.test(callee.property.name)) {
        const values = meant(callee.object).flatMap(value => membersOf(value, undefined, depth))
        return values.length ? values : itself
      }
      if (callee.type !== 'Identifier') return itself
      const [made, ...others] = meant(callee)
      if (others.length || !/Function/.test(made?.node.type)) return itself
      const call = { given: node.arguments, scope }
      const inside = scopeOf({ params: made.node.params }, made.scope, undefined, call)
      if (made.node.body.type !== 'BlockStatement') return meant(made.node.body, inside)
      const block = scopeOf(made.node.body, inside)
      const results = made.node.body.body.flatMap(answersOf)
      return results.length ? results.flatMap(result => meant(result, block)) : itself
    }
  }
  return itself
}

function entriesOf({ node, scope }) {
  const list = elements => ({ type: 'ArrayExpression', elements })
  const rows = (node.properties ?? []).filter(part => part.type === 'Property')
  return { node: list(rows.map(({ key, value }) => list([key, value]))), scope }
}

function answersOf(step) {
  if (step?.type === 'ReturnStatement') return step.argument ? [step.argument] : []
  if (step?.type === 'IfStatement')
    return [...answersOf(step.consequent), ...answersOf(step.alternate)]
  return step?.type === 'BlockStatement' ? step.body.flatMap(answersOf) : []
}

/** What an object or a list holds under this key, or under any. */
function membersOf({ node, scope }, key, depth) {
  const inside = value => meantBy({ node: value, scope }, depth + 1)
  if (node.type === 'ArrayExpression' && typeof key === 'number')
    return node.elements[key] ? inside(node.elements[key]) : []
  if (node.type === 'ArrayExpression')
    return node.elements.filter(part => part && part.type !== 'SpreadElement').flatMap(inside)
  if (node.type === 'NewExpression' && node.callee.name === 'Map')
    return inside(node.arguments[0]).flatMap(({ node: rows }) =>
      (rows?.elements ?? []).flatMap(row => (row.elements ? inside(row.elements[1]) : []))
    )
  if (node.type !== 'ObjectExpression') return [{ node: UNKNOWN, scope }]
  const named = node.properties.filter(part => part.type === 'Property')
  const nameOf = part => part.key.name ?? String(part.key.value)
  const one = key !== undefined && named.find(part => nameOf(part) === String(key))
  if (one) return inside(one.value)
  const spread = node.properties
    .filter(part => part.type === 'SpreadElement')
    .flatMap(part => inside(part.argument))
    .flatMap(part =>
      part.node.type === 'ObjectExpression'
        ? membersOf(part, key, depth + 1)
        : [{ node: UNKNOWN, scope }]
    )
  return [...(key === undefined ? named.flatMap(part => inside(part.value)) : []), ...spread]
}

/** The texts as which people may read an expression. */
export function textsIn(node, scope) {
  return variantsOf(node, scope).flatMap(text => {
    const [first = '', ...others] = text.split(SENTENCE_ENDS)
    const texts = [first]
    // Inside a sentence, such as a quoted one, the inserted one belongs to it.
    for (const part of others)
      if (/(^(\{\})?|[.?!:]) ?$/.test(texts.at(-1))) texts.push(part)
      else texts.push(texts.pop() + part)
    // Each line is a text of its own, too.
    return texts
      .flatMap(part => part.split('\n'))
      .map(part => part.replace(/(?<!\bp)([.?!]) ?\{\}$/, '$1'))
  })
}

function variantsOf(node, scope, depth = 0) {
  const inside = part => variantsOf(part, scope, depth + 1)
  if (isCount(node)) {
    const [, one, many] = node.arguments
    const singles = inside(one)
    const several = many ? inside(many) : singles.map(text => (text === SLOT ? SLOT : `${text}s`))
    return [...singles, ...several].map(text => (text === SLOT ? SLOT : `${SLOT} ${text}`))
  }
  switch (node.type) {
    case 'Literal':
      return [typeof node.value === 'string' ? node.value : SLOT]
    case 'TemplateLiteral':
      return joined(
        node.quasis.flatMap(({ value }, i) => [
          [value.cooked ?? ''],
          ...(node.expressions[i] ? [partOf(inside(node.expressions[i]))] : [])
        ])
      )
    case 'BinaryExpression':
      return isText(node) ? joined([partOf(inside(node.left)), partOf(inside(node.right))]) : [SLOT]
    case 'LogicalExpression':
      if (node.operator === '&&') return ['', ...inside(node.right)]
      break
    case 'CallExpression': {
      const { callee } = node
      if (callee.type === 'MemberExpression' && /^to(Lower|Upper)Case$/.test(callee.property.name))
        return inside(callee.object).map(text => text[callee.property.name]())
      if (callee.name === 'capital')
        return inside(node.arguments[0]).map(text => text.charAt(0).toUpperCase() + text.slice(1))
    }
  }
  if (depth > DEEPEST) return [SLOT]
  const values = meantBy({ node, scope }, depth)
  if (!values.length) return [SLOT]
  if (values.length === 1 && values[0].node === node) return [SLOT]
  return [
    ...new Set(
      values.flatMap(value =>
        value.node === node ? [SLOT] : variantsOf(value.node, value.scope, depth + 1)
      )
    )
  ]
}

/** Only words make another text of it: "_{}", "PDF/X-4" and file names aren't translated. */
function partOf(texts) {
  const hasWords = text =>
    /\p{Ll}{2}|^\p{Ll}?$|\{\}.* | .*\{\}/u.test(text) && !/^[^ ]+\.\w+$/.test(text)
  const parts = new Set(texts.map(text => (hasWords(text) ? text : SLOT)))
  return parts.size > MOST_PARTS ? [SLOT] : [...parts].map(apart)
}

/** A sentence that follows or precedes others is translated for itself. */
const apart = text =>
  /^ ?(\p{Lu}|\{\}).* .*[.?!]$/u.test(text) ? SENTENCE_ENDS + text + SENTENCE_ENDS : text

function joined(parts) {
  let texts = ['']
  for (const part of parts) {
    const longer = texts.flatMap(text => part.map(next => text + next))
    if (longer.length <= MOST_VARIANTS) texts = longer
    // Whole sentences don't need what stands around them.
    else
      texts = [...texts.map(text => text + SLOT), ...part.filter(next => next[0] === SENTENCE_ENDS)]
  }
  return texts
}

export function isText(node) {
  if (node?.type === 'Literal') return typeof node.value === 'string'
  if (node?.type === 'TemplateLiteral') return true
  return node?.type === 'BinaryExpression' && node.operator === '+'
    ? isText(node.left) || isText(node.right)
    : false
}

/** "3 pages" */
export const isCount = node =>
  node.type === 'CallExpression' && node.callee.name === 'plural' && node.arguments.length > 1
