import { deepEqual, joinKeys } from '../document/index.ts'
import type { NodeChange, VariableField } from '../schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOT, STYLE_SLOTS } from '../styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../variables/fields.ts'
import { type Id, idText } from '../variables/values.ts'

/**
 * A group of values that a merge must take from the same file, because one of them hides the others. For example, a
 * style hides the fields that it covers, and a variable binding hides its field's own value.
 */
export interface DependentValues {
  /** Names of the values: `opacity` for a field, or `parameterConsumptionMap#OPACITY` for an item of a field. */
  names: readonly string[]
  /** The name under which a review lists the conflict. */
  told: string
}

type FieldNames = ReadonlySet<string>
/** Returns the values that a field or an item has in the two files. */
type ReadBothValues = (name: string) => readonly [mine: unknown, theirs: unknown]

/**
 * Returns the groups of dependent values that both files of a merge changed in different ways. `changedByTarget` and
 * `changedBySource` are the names of the fields and items that each file changed.
 */
export const findDependentValueConflicts = (
  changedByTarget: FieldNames,
  changedBySource: FieldNames,
  readBothValues: ReadBothValues,
): DependentValues[] => [
  ...findStyleConflicts(changedByTarget, changedBySource, readBothValues),
  ...findBindingConflicts(changedByTarget, changedBySource, readBothValues),
  ...findComponentPropertyConflicts(changedByTarget, changedBySource, readBothValues),
]

const isChangedByBoth = (names: readonly string[], own: FieldNames, theirs: FieldNames) =>
  names.some((name) => own.has(name)) && names.some((name) => theirs.has(name))

// ---------------------------------------------------------------- styles

const styleIdOf = (value: unknown) => idText((value as { guid?: Id } | undefined)?.guid)

function findStyleConflicts(
  changedByTarget: FieldNames,
  changedBySource: FieldNames,
  readBothValues: ReadBothValues,
): DependentValues[] {
  return STYLE_SLOTS.flatMap((slot) => {
    const id = STYLE_SLOT[slot].field
    const covered: readonly string[] = FIELDS_BY_STYLE_SLOT[slot]
    const names = [id, ...covered].filter((name) => changedByTarget.has(name) || changedBySource.has(name))
    const [mine, other] = readBothValues(id).map(styleIdOf)
    if (mine === other || !isChangedByBoth(names, changedByTarget, changedBySource)) return []
    return [
      { names, told: covered.find((name) => changedByTarget.has(name) && changedBySource.has(name)) ?? id },
    ]
  })
}

// ---------------------------------------------------------------- bindings

/**
 * For bindings that set only a part of a field: functions that read this part. For example, a bound width doesn't
 * affect the height.
 */
const BOUND_PART_READERS: Readonly<Partial<Record<VariableField, (value: NodeChange) => unknown>>> = {
  // compares only the characters, because formatting doesn't conflict with a binding
  TEXT_DATA: ({ textData }) => textData?.characters,
  WIDTH: ({ size }) => size?.x,
  HEIGHT: ({ size }) => size?.y,
  MIN_WIDTH: ({ minSize }) => minSize?.value?.x,
  MIN_HEIGHT: ({ minSize }) => minSize?.value?.y,
  MAX_WIDTH: ({ maxSize }) => maxSize?.value?.x,
  MAX_HEIGHT: ({ maxSize }) => maxSize?.value?.y,
  FONT_FAMILY: ({ fontName }) => fontName?.family,
  FONT_STYLE: ({ fontName }) => fontName?.style,
  X_POSITION: ({ transform }) => transform?.m02,
  Y_POSITION: ({ transform }) => transform?.m12,
  ROTATION: ({ transform }) => transform && Math.atan2(transform.m10, transform.m00),
}

/** All bindings, with the names of the fields and items that each of them sets. */
const BOUND_FIELDS = Object.entries(FIELDS_BY_PROPERTY).map(([bound, fields]) => ({
  binding: joinKeys('parameterConsumptionMap', bound),
  fields: fields.map((name) => (name === 'symbolData' ? joinKeys(name, 'symbolID') : name)),
  part: BOUND_PART_READERS[bound as VariableField],
}))

function findBindingConflicts(
  changedByTarget: FieldNames,
  changedBySource: FieldNames,
  readBothValues: ReadBothValues,
): DependentValues[] {
  return BOUND_FIELDS.flatMap(({ binding, fields, part }) => {
    if (
      (!changedByTarget.has(binding) && !changedBySource.has(binding)) ||
      deepEqual(...readBothValues(binding))
    )
      return []
    const changed = fields.filter((name) => changedByTarget.has(name) || changedBySource.has(name))
    const names = [binding, ...changed]
    if (!isChangedByBoth(names, changedByTarget, changedBySource)) return []
    const different = changed.filter((name) => {
      const [mine, other] = readBothValues(name)
      return part ? part({ [name]: mine }) !== part({ [name]: other }) : !deepEqual(mine, other)
    })
    if (different.length === 0) return []
    return [
      {
        names,
        told:
          different.find((name) => changedByTarget.has(name) && changedBySource.has(name)) ?? different[0]!,
      },
    ]
  })
}

/**
 * Matches the keys of two items that depend on each other: the text of a component property, and `rest`, which contains
 * the variable that replaces this text. Values that instances set for such a property have the same items.
 */
const COMPONENT_PROPERTY_TEXT = /^(componentProp(?:Defs|Assignments)#[^#]*#)(?:text|rest)$/

const variableOf = (rest: unknown) => (rest as { varValue?: unknown } | undefined)?.varValue

function findComponentPropertyConflicts(
  changedByTarget: FieldNames,
  changedBySource: FieldNames,
  readBothValues: ReadBothValues,
): DependentValues[] {
  const properties = new Set(
    [...changedByTarget, ...changedBySource].flatMap((name) => COMPONENT_PROPERTY_TEXT.exec(name)?.[1] ?? []),
  )
  return [...properties].flatMap((property) => {
    const [text, rest] = [`${property}text`, `${property}rest`]
    const names = [text, rest]
    if (!isChangedByBoth(names, changedByTarget, changedBySource)) return []
    if (
      deepEqual(...readBothValues(text)) ||
      deepEqual(...(readBothValues(rest).map(variableOf) as [unknown, unknown]))
    )
      return []
    return [{ names, told: text }]
  })
}
