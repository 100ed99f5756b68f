/*
 * Arranges assets by page and frame, fits tiles into the width of a list, and compares a slot's
 * layers with the limits in its configuration. These three parts work independently, but the
 * guidelines for a slot are built from its violations, so the two can't disagree. Nothing is kept
 * between calls, and the arrays passed in aren't reordered; the groups are new arrays that hold
 * the same asset objects.
 */
import { t, tp } from '../i18n/index.ts'
import type { SlotPropConfig } from '../schema/index.ts'
import { compareNames } from '../text-rules.ts'

/** Groups components for lists, computes the layout of their tiles, and checks the content of slots. */

export interface Groupable {
  page: string
  pageName: string
  /**
   * Null for an asset outside any frame. Such assets share one group on their page.
   */
  frame: string | null
  frameName: string | null
  name: string
}
export interface AssetPage<A> {
  page: string
  pageName: string
  frames: { frame: string | null; frameName: string | null; items: A[] }[]
}

export function groupAssetsByPageAndFrame<A extends Groupable>(
  assets: readonly A[],
  pageOrder: readonly string[],
): AssetPage<A>[] {
  const pages = new Map<string, AssetPage<A>>()
  for (const asset of assets) {
    let page = pages.get(asset.page)
    // The name of a page or frame is taken from the first asset found in it, since groups are
    // matched by id alone.
    if (!page) pages.set(asset.page, (page = { page: asset.page, pageName: asset.pageName, frames: [] }))
    let frame = page.frames.find((each) => each.frame === asset.frame)
    if (!frame) page.frames.push((frame = { frame: asset.frame, frameName: asset.frameName, items: [] }))
    frame.items.push(asset)
  }
  for (const { frames } of pages.values()) {
    // The group without a frame comes first, because false counts as 0 and true as 1. The other
    // frames follow by name.
    frames.sort(
      (a, b) =>
        Number(a.frame !== null) - Number(b.frame !== null) ||
        compareNames(a.frameName ?? '', b.frameName ?? ''),
    )
    for (const { items } of frames) items.sort((a, b) => compareNames(a.name, b.name))
  }
  // `indexOf` returns -1 for a page that isn't in `pageOrder`, so such pages come before all
  // others, in the order in which their assets appeared.
  return [...pages.values()].sort((a, b) => pageOrder.indexOf(a.page) - pageOrder.indexOf(b.page))
}

export interface TileSpec {
  /** Minimum width and maximum height of a tile in pixels. With null, a tile is as wide as the list. */
  size: number | null
  /**
   * Limits for the number of columns, not for pixels.
   */
  min: number
  max: number
  /** Ratio of a tile's width to its height. */
  aspect: number
}
const TILE_SPECS = {
  grid: { size: 88, min: 2, max: 8, aspect: 1 },
  large: { size: 160, min: 1, max: 4, aspect: 4 / 3 },
  list: { size: null, min: 1, max: 1, aspect: 8 },
} as const satisfies Record<string, TileSpec>
export type TileLayout = keyof typeof TILE_SPECS
const TILE_GUTTER = 16
export const TILE_GAP = 8

export function computeTileGrid(layout: TileLayout, width: number) {
  const { size, min, max, aspect }: TileSpec = TILE_SPECS[layout]
  const room = Math.max(0, width - 2 * TILE_GUTTER)
  // A row of n tiles has only n - 1 gaps, so one gap is added to the room before dividing. For
  // "grid" at width 320, the room is 288 and 296 / 96 gives 3 columns of 90 pixels, with the
  // height limited to 88. For "list", the tile is as wide as the room, which gives 1.
  const fit = Math.floor((room + TILE_GAP) / ((size ?? room) + TILE_GAP))
  // At width 150, only one "grid" tile of 88 pixels would fit, but the minimum of 2 makes the
  // tiles shrink to 55.
  const columns = Math.min(max, Math.max(min, fit))
  // Rounding down keeps the row from becoming wider than the room.
  const tile = Math.floor((room - (columns - 1) * TILE_GAP) / columns)
  const height = Math.floor(tile / aspect)
  return { columns, width: tile, height: size === null ? height : Math.min(size, height) }
}

export type SlotViolation = 'BELOW_MIN' | 'ABOVE_MAX' | 'HAS_NON_PREFERRED'

/**
 * Returns the minimum number of layers in a slot, or null if there is no minimum. Files store "no limit" as 0 or not at
 * all.
 */
export const minSlotChildren = (config: SlotPropConfig | undefined) => config?.minChildren || null
export const maxSlotChildren = (config: SlotPropConfig | undefined) => config?.maxChildren || null

export function slotViolations(
  config: SlotPropConfig | undefined,
  children: readonly { preferred: boolean }[],
  preferredCount: number,
): SlotViolation[] {
  const [min, max] = [minSlotChildren(config), maxSlotChildren(config)]
  const found: SlotViolation[] = []
  if (min !== null && children.length < min) found.push('BELOW_MIN')
  else if (max !== null && children.length > max) found.push('ABOVE_MAX')
  // Without any preferred values, the rule is ignored; otherwise every layer in the slot would
  // break it.
  if (config?.allowPreferredValuesOnly && preferredCount > 0 && children.some(({ preferred }) => !preferred))
    found.push('HAS_NON_PREFERRED')
  return found
}

/**
 * Describes the slot's limits even while they are met; `ok` tells whether the content follows
 * them.
 */
export function slotGuidelines(
  config: SlotPropConfig | undefined,
  children: readonly { preferred: boolean }[],
  preferredCount: number,
): { text: string; ok: boolean }[] {
  const [min, max] = [minSlotChildren(config), maxSlotChildren(config)]
  const broken = slotViolations(config, children, preferredCount)
  const lines: { text: string; ok: boolean }[] = []
  // A minimum and a maximum share one line, such as "1–3 layers", so breaking either one marks
  // that line.
  const ok = !broken.includes('BELOW_MIN') && !broken.includes('ABOVE_MAX')
  if (min !== null && max !== null)
    lines.push({ text: tp(max, '{min}–{n} layer', '{min}–{n} layers', { min }), ok })
  else if (min !== null) lines.push({ text: tp(min, 'At least {n} layer', 'At least {n} layers'), ok })
  else if (max !== null) lines.push({ text: tp(max, 'Up to {n} layer', 'Up to {n} layers'), ok })
  if (config?.allowPreferredValuesOnly && preferredCount > 0)
    lines.push({ text: t('Preferred instances only'), ok: !broken.includes('HAS_NON_PREFERRED') })
  return lines
}
