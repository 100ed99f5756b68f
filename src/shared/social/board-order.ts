import type { BoardOrder } from './board-layout.ts'
import { PLATFORM_NAMES, PLATFORMS, type Platform } from './format-catalogue.ts'
import { findFormat, formatSortIndex } from './formats.ts'

/**
 * Used as the platform of formats that brands define themselves. Their section comes after those of the real platforms.
 */
const OTHER_SIZES = 'other'

export const BOARD_ORDER: BoardOrder = {
  platformOf: (formatId) => findFormat(formatId)?.platform ?? OTHER_SIZES,
  platforms: PLATFORMS,
  rank: formatSortIndex,
}

export const platformName = (platform: string): string | null =>
  Object.hasOwn(PLATFORM_NAMES, platform) ? PLATFORM_NAMES[platform as Platform] : null
