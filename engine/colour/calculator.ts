// PostScript calculator functions (ISO 32000-1, 7.10.5). Booleans are the numbers 0 and 1.

type Block = (number | string | Block)[]

const RADIANS = Math.PI / 180

const UNARY = new Map<string, (a: number) => number>(
  Object.entries({
    abs: Math.abs,
    ceiling: Math.ceil,
    // Angles are in degrees here, while Math.cos takes radians, so 60 cos gives about 0.5.
    cos: a => Math.cos(a * RADIANS),
    cvi: Math.trunc,
    cvr: a => a,
    floor: Math.floor,
    ln: Math.log,
    log: Math.log10,
    neg: a => -a,
    not: a => Number(!a),
    round: Math.round,
    sin: a => Math.sin(a * RADIANS),
    sqrt: Math.sqrt,
    truncate: Math.trunc
  })
)

const BINARY = new Map<string, (a: number, b: number) => number | boolean>(
  Object.entries({
    add: (a, b) => a + b,
    and: (a, b) => a & b,
    // Math.atan2 yields -180 to 180 degrees; adding 360 and taking the remainder moves that to 0
    // up to 360. For -1 0 atan, -90 becomes 270.
    atan: (a, b) => (Math.atan2(a, b) / RADIANS + 360) % 360,
    bitshift: (a, b) => (b > 0 ? a << b : a >> -b),
    div: (a, b) => a / b,
    eq: (a, b) => a === b,
    exp: (a, b) => a ** b,
    ge: (a, b) => a >= b,
    gt: (a, b) => a > b,
    idiv: (a, b) => Math.trunc(a / b),
    le: (a, b) => a <= b,
    lt: (a, b) => a < b,
    mod: (a, b) => a % b,
    mul: (a, b) => a * b,
    ne: (a, b) => a !== b,
    or: (a, b) => a | b,
    sub: (a, b) => a - b,
    xor: (a, b) => a ^ b
  })
)

const BOOLEANS = new Map([
  ['true', 1],
  ['false', 0]
])

/** Ten times what the standard allows; "copy" could otherwise double it without end. */
const MAX_STACK = 1000

/** The result is the whole stack that the program leaves. */
export function calculator(source: string): (input: number[]) => number[] {
  const words = (source.replace(/%[^\r\n]*/g, '').match(/[{}]|[^\s{}]+/g) ?? []).values()
  // Nested calls draw on the same word iterator, so when an inner block ends at its brace, the
  // outer one goes on right behind it.
  const readBlock = (): Block => {
    const block: Block = []
    for (let word = words.next().value; word && word !== '}'; word = words.next().value)
      if (word === '{') block.push(readBlock())
      else block.push(BOOLEANS.get(word) ?? (Number.isNaN(Number(word)) ? word : Number(word)))
    return block
  }
  // Drops the outermost opening brace. Otherwise the program would be a block holding one block,
  // which run passes over without an if.
  words.next()
  const program = readBlock()
  return input => {
    const stack = [...input]
    run(program, stack)
    return stack
  }
}

function run(block: Block, stack: number[]): void {
  for (const [i, item] of block.entries()) {
    if (typeof item === 'number') stack.push(item)
    else if (item === 'if' || item === 'ifelse') {
      // The branches are the blocks just before the operator. With if there is one, so a condition
      // of 0 picks the absent second and nothing runs.
      const branches = block.slice(i - (item === 'if' ? 1 : 2), i)
      const branch = branches[stack.pop() ? 0 : 1]
      if (Array.isArray(branch)) run(branch, stack)
    } else if (typeof item === 'string') operate(item, stack)
    if (stack.length > MAX_STACK) throw new Error('A function overflows its stack.')
  }
}

function operate(operator: string, stack: number[]): void {
  const pop = () => stack.pop() ?? 0
  // The top comes off before the operator is known, which is all that pop needs. It is the
  // right-hand operand of a binary one: 5 3 sub takes 3, then 5, and leaves 2.
  const top = pop()
  const [unary, binary] = [UNARY.get(operator), BINARY.get(operator)]
  if (unary) stack.push(unary(top))
  else if (binary) stack.push(Number(binary(pop(), top)))
  else if (operator === 'dup') stack.push(top, top)
  else if (operator === 'exch') stack.push(top, pop())
  else if (operator === 'copy') stack.push(...stack.slice(stack.length - top))
  else if (operator === 'index') stack.push(stack.at(-1 - top) ?? 0)
  else if (operator === 'roll') {
    // The amount is on top and the count below it. For 1 2 3 3 1 roll, cut is 3 - 1 = 2, so 1 2 3
    // becomes 3 1 2. The double remainder turns a negative amount into the equal positive one.
    const count = pop()
    const rolled = stack.splice(stack.length - count)
    const cut = count - (((top % count) + count) % count)
    stack.push(...rolled.slice(cut), ...rolled.slice(0, cut))
  } else if (operator !== 'pop') throw new Error(`A function has the unknown operator ${operator}.`)
}
