import type {
  VariableData,
  VariableDataMapEntry,
  VariableDataValues,
  VariableModeBySetMapEntry,
  VariableSetMode,
} from '../schema/index.ts'
import {
  aliasData,
  type CollectionLike,
  fromData,
  idText,
  isVarType,
  type ModeRecord,
  type VariableLike,
  type VariableValue,
} from './values.ts'

/** Collections, variables and bindings as readers want them, from records of either form. */

export interface CollectionRecord<N = unknown> extends CollectionLike {
  id: string
  name: string
  modes: ModeRecord[]
  parentCollection?: CollectionRecord<N>
  overrides: Map<string, Map<string, VariableValue>>
  sortPosition: string
  /** Not offered for publishing. */
  hidden: boolean
  node: N
}

export interface VariableRecord<N = unknown> extends VariableLike {
  name: string
  values: Map<string, VariableValue>
  /** null: every scope. */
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
 * A collection's modes in order. People who add or bring back modes at the same moment can give two of them one place:
 * then the ids decide, for everybody alike, since the first mode is the default.
 */
export const orderedModes = (stored: readonly VariableSetMode[] = []): VariableSetMode[] =>
  [...stored].sort((a, b) => {
    const [left, right] = [a.sortPosition ?? '', b.sortPosition ?? '']
    if (left !== right) return left < right ? -1 : 1
    const [one, other] = [idText(a.id) ?? '', idText(b.id) ?? '']
    // without places they stand in their order already
    return !left || one === other ? 0 : one < other ? -1 : 1
  })

export function readCollection<N extends CollectionNode>(node: N): CollectionRecord<N> {
  const stored = (node.variableSetModes ?? []) as readonly VariableSetMode[]
  const parent = stored.map((mode) => idText(mode.parentVariableSetId?.guid)).find(Boolean) ?? null
  const modes = orderedModes(stored).map((mode): ModeRecord => {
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

/** Mode id to value; what can't be read is left out. */
export function readValues(stored: { entries?: readonly unknown[] } | undefined): Map<string, VariableValue> {
  const values = new Map<string, VariableValue>()
  for (const entry of (stored?.entries ?? []) as NonNullable<VariableDataValues['entries']>) {
    const mode = idText(entry.modeID)
    const value = fromData(entry.variableData)
    if (mode && value) values.set(mode, value)
  }
  return values
}

export function readVariable<N extends VariableNode>(node: N): VariableRecord<N> {
  const entries = (node.variableDataValues?.entries ?? []) as NonNullable<VariableDataValues['entries']>
  const type =
    node.variableResolvedType ?? entries.map((each) => each.variableData?.resolvedDataType).find(Boolean)
  return {
    id: idText(node.guid) ?? '',
    name: node.name ?? '',
    collection: idText(node.variableSetID?.guid) ?? '',
    type: isVarType(type) ? type : 'FLOAT',
    values: readValues(node.variableDataValues),
    scopes: node.variableScopes ?? null,
    description: node.description ?? '',
    codeSyntax: node.codeSyntax?.entries ?? [],
    hidden: node.isPublishable === false,
    sortPosition: node.sortPosition ?? '',
    node,
  }
}

// ---------------------------------------------------------------- bindings of layers

interface Bound {
  parameterConsumptionMap?: { entries?: readonly unknown[] }
}
const bindingsOf = (node: Bound) =>
  (node.parameterConsumptionMap?.entries ?? []) as readonly VariableDataMapEntry[]

/** The variable behind a binding; null for properties and for real expressions. */
export function boundVariable(data: VariableData | undefined): string | null {
  const { alias, expressionValue, fontStyleValue } = data?.value ?? {}
  if (alias) return idText(alias.guid)
  if (expressionValue?.expressionFunction === 'IS_TRUTHY')
    return idText(expressionValue.expressionArguments?.[0]?.value?.alias?.guid)
  return (
    idText(fontStyleValue?.asString?.value?.alias?.guid) ??
    idText(fontStyleValue?.asFloat?.value?.alias?.guid)
  )
}

/** Bound field to variable id. */
export function variableBindings(node: Bound): Map<string, string> {
  const found = new Map<string, string>()
  for (const { variableField, variableData } of bindingsOf(node)) {
    const id = boundVariable(variableData)
    if (variableField && id) found.set(variableField, id)
  }
  return found
}

/** A visibility takes any value that counts as true. */
function bindingData(field: string, variable: { id: string; type: string }): VariableData {
  const alias = aliasData(variable.type, variable.id)
  if (field !== 'VISIBLE') return alias
  return {
    dataType: 'EXPRESSION',
    resolvedDataType: 'BOOLEAN',
    value: { expressionValue: { expressionFunction: 'IS_TRUTHY', expressionArguments: [alias] } },
  }
}

/** A layer's bindings with that of one field replaced; null unbinds it. */
export function withVariableBinding(
  node: Bound,
  field: string,
  variable: { id: string; type: string } | null,
): { entries: VariableDataMapEntry[] } {
  const entries = bindingsOf(node).filter((each) => each.variableField !== field)
  if (variable)
    entries.push({
      variableField: field as VariableDataMapEntry['variableField'],
      variableData: bindingData(field, variable),
    })
  return { entries }
}

/** The colour variable of a paint or an effect. */
export const paintVariable = (paint: { colorVar?: unknown } | undefined): string | null =>
  boundVariable(paint?.colorVar as VariableData | undefined)

// ---------------------------------------------------------------- modes that layers choose

interface Choosing {
  variableModeBySetMap?: { entries?: readonly unknown[] }
}
const choicesOf = (node: Choosing) =>
  (node.variableModeBySetMap?.entries ?? []) as readonly VariableModeBySetMapEntry[]

/** A choice made for an extension stands under the extension. */
const chosenCollection = (entry: VariableModeBySetMapEntry): string | null =>
  idText(entry.variableSetExtensionID?.guid) ?? idText(entry.variableSetID?.guid)

export function explicitModes(node: Choosing): Map<string, string> {
  const found = new Map<string, string>()
  for (const entry of choicesOf(node)) {
    const [collection, mode] = [chosenCollection(entry), idText(entry.variableModeID)]
    if (collection && mode) found.set(collection, mode)
  }
  return found
}

/**
 * The layer's choices with that of one collection set, or taken away for null. `base`: what an extension extends; of
 * those two the later choice counts.
 */
export function withExplicitMode(
  node: Choosing,
  collection: string,
  mode: string | null,
  base?: string,
): { entries: VariableModeBySetMapEntry[] } {
  const root = base ?? collection
  const entries = choicesOf(node).filter(
    (entry) =>
      chosenCollection(entry) !== collection && !(mode && idText(entry.variableSetID?.guid) === root),
  )
  if (mode)
    entries.push({
      variableSetID: { guid: root },
      variableModeID: mode,
      ...(base && { variableSetExtensionID: { guid: collection } }),
    } as unknown as VariableModeBySetMapEntry)
  return { entries }
}
