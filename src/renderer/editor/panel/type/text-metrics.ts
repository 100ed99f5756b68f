import type { NodeRecord } from '../../../../../engine/index.ts'
import { evaluateConstantExpression } from '../../../../shared/design/expression.ts'

/** Offset or thickness of an underline. Null if the font determines it. */
export type Metric = { value: number; units: 'PIXELS' | 'PERCENT' | 'RAW' } | null

export interface MetricLimits {
  minPx: number
  /** Largest value in pixels, as a multiple of the font size. */
  maxPxPerSize: number
  minPct: number
  maxPct: number
}
export const OFFSET_LIMITS: MetricLimits = { minPx: -1000, maxPxPerSize: 2, minPct: -200, maxPct: 200 }
export const THICKNESS_LIMITS: MetricLimits = { minPx: 0, maxPxPerSize: 1, minPct: 0, maxPct: 100 }

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))
const round = (value: number) => Math.round(value * 100) / 100

export function clampUnderlineMetric(
  metric: NonNullable<Metric>,
  limits: MetricLimits,
  fontSize: number,
): Metric {
  const { value, units } = metric
  return units === 'PIXELS'
    ? { units, value: clamp(value, limits.minPx, limits.maxPxPerSize * fontSize) }
    : { units, value: clamp(value, limits.minPct, limits.maxPct) }
}

/**
 * Parses a typed offset or thickness of an underline. Typing only "%" or "px" converts the current value to this unit.
 * Returns null for an automatic value, and undefined if the text is invalid.
 */
export function parseUnderlineMetric(
  raw: string,
  current: Metric,
  automaticEm: number | undefined,
  limits: MetricLimits,
  fontSize: number,
): Metric | undefined {
  const text = raw
    .trim()
    .toLowerCase()
    .replace(/(\d),(?=\d)/, '$1.')
  if (text === '' || (/^[a-z]+$/.test(text) && 'auto'.startsWith(text))) return null
  const own = current?.units === 'PIXELS' || current?.units === 'PERCENT' ? current : null
  const percent = own
    ? own.units === 'PIXELS'
      ? (own.value / fontSize) * 100
      : own.value
    : (automaticEm ?? 0) * 100
  const done = (value: number, units: 'PIXELS' | 'PERCENT') =>
    clampUnderlineMetric({ value, units }, limits, fontSize)
  if (text === '%') return done(round(percent), 'PERCENT')
  if (text === 'px') return done(round((percent * fontSize) / 100), 'PIXELS')
  const match = /^(-?(?:\d+(?:\.\d+)?|\.\d+))\s*(%|px)?$/.exec(text)
  if (!match) return undefined
  const unit = match[2]
  const units =
    unit === 'px' ? 'PIXELS' : unit === '%' ? 'PERCENT' : own?.units === 'PIXELS' ? 'PIXELS' : 'PERCENT'
  return done(Number(match[1]), units)
}

/**
 * Current version of the text layout. New texts don't store a version, and a stored 0 means that the text uses the old
 * layout.
 */
const LATEST_TEXT_LAYOUT_VERSION = 1

const VERSIONS = ['textUserLayoutVersion', 'textExplicitLayoutVersion', 'textBidiVersion'] as const

/** Returns which parts of a text's layout are outdated. Versions from a newer application count as up to date. */
export function outdatedLayoutParts(node: NodeRecord): ('layout' | 'bidi')[] {
  const [user, explicit, bidi] = VERSIONS.map(
    (field) => (node[field] ?? Infinity) < LATEST_TEXT_LAYOUT_VERSION,
  )
  return [...(user || explicit ? (['layout'] as const) : []), ...(bidi ? (['bidi'] as const) : [])]
}

type Versions = Record<(typeof VERSIONS)[number], number | null>

/** Returns the layout versions of a text, so that they can be restored later. */
export const layoutVersionsOf = (node: NodeRecord): Versions =>
  Object.fromEntries(VERSIONS.map((field) => [field, node[field] ?? null])) as Versions

/** Returns the fields that update a text to the current layout versions. Higher versions are kept. */
export const latestLayoutVersions = (node: NodeRecord): Versions =>
  Object.fromEntries(
    VERSIONS.map((field) => [field, Math.max(LATEST_TEXT_LAYOUT_VERSION, node[field] ?? 0)]),
  ) as Versions

type LineHeight = NodeRecord['lineHeight']

/** Returns a line height as fields show it: automatic, in pixels or in percent. */
export function displayedLineHeight(height: LineHeight): {
  value: number | null
  unit?: '%'
  label?: 'Auto'
} {
  const { value = 100, units = 'PERCENT' } = height ?? {}
  if (units === 'PERCENT' && value === 100) return { value: null, label: 'Auto' }
  if (units === 'PIXELS') return { value }
  return { value: units === 'RAW' ? round(value * 100) : value, unit: '%' }
}
export const AUTO_LINE_HEIGHT = { value: 100, units: 'PERCENT' } as const

/** Parses a number with a unit, for example "150%" or "1,5px". */
function parseAmountWithUnit(raw: string): { value: number; percent: boolean } | null {
  const text = raw.trim().replace(/^%(.+)/, '$1%')
  const [, amount = '', unit] = /^(.+?)(%|px)$/i.exec(text) ?? []
  const value = evaluateConstantExpression(amount)
  return Number.isNaN(value) ? null : { value, percent: unit === '%' }
}

export function parseLineHeight(raw: string): NonNullable<LineHeight> | null {
  const typed = parseAmountWithUnit(raw)
  if (!typed || typed.value < 0) return null
  return typed.percent ? { value: typed.value / 100, units: 'RAW' } : { value: typed.value, units: 'PIXELS' }
}

export function parseLetterSpacing(raw: string): NonNullable<NodeRecord['letterSpacing']> | null {
  const typed = parseAmountWithUnit(raw)
  return typed && { value: typed.value, units: typed.percent ? 'PERCENT' : 'PIXELS' }
}
