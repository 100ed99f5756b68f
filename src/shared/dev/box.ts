import { CORNER_FIELDS, cornerRadiusOrZero } from '../document/default-values.ts'
import { isComponentSet, isGroup } from '../document/layer-kinds.ts'
import { type Sizing, sizingOf as sizingAlong } from '../geometry/sizing.ts'
import type { EngineNodeChange, Vector } from '../schema/index.ts'
import type { InspectInput } from './inspection.ts'
import { formatPixels, roundToDigits } from './numbers.ts'

export type SizingMode = 'Fixed' | 'Hug' | 'Fill'
const SHOWN: Record<Sizing, SizingMode> = { FIXED: 'Fixed', HUG: 'Hug', FILL: 'Fill' }

/** Returns how the width and the height of a layer are determined: "Fixed", "Hug" or "Fill", as in the Design panel. */
export function sizingModesOf({ node, parent, parentStackMode }: InspectInput) {
  const flow = (parentStackMode ?? parent?.stackMode) as EngineNodeChange['stackMode']
  const above = flow && { stackMode: flow }
  return { width: SHOWN[sizingAlong(node, above, 'x')], height: SHOWN[sizingAlong(node, above, 'y')] }
}

export interface CornerRadii {
  tl: number
  tr: number
  br: number
  bl: number
}
export function cornerRadiiOf(node: EngineNodeChange): CornerRadii | null {
  const [tl, tr, br, bl] = CORNER_FIELDS.map((corner) => cornerRadiusOrZero(node, corner)) as [
    number,
    number,
    number,
    number,
  ]
  return tl || tr || br || bl ? { tl, tr, br, bl } : null
}

export interface LayerRotation {
  /** Clockwise rotation in degrees. */
  rotate: number
  mirror?: 'X' | 'Y'
}
export function rotationAndMirror({ transform: m }: Pick<EngineNodeChange, 'transform'>): LayerRotation {
  if (!m) return { rotate: 0 }
  const angle = (y: number, x: number) => roundToDigits((Math.atan2(y, x) * 180) / Math.PI, 3)
  const rotate = angle(m.m10, m.m00)
  if (m.m00 * m.m11 - m.m01 * m.m10 >= 0) return { rotate }
  return rotate === 0 ? { rotate: 0, mirror: 'Y' } : { rotate: angle(-m.m10, -m.m00), mirror: 'X' }
}

/** Returns the size of the rectangle that a rotated layer takes up in its parent. */
export function boundingSizeOf({ transform: m, size = { x: 0, y: 0 } }: EngineNodeChange): Vector {
  if (!m) return size
  return {
    x: Math.abs(m.m00) * size.x + Math.abs(m.m01) * size.y,
    y: Math.abs(m.m10) * size.x + Math.abs(m.m11) * size.y,
  }
}

interface TrackSizing {
  sizing: { type: string; value: number }
}
export function cssGridTemplate(tracks: readonly TrackSizing[]): string {
  if (!tracks.length) return 'none'
  const equal = tracks.every(({ sizing }) => sizing.type === 'FLEX' && sizing.value === 1)
  if (equal && tracks.length > 1) return `repeat(${tracks.length},minmax(0,1fr))`
  return tracks
    .map(({ sizing: { type, value } }) => {
      if (type === 'FLEX') return `minmax(0,${Number.isInteger(value) ? value : value.toFixed(2)}fr)`
      return type === 'FIXED' ? formatPixels(value) : 'auto'
    })
    .join(' ')
}

/**
 * Returns the CSS value of `grid-auto-rows`, which sets the heights of automatically added rows. Returns null if all
 * are `auto`, which is the browser's default.
 */
export function cssGridAutoRows(tracks: readonly TrackSizing[]): string | null {
  const sizes = tracks.map((track) => cssGridTemplate([track]))
  if (sizes.every((size) => size === 'auto')) return null
  return sizes.every((size) => size === sizes[0]) ? sizes[0] : sizes.join(' ')
}

/** Returns an aspect ratio as the simplest fraction that is precise enough, such as "16/9". */
export function aspectRatioFraction(width: number, height: number): string {
  const target = width / height
  const most = Math.max(50, height)
  let [n0, d0, n, d] = [0, 1, 1, 0]
  let value = target
  for (let i = 0; i < 64; i++) {
    const term = Math.floor(value)
    const next = [term * n + n0, term * d + d0]
    if (!(next[1] <= most)) break
    ;[n0, d0, n, d] = [n, d, next[0], next[1]]
    if (Math.abs(n / d - target) < 0.0001) return `${n}/${d}`
    if (value === term) break
    value = 1 / (value - term)
  }
  return `${width.toFixed(2)}/${height.toFixed(2)}`
}

const LABELS: Partial<Record<string, string>> = {
  FRAME: 'Frame',
  GROUP: 'Group',
  SECTION: 'Section',
  TEXT: 'Text',
  RECTANGLE: 'Rectangle',
  ROUNDED_RECTANGLE: 'Rectangle',
  ELLIPSE: 'Ellipse',
  LINE: 'Line',
  VECTOR: 'Vector',
  STAR: 'Star',
  REGULAR_POLYGON: 'Polygon',
  BOOLEAN_OPERATION: 'Boolean',
  SYMBOL: 'Component',
  INSTANCE: 'Instance',
  CANVAS: 'Page',
  SLICE: 'Slice',
  TEXT_PATH: 'Text on path',
  TRANSFORM: 'Transform group',
}
/** Returns the type of a layer as an English name for users. */
export function layerTypeLabel(
  node: Pick<EngineNodeChange, 'type' | 'resizeToFit' | 'isStateGroup'>,
): string {
  if (isGroup(node)) return 'Group'
  if (node.type === 'FRAME' && isComponentSet(node)) return 'Component set'
  return LABELS[node.type ?? ''] ?? 'Layer'
}
