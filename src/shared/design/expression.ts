/** The arithmetic that number fields read: "10+5*2", "50%", "2x", "(m+8)/2". Text is parsed, never run. */

/** Nobody types more; what was pasted by mistake may be nested deeper than can be read. */
const LONGEST = 1000
const ALLOWED = /^[\d.+\-*/()^m%x]+$/

/** Input methods write wide signs, and a full stop of their own. */
const narrow = (text: string): string =>
  text.replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0)).replace(/[。｡]/g, '.')

/** Spaces go; other signs for times, divide and minus, and commas in numbers, mean what they look like. */
function normalize(text: string): string {
  return narrow(text)
    .toLowerCase()
    .replace(/\s+/g, '')
    .replace(/[×·]/g, '*')
    .replace(/÷/g, '/')
    .replace(/[−–]/g, '-')
    .replace(/\d[\d.,]*/g, plainNumber)
}

/** "1,250", "1,250.5" and "1.250,5" are over a thousand; "1,5" and "0,125" have a decimal comma. */
function plainNumber(number: string): string {
  if (/^[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/.test(number)) return number.replaceAll(',', '')
  if (/^[1-9]\d{0,2}((\.\d{3})+,\d+|(\.\d{3}){2,})$/.test(number))
    return number.replaceAll('.', '').replace(',', '.')
  return number.replace(/,(?=\d)/g, '.')
}

/** The expression's value; NaN when it isn't one, or needs a current value that isn't given. */
export function evaluateWith(text: string, current?: number): number {
  const source = normalize(text).replaceAll('px', '')
  if (!source || source.length > LONGEST || !ALLOWED.test(source)) return Number.NaN
  const now = current ?? Number.NaN
  let at = 0
  const take = (character: string) => source[at] === character && ++at > 0

  function sum(): number {
    let value = product()
    for (;;) {
      if (take('+')) value += product()
      else if (take('-')) value -= product()
      else return value
    }
  }
  function product(): number {
    let value = unary()
    for (;;) {
      if (take('*')) value *= unary()
      else if (take('/')) value /= unary()
      else return value
    }
  }
  // a sign binds looser than a power: -2^2 is -4
  function unary(): number {
    if (take('-')) return -unary()
    if (take('+')) return unary()
    const base = atom()
    return take('^') ? base ** unary() : base
  }
  function atom(): number {
    let value = operand()
    for (;;) {
      if (take('%')) value = (now * value) / 100
      else if (take('x')) value = now * value
      else return value
    }
  }
  function operand(): number {
    if (take('(')) {
      const value = sum()
      return take(')') ? value : Number.NaN
    }
    if (take('m')) return now
    const [number] = /^(?:\d+\.?\d*|\.\d+)/.exec(source.slice(at)) ?? []
    if (!number) return Number.NaN
    at += number.length
    return Number(number)
  }

  const value = sum()
  return at === source.length && Number.isFinite(value) ? value : Number.NaN
}

/** The value of an expression that needs no current value. */
export const evaluate = (text: string): number => evaluateWith(text)

/** The text without the field's own unit: in a percent field "80%+10" is 90, and so is a Turkish "%80+10". */
export function stripUnit(text: string, unit?: string): string {
  const plain = narrow(text).trim()
  if (!unit) return plain
  const behind = plain.replace(new RegExp(`\\s*${unit}(?=\\s*(?:[-+*/^)×·÷−–]|$))`, 'gi'), '')
  return unit === '%' ? behind.replace(/(^|[-+*/^(×·÷−–])\s*%(?=\s*[\d.,])/g, '$1') : behind
}

type Relative = (current: number) => number

/** A number, or how to get one from the current value; null for no expression. */
export function parseExpression(text: string, unit?: string): number | Relative | null {
  const source = stripUnit(text, unit)
  // "+5" and "-5" are numbers; "+=5" and the like are not offered
  const absolute = evaluateWith(source)
  if (!Number.isNaN(absolute)) return absolute
  if (Number.isNaN(evaluateWith(source, 1)) && Number.isNaN(evaluateWith(source, 2))) return null
  return (current) => evaluateWith(source, current)
}

export interface Limits {
  min?: number
  max?: number
  /** Decimals kept. */
  precision?: number
}

export function clampRound(
  value: number,
  { min = -Infinity, max = Infinity, precision = 2 }: Limits,
): number {
  const factor = 10 ** precision
  // Number.EPSILON mends 1.005, which binary fractions hold a hair below
  const rounded = Math.round(value * factor * (1 + Number.EPSILON)) / factor
  return Math.min(max, Math.max(min, rounded)) + 0
}

/** A number as fields show it: plain digits, no exponent, no trailing zeros. */
export function formatNumber(value: number, precision = 2): string {
  return String(Number(value.toFixed(precision)) + 0)
}

export type Typed = number | 'clear' | { each: Relative } | null

const THOUSANDS = /(?<![\d.,])[1-9]\d{0,2}(\.\d{3})+(?![\d.,])/g

/** What typed text means for a field: a new value, emptiness, a rule for each item, or no change. */
export function commitTyped(
  text: string,
  current: number | null,
  limits: Limits & { unit?: string } = {},
): Typed {
  if (!text.trim()) return current === null ? null : 'clear'
  // between whole numbers "12.500" can't be twelve and a half
  const plain =
    limits.precision === 0 ? text.replace(THOUSANDS, (number) => number.replaceAll('.', '')) : text
  const parsed = parseExpression(plain, limits.unit)
  if (parsed === null) return null
  if (typeof parsed === 'function' && current === null)
    return { each: (value) => clampRound(parsed(value), limits) }
  const value = clampRound(typeof parsed === 'function' ? parsed(current as number) : parsed, limits)
  return Number.isFinite(value) && value !== current ? value : null
}
