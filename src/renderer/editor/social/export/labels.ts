/*
 * Turns numbers, lengths, file sizes and format ids into text in the user's language, for warnings
 * and for the heading above a timeline. The longer labels are built from the shorter ones.
 */
import { intlLocale, t } from '../../../../shared/i18n/index.ts'
import {
  BYTES_PER_MEGABYTE,
  findFormat,
  formatDuration,
  type VideoLimits,
} from '../../../../shared/social/index.ts'
import { formatName } from '../format-name.ts'

export const numberLabel = (value: number): string => value.toLocaleString(intlLocale())
export const secLabel = (sec: number): string =>
  formatDuration(sec, numberLabel, { seconds: t('{n} s'), minutes: t('{n} min') })
export const mbLabel = (bytes: number): string =>
  (bytes / BYTES_PER_MEGABYTE).toLocaleString(intlLocale(), { maximumFractionDigits: 1 })

/** Returns the translated name of a format, or its id if the format is unknown. */
export const formatLabel = (formatId: string): string => {
  const name = formatName(formatId)
  return name ? t(name) : formatId
}

/**
 * A minimum of 0 means there is no lower bound, so only the maximum is shown.
 */
const lengthLabel = ({ minSec, maxSec }: VideoLimits) =>
  minSec > 0 ? `${secLabel(minSec)} – ${secLabel(maxSec)}` : t('up to {max}', { max: secLabel(maxSec) })

export function videoLimitsLabel(formatId: string, fps?: number): string {
  const { video } = findFormat(formatId) ?? {}
  // Missing parts are dropped along with their separator: an unknown format without `fps` gives
  // just its id.
  return [formatLabel(formatId), video && lengthLabel(video), fps && `${fps} fps`].filter(Boolean).join(' · ')
}
