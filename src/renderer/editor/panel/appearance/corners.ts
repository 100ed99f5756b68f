import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo, Mixed } from '../../../../shared/design/interaction.ts'
import {
  CORNER_FIELDS,
  effectiveCornerRadius as drawnCorner,
  valueOrDefault,
} from '../../../../shared/document/default-values.ts'
import { hasCorners } from '../../../../shared/document/layer-kinds.ts'
import type { Fields } from '../handlers.ts'
import { commonNumber, mixedNumber } from '../mixed.ts'

/**
 * Reads and changes corner radii. A negative radius means that the corner curves inwards, which is only possible for
 * layers with four corners.
 */

export const CORNERS = CORNER_FIELDS
export type Corner = (typeof CORNERS)[number]
const CORNER_BIT: Record<Corner, number> = {
  rectangleTopLeftCornerRadius: 1,
  rectangleTopRightCornerRadius: 2,
  rectangleBottomRightCornerRadius: 4,
  rectangleBottomLeftCornerRadius: 8,
}
const ALL_CORNERS = 15
/** All fields that describe the corner radii. Setting the first radius of a layer writes all of them. */
export const RADIUS_FIELDS = [
  'cornerRadius',
  ...CORNERS,
  'rectangleCornerRadiiIndependent',
  'invertedCornerMask',
] as const

const TYPES_WITH_RADIUS = new Set(['STAR', 'REGULAR_POLYGON', 'VECTOR', 'BOOLEAN_OPERATION'])

export const hasRadius = (node: NodeRecord): boolean => hasCorners(node) || TYPES_WITH_RADIUS.has(node.type)

const invertedMask = (node: NodeRecord): number => node.invertedCornerMask ?? 0

/** Returns the radius of a corner as the panel shows it. It is negative if the corner curves inwards. */
export function cornerRadiusOf(node: NodeRecord, corner: Corner): number {
  const radius = drawnCorner(node, corner)
  return hasCorners(node) && invertedMask(node) & CORNER_BIT[corner] ? -radius + 0 : radius
}

/**
 * Returns the radii that the field "Corner radius" changes: those of all four corners or, for other shapes, the only
 * one.
 */
export const cornerRadiiOf = (node: NodeRecord): number[] =>
  hasCorners(node)
    ? CORNERS.map((corner) => cornerRadiusOf(node, corner))
    : [valueOrDefault(node, 'cornerRadius')]

/** Returns the value of the field "Corner radius" for several layers. If the radii differ, the value is mixed. */
export const commonCornerRadius = (nodes: readonly NodeRecord[]): number | Mixed | null =>
  commonNumber(nodes, (node) =>
    node.rectangleCornerRadiiIndependent || node.invertedCornerMask
      ? mixedNumber(cornerRadiiOf(node))
      : valueOrDefault(node, 'cornerRadius'),
  )

function fieldsForAllCorners(node: NodeRecord, signedRadius: number): Fields {
  if (!hasCorners(node)) return { cornerRadius: Math.max(0, signedRadius) }
  const radius = Math.abs(signedRadius)
  return {
    cornerRadius: radius,
    rectangleTopLeftCornerRadius: radius,
    rectangleTopRightCornerRadius: radius,
    rectangleBottomRightCornerRadius: radius,
    rectangleBottomLeftCornerRadius: radius,
    rectangleCornerRadiiIndependent: false,
    invertedCornerMask: signedRadius < 0 ? ALL_CORNERS : 0,
  }
}

/**
 * Keeps a radius from changing its sign while the user drags or uses arrow keys: the radius stops at 0. Only a typed
 * negative value can make a round corner curve inwards.
 */
export function keepSign(value: number, start: number, info?: Pick<ChangeInfo, 'source'>): number {
  if (info?.source === 'type') return value
  return start < 0 ? Math.min(0, value) : Math.max(0, value)
}

/**
 * Applies `changeRadius` to each corner separately. This way, the field "Corner radius" can change corners with
 * different radii.
 */
export function fieldsWithChangedRadii(
  node: NodeRecord,
  startNode: NodeRecord,
  changeRadius: (radius: number) => number,
): Fields {
  const radii = cornerRadiiOf(startNode).map(changeRadius)
  const [first = 0] = radii
  if (radii.every((radius) => radius === first)) return fieldsForAllCorners(node, first)
  return {
    ...Object.fromEntries(CORNERS.map((corner, at) => [corner, Math.abs(radii[at] ?? 0)])),
    rectangleCornerRadiiIndependent: true,
    invertedCornerMask: radii.reduce((mask, radius, at) => (radius < 0 ? mask | (1 << at) : mask), 0),
  }
}

/** Whether a layer has corners with different radii. */
export const hasIndividualCorners = (nodes: readonly NodeRecord[]): boolean =>
  nodes.some((node) => node.rectangleCornerRadiiIndependent === true)

export function fieldsForCorner(node: NodeRecord, changedCorner: Corner, signedRadius: number): Fields {
  const four = hasCorners(node)
  const radii = Object.fromEntries(
    CORNERS.map((corner) => {
      const radius =
        corner === changedCorner
          ? four
            ? Math.abs(signedRadius)
            : Math.max(0, signedRadius)
          : drawnCorner(node, corner)
      return [corner, radius]
    }),
  ) as Record<Corner, number>
  const shared = radii.rectangleTopLeftCornerRadius
  const equal = CORNERS.every((corner) => radii[corner] === shared)
  const before = invertedMask(node)
  const mask = signedRadius < 0 ? before | CORNER_BIT[changedCorner] : before & ~CORNER_BIT[changedCorner]
  return {
    ...radii,
    rectangleCornerRadiiIndependent: !equal,
    cornerRadius: equal ? shared : valueOrDefault(node, 'cornerRadius'),
    ...(four && mask !== before && { invertedCornerMask: mask }),
  }
}
