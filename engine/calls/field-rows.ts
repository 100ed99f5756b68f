/*
 * Packs groups of layer fields into a `Float64Array` and unpacks them again. `FACETS` lists the
 * columns of each group, `writeFieldColumns` writes one number per column from a layer, and
 * `decodeFacet` walks the same columns to fill a record. A row has no field names, so a number's
 * position alone tells what it means, and both sides must agree on the order of the columns.
 * Columns of kind `optional` bring their own `read` and `write`; the other kinds are handled in
 * the two loops.
 */
import { codec } from '../../src/shared/schema/index.ts'
import type { FacetName, NodeRecord } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Layer } from '../layer.ts'

/**
 * Defines how layer fields are transferred as rows of numbers. This is used for the few fields that the user interface
 * reads in every frame of a drag. The engine encodes the rows and the user interface decodes them, both with the same
 * table. Each number is a numeric value, a flag or the number of an enumeration value.
 */
type Names = Readonly<Record<string | number, string | number>>
type FieldColumn =
  | { kind: 'number' | 'flag'; field: string }
  | { kind: 'name'; field: string; names: Names; missing?: string }
  | { kind: 'part'; field: string; part: string }
  | { kind: 'unit'; field: string; names: Names }
  /** A field that a layer may not have. Its absence is transferred as NaN. */
  | {
      /**
       * `write` is called only with real numbers, as `decodeFacet` handles NaN itself by deleting
       * the field.
       */
      kind: 'optional'
      field: string
      read(layer: Layer): number | undefined
      write(row: NodeRecord, value: number): void
    }

const number = (field: string): FieldColumn => ({ kind: 'number', field })
const flag = (field: string): FieldColumn => ({ kind: 'flag', field })
/**
 * `names` must map both ways: the encoder looks up the number of a name, the decoder the name of a
 * number.
 */
const name = (field: string, names: unknown): FieldColumn => ({ kind: 'name', field, names: names as Names })
/**
 * Makes one column per part, so `size` with `x` and `y` takes two numbers in the row.
 */
const fieldParts = (field: string, ...names: string[]): FieldColumn[] =>
  names.map((part) => ({ kind: 'part', field, part }))
/**
 * Takes two numbers: the `value` part, then the number of its unit.
 */
const fieldWithUnit = (field: string): FieldColumn[] => [
  { kind: 'part', field, part: 'value' },
  { kind: 'unit', field, names: codec.NumberUnits as unknown as Names },
]

export interface Facet {
  id: number
  slots: FieldColumn[]
}

/**
 * The order of the slots is the layout of a row. In `geometry`, `type` is at index 0, `opacity` at
 * 3, the transform at 4 to 9 and the size at 10 and 11. Inserting a slot moves all later ones.
 * Keep the parts of one object together, so that `decodeFacet` copies that object just once.
 */
export const FACETS: Record<FacetName, Facet> = {
  geometry: {
    id: 0,
    slots: [
      name('type', codec.NodeType),
      flag('visible'),
      flag('locked'),
      number('opacity'),
      ...fieldParts('transform', 'm00', 'm01', 'm02', 'm10', 'm11', 'm12'),
      ...fieldParts('size', 'x', 'y'),
      number('cornerRadius'),
      flag('rectangleCornerRadiiIndependent'),
      number('rectangleTopLeftCornerRadius'),
      number('rectangleTopRightCornerRadius'),
      number('rectangleBottomRightCornerRadius'),
      number('rectangleBottomLeftCornerRadius'),
      number('invertedCornerMask'),
      name('horizontalConstraint', codec.ConstraintType),
      name('verticalConstraint', codec.ConstraintType),
      flag('proportionsConstrained'),
      number('stackChildPrimaryGrow'),
      name('stackChildAlignSelf', codec.StackCounterAlign),
      name('stackPositioning', codec.StackPositioning),
    ],
  },
  shape: {
    id: 1,
    slots: [
      ...['startingAngle', 'endingAngle', 'innerRadius'].map(
        (part): FieldColumn => ({
          kind: 'optional',
          field: 'arcData',
          // A layer without `arcData` gives NaN in all three columns.
          read: (layer) => layer.get('arcData')?.[part as 'innerRadius'],
          write: (row, value) => {
            // Builds a new object, as the record may share the old one. Spreading a missing
            // `arcData` adds nothing.
            row.arcData = { ...row.arcData, [part]: value } as NodeRecord['arcData']
          },
        }),
      ),
      optionalColumn('count'),
      optionalColumn('starInnerScale'),
      ...(['x', 'y'] as const).map(
        (part): FieldColumn => ({
          kind: 'optional',
          field: 'pathTrim',
          read: (layer) => layer.get('pathTrim')?.value?.[part],
          write: (row, value) => {
            // The defaults stand in for the part that isn't decoded yet. Without an earlier trim,
            // the numbers 0.25 and 0.75 give first `{ x: 0.25, y: 1 }` and then `{ x: 0.25, y:
            // 0.75 }`.
            row.pathTrim = { value: { ...(row.pathTrim?.value ?? { x: 0, y: 1 }), [part]: value } }
          },
        }),
      ),
      {
        kind: 'optional',
        field: 'resizeToFit',
        // Keeps three states apart: absent becomes NaN, false becomes 0 and true becomes 1.
        read: (layer) =>
          layer.get('resizeToFit') === undefined ? undefined : Number(layer.get('resizeToFit')),
        write: (row, value) => {
          row.resizeToFit = value !== 0
        },
      },
    ],
  },
  stroke: {
    id: 2,
    slots: [
      number('strokeWeight'),
      name('strokeAlign', codec.StrokeAlign),
      name('strokeCap', codec.StrokeCap),
      name('strokeJoin', codec.StrokeJoin),
      number('miterLimit'),
      number('borderTopWeight'),
      number('borderRightWeight'),
      number('borderBottomWeight'),
      number('borderLeftWeight'),
      flag('borderStrokeWeightsIndependent'),
      number('cornerSmoothing'),
      name('blendMode', codec.BlendMode),
      flag('mask'),
      flag('frameMaskDisabled'),
    ],
  },
  stack: {
    id: 3,
    slots: [
      name('stackMode', codec.StackMode),
      number('stackSpacing'),
      optionalColumn('stackCounterSpacing'),
      number('stackHorizontalPadding'),
      number('stackVerticalPadding'),
      number('stackPaddingRight'),
      number('stackPaddingBottom'),
      name('stackPrimarySizing', codec.StackSize),
      name('stackCounterSizing', codec.StackSize),
      name('stackPrimaryAlignItems', codec.StackJustify),
      name('stackCounterAlignItems', codec.StackAlign),
      name('stackCounterAlignContent', codec.StackCounterAlignContent),
      name('stackWrap', codec.StackWrap),
      flag('stackReverseZIndex'),
      flag('bordersTakeSpace'),
      ...sizeLimitColumns('minSize'),
      ...sizeLimitColumns('maxSize'),
    ],
  },
  text: {
    id: 4,
    slots: [
      number('fontSize'),
      ...fieldWithUnit('lineHeight'),
      ...fieldWithUnit('letterSpacing'),
      number('paragraphSpacing'),
      number('paragraphIndent'),
      name('textAlignHorizontal', codec.TextAlignHorizontal),
      name('textAlignVertical', codec.TextAlignVertical),
      name('textAutoResize', codec.TextAutoResize),
      name('textTruncation', codec.TextTruncation),
      number('maxLines'),
      name('textCase', codec.TextCase),
      name('textDecoration', codec.TextDecoration),
      flag('autoRename'),
    ],
  },
}

function optionalColumn(field: 'count' | 'starInnerScale' | 'stackCounterSpacing'): FieldColumn {
  return {
    kind: 'optional',
    field,
    // read the stored record if it is complete, as combining all fields of the layer for one value is slow
    read: (layer) =>
      ((!layer.containingInstance && layer.visibleRecord) || hooks.visibleRecordOf(layer))[field],
    write: (row, value) => {
      row[field] = value
    },
  }
}

function sizeLimitColumns(field: 'minSize' | 'maxSize'): FieldColumn[] {
  return (['x', 'y'] as const).map((part) => ({
    kind: 'optional',
    field,
    // A missing limit is sent as 0 and not as NaN, so the decoded record then has a limit of 0
    // instead of lacking the field.
    read: (layer) => layer.get(field)?.value?.[part] ?? 0,
    write: (row, value) => {
      row[field] = { value: { ...(row[field]?.value ?? { x: 0, y: 0 }), [part]: value } }
    },
  }))
}

/**
 * Fills `columns.length` numbers from `offset` on and returns nothing, so the caller must advance
 * its own offset. The array must be long enough, because a typed array silently ignores writes
 * past its end.
 */
export function writeFieldColumns(
  layer: Layer,
  columns: readonly FieldColumn[],
  values: Float64Array,
  offset: number,
) {
  for (const slot of columns) {
    // The cast only satisfies the type of `layer.get`; at runtime this is the slot's real field
    // name.
    const field = slot.field as 'opacity'
    let value: number
    if (slot.kind === 'optional') value = slot.read(layer) ?? Number.NaN
    else if (slot.kind === 'part' || slot.kind === 'unit') {
      // Size and transform come from `layer.laid`, as in `readResolvedFields`, so that rows and
      // records agree. The stored value is used only if that has none.
      const source = (field as string) === 'size' || (field as string) === 'transform' ? layer.laid : null
      const whole = (source?.[slot.field as 'size'] ?? layer.get(field)) as unknown as
        | Record<string, unknown>
        | undefined
      if (slot.kind === 'part') value = (whole?.[slot.part] as number) ?? 0
      else value = (slot.names[(whole?.units as string) ?? 'RAW'] as number) ?? 0
    } else {
      // A missing value becomes 0 for these kinds, so the decoder can't tell it from a real 0 or
      // false. A field for which that matters needs an `optional` column.
      const stored = layer.get(field) as unknown
      if (slot.kind === 'name') value = (slot.names[stored as string] as number) ?? 0
      else if (slot.kind === 'flag') value = stored ? 1 : 0
      else value = (stored as number | undefined) ?? 0
    }
    values[offset++] = value
  }
}

/**
 * Decodes one group of fields into a record. Partial objects such as `size` are copied first, as the record may share
 * them.
 */
export function decodeFacet(facet: FacetName, values: Float64Array, offset: number, record: NodeRecord) {
  const target = record as unknown as Record<string, unknown>
  // Name of the object field copied last. The six transform columns thus share one copy, made at
  // `m00`, and later parts are written into it.
  let own = ''
  const partOf = (field: string) => {
    if (own !== field) target[field] = { ...(target[field] as object) }
    own = field
    return target[field] as Record<string, unknown>
  }
  for (const slot of FACETS[facet].slots) {
    // Must advance for each slot, even if its field is then deleted, or all later values would
    // land in the wrong fields.
    const value = values[offset++]!
    const { field } = slot
    if (slot.kind === 'number') target[field] = value
    else if (slot.kind === 'flag') target[field] = value !== 0
    else if (slot.kind === 'name') target[field] = slot.names[value] ?? ''
    else if (slot.kind === 'part') partOf(field)[slot.part] = value
    else if (slot.kind === 'unit') partOf(field).units = slot.names[value] ?? ''
    else if (slot.kind === 'optional') {
      // NaN isn't equal to itself, so a plain comparison wouldn't find it.
      if (Number.isNaN(value)) delete target[field]
      else slot.write(record, value)
    }
  }
}
