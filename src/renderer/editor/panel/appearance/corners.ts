import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo, Mixed } from '../../../../shared/design/interaction.ts'
import { CORNER_FIELDS, cornerOf as drawnCorner, effective } from '../../../../shared/document/absent.ts'
import { hasCorners } from '../../../../shared/document/kinds.ts'
import type { Fields } from '../handlers.ts'
import { commonNumber, mixedNumber } from '../mixed.ts'

/** Corner radii. A negative radius is one that curves inwards; only four-cornered layers have those. */

export const CORNERS = CORNER_FIELDS
export type Corner = (typeof CORNERS)[number]
const CORNER_BIT: Record<Corner, number> = {
  rectangleTopLeftCornerRadius: 1,
  rectangleTopRightCornerRadius: 2,
  rectangleBottomRightCornerRadius: 4,
  rectangleBottomLeftCornerRadius: 8,
}
const ALL_CORNERS = 15
/** All that a radius is written to: a layer's first one gives it every one of these. */
export const RADIUS_FIELDS = [
  'cornerRadius',
  ...CORNERS,
  'rectangleCornerRadiiIndependent',
  'invertedCornerMask',
] as const

const ROUNDED = new Set(['STAR', 'REGULAR_POLYGON', 'VECTOR', 'BOOLEAN_OPERATION'])

export const hasRadius = (node: NodeRecord): boolean => hasCorners(node) || ROUNDED.has(node.type)

const invertedMask = (node: NodeRecord): number => node.invertedCornerMask ?? 0

/** As the panel shows it, negative where the corner is inverted. */
export function cornerOf(node: NodeRecord, corner: Corner): number {
  const radius = drawnCorner(node, corner)
  return hasCorners(node) && invertedMask(node) & CORNER_BIT[corner] ? -radius + 0 : radius
}

/** The radii that one field for all corners stands for. */
export const radiiOf = (node: NodeRecord): number[] =>
  hasCorners(node) ? CORNERS.map((corner) => cornerOf(node, corner)) : [effective(node, 'cornerRadius')]

/** What that field shows. */
export const commonRadius = (nodes: readonly NodeRecord[]): number | Mixed | null =>
  commonNumber(nodes, (node) =>
    node.rectangleCornerRadiiIndependent || node.invertedCornerMask
      ? mixedNumber(radiiOf(node))
      : effective(node, 'cornerRadius'),
  )

function radiusFields(node: NodeRecord, value: number): Fields {
  if (!hasCorners(node)) return { cornerRadius: Math.max(0, value) }
  const radius = Math.abs(value)
  return {
    cornerRadius: radius,
    rectangleTopLeftCornerRadius: radius,
    rectangleTopRightCornerRadius: radius,
    rectangleBottomRightCornerRadius: radius,
    rectangleBottomLeftCornerRadius: radius,
    rectangleCornerRadiiIndependent: false,
    invertedCornerMask: value < 0 ? ALL_CORNERS : 0,
  }
}

/** Only a typed radius turns a corner inside out: who drags one away lands on 0. */
export function sameSide(value: number, start: number, info?: Pick<ChangeInfo, 'source'>): number {
  if (info?.source === 'type') return value
  return start < 0 ? Math.min(0, value) : Math.max(0, value)
}

/** Every corner by a rule of its own radius: what one field for all does with corners that differ. */
export function eachCorner(node: NodeRecord, start: NodeRecord, next: (radius: number) => number): Fields {
  const radii = radiiOf(start).map(next)
  const [first = 0] = radii
  if (radii.every((radius) => radius === first)) return radiusFields(node, first)
  return {
    ...Object.fromEntries(CORNERS.map((corner, at) => [corner, Math.abs(radii[at] ?? 0)])),
    rectangleCornerRadiiIndependent: true,
    invertedCornerMask: radii.reduce((mask, radius, at) => (radius < 0 ? mask | (1 << at) : mask), 0),
  }
}

/** Whether some layer's corners have radii of their own. */
export const cornersDiffer = (nodes: readonly NodeRecord[]): boolean =>
  nodes.some((node) => node.rectangleCornerRadiiIndependent === true)

export function cornerFields(node: NodeRecord, changed: Corner, value: number): Fields {
  const four = hasCorners(node)
  const radii = Object.fromEntries(
    CORNERS.map((corner) => {
      const radius =
        corner === changed ? (four ? Math.abs(value) : Math.max(0, value)) : drawnCorner(node, corner)
      return [corner, radius]
    }),
  ) as Record<Corner, number>
  const shared = radii.rectangleTopLeftCornerRadius
  const equal = CORNERS.every((corner) => radii[corner] === shared)
  const before = invertedMask(node)
  const mask = value < 0 ? before | CORNER_BIT[changed] : before & ~CORNER_BIT[changed]
  return {
    ...radii,
    rectangleCornerRadiiIndependent: !equal,
    cornerRadius: equal ? shared : effective(node, 'cornerRadius'),
    ...(four && mask !== before && { invertedCornerMask: mask }),
  }
}
