import {
  AUTO_LAYOUT_FIELDS,
  CORNER_FIELDS,
  type NodeChange,
  STROKE_FIELDS,
  TEXT_STYLE_FIELDS,
  type VariableDataMapEntry,
} from '../schema/index.ts'
import { FIELDS_BY_STYLE_SLOT } from '../styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../variables/fields.ts'
import { type Id, idText } from '../variables/values.ts'

/**
 * Reads and changes an instance's overrides of its main component. There is one entry for each changed layer,
 * identified by the path of layer ids that leads to it.
 */

const STROKE_LINE = [...STROKE_FIELDS, 'brushType'] as const

/**
 * Fields of the instance itself that it inherits from its main component. An instance overrides such a field only if
 * its override entry with the empty path contains the field. The instance's record has a copy of these fields as well,
 * but the copy may be outdated and is ignored.
 */
export const INHERITED_ROOT_FIELDS = [
  'name',
  'size',
  'minSize',
  'maxSize',
  'proportionsConstrained',
  'opacity',
  'blendMode',
  'fillPaints',
  'strokePaints',
  ...STROKE_LINE,
  ...CORNER_FIELDS,
  'effects',
  'layoutGrids',
  'frameMaskDisabled',
  ...AUTO_LAYOUT_FIELDS,
  'stackLayoutVersion',
  'styleIdForFill',
  'styleIdForStrokeFill',
  'styleIdForEffect',
  'styleIdForGrid',
  'parameterConsumptionMap',
  'prototypeInteractions',
  'scrollDirection',
  'scrollBehavior',
  'prototypeScrollbar',
  'prototypeScrollbarColor',
  'prototypeScrollbarWidth',
  'overlayPositionType',
  'overlayBackgroundAppearance',
  'overlayBackgroundInteraction',
  'overlayEdgeBehavior',
  'overlayFitWindow',
  'overlayStack',
  'prototypeCursor',
  'videoPlayback',
] as const satisfies readonly (keyof NodeChange)[]

/**
 * Fields for a layer's visibility and its position in the parent. Instances don't inherit the values of these fields
 * from their main component.
 */
export const STANDING_FIELDS = [
  'visible',
  'horizontalConstraint',
  'verticalConstraint',
  'stackChildPrimaryGrow',
  'stackChildAlignSelf',
  'stackPositioning',
  'gridRowAnchor',
  'gridColumnAnchor',
  'gridRowSpan',
  'gridColumnSpan',
] as const satisfies readonly (keyof NodeChange)[]

/** A slot's content is in a separate layer. This layer gets the values of these fields from the slot. */
export const SLOT_CONTENT_FIELDS: readonly (keyof NodeChange)[] = [
  ...INHERITED_ROOT_FIELDS,
  ...STANDING_FIELDS,
]

const rootFields = new Set<string>(INHERITED_ROOT_FIELDS)
export const isInheritedRootField = (field: string) => rootFields.has(field)

/** Whether a variable is bound to a field that instances don't inherit from their component. */
export const isUninheritedBinding = ({ variableField }: VariableDataMapEntry): boolean =>
  FIELDS_BY_PROPERTY[variableField!]?.every((field) => !isInheritedRootField(field)) ?? false

interface Entry {
  guidPath?: { guids?: readonly unknown[] }
}
interface Overrides {
  symbolOverrides?: readonly Entry[]
}

export const pathKey = (path: readonly unknown[] | undefined): string => (path ?? []).map(idText).join(';')

/** Fields of an override entry that identify its layer and don't override anything. */
export const PATH_FIELDS: ReadonlySet<string> = new Set(['guidPath', 'guid', 'overrideLevel'])
export const overriddenFieldsOf = (entry: Entry): string[] =>
  Object.keys(entry).filter(
    (field) => !PATH_FIELDS.has(field) && (entry as Record<string, unknown>)[field] !== undefined,
  )

export function findOverride<E extends Entry>(
  symbolData: { symbolOverrides?: readonly E[] } | undefined,
  path: readonly Id[],
): E | undefined {
  const key = pathKey(path)
  return symbolData?.symbolOverrides?.find((entry) => pathKey(entry.guidPath?.guids) === key)
}

/**
 * Returns a copy of the instance's data with these fields added to the override entry of one layer. `path` contains the
 * ids that lead to the layer. A field with the value undefined is removed from the entry.
 */
export function withOverride<S extends Overrides>(symbolData: S, path: readonly Id[], fields: object): S {
  const entries = symbolData.symbolOverrides ?? []
  const key = pathKey(path)
  const at = entries.findIndex((entry) => pathKey(entry.guidPath?.guids) === key)
  const entry: Record<string, unknown> = { ...entries[at], ...fields, guidPath: { guids: [...path] } }
  for (const field in entry) if (entry[field] === undefined) delete entry[field]
  // an entry without overrides is removed
  const kept = overriddenFieldsOf(entry).length ? [entry] : []
  return { ...symbolData, symbolOverrides: entries.toSpliced(at < 0 ? entries.length : at, 1, ...kept) }
}

/**
 * Returns the instance's data without any overrides, or without those of the given fields. Entries that
 * become empty are removed.
 */
export function withoutOverrides<S extends Overrides>(symbolData: S, fields?: Iterable<string>): S {
  if (!fields) return { ...symbolData, symbolOverrides: [] }
  const gone = new Set(fields)
  const symbolOverrides = (symbolData.symbolOverrides ?? []).flatMap((entry) => {
    if (!overriddenFieldsOf(entry).some((field) => gone.has(field))) return [entry]
    const kept = Object.fromEntries(Object.entries(entry).filter(([field]) => !gone.has(field)))
    return overriddenFieldsOf(kept).length ? [kept as Entry] : []
  })
  return { ...symbolData, symbolOverrides }
}

export function allOverriddenFields(instance: {
  symbolData?: Overrides
  componentPropAssignments?: readonly unknown[]
}): Set<string> {
  const fields = new Set((instance.symbolData?.symbolOverrides ?? []).flatMap(overriddenFieldsOf))
  if (instance.componentPropAssignments?.length) fields.add('componentPropAssignments')
  return fields
}

export interface ChangeKind {
  kind: string
  label: string
  fields: readonly string[]
}

/**
 * Groups of overrides that users can reset separately. The last group contains all fields that no other group
 * lists.
 */
export const RESET_KINDS: readonly ChangeKind[] = [
  { kind: 'PROPERTY_ASSIGNMENTS', label: 'Properties', fields: ['componentPropAssignments'] },
  { kind: 'NAME', label: 'Name', fields: ['name'] },
  { kind: 'TEXT', label: 'Text', fields: ['textData'] },
  {
    kind: 'TEXT_STYLE',
    label: 'Text style',
    fields: [
      ...TEXT_STYLE_FIELDS,
      'styleIdForText',
      'textAlignHorizontal',
      'textAlignVertical',
      'textTruncation',
      'maxLines',
    ],
  },
  { kind: 'FILL', label: 'Fill', fields: [...FIELDS_BY_STYLE_SLOT.fill, 'styleIdForFill'] },
  {
    kind: 'STROKE',
    label: 'Stroke',
    fields: ['strokePaints', 'styleIdForStrokeFill', ...STROKE_LINE],
  },
  { kind: 'EFFECT', label: 'Effects', fields: ['effects', 'styleIdForEffect'] },
  { kind: 'CORNERS', label: 'Corner radius', fields: CORNER_FIELDS },
  {
    kind: 'SIZE',
    label: 'Size',
    fields: [
      'size',
      'minSize',
      'maxSize',
      'stackPrimarySizing',
      'stackCounterSizing',
      'textAutoResize',
      'stackChildPrimaryGrow',
      'stackChildAlignSelf',
    ],
  },
  {
    kind: 'LAYOUT',
    label: 'Auto layout',
    fields: [
      ...INHERITED_ROOT_FIELDS.filter(
        (field) => /^(stack|grid)/.test(field) && !/^stack(Primary|Counter)Sizing$/.test(field),
      ),
      'stackPositioning',
      'gridRowAnchor',
      'gridColumnAnchor',
      'gridRowSpan',
      'gridColumnSpan',
    ],
  },
  { kind: 'NESTED', label: 'Nested instances', fields: ['overriddenSymbolID'] },
  { kind: 'MODES', label: 'Variable modes', fields: ['variableModeBySetMap'] },
  { kind: 'VISIBILITY', label: 'Visibility', fields: ['visible'] },
  { kind: 'LAYER', label: 'Layer', fields: [] },
]

const kindByField = new Map(
  RESET_KINDS.flatMap(({ kind, fields }) => fields.map((field) => [field, kind] as const)),
)
export const resetKindOf = (field: string) => kindByField.get(field) ?? 'LAYER'

/** Returns the changed fields that belong to one group. */
function resetKindFields(kind: string, changed: Iterable<string>): string[] {
  return [...changed].filter((field) => resetKindOf(field) === kind)
}

export function groupOverridesByKind(fields: Iterable<string>): ChangeKind[] {
  const changed = new Set(fields)
  return RESET_KINDS.flatMap(({ kind, label, fields: known }) => {
    const own =
      kind === 'LAYER' ? resetKindFields(kind, changed) : known.filter((field) => changed.has(field))
    return own.length ? [{ kind, label, fields: own }] : []
  })
}
