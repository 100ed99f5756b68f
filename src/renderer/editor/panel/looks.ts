import type { NodeRecord } from '../../../../engine/index.ts'
import { SPACING_FIELDS } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { RADIUS_FIELDS } from './appearance/corners.ts'
import { commonNumber } from './mixed.ts'

/**
 * What a section shows of the fields that a drag changes many times a second, so that it is drawn again only then. The
 * list stands beside the section:
 *
 *     PositionSection.shows = { transform: [left, top, angle] } satisfies Shows
 *
 * Whoever makes a section show one more of these fields adds it there. A change of any other field draws all sections
 * again, and a section without a list is drawn again with every change.
 */
export type Shows = { readonly [Field in LivelyField]?: readonly Look[] }

/** What a row shows of several layers, as a value to compare; UNKNOWN when their records don't tell. */
export type Look = (layers: readonly NodeRecord[], ed: EditorController) => unknown
export const UNKNOWN = Symbol('unknown')

/** Looks different with every change. */
export const EACH_CHANGE: readonly Look[] = [() => UNKNOWN]

/** Most selected layers have values of their own, and "Mixed" stays "Mixed" however they change. */
export const numberLook =
  (read: (node: NodeRecord) => number): Look =>
  (layers) =>
    commonNumber(layers, read)

const SHOWN_IN_SECTIONS = [
  'visible',
  'opacity',
  'transform',
  'size',
  'fillPaints',
  'strokePaints',
  'strokeWeight',
  'effects',
  ...SPACING_FIELDS,
  ...RADIUS_FIELDS,
] as const satisfies readonly (keyof NodeRecord)[]
type LivelyField = (typeof SHOWN_IN_SECTIONS)[number]

/** `editInfo`: every step stamps the frames it touched. Names and locks show in the layers list alone. */
export const LIVELY: ReadonlySet<string> = new Set([
  'editInfo',
  'name',
  'autoRename',
  'locked',
  ...SHOWN_IN_SECTIONS,
])
