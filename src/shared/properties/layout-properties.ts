/*
 * Maps the public names of auto layout and grid settings to the `stack` and grid fields of frames
 * and their children. `PROPERTIES` lists this table first, and `propertiesToFields` passes each
 * entry a node that already contains the fields converted before it. A call can therefore turn on
 * a layout and set its details at once, because the guards see the new `stackMode`. Changes of
 * direction and new grid tracks are worked out by the geometry helpers.
 */
import { valueOrDefault } from '../document/default-values.ts'
import { isAutoLayoutMode } from '../document/layer-kinds.ts'
import { sessionForNewTracks, setTrackCount } from '../geometry/grid-tracks.ts'
import { sizingForNewDirection } from '../geometry/sizing.ts'
import {
  booleanProperty,
  enumProperty,
  type Layer,
  type LayerProperty,
  numberProperty,
  rejectValue,
  requireNumber,
  requireOneOf,
} from './property.ts'

const requireAutoLayout = ({ stackMode }: Layer) =>
  isAutoLayoutMode(stackMode) ? null : 'only for auto layout frames'

/**
 * The stored value for a side that adapts to its content. Callers see it as `AUTO`.
 */
const HUG_CONTENT = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const LAYOUT_MODES = ['NONE', 'HORIZONTAL', 'VERTICAL', 'GRID'] as const

/**
 * The type of a frame's layout. Existing frames keep their size when they get a layout. New frames adapt to their
 * content on sides without a given size.
 */
const layoutModeProperty: LayerProperty = {
  fields: ['stackMode'],
  schema: { enum: LAYOUT_MODES },
  read: ({ stackMode }) => stackMode ?? 'NONE',
  toFields(value, { node, spec, creating }) {
    const stackMode = requireOneOf(value, LAYOUT_MODES)
    const old = node.stackMode ?? 'NONE'
    if (stackMode === 'GRID') {
      // This comes before the check for an existing grid, so a slot is refused in either case.
      if (node.isSlot) rejectValue("a slot can't be a grid")
      // A frame that is already a grid keeps its tracks, sizing and alignment. Without this
      // return, they would be set up again with two columns and two rows.
      if (old === 'GRID') return { stackMode }
      // plugins and agents place the layers themselves, so they aren't arranged automatically as for users
      const session = sessionForNewTracks(node.guid)
      const columns = setTrackCount(node, 'columns', 2, session).frame
      // The rows are computed on a node that already has the new columns, and with the same
      // session, so that the second result builds on the first when both are merged below.
      const rows = setTrackCount({ ...node, ...columns }, 'rows', 2, session).frame
      return {
        stackMode,
        stackWrap: 'NO_WRAP',
        stackPrimarySizing: 'FIXED',
        stackCounterSizing: 'FIXED',
        stackPrimaryAlignItems: 'MIN',
        stackCounterAlignItems: 'MIN',
        ...columns,
        ...rows,
      }
    }
    // Only wrapping is reset. Other fields, such as spacing and padding, stay in the document.
    if (stackMode === 'NONE') return { stackMode, stackWrap: 'NO_WRAP' }
    // Applies to any frame that had a layout before, including a grid. The fixed or hugging sizes
    // below are only for frames that had none.
    if (old !== 'NONE') return { ...sizingForNewDirection(node as never, stackMode), stackMode } as Layer
    // Looks at `spec` because sizes are converted after layouts. A new `VERTICAL` frame with only
    // `width: 300` hugs its content along the height, its primary axis, and is `FIXED` across.
    const sizing = (side: 'width' | 'height') =>
      creating && typeof spec[side] !== 'number' ? HUG_CONTENT : 'FIXED'
    const [along, across] =
      stackMode === 'HORIZONTAL' ? (['width', 'height'] as const) : (['height', 'width'] as const)
    return { stackMode, stackPrimarySizing: sizing(along), stackCounterSizing: sizing(across) }
  },
}

const sizingModeProperty = (
  name: 'stackPrimarySizing' | 'stackCounterSizing',
  defaultMode: string,
): LayerProperty => ({
  fields: [name],
  on: requireAutoLayout,
  // The default matters for missing fields: the primary axis then reads as `AUTO`, the counter
  // axis as `FIXED`.
  read: (node) => ((node[name] ?? defaultMode) === 'FIXED' ? 'FIXED' : 'AUTO'),
  toFields: (value) => ({
    [name]: requireOneOf(value, ['FIXED', 'AUTO']) === 'FIXED' ? 'FIXED' : HUG_CONTENT,
  }),
  schema: { enum: ['FIXED', 'AUTO'] },
})

/** Distance between the rows of a layout that wraps. By default it is the same as the distance between layers. */
const counterSpacingProperty: LayerProperty = {
  fields: ['stackCounterSpacing', 'stackSpacing', 'stackWrap'],
  // Without wrapping there is a single row, so this reads as 0 even if a distance is stored.
  read: (node) => (node.stackWrap === 'WRAP' ? valueOrDefault(node, 'stackCounterSpacing') : 0),
  toFields(value, { node }) {
    // Null copies the current distance between layers. `itemSpacing` is converted earlier, so a
    // new value from the same call is used.
    if (value === null) return { stackCounterSpacing: valueOrDefault(node, 'stackSpacing') }
    // The current value is always accepted. It can be negative if it follows the distance between layers, although a
    // negative value can't be set here.
    if (value === valueOrDefault(node, 'stackCounterSpacing')) return {}
    // NaN passes this test, since `NaN < 0` is false, and is left to `requireNumber`.
    if (typeof value !== 'number' || value < 0)
      rejectValue('Expected a number greater than or equal to 0, or null')
    return { stackCounterSpacing: requireNumber(value) }
  },
}

/**
 * Sets the padding of one side. The document uses the same value for the opposite side if that has none, so this stores
 * the opposite side's current value as well.
 */
const paddingProperty = (
  name: 'stackHorizontalPadding' | 'stackVerticalPadding',
  opposite: 'stackPaddingRight' | 'stackPaddingBottom',
): LayerProperty => ({
  ...numberProperty(name, [0]),
  // If `stackHorizontalPadding` is 8 and the right side has no value, setting the left to 20 also
  // stores 8 for the right, which would otherwise become 20.
  toFields: (value, { node }) => ({
    ...(node[opposite] === undefined && { [opposite]: valueOrDefault(node, opposite) }),
    [name]: requireNumber(value, 0),
  }),
})

const gridGapProperty = (name: 'gridRowGap' | 'gridColumnGap') =>
  numberProperty(name, [0], ({ stackMode }) => (stackMode === 'GRID' ? null : 'only for grid layout frames'))

const LAYOUT_ALIGNMENTS = ['INHERIT', 'STRETCH', 'MIN', 'CENTER', 'MAX'] as const

/**
 * The order matters, because entries are converted in it whatever order the caller used.
 * `layoutMode` comes first so that explicit sizing and alignment override the ones it sets.
 * `paddingRight` and `paddingBottom` follow their opposite sides, so a given value replaces the
 * one stored to preserve the old padding.
 */
export const LAYOUT_PROPERTIES = {
  layoutMode: layoutModeProperty,
  layoutWrap: enumProperty('stackWrap', ['NO_WRAP', 'WRAP'], ({ stackMode }) =>
    stackMode === 'HORIZONTAL' ? null : 'only for horizontal auto layout frames',
  ),
  primaryAxisAlignItems: enumProperty('stackPrimaryAlignItems', [
    'MIN',
    'CENTER',
    'MAX',
    'SPACE_BETWEEN',
    'SPACE_AROUND',
    'SPACE_EVENLY_CSS',
  ]),
  counterAxisAlignItems: enumProperty('stackCounterAlignItems', ['MIN', 'CENTER', 'MAX', 'BASELINE']),
  counterAxisAlignContent: enumProperty('stackCounterAlignContent', ['AUTO', 'SPACE_BETWEEN']),
  primaryAxisSizingMode: sizingModeProperty('stackPrimarySizing', HUG_CONTENT),
  counterAxisSizingMode: sizingModeProperty('stackCounterSizing', 'FIXED'),
  itemSpacing: numberProperty('stackSpacing'),
  counterAxisSpacing: counterSpacingProperty,
  itemReverseZIndex: booleanProperty('stackReverseZIndex'),
  strokesIncludedInLayout: booleanProperty('bordersTakeSpace'),
  paddingLeft: paddingProperty('stackHorizontalPadding', 'stackPaddingRight'),
  paddingRight: numberProperty('stackPaddingRight', [0]),
  paddingTop: paddingProperty('stackVerticalPadding', 'stackPaddingBottom'),
  paddingBottom: numberProperty('stackPaddingBottom', [0]),
  gridRowGap: gridGapProperty('gridRowGap'),
  gridColumnGap: gridGapProperty('gridColumnGap'),
  layoutPositioning: enumProperty('stackPositioning', ['AUTO', 'ABSOLUTE'], (_node, parent) =>
    isAutoLayoutMode(parent?.stackMode)
      ? null
      : "Can only set layoutPositioning = ABSOLUTE if the parent node has layoutMode !== 'NONE'",
  ),
  layoutGrow: numberProperty('stackChildPrimaryGrow', [0]),
  layoutAlign: {
    fields: ['stackChildAlignSelf'],
    read: ({ stackChildAlignSelf }: Layer) =>
      (stackChildAlignSelf ?? 'AUTO') === 'AUTO' ? 'INHERIT' : stackChildAlignSelf,
    // `INHERIT` is the public name for the stored `AUTO`; the other alignments are stored
    // unchanged.
    toFields(value: unknown) {
      const align = requireOneOf(value, LAYOUT_ALIGNMENTS)
      return { stackChildAlignSelf: align === 'INHERIT' ? 'AUTO' : align }
    },
    schema: { enum: LAYOUT_ALIGNMENTS },
  },
} satisfies Record<string, LayerProperty>
