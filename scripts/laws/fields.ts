import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { renameAll } from '../../src/renderer/editor/features/rename-layers/rename.ts'
import { resolveTypedNumber } from '../../src/shared/design/expression.ts'
import { colorAt, HUE_METHODS, INTERPOLATION_SPACES } from '../../src/shared/design/mix.ts'
import { addStop, flipGradient, type PickerPaint } from '../../src/shared/design/paint.ts'
import { Fault, type PropertyTest } from './law.ts'

/** Part of an arithmetic expression: a number as text, or an expression in brackets. */
type Term = string | Expression
interface Expression {
  terms: Term[]
  /** The operators between the terms, such as "+". */
  signs: string[]
}
interface TypedNumber {
  sum: Expression
  unit?: string
  /** How many of the typed numbers get the unit, from the left: 1 gives "10px + 5". */
  units: number
  comma: boolean
  /**
   * The field's value before the user types. If `goesOn` is set, the user keeps this value and continues it: with "+",
   * a typed 5 after 12 gives "12+5".
   */
  current: string
  goesOn?: string
  precision: number
}
interface RenameCase {
  names: string[]
  match: string
  to: string
  start: number
}
interface Case {
  typed: TypedNumber[]
  gradients: { paint: PickerPaint; stop: number }[]
  renamed: RenameCase[]
}

const SIGNS = ['+', '-', '*', '/', '×', '÷', '−']
const UNITS = [undefined, 'px', '%', '°', 'ms']

const randomNumberText = (d: Dice) => (d.next() * d.of([10, 100, 900])).toFixed(d.of([0, 0, 0, 1, 2]))
function randomExpression(d: Dice, maxDepth: number): Expression {
  const terms = Array.from({ length: d.int(1, 3) }, () =>
    maxDepth > 0 && d.is(0.3) ? randomExpression(d, maxDepth - 1) : randomNumberText(d),
  )
  return { terms, signs: terms.slice(1).map(() => d.of(SIGNS)) }
}

const PARTS = ['a', 'A', 'Copy', ' ', '$&', '$1', '$nn', '.*', '👩‍💻', 'é', '\\', '1', '$$', '-']
const randomName = (d: Dice, most: number) =>
  Array.from({ length: d.int(0, most) }, () => d.of(PARTS)).join('')

/**
 * Checks three kinds of input against simple reference implementations: arithmetic in number fields, edits of
 * gradients, and patterns for renaming layers.
 */
export const fields: PropertyTest<Case> = {
  generateCase: (d) => ({
    typed: Array.from({ length: 8 }, () => ({
      sum: randomExpression(d, 2),
      unit: d.of(UNITS),
      units: d.int(0, 3),
      comma: d.is(0.25),
      current: (d.next() * 400 + 1).toFixed(2),
      ...(d.is(0.3) && { goesOn: d.of(SIGNS) }),
      precision: d.of([0, 2, 2, 3]),
    })),
    gradients: Array.from({ length: 4 }, () => ({ paint: randomGradient(d), stop: d.next() })),
    renamed: Array.from({ length: 4 }, () => ({
      names: Array.from({ length: d.int(1, 4) }, () => randomName(d, 5)),
      match: d.is(0.3) ? '' : randomName(d, 2),
      to: randomName(d, 3),
      start: d.of([0, 1, 9]),
    })),
  }),
  checkCase({ typed, gradients, renamed }) {
    typed.forEach(checkArithmetic)
    gradients.forEach(checkGradient)
    renamed.forEach(checkRenaming)
  },
}

// ---------------------------------------------------------------- arithmetic with exact fractions

type Fraction = readonly [over: bigint, under: bigint]

const addFractions = ([a, b]: Fraction, [c, e]: Fraction): Fraction => [a * e + c * b, b * e]
const multiplyFractions = ([a, b]: Fraction, [c, e]: Fraction): Fraction => [a * c, b * e]
const negateFraction = ([a, b]: Fraction): Fraction => [-a, b]
const invertFraction = ([a, b]: Fraction): Fraction => [b, a]

function parseFraction(text: string): Fraction {
  const [whole = '0', part = ''] = text.split('.')
  return [BigInt(whole + part), 10n ** BigInt(part.length)]
}

/** Returns the exact value of an expression, or null if it divides by zero. */
function evaluateExpression(expression: Term): Fraction | null {
  if (typeof expression === 'string') return parseFraction(expression)
  let total: Fraction = [0n, 1n]
  let product = evaluateExpression(expression.terms[0]!)
  for (const [i, sign] of expression.signs.entries()) {
    const next = evaluateExpression(expression.terms[i + 1]!)
    if (!next || !product) return null
    const divides = sign === '/' || sign === '÷'
    if (divides && next[0] === 0n) return null
    if (divides || sign === '*' || sign === '×')
      product = multiplyFractions(product, divides ? invertFraction(next) : next)
    else {
      total = addFractions(total, product)
      product = sign === '+' ? next : negateFraction(next)
    }
  }
  return product && addFractions(total, product)
}

function formatExpression(expression: Term, nextUnit: () => string, usesDecimalComma: boolean): string {
  if (typeof expression === 'string')
    return `${usesDecimalComma ? expression.replace('.', ',') : expression}${nextUnit()}`
  return expression.terms
    .map((term, i) => {
      const text = formatExpression(term, nextUnit, usesDecimalComma)
      return `${i ? expression.signs[i - 1] : ''}${typeof term === 'string' ? text : `(${text})`}`
    })
    .join('')
}

const fractionToNumber = ([a, b]: Fraction) => Number((a * 10n ** 9n) / b) / 1e9

function checkArithmetic({ sum, unit, units, comma, current, goesOn, precision }: TypedNumber) {
  const whole: Expression = goesOn ? { terms: [current, sum], signs: [goesOn] } : sum
  const value = evaluateExpression(whole)
  if (!value) return
  let left = units
  const text = formatExpression(whole, () => (unit && left-- > 0 ? unit : ''), comma)
  const got = resolveTypedNumber(text, Number(current), { unit, precision })
  const meant = fractionToNumber(value)
  // Tolerate the rounding to `precision` decimals.
  const near = 0.5000001 / 10 ** precision + Math.abs(meant) * 1e-9
  const shown = got ?? Number(current)
  if (typeof shown !== 'number' || Math.abs(shown - meant) > near)
    throw new Fault(`A sum is wrong {${text} gives ${String(shown)}, not ${meant}`)
}

// ---------------------------------------------------------------- gradients

function randomGradient(d: Dice): PickerPaint {
  const channel = () => d.int(0, 4) / 4
  return {
    type: 'GRADIENT_LINEAR',
    stops: Array.from({ length: d.int(2, 5) }, () => ({
      position: d.of([0, 0.5, 1, d.next(), d.next()]),
      color: { r: channel(), g: channel(), b: channel(), a: d.of([1, 1, 0.5, 0]) },
    })),
    interpolationColorSpace: d.of(INTERPOLATION_SPACES),
    interpolationHueMethod: d.of(HUE_METHODS),
  }
}

const PLACES = [0.03, 0.27, 0.51, 0.77, 0.97]

const gradientColorAt = (
  { stops = [], interpolationColorSpace, interpolationHueMethod }: PickerPaint,
  place: number,
) => colorAt(stops, place, interpolationColorSpace, interpolationHueMethod)

function checkGradient({ paint, stop }: Case['gradients'][number]) {
  const { stops = [], interpolationHueMethod: hue } = paint
  const isApart = (place: number) => stops.every(({ position }) => Math.abs(position - place) > 1e-6)
  const compare = (what: string, other: PickerPaint, placeIn: (place: number) => number) => {
    for (const place of PLACES.filter(isApart)) {
      const [a, b] = [gradientColorAt(paint, place), gradientColorAt(other, placeIn(place))]
      if (['r', 'g', 'b', 'a'].some((c) => Math.abs(a[c as 'r'] - b[c as 'r']) > 0.02))
        throw new Fault(`${what} {at ${place}: ${JSON.stringify([a, b])}`)
    }
  }
  // Skip gradients that take the longer way around the colour wheel. Between two stops of equal colour, the direction
  // of this way isn't defined, and a new stop between two others halves the turn.
  if (hue === 'LONGER') return
  compare('A flipped gradient is no mirror image', flipGradient(paint), (place) => 1 - place)
  // Skip other colour spaces. Their gradients may pass through colours that no screen can show, so a new stop there
  // would get a different colour.
  if (!['DEFAULT', 'SRGB_LINEAR'].includes(paint.interpolationColorSpace!)) return
  compare('A new stop is seen', { ...paint, stops: addStop(stops, stop, paint).stops }, (place) => place)
}

// ---------------------------------------------------------------- renaming layers

function checkRenaming({ names, match, to, start }: RenameCase) {
  const got = renameAll(names, { match, renameTo: to, start })
  names.forEach((name, at) => {
    const filled = (found: string) =>
      to
        .split(/(\$&|\$nn|\$NN)/)
        .map((part) =>
          part === '$&'
            ? found
            : part === '$nn'
              ? start + names.length - 1 - at
              : part === '$NN'
                ? start + at
                : part,
        )
        .join('')
    const meant = match ? name.split(match).join(filled(match)) : to ? filled(name) : name
    if (got[at] !== meant) throw new Fault(`A name is wrong {${JSON.stringify([name, got[at], meant])}`)
  })
}
