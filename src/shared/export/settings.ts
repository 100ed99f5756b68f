import { evaluate } from '../design/expression.ts'
import type { ExportSettings } from '../schema/index.ts'
import { STILLS, type StillFormat } from './stills.ts'

export type Constraint = NonNullable<ExportSettings['constraint']>
export type Setting = Partial<ExportSettings>

/** An engine that is busy, and for so long got nothing more of what it waits for, is told to draw what it has. */
export const READY_TIMEOUT_MS = 10_000

/** Pictures that are here come for certain, but a busy computer decodes a large photo for long. */
const DECODED_TIMEOUT_MS = 60_000

/** What keeps an engine busy: so many pictures and fonts, and so many of them are here and being decoded. */
export interface Awaited {
  coming: number
  decoding: number
}

/**
 * Says how long a busy engine is worth waiting for: thirty photos for a wall take a minute, and none of them may be printed
 * from its small copy because the others came first.
 */
export function patience(): (awaited: Awaited) => boolean {
  let least = Number.POSITIVE_INFINITY
  let since = 0
  return ({ coming, decoding }) => {
    const now = Date.now()
    if (coming < least) {
      least = coming
      since = now
    }
    return now - since < (decoding > 0 ? DECODED_TIMEOUT_MS : READY_TIMEOUT_MS)
  }
}

const LIMITS: Record<Constraint['type'], readonly [low: number, high: number]> = {
  CONTENT_SCALE: [0.01, 1024],
  CONTENT_WIDTH: [1, 16_384],
  CONTENT_HEIGHT: [1, 16_384],
}

function clampConstraint(constraint: Constraint): Constraint {
  const [low, high] = LIMITS[constraint.type]
  return { type: constraint.type, value: Math.min(high, Math.max(low, constraint.value)) }
}

/** "2x", "0.5", "512w", "300h"; null when no number comes out. */
export function parseScale(text: string): Constraint | null {
  const lower = text.toLowerCase()
  const type = lower.includes('w')
    ? 'CONTENT_WIDTH'
    : lower.includes('h')
      ? 'CONTENT_HEIGHT'
      : 'CONTENT_SCALE'
  const value = evaluate(lower.replace(/[xwh]/g, ''))
  return Number.isFinite(value) ? clampConstraint({ type, value }) : null
}

/** "@2x" for scale 2, nothing for 1. */
export const autoSuffix = (scale: number): string => (scale === 1 ? '' : `@${scale}x`)

const scaleOf = (setting: Setting): number => {
  const { type = 'CONTENT_SCALE', value = 1 } = setting.constraint ?? {}
  return type === 'CONTENT_SCALE' ? value : 1
}

const hasAutoSuffix = (setting: Setting): boolean => (setting.suffix ?? '') === autoSuffix(scaleOf(setting))

/** What "Add export settings" adds after the existing ones. */
export function nextExportSetting(existing: readonly Setting[]): Setting {
  const used = new Set(existing.map(scaleOf))
  const scale = [1, 2, 3].find((s) => !used.has(s)) ?? 1
  return {
    suffix: autoSuffix(scale),
    imageType: 'PNG',
    constraint: { type: 'CONTENT_SCALE', value: scale },
    contentsOnly: true,
    useAbsoluteBounds: false,
    useBicubicSampler: true,
    colorProfile: 'DOCUMENT',
  }
}

/** The setting at another size; an ending that tells of the size follows it. */
export function withConstraint(setting: Setting, constraint: Constraint): Setting {
  const next = { ...setting, constraint }
  return hasAutoSuffix(setting) ? { ...next, suffix: autoSuffix(scaleOf(next)) } : next
}

/** The setting in another format; what only the old one knew is dropped. */
export function withFormat(setting: Setting, format: StillFormat): Setting {
  const { suffix, constraint, contentsOnly, colorProfile, useAbsoluteBounds, useBicubicSampler } = setting
  const next: Setting = {
    suffix,
    constraint,
    contentsOnly,
    colorProfile,
    useAbsoluteBounds,
    useBicubicSampler,
    imageType: format,
  }
  const { quality, isVector, own } = STILLS[format]
  if (quality !== null) next.quality = quality
  if (isVector) {
    next.constraint = { type: 'CONTENT_SCALE', value: 1 }
    if (hasAutoSuffix(setting)) next.suffix = undefined
  }
  return Object.fromEntries(Object.entries({ ...next, ...own }).filter(([, value]) => value !== undefined))
}

export function qualityOf(setting: Setting): number {
  const quality = setting.quality ?? 1
  return Number.isFinite(quality) ? Math.min(1, Math.max(0, quality)) : 1
}
