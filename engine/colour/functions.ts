// PDF functions (ISO 32000-1, 7.10): evaluating them, and making one whose results are other colours.
import { unit } from '../../common/icc/curves'
import { type ColorMap, clutInterpolator } from '../../common/icc/grids'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, toText } from '../file/pdf-syntax'
import { BitReader } from './bits'
import { calculator } from './calculator'

/**
 * Arrays and stitching functions can nest, and one that contains itself would otherwise be read
 * without end.
 */
const MAX_DEPTH = 8
const MAX_SAMPLES = 2 ** 24
/** How many samples a new function has, at most, and along one input. */
const MAX_NODES = 2 ** 15
const MAX_POINTS = 256
/** Enough between two colours that go over into each other evenly. */
const EVEN_POINTS = 33

const malformed = () => new Error('A function is malformed.')

/**
 * Does not clamp: an x outside from..to is extrapolated. An empty interval gives low instead of
 * dividing by zero.
 */
function interpolate(x: number, from: number, to: number, low: number, high: number): number {
  return to === from ? low : low + ((x - from) * (high - low)) / (to - from)
}

/** `limits` has a pair for each value. */
const clipped = (values: number[], limits: number[]) =>
  values.map((value, i) =>
    i * 2 < limits.length ? Math.min(limits[i * 2 + 1], Math.max(limits[i * 2], value)) : value
  )

/** A function, or an array of functions with one result each. It throws for one that is malformed. */
export function readFunction(file: EditedFile, value: PdfValue | undefined, depth = 0): ColorMap {
  if (depth > MAX_DEPTH) throw malformed()
  const found = file.resolve(value)
  // Each function in the array gets the same whole input, and their results are joined in order.
  if (Array.isArray(found)) {
    const parts = found.map(part => readFunction(file, part, depth + 1))
    return input => parts.flatMap(part => part(input))
  }
  const dict = file.dict(found)
  const numbers = (key: string, otherwise: number[] = []) =>
    dict.has(key) ? file.numbers(dict.get(key)) : otherwise
  const [domain, range] = [numbers('Domain'), numbers('Range')]
  const stream = file.stream(value)
  const body = (): ColorMap => {
    const type = file.resolve(dict.get('FunctionType'))
    if (type === '0' && stream) {
      const bits = Number(file.resolve(dict.get('BitsPerSample')))
      return sampledFunction(numbers, bits, file.decoded(stream))
    }
    if (type === '2') {
      const [from, to] = [numbers('C0', [0]), numbers('C1', [1])]
      const exponent = Number(file.resolve(dict.get('N')) ?? 1)
      // With C0 1 0 0, C1 0 0 1 and N 1, an x of 0.25 gives 0.75 0 0.25.
      return ([x]) => from.map((first, i) => first + x ** exponent * (to[i] - first))
    }
    if (type === '3') {
      const parts = file.list(dict.get('Functions')).map(one => readFunction(file, one, depth + 1))
      // The ends of the domain close the list, so part i lies between bounds i and i + 1: Domain 0
      // 1 with Bounds 0.5 gives 0, 0.5, 1.
      return stitched(parts, [domain[0], ...numbers('Bounds'), domain[1]], numbers('Encode'))
    }
    if (type !== '4' || !stream) throw malformed()
    const run = calculator(toText(file.decoded(stream)))
    // The results are the topmost values of the stack: a Range of six numbers takes the last
    // three.
    return input => run(input).slice(-range.length / 2)
  }
  const evaluate = body()
  // Input is held to Domain before evaluation and results to Range after it. Without a Range the
  // results pass unchanged.
  return input => clipped(evaluate(clipped(input, domain)), range)
}

function stitched(parts: ColorMap[], bounds: number[], encode: number[]): ColorMap {
  if (!parts.length) throw malformed()
  return ([x]) => {
    let i = 0
    // An x on a bound belongs to the part after it, and the last part also takes the end of the
    // domain. With bounds 0, 0.5, 1 and Encode 0 1 0 1, 0.75 reaches the second part as 0.5.
    while (i < parts.length - 1 && x >= bounds[i + 1]) i++
    return parts[i]([interpolate(x, bounds[i], bounds[i + 1], encode[i * 2], encode[i * 2 + 1])])
  }
}

type Numbers = (key: string, otherwise?: number[]) => number[]

function sampledFunction(numbers: Numbers, bits: number, data: Uint8Array): ColorMap {
  const [domain, sizes] = [numbers('Domain'), numbers('Size')]
  const decode = numbers('Decode', numbers('Range'))
  const encode = numbers(
    'Encode',
    sizes.flatMap(size => [0, size - 1])
  )
  const outputs = numbers('Range').length / 2
  // Starts from the number of outputs: Size 17 17 with three outputs makes 867 values.
  const count = sizes.reduce((a, b) => a * b, outputs)
  // The negated test also refuses NaN, which a missing or odd BitsPerSample or Size can give. It
  // must come before the array is allocated.
  if (!sizes.length || sizes.length > 16 || !(bits <= 32 && count > 0 && count <= MAX_SAMPLES))
    throw malformed()
  const reader = new BitReader(data)
  // The reader moves on with each call, so the samples must be read once each and in order. With 8
  // bits and Decode 0 1, a stored 51 becomes 0.2.
  const values = Float32Array.from({ length: count }, (_, i) => {
    const at = (i % outputs) * 2
    return interpolate(reader.read(bits), 0, 2 ** bits - 1, decode[at], decode[at + 1])
  })
  // Here the first input varies fastest.
  const lookUp = clutInterpolator(values, sizes.toReversed(), outputs)
  // Gives the position along one input as a share of the grid: with Size 5, Domain 0 1 and the
  // default Encode, 0.25 is grid step 1, which is again 0.25.
  const place = (x: number, i: number) =>
    interpolate(x, domain[i * 2], domain[i * 2 + 1], encode[i * 2], encode[i * 2 + 1]) /
    (sizes[i] - 1)
  // Reversed to match the reversed sizes. The array is the new one from map, so the caller's input
  // keeps its order.
  return input => lookUp(input.map(place).reverse())
}

/** The function with `map` applied to its results. */
export function mappedFunction(
  file: EditedFile,
  value: PdfValue | undefined,
  map: ColorMap
): PdfValue {
  // Reading the whole function first also refuses too deep a nesting, which the recursion below
  // does not check itself.
  const evaluate = readFunction(file, value)
  const dict = file.dict(value)
  // Mapped piece by piece, a stitching function keeps its hard edges.
  if (file.resolve(dict.get('FunctionType')) === '3') {
    const parts = file.list(dict.get('Functions')).map(part => mappedFunction(file, part, map))
    const copy: PdfDict = new Map(dict).set('Functions', parts)
    // The old Range describes the old colours: it could clip the new ones, or have three pairs
    // where there are now four results.
    copy.delete('Range')
    return copy
  }
  // An array of functions is sampled over the domain of its first one.
  const domain = file.numbers(file.dict(file.items(value)[0]).get('Domain'))
  const isEven =
    file.resolve(dict.get('FunctionType')) === '2' && Number(file.resolve(dict.get('N'))) === 1
  const points = isEven ? EVEN_POINTS : MAX_POINTS
  return newFunction(file, domain, input => map(evaluate(input)), points)
}

/** A sampled function for this one, whose results are in 0..1. */
export function newFunction(
  file: EditedFile,
  domain: number[],
  evaluate: ColorMap,
  mostPoints = MAX_POINTS
): PdfValue {
  const inputs = domain.length / 2
  // The limit on nodes is shared among the inputs: one input gets up to 256 points, two get 181
  // each, four get 13.
  const points = Math.min(mostPoints, Math.floor(MAX_NODES ** (1 / inputs)))
  // Sixteen inputs would leave one point each, too few to show any change along an input.
  if (!inputs || !(points >= 2)) throw malformed()
  const nodes = points ** inputs
  const samples = Array.from({ length: nodes }, (_, node) => {
    const input = Array.from({ length: inputs }, (_, i) => {
      // Reads the node number as digits in base points, first input lowest, which is the order
      // sampledFunction expects. With 181 points, node 300 is step 119 of the first input and step
      // 1 of the second.
      const step = Math.floor(node / points ** i) % points
      return interpolate(step, 0, points - 1, domain[i * 2], domain[i * 2 + 1])
    })
    return evaluate(input)
  })
  // The first sample sets the number of results, so evaluate must give equally many each time.
  // Decode and Encode are left out because their defaults fit.
  const entries = dictionary({
    FunctionType: '0',
    Domain: domain.map(decimal),
    Range: samples[0].flatMap(() => ['0', '1']),
    Size: new Array(inputs).fill(String(points)),
    BitsPerSample: '8'
  })
  const data = Uint8Array.from(samples.flat(), sample => Math.round(unit(sample) * 255))
  return file.addCompressed(entries, data)
}
