/**
 * Evaluates arithmetic expressions that users type into number fields, such as "10+5*2", "50%", "2x" or "(m+8)/2". The
 * text is parsed and never executed as code.
 */

/** Maximum length of an expression. Longer text was pasted by mistake, and could be nested too deeply to parse. */
const LONGEST = 1000
const ALLOWED = /^[\d.+\-*/()^m%x]+$/

/** Converts full-width characters, which some input methods produce, to their ASCII form. */
const toHalfWidth = (text: string): string =>
  text.replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0)).replace(/[。｡]/g, '.')

/**
 * Converts an expression to a uniform notation: without spaces, with ASCII operators, and with decimal points in
 * numbers.
 */
function normalizeExpression(text: string): string {
  return toHalfWidth(text)
    .toLowerCase()
    .replace(/\s+/g, '')
    .replace(/[×·]/g, '*')
    .replace(/÷/g, '/')
    .replace(/[−–]/g, '-')
    .replace(/\d[\d.,]*/g, normalizeNumberSeparators)
}

/**
 * Converts a number with separators to a plain one. "1,250", "1,250.5" and "1.250,5" have thousands separators; "1,5"
 * and "0,125" have a decimal comma.
 */
function normalizeNumberSeparators(number: string): string {
  if (/^[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/.test(number)) return number.replaceAll(',', '')
  if (/^[1-9]\d{0,2}((\.\d{3})+,\d+|(\.\d{3}){2,})$/.test(number))
    return number.replaceAll('.', '').replace(',', '.')
  return number.replace(/,(?=\d)/g, '.')
}

/**
 * Evaluates an expression. Returns NaN if the expression is invalid, or if it refers to the current value and none is
 * given.
 */
export function evaluateExpression(text: string, currentValue?: number): number {
  const source = normalizeExpression(text).replaceAll('px', '')
  if (!source || source.length > LONGEST || !ALLOWED.test(source)) return Number.NaN
  const now = currentValue ?? Number.NaN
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
  // Powers are evaluated before the sign, so -2^2 is -4.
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

/** Evaluates an expression that doesn't refer to a current value. */
export const evaluateConstantExpression = (text: string): number => evaluateExpression(text)

/**
 * Removes the field's own unit from an expression. In a percent field, "80%+10" means 90, and so does "%80+10" as
 * written in Turkish.
 */
export function stripUnit(text: string, unit?: string): string {
  const plain = toHalfWidth(text).trim()
  if (!unit) return plain
  const behind = plain.replace(new RegExp(`\\s*${unit}(?=\\s*(?:[-+*/^)×·÷−–]|$))`, 'gi'), '')
  return unit === '%' ? behind.replace(/(^|[-+*/^(×·÷−–])\s*%(?=\s*[\d.,])/g, '$1') : behind
}

type Relative = (current: number) => number

/**
 * Parses an expression. Returns its value, or a function if the value depends on the current one. Returns null if the
 * expression is invalid.
 */
export function parseExpression(text: string, unit?: string): number | Relative | null {
  const source = stripUnit(text, unit)
  // "+5" and "-5" are plain numbers. They replace the current value and aren't added to it.
  const absolute = evaluateExpression(source)
  if (!Number.isNaN(absolute)) return absolute
  if (Number.isNaN(evaluateExpression(source, 1)) && Number.isNaN(evaluateExpression(source, 2))) return null
  return (current) => evaluateExpression(source, current)
}

export interface Limits {
  min?: number
  max?: number
  /** Number of decimals to keep. */
  precision?: number
}

export function roundAndClamp(
  value: number,
  { min = -Infinity, max = Infinity, precision = 2 }: Limits,
): number {
  const factor = 10 ** precision
  // The factor corrects numbers such as 1.005, whose binary representation is slightly too low to be rounded up.
  const rounded = Math.round(value * factor * (1 + Number.EPSILON)) / factor
  return Math.min(max, Math.max(min, rounded)) + 0
}

/** Formats a number for a text field, without an exponent or trailing zeros. */
export function formatNumber(value: number, precision = 2): string {
  return String(Number(value.toFixed(precision)) + 0)
}

export type TypedResult = number | 'clear' | { each: Relative } | null

const THOUSANDS = /(?<![\d.,])[1-9]\d{0,2}(\.\d{3})+(?![\d.,])/g

/**
 * Interprets the text that a user entered into a field. Returns the new value, "clear" for an empty field, or null if
 * nothing changes. If the field shows several items with different values, an expression such as "2x" returns `each`,
 * which computes the new value of one item.
 */
export function resolveTypedNumber(
  text: string,
  currentValue: number | null,
  limits: Limits & { unit?: string } = {},
): TypedResult {
  if (!text.trim()) return currentValue === null ? null : 'clear'
  // In a field for whole numbers, "12.500" can only mean 12500.
  const plain =
    limits.precision === 0 ? text.replace(THOUSANDS, (number) => number.replaceAll('.', '')) : text
  const parsed = parseExpression(plain, limits.unit)
  if (parsed === null) return null
  if (typeof parsed === 'function' && currentValue === null)
    return { each: (value) => roundAndClamp(parsed(value), limits) }
  const value = roundAndClamp(typeof parsed === 'function' ? parsed(currentValue as number) : parsed, limits)
  return Number.isFinite(value) && value !== currentValue ? value : null
}
