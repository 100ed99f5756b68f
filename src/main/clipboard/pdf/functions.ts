/*
 * Turns PDF function objects into JavaScript functions from numbers to numbers.
 * `createPdfFunction` picks a builder by type and wraps its result, so that inputs and results are
 * limited to their ranges. Arrays and stitched functions build their parts through the same entry
 * with a greater depth, so the depth limit and the work budget cover the whole tree of functions.
 */
import { isDict, isStream, type PdfEntries, type PdfStream, type PdfValue } from './lexer.ts'
import type { PdfFile } from './pdf-file.ts'
import { parsePostScript, runPostScript } from './postscript.ts'

export type PdfFunction = (inputs: readonly number[]) => number[]

const MAX_DEPTH = 8
/**
 * Part of the file's work budget that each function costs. Without this limit, a PDF of a few bytes could create
 * billions of functions that refer to each other.
 */
const FUNCTION_COST = 1000

/**
 * Missing limits leave a finite value as it is. NaN and infinite values become 0.
 */
const clampNumber = (value: number, low = -Infinity, high = Infinity) =>
  Number.isFinite(value) ? Math.min(high, Math.max(low, value)) : 0

/**
 * Limits each value to its range. `limits` contains the minimum and the maximum of each value, one pair after another.
 */
const clampEach = (values: readonly number[], limits: readonly number[]) =>
  values.map((value, i) => clampNumber(value, limits[2 * i], limits[2 * i + 1]))

/**
 * Converts a function in a PDF file to a JavaScript function. An array of functions becomes one function with several
 * results. Returns null if the type is unknown or the data can't be read.
 */
export function createPdfFunction(file: PdfFile, value: PdfValue | undefined, depth = 0): PdfFunction | null {
  if (depth > MAX_DEPTH) return null
  file.budget.spend('work', FUNCTION_COST)
  const found = file.get(value)
  if (Array.isArray(found)) {
    const each = createPdfFunctions(file, found, depth)
    // Each member contributes its first result, or 0 if it has none.
    return each && ((inputs) => each.map((one) => one(inputs)[0] ?? 0))
  }
  if (!isDict(found)) return null
  const { dict } = found
  const domain = file.readNumbers(dict.get('Domain'))
  const range = file.readNumbers(dict.get('Range'))
  const type = file.readNumber(dict.get('FunctionType'), -1)
  const raw =
    type === 2
      ? createExponential(file, dict)
      : type === 3
        ? createStitching(file, dict, domain, depth)
        : type === 0 && isStream(found)
          ? createSampled(file, found, domain, range)
          : type === 4 && isStream(found)
            ? createFromPostScript(file, found, range)
            : null
  // Without a `Range`, results are unlimited, but those that aren't finite still become 0.
  return raw && ((inputs) => clampEach(raw(clampEach(inputs, domain)), range))
}

function createPdfFunctions(file: PdfFile, values: readonly PdfValue[], depth: number): PdfFunction[] | null {
  const made: PdfFunction[] = []
  for (const value of values) {
    const one = createPdfFunction(file, value, depth + 1)
    if (!one) return null
    made.push(one)
  }
  return made
}

function createExponential(file: PdfFile, dict: PdfEntries): PdfFunction {
  const from = dict.has('C0') ? file.readNumbers(dict.get('C0')) : [0]
  const to = dict.has('C1') ? file.readNumbers(dict.get('C1')) : [1]
  const power = file.readNumber(dict.get('N'), 1)
  return ([x = 0]) => {
    // With C0 [0.2], C1 [1] and N 2, an input of 0.5 gives t = 0.25 and the result 0.2 + 0.25 *
    // 0.8 = 0.4.
    const t = x ** power
    return from.map((start, i) => start + t * ((to[i] ?? 0) - start))
  }
}

function createStitching(
  file: PdfFile,
  dict: PdfEntries,
  domain: readonly number[],
  depth: number,
): PdfFunction | null {
  const parts = createPdfFunctions(file, file.readArray(dict.get('Functions')), depth)
  if (!parts?.length) return null
  const bounds = file.readNumbers(dict.get('Bounds'))
  const encode = file.readNumbers(dict.get('Encode'))
  const [first = 0, last = 1] = domain
  return ([x = 0]) => {
    // The number of bounds at or below x selects the part. With domain 0 to 1 and Bounds [0.5], x
    // = 0.75 selects part 1, which receives 0.5 if its `Encode` pair is 0 and 1.
    const k = Math.min(bounds.filter((bound) => x >= bound).length, parts.length - 1)
    const low = k === 0 ? first : bounds[k - 1]
    const high = k >= bounds.length ? last : bounds[k]
    const [from, to] = [encode[2 * k] ?? 0, encode[2 * k + 1] ?? 1]
    // Two equal bounds would divide by zero, so the part then receives the start of its encoded
    // range.
    return parts[k]([high === low ? from : from + ((x - low) / (high - low)) * (to - from)])
  }
}

/**
 * Creates a function that interpolates between the samples in a stream. Returns null for functions with several inputs,
 * which aren't supported.
 */
function createSampled(
  file: PdfFile,
  stream: PdfStream,
  domain: readonly number[],
  range: readonly number[],
): PdfFunction | null {
  const { dict } = stream
  const sizes = file.readNumbers(dict.get('Size'))
  const bits = file.readNumber(dict.get('BitsPerSample'), 8)
  const data = file.decode(stream)
  if (!data || sizes.length !== 1 || sizes[0] < 1 || !Number.isInteger(bits) || bits < 1 || bits > 32)
    return null
  const last = sizes[0] - 1
  // `Range` holds a pair for each result, so its length tells how many values a sample point has.
  const outputs = range.length >> 1
  const encode = dict.has('Encode') ? file.readNumbers(dict.get('Encode')) : [0, last]
  const decode = dict.has('Decode') ? file.readNumbers(dict.get('Decode')) : range
  const [low = 0, high = 1] = domain
  const sample = (point: number, output: number) => {
    let value = 0
    const start = (point * outputs + output) * bits
    // Bits are read from the highest down. Multiplying instead of shifting keeps 32-bit samples
    // positive. Bits after the end of the data count as 0.
    for (let bit = start; bit < start + bits; bit++)
      value = value * 2 + (((data[Math.floor(bit / 8)] ?? 0) >> (7 - (bit % 8))) & 1)
    return value
  }
  return ([x = 0]) => {
    const [from = 0, to = last] = encode
    // With three samples, domain 0 to 1 and no `Encode`, x = 0.25 becomes position 0.5, halfway
    // between samples 0 and 1.
    const at = clampNumber(from + ((x - low) / (high - low || 1)) * (to - from), 0, last)
    const left = Math.floor(at)
    const share = at - left
    return Array.from({ length: outputs }, (_, j) => {
      const mixed = (1 - share) * sample(left, j) + share * sample(Math.min(last, left + 1), j)
      const [least = 0, most = 1] = decode.slice(2 * j, 2 * j + 2)
      // An 8-bit sample of 51 with the `Decode` pair 0 and 1 gives 51 / 255 = 0.2.
      return least + (mixed / (2 ** bits - 1)) * (most - least)
    })
  }
}

function createFromPostScript(
  file: PdfFile,
  stream: PdfStream,
  range: readonly number[],
): PdfFunction | null {
  const data = file.decode(stream)
  if (!data) return null
  const program = parsePostScript(Buffer.from(data).toString('latin1'))
  const outputs = range.length >> 1
  return (inputs) => {
    file.budget.spend('work', program.length)
    // The program works on a copy of the inputs. Its results are the last `outputs` values that it
    // leaves on the stack.
    const stack = [...inputs]
    runPostScript(program, stack)
    return stack.slice(Math.max(0, stack.length - outputs))
  }
}
