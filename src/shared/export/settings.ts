import { evaluateConstantExpression } from '../design/expression.ts'
import type { ExportSettings } from '../schema/index.ts'
import { type ExportImageFormat, IMAGE_FORMATS } from './image-formats.ts'

export type Constraint = NonNullable<ExportSettings['constraint']>
export type Setting = Partial<ExportSettings>

/**
 * How long an export waits for the next missing font or image, in milliseconds. After that, the file is drawn without
 * the missing ones.
 */
export const READY_TIMEOUT_MS = 10_000

/**
 * How long an export waits while images are being decoded, in milliseconds. A busy device can take long for a large
 * photo.
 */
const DECODED_TIMEOUT_MS = 60_000

/**
 * What the engine is waiting for: the number of missing fonts and images, and how many of these images are being
 * decoded.
 */
export interface PendingAssets {
  coming: number
  decoding: number
}

/**
 * Returns a function that tells whether an export should go on waiting for fonts and images. It may wait as long as
 * they keep arriving: thirty large photos can take a minute, and none of them may be exported in low resolution.
 */
export function createKeepWaitingCheck(): (awaited: PendingAssets) => boolean {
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

/** Parses a size that a user typed, such as "2x", "0.5", "512w" or "300h". Returns null if it is invalid. */
export function parseExportSize(text: string): Constraint | null {
  const lower = text.toLowerCase()
  const type = lower.includes('w')
    ? 'CONTENT_WIDTH'
    : lower.includes('h')
      ? 'CONTENT_HEIGHT'
      : 'CONTENT_SCALE'
  const value = evaluateConstantExpression(lower.replace(/[xwh]/g, ''))
  return Number.isFinite(value) ? clampConstraint({ type, value }) : null
}

/** Returns the suffix that file names get for a scale: "@2x" for 2, none for 1. */
export const scaleSuffix = (scale: number): string => (scale === 1 ? '' : `@${scale}x`)

const scaleOf = (setting: Setting): number => {
  const { type = 'CONTENT_SCALE', value = 1 } = setting.constraint ?? {}
  return type === 'CONTENT_SCALE' ? value : 1
}

const hasAutoSuffix = (setting: Setting): boolean => (setting.suffix ?? '') === scaleSuffix(scaleOf(setting))

/**
 * Returns a new export setting for a layer. Its scale is the first of 1, 2 and 3 that none of the existing settings
 * has.
 */
export function nextExportSetting(existing: readonly Setting[]): Setting {
  const used = new Set(existing.map(scaleOf))
  const scale = [1, 2, 3].find((s) => !used.has(s)) ?? 1
  return {
    suffix: scaleSuffix(scale),
    imageType: 'PNG',
    constraint: { type: 'CONTENT_SCALE', value: scale },
    contentsOnly: true,
    useAbsoluteBounds: false,
    useBicubicSampler: true,
    colorProfile: 'DOCUMENT',
  }
}

/**
 * Changes the size of an export setting. If the suffix of the file name is the usual one for the old scale, such as
 * "@2x", it is changed too.
 */
export function withExportSize(setting: Setting, constraint: Constraint): Setting {
  const next = { ...setting, constraint }
  return hasAutoSuffix(setting) ? { ...next, suffix: scaleSuffix(scaleOf(next)) } : next
}

/** Changes the format of an export setting. Options that the new format doesn't have are removed. */
export function withExportFormat(setting: Setting, format: ExportImageFormat): Setting {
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
  const { quality, isVector, own } = IMAGE_FORMATS[format]
  if (quality !== null) next.quality = quality
  if (isVector) {
    next.constraint = { type: 'CONTENT_SCALE', value: 1 }
    if (hasAutoSuffix(setting)) next.suffix = undefined
  }
  return Object.fromEntries(Object.entries({ ...next, ...own }).filter(([, value]) => value !== undefined))
}

export function exportQualityOf(setting: Setting): number {
  const quality = setting.quality ?? 1
  return Number.isFinite(quality) ? Math.min(1, Math.max(0, quality)) : 1
}
