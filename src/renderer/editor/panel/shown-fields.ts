import type { NodeRecord } from '../../../../engine/index.ts'
import { SPACING_FIELDS } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { RADIUS_FIELDS } from './appearance/corners.ts'
import { commonNumber } from './mixed.ts'

/**
 * Lists the frequently changing fields that a section shows, each with functions that return what the section displays
 * of the field. During a drag, the section then renders only if one of the displayed values has changed. Example:
 * `PositionSection.shows = { transform: [left, top, angle] } satisfies ShownFields`
 * - If a section begins to show another one of these fields, add the field to its list.
 * - Changes to any other field render all sections.
 * - A section without a list renders after every change.
 */
export type ShownFields = { readonly [Field in FrequentField]?: readonly DisplayedValue[] }

/**
 * Returns what a row displays for several layers, as a value that can be compared. Returns UNKNOWN if the layers'
 * records alone don't determine it.
 */
export type DisplayedValue = (layers: readonly NodeRecord[], ed: EditorController) => unknown
export const UNKNOWN = Symbol('unknown')

/** For fields whose display can't be compared. The section then renders each time the field changes. */
export const ALWAYS_CHANGED: readonly DisplayedValue[] = [() => UNKNOWN]

/**
 * Returns the number that a field displays for several layers. If they have different values, the field shows "Mixed"
 * and doesn't render during a drag.
 */
export const createDisplayedNumberReader =
  (read: (node: NodeRecord) => number): DisplayedValue =>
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
type FrequentField = (typeof SHOWN_IN_SECTIONS)[number]

/**
 * Fields that change often. A change of these fields renders only the sections that show them. `editInfo` changes with
 * each edit of a frame. Names and locks are shown only in the list of layers.
 */
export const FREQUENT_FIELDS: ReadonlySet<string> = new Set([
  'editInfo',
  'name',
  'autoRename',
  'locked',
  ...SHOWN_IN_SECTIONS,
])
