import type {
  VariableData,
  VariableDataMapEntry,
  VariableDataValues,
  VariableModeBySetMapEntry,
  VariableSetMode,
} from '../schema/index.ts'
import {
  type CollectionLike,
  createAliasData,
  idText,
  isVarType,
  type ModeRecord,
  parseVariableData,
  type VariableLike,
  type VariableValue,
} from './values.ts'

/**
 * Reads variable collections, variables and bindings from records. Both the stored form of records and the form that
 * pages use are accepted.
 */

export interface CollectionRecord<N = unknown> extends CollectionLike {
  id: string
  name: string
  modes: ModeRecord[]
  parentCollection?: CollectionRecord<N>
  overrides: Map<string, Map<string, VariableValue>>
  sortPosition: string
  /** Whether the collection is excluded from publishing. */
  hidden: boolean
  node: N
}

export interface VariableRecord<N = unknown> extends VariableLike {
  name: string
  values: Map<string, VariableValue>
  /** The properties for which the variable is offered. Null means all. */
  scopes: readonly string[] | null
  description: string
  codeSyntax: readonly { platform?: string; value?: string }[]
  hidden: boolean
  sortPosition: string
  node: N
}

interface AnyNode {
  guid?: unknown
  name?: string
  sortPosition?: string
  isPublishable?: boolean
  description?: string
}
interface CollectionNode extends AnyNode {
  variableSetModes?: readonly unknown[]
}
interface VariableNode extends AnyNode {
  variableSetID?: { guid?: unknown }
  variableResolvedType?: string
  variableDataValues?: { entries?: readonly unknown[] }
  variableScopes?: readonly string[]
  codeSyntax?: { entries?: readonly { platform?: string; value?: string }[] }
}

export const isHiddenName = (name: string) => name.startsWith('_') || name.startsWith('.')

/**
 * Sorts the modes of a collection by position. If two users add modes at the same moment, these may have the same
 * position and are sorted by id. This way, all clients have the same first mode, which is the default.
 */
export const sortModes = (stored: readonly VariableSetMode[] = []): VariableSetMode[] =>
  [...stored].sort((a, b) => {
    const [left, right] = [a.sortPosition ?? '', b.sortPosition ?? '']
    if (left !== right) return left < right ? -1 : 1
    const [one, other] = [idText(a.id) ?? '', idText(b.id) ?? '']
    // modes without positions are already in order
    return !left || one === other ? 0 : one < other ? -1 : 1
  })

export function toCollectionRecord<N extends CollectionNode>(node: N): CollectionRecord<N> {
  const stored = (node.variableSetModes ?? []) as readonly VariableSetMode[]
  const parent = stored.map((mode) => idText(mode.parentVariableSetId?.guid)).find(Boolean) ?? null
  const modes = sortModes(stored).map((mode): ModeRecord => {
    const parentMode = parent && idText(mode.parentModeId)
    return {
      id: idText(mode.id) ?? '',
      name: mode.name ?? '',
      sortPosition: mode.sortPosition ?? '',
      ...(parentMode && { parentMode }),
    }
  })
  const name = node.name ?? 'Collection'
  return {
    parent,
    overrides: new Map(),
    id: idText(node.guid) ?? '',
    name,
    modes,
    defaultMode: modes[0]?.id ?? '',
    sortPosition: node.sortPosition ?? '',
    hidden: node.isPublishable === false || isHiddenName(name),
    node,
  }
}

/** Returns a variable's values by mode id. Invalid values are left out. */
export function parseValuesByMode(
  stored: { entries?: readonly unknown[] } | undefined,
): Map<string, VariableValue> {
  const values = new Map<string, VariableValue>()
  for (const entry of (stored?.entries ?? []) as NonNullable<VariableDataValues['entries']>) {
    const mode = idText(entry.modeID)
    const value = parseVariableData(entry.variableData)
    if (mode && value) values.set(mode, value)
  }
  return values
}

export function toVariableRecord<N extends VariableNode>(node: N): VariableRecord<N> {
  const entries = (node.variableDataValues?.entries ?? []) as NonNullable<VariableDataValues['entries']>
  const type =
    node.variableResolvedType ?? entries.map((each) => each.variableData?.resolvedDataType).find(Boolean)
  return {
    id: idText(node.guid) ?? '',
    name: node.name ?? '',
    collection: idText(node.variableSetID?.guid) ?? '',
    type: isVarType(type) ? type : 'FLOAT',
    values: parseValuesByMode(node.variableDataValues),
    scopes: node.variableScopes ?? null,
    description: node.description ?? '',
    codeSyntax: node.codeSyntax?.entries ?? [],
    hidden: node.isPublishable === false,
    sortPosition: node.sortPosition ?? '',
    node,
  }
}

// ---------------------------------------------------------------- bindings of layers

interface LayerWithBindings {
  parameterConsumptionMap?: { entries?: readonly unknown[] }
}
const storedBindings = (node: LayerWithBindings) =>
  (node.parameterConsumptionMap?.entries ?? []) as readonly VariableDataMapEntry[]

/**
 * Returns the id of the variable in a binding. Null if the layer is bound to a component property or an expression
 * instead.
 */
export function variableIdOfBinding(data: VariableData | undefined): string | null {
  const { alias, expressionValue, fontStyleValue } = data?.value ?? {}
  if (alias) return idText(alias.guid)
  if (expressionValue?.expressionFunction === 'IS_TRUTHY')
    return idText(expressionValue.expressionArguments?.[0]?.value?.alias?.guid)
  return (
    idText(fontStyleValue?.asString?.value?.alias?.guid) ??
    idText(fontStyleValue?.asFloat?.value?.alias?.guid)
  )
}

/** Returns the ids of the variables that a layer is bound to, by property. */
export function boundVariableIds(node: LayerWithBindings): Map<string, string> {
  const found = new Map<string, string>()
  for (const { variableField, variableData } of storedBindings(node)) {
    const id = variableIdOfBinding(variableData)
    if (variableField && id) found.set(variableField, id)
  }
  return found
}

/**
 * Returns the data of a binding. Variables of any type can control a layer's visibility, so their value is converted to
 * true or false.
 */
function createBindingData(field: string, variable: { id: string; type: string }): VariableData {
  const alias = createAliasData(variable.type, variable.id)
  if (field !== 'VISIBLE') return alias
  return {
    dataType: 'EXPRESSION',
    resolvedDataType: 'BOOLEAN',
    value: { expressionValue: { expressionFunction: 'IS_TRUTHY', expressionArguments: [alias] } },
  }
}

/** Returns a layer's bindings after binding one property to another variable. Null removes the binding. */
export function updatedVariableBindings(
  node: LayerWithBindings,
  field: string,
  variable: { id: string; type: string } | null,
): { entries: VariableDataMapEntry[] } {
  const entries = storedBindings(node).filter((each) => each.variableField !== field)
  if (variable)
    entries.push({
      variableField: field as VariableDataMapEntry['variableField'],
      variableData: createBindingData(field, variable),
    })
  return { entries }
}

/** Returns the id of the variable that sets the colour of a paint or an effect. */
export const colorVariableId = (paint: { colorVar?: unknown } | undefined): string | null =>
  variableIdOfBinding(paint?.colorVar as VariableData | undefined)

// ---------------------------------------------------------------- variable modes that users choose for layers

interface LayerWithModes {
  variableModeBySetMap?: { entries?: readonly unknown[] }
}
const storedModeChoices = (node: LayerWithModes) =>
  (node.variableModeBySetMap?.entries ?? []) as readonly VariableModeBySetMapEntry[]

/**
 * Returns the collection for which a mode was chosen. For a collection that extends another one, the entry names both,
 * and the extending one is returned.
 */
const chosenCollection = (entry: VariableModeBySetMapEntry): string | null =>
  idText(entry.variableSetExtensionID?.guid) ?? idText(entry.variableSetID?.guid)

export function chosenModes(node: LayerWithModes): Map<string, string> {
  const found = new Map<string, string>()
  for (const entry of storedModeChoices(node)) {
    const [collection, mode] = [chosenCollection(entry), idText(entry.variableModeID)]
    if (collection && mode) found.set(collection, mode)
  }
  return found
}

/**
 * Returns the modes that are chosen for a layer after choosing one for a collection. Null removes the choice.
 * `baseCollectionId` is the collection that this one extends. Only the latest choice for either of them is kept.
 */
export function updatedModeChoices(
  node: LayerWithModes,
  collectionId: string,
  modeId: string | null,
  baseCollectionId?: string,
): { entries: VariableModeBySetMapEntry[] } {
  const root = baseCollectionId ?? collectionId
  const entries = storedModeChoices(node).filter(
    (entry) =>
      chosenCollection(entry) !== collectionId && !(modeId && idText(entry.variableSetID?.guid) === root),
  )
  if (modeId)
    entries.push({
      variableSetID: { guid: root },
      variableModeID: modeId,
      ...(baseCollectionId && { variableSetExtensionID: { guid: collectionId } }),
    } as unknown as VariableModeBySetMapEntry)
  return { entries }
}
