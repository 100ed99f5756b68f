import {
  DEFAULT_KEYFRAME_EASING,
  type Easing,
  easingFromData,
  easingToData,
  isEasing,
} from '../motion/easing.ts'
import type { Color, VariableData, VariableDataValues } from '../schema/index.ts'

export const VAR_TYPES = ['COLOR', 'FLOAT', 'STRING', 'BOOLEAN', 'EASING', 'TIMING'] as const
export type VarType = (typeof VAR_TYPES)[number]

export type Literal = Color | number | string | boolean | Easing
export type VariableValue = { kind: 'alias'; id: string } | { kind: 'literal'; value: Literal }

const DEFAULT_EASING_VALUE: Easing = Object.freeze({ type: 'EASE_OUT' })
const DEFAULT_TIMING_MS = 300
/** Maximum length of a chain of aliases, in which each variable refers to the next. Longer chains count as invalid. */
export const MAX_ALIAS_DEPTH = 32
/** Maximum length of a chain of collections, in which each one extends the next. */
export const MAX_EXTENSIONS = 16
export const VARIABLE_LIMITS = { modes: 50, modeName: 64, variables: 5000 } as const

/** The names for new variables of each type. */
export const VAR_TYPE_LABEL: Readonly<Record<VarType, string>> = {
  COLOR: 'Color',
  FLOAT: 'Number',
  STRING: 'String',
  BOOLEAN: 'Boolean',
  EASING: 'Easing',
  TIMING: 'Duration',
}

/** An id. Records contain ids as text in pages, and as numbers in the engine. */
export type Id = string | { sessionID: number; localID: number }
export type LooseRecord<T> = { [K in keyof T]?: unknown }

/** Returns an id as text, or null if there is none. */
export function idText(id: unknown): string | null {
  if (typeof id === 'string') return id || null
  const guid = id as { sessionID?: number; localID?: number } | null | undefined
  return guid && guid.sessionID !== undefined ? `${guid.sessionID}:${guid.localID}` : null
}

export function defaultLiteral(type: VarType): Literal {
  switch (type) {
    case 'COLOR':
      return { r: 1, g: 1, b: 1, a: 1 }
    case 'STRING':
      return ''
    case 'BOOLEAN':
      return false
    case 'EASING':
      return DEFAULT_EASING_VALUE
    case 'TIMING':
      return DEFAULT_TIMING_MS
    default:
      return 0
  }
}

export const isVarType = (type: unknown): type is VarType => VAR_TYPES.includes(type as VarType)

/** Returns the data of an alias, which is a reference to a variable. Both bindings and variables can contain it. */
export function createAliasData(type: string, id: string): VariableData {
  return {
    dataType: 'ALIAS',
    resolvedDataType: type,
    value: { alias: { guid: id } },
  } as unknown as VariableData
}

export function toVariableData(type: VarType, value: VariableValue): VariableData {
  if (value.kind === 'alias') return createAliasData(type, value.id)
  const literal = value.value
  switch (type) {
    case 'COLOR':
      return { dataType: type, resolvedDataType: type, value: { colorValue: literal as Color } }
    case 'STRING':
      return { dataType: type, resolvedDataType: type, value: { textValue: String(literal) } }
    case 'BOOLEAN':
      return { dataType: type, resolvedDataType: type, value: { boolValue: literal === true } }
    case 'EASING': {
      const easingValue = easingToData(isEasing(literal) ? literal : DEFAULT_EASING_VALUE)
      return { dataType: type, resolvedDataType: type, value: { easingValue } }
    }
    case 'TIMING':
      return {
        dataType: type,
        resolvedDataType: type,
        value: { floatValue: Math.max(0, finiteNumber(literal)) },
      }
    default:
      return { dataType: type, resolvedDataType: type, value: { floatValue: finiteNumber(literal) } }
  }
}

function finiteNumber(value: unknown): number {
  const n = Number(value)
  return Number.isFinite(n) ? n : 0
}

export function parseVariableData(data: LooseRecord<VariableData> | null | undefined): VariableValue | null {
  const value = data?.value as VariableData['value']
  if (!value) return null
  const alias = data!.dataType === 'ALIAS' && idText(value.alias?.guid)
  if (alias) return { kind: 'alias', id: alias }
  const literal = literalOf(data as VariableData)
  return literal === null ? null : { kind: 'literal', value: literal }
}

function literalOf({ dataType, value }: VariableData): Literal | null {
  if (value!.easingValue || dataType === 'EASING') return easingFromData(value!.easingValue)
  if (value!.colorValue) return value!.colorValue
  if (typeof value!.floatValue === 'number') return Number.isFinite(value!.floatValue) ? value!.floatValue : 0
  if (typeof value!.textValue === 'string') return value!.textValue
  if (typeof value!.boolValue === 'boolean') return value!.boolValue
  if (dataType === 'FLOAT' || dataType === 'TIMING') return 0
  if (dataType === 'BOOLEAN') return false
  return dataType === 'STRING' ? '' : null
}

export interface ModeRecord {
  id: string
  name: string
  sortPosition: string
  /**
   * Only set if the collection extends another one. This is the mode of the other collection from which all values are
   * taken that this mode doesn't override.
   */
  parentMode?: string
}

/** The data of a collection that is needed to determine values. */
export interface CollectionLike {
  parent: string | null
  parentCollection?: CollectionLike
  modes: readonly ModeRecord[]
  defaultMode: string
  overrides: ReadonlyMap<string, ReadonlyMap<string, VariableValue>>
}
/** The data of a variable that is needed to determine its value. */
export interface VariableLike {
  id: string
  collection: string
  type: VarType
  values: ReadonlyMap<string, VariableValue>
}

/**
 * Returns a variable's value in a mode. `modeCollection` is the collection to which the mode belongs. This is the
 * variable's collection, or a collection that extends it.
 */
export function valueInMode(
  variable: VariableLike,
  modeId: string,
  modeCollection: CollectionLike | undefined,
): VariableValue {
  let collection = modeCollection
  let at = modeId
  for (let i = 0; i < MAX_EXTENSIONS && collection?.parent && collection.parentCollection; i++) {
    const own = collection.overrides.get(variable.id)?.get(at)
    if (own) return own
    at = collection.modes.find(({ id }) => id === at)?.parentMode ?? collection.parentCollection.defaultMode
    collection = collection.parentCollection
  }
  const { values } = variable
  return (
    values.get(at) ??
    (collection && values.get(collection.defaultMode)) ??
    values.values().next().value ?? { kind: 'literal', value: defaultLiteral(variable.type) }
  )
}

export interface VariableLookup<
  V extends VariableLike = VariableLike,
  C extends CollectionLike = CollectionLike,
> {
  variable(id: string): V | undefined
  collection(id: string): C | undefined
}

/**
 * Returns the value of a variable, following aliases to other variables. Null if a variable is missing or the aliases
 * form a cycle.
 */
export function resolveVariable(
  id: string,
  lookup: VariableLookup,
  modeOf?: (collection: string) => string | undefined,
): Literal | null {
  const seen = new Set<string>()
  let at = id
  for (let depth = 0; depth <= MAX_ALIAS_DEPTH; depth++) {
    if (seen.has(at)) return null
    seen.add(at)
    const variable = lookup.variable(at)
    if (!variable) return null
    const collection = lookup.collection(variable.collection)
    const value = valueInMode(
      variable,
      modeOf?.(variable.collection) ?? collection?.defaultMode ?? '',
      collection,
    )
    if (value.kind === 'literal') return value.value
    at = value.id
  }
  return null
}

/** Whether an alias from one variable to another would create a cycle, in any mode. */
export function wouldCreateAliasCycle(variableId: string, targetId: string, lookup: VariableLookup): boolean {
  const seen = new Set<string>()
  const open = [targetId]
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (id === variableId) return true
    if (seen.has(id)) continue
    seen.add(id)
    for (const value of lookup.variable(id)?.values.values() ?? [])
      if (value.kind === 'alias') open.push(value.id)
  }
  return false
}

/** Returns a variable's values with the one for this mode replaced. */
export function withValueInMode(
  values: LooseRecord<VariableDataValues> | undefined,
  type: VarType,
  modeId: string,
  value: VariableValue,
): VariableDataValues {
  const entries = (values?.entries as VariableDataValues['entries']) ?? []
  const entry = {
    modeID: modeId,
    variableData: toVariableData(type, value),
  } as unknown as (typeof entries)[number]
  const at = entries.findIndex((each) => idText(each.modeID) === modeId)
  return { entries: at < 0 ? [...entries, entry] : entries.with(at, entry) }
}

export { DEFAULT_KEYFRAME_EASING }
