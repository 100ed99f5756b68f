/*
 * Carries out what plugins do with variables, their collections and modes, and with the binding of
 * variables to nodes. Reads take records from the engine and reshape them; writes check their
 * arguments, call `context.write()`, send the engine a command and turn a status other than OK
 * into a refusal. Variables and collections go back to the plugin as an id alone, and their
 * properties are then read one by one with that id. Aliases have two shapes: `{ alias }` in the
 * engine and `{ type: 'VARIABLE_ALIAS', id }` for plugins.
 */
import { OK, type VariableCollectionInfo, type VariableInfo } from '../../../../../engine/index.ts'
import { MAX_EXACT_NUMBER } from '../../../../shared/document/max-exact-number.ts'
import { BINDABLE_PROPERTIES } from '../../../../shared/variables/bindable.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import { requireNode, throwIfRefused } from './nodes.ts'

/**
 * The bindable properties turned round, from the engine's field to the plugin's name. If two names
 * share a field, the later one is reported.
 */
const NAMES = new Map<string, string>(
  Object.entries(BINDABLE_PROPERTIES).map(([name, field]) => [field, name]),
)
export const apiFieldName = (field: string): string => NAMES.get(field) ?? field

/**
 * Binds a property of a node to a variable, or detaches it when `variableId` is null or undefined.
 * The property must be one of BINDABLE_PROPERTIES, and the engine may still refuse it for this
 * node.
 */
export function setBoundVariable(
  context: PluginContext,
  nodeId: string,
  propertyName: string,
  variableId: unknown,
): void {
  requireNode(context, nodeId, [])
  // The test for an own property keeps inherited names such as "constructor" from being taken for
  // bindable ones.
  const target = Object.hasOwn(BINDABLE_PROPERTIES, propertyName)
    ? BINDABLE_PROPERTIES[propertyName as keyof typeof BINDABLE_PROPERTIES]
    : undefined
  if (!target) return refuse(`setBoundVariable: ${propertyName} can't be bound`)
  context.write()
  const { engine } = context.ed
  const refs = [nodeId]
  // Searched for only when detaching. A property without a variable then ends the call quietly,
  // with no command sent.
  const bound = () => engine.boundVariables(nodeId).some((each) => each.target === target)
  if (variableId == null && !bound()) return
  const status =
    variableId == null
      ? engine.command('DETACH_VARIABLE', { refs, target })
      : engine.command('BIND_VARIABLE', { refs, target, variable: String(variableId) })
  if (status !== OK) refuse(`setBoundVariable: ${propertyName} can't be bound here (status ${status})`)
}

export function setNodeVariableMode(
  context: PluginContext,
  nodeId: string,
  collectionId: unknown,
  modeId: unknown,
): void {
  // A page is addressed by `page`, any other node by `refs`, so the type decides which argument
  // the command gets.
  const isPage = requireNode(context, nodeId, []).type === 'CANVAS'
  context.write()
  const where = isPage ? { page: nodeId } : { refs: [nodeId] }
  const args = { ...where, collection: String(collectionId), mode: String(modeId ?? '') }
  throwIfRefused(context.ed.engine.command('SET_VARIABLE_MODE', args), 'explicitVariableModes')
}

// ---------------------------------------------------------------- variables

/** Types of variables that plugins can create. Variables of other types aren't listed for them. */
const TYPES: readonly unknown[] = ['BOOLEAN', 'FLOAT', 'STRING', 'COLOR']

const requireVariable = (context: PluginContext, id: string): VariableInfo =>
  context.ed.engine.variable(id) ?? refuse(`The variable ${id} does not exist`)

/**
 * Turns `{ alias: '1:9' }` into `{ type: 'VARIABLE_ALIAS', id: '1:9' }` and passes numbers,
 * strings, booleans and colours through. `setVariableValue` does the reverse.
 */
const valueToApi = (value: unknown) =>
  isObject(value) && typeof value.alias === 'string' ? { type: 'VARIABLE_ALIAS', id: value.alias } : value

/**
 * Three cases need care: the collection's id has another name in the engine, the values of modes
 * may hold aliases to convert, and an unknown name gives null instead of an error.
 */
export function getVariableProperty(context: PluginContext, id: string, name: string): unknown {
  const variable = requireVariable(context, id)
  if (name === 'variableCollectionId') return variable.collectionId
  if (name !== 'valuesByMode') return Object.hasOwn(variable, name) ? variable[name] : null
  const values = Object.entries(variable.valuesByMode as Record<string, unknown>)
  return Object.fromEntries(values.map(([mode, value]) => [mode, valueToApi(value)]))
}

export function setVariableProperty(context: PluginContext, id: string, name: string, value: unknown): void {
  context.write()
  const { engine } = context.ed
  // Wrapped in a function so that each case can return its status directly, while the default
  // refuses before any command is sent. Names and descriptions become strings and the flag a
  // boolean, but scopes go to the engine as they came.
  const status = () => {
    switch (name) {
      case 'name':
        return engine.command('RENAME_VARIABLE', { variable: id, name: String(value) })
      case 'description':
        return engine.command('SET_VARIABLE_DESCRIPTION', { variable: id, description: String(value) })
      case 'hiddenFromPublishing':
        return engine.command('SET_VARIABLE_HIDDEN', { variables: [id], hidden: Boolean(value) })
      case 'scopes':
        return engine.command('SET_VARIABLE_SCOPES', { variables: [id], scopes: value })
      default:
        return refuse(`Cannot assign to read only property '${name}' of Variable`)
    }
  }
  const answer = status()
  if (answer !== OK) refuse(`in set_${name}: the variable refused (status ${answer})`)
}

/**
 * Sets the value of a variable in one mode. The size check is a negated comparison so that NaN is
 * refused along with Infinity and numbers that are too large. It runs before `context.write()`, so
 * a refused number never gets as far as a command.
 */
export function setVariableValue(
  context: PluginContext,
  variableId: string,
  modeId: string,
  apiValue: unknown,
): void {
  // An alias takes precedence over the treatment as a colour. For colours the given fields are
  // spread over `a: 1`, so `{ r, g, b }` becomes opaque while an alpha of 0.5 stays 0.5.
  const alias = isObject(apiValue) && apiValue.type === 'VARIABLE_ALIAS' ? { alias: apiValue.id } : null
  // a colour without an alpha is opaque
  const value = alias ?? (isObject(apiValue) && 'r' in apiValue ? { a: 1, ...apiValue } : apiValue)
  // refuse numbers that are too large for a layer's fields, because layers can be bound to this variable
  if (typeof value === 'number' && !(Math.abs(value) <= MAX_EXACT_NUMBER))
    refuse(`setValueForMode: Numbers must be between ${-MAX_EXACT_NUMBER} and ${MAX_EXACT_NUMBER}`)
  context.write()
  const status = context.ed.engine.command('SET_VARIABLE_VALUE', {
    variable: variableId,
    mode: modeId,
    value,
  })
  if (status !== OK) refuse(`setValueForMode: the value was refused (status ${status})`)
}

/**
 * Accepts the collection as an object with an id or as the id itself, and answers with the new
 * variable's id.
 */
export function createVariable(context: PluginContext, name: unknown, collection: unknown, type: unknown) {
  const id = isObject(collection) ? collection.id : collection
  if (typeof id !== 'string') refuse('createVariable: expected a collection')
  if (!TYPES.includes(type)) refuse(`createVariable: invalid type ${String(type)}`)
  context.write()
  const args = { collection: id, type, name: String(name) }
  // `runCommand` is used here because the caller needs the created id as well as the status.
  // Without an id the creation counts as failed, and the status goes into the message.
  const { status, created } = context.ed.engine.runCommand('CREATE_VARIABLE', args)
  return { id: created[0] ?? refuse(`Couldn't create the variable (status ${status})`) }
}

export function removeVariable(context: PluginContext, id: string): void {
  // Looked up first so that an unknown id is refused with a message that names it, before anything
  // is written.
  requireVariable(context, id)
  context.write()
  throwIfRefused(context.ed.engine.command('DELETE_VARIABLES', { variables: [id] }), 'variable')
}

/**
 * Without a type, variables of types outside TYPES are left out. With a type, the only test is
 * that it equals the variable's own.
 */
export const listLocalVariables = (context: PluginContext, type: unknown): { id: string }[] =>
  context.ed.engine
    .variables()
    .filter(({ resolvedType }) => (type == null ? TYPES.includes(resolvedType) : resolvedType === type))
    .map(({ id }) => ({ id }))

// ---------------------------------------------------------------- collections

const requireCollection = (context: PluginContext, id: string): VariableCollectionInfo =>
  context.ed.engine.variableCollections({ includeRemote: true }).find((each) => each.id === id) ??
  refuse(`The variable collection ${id} does not exist`)

/**
 * Asks without `includeRemote`, whereas `requireCollection` sets it, so a collection can be looked
 * up by its id without being in this list.
 */
export const localCollections = (context: PluginContext): { id: string }[] =>
  context.ed.engine.variableCollections().map(({ id }) => ({ id }))

export function getCollectionProperty(context: PluginContext, id: string, name: string): unknown {
  const collection = requireCollection(context, id)
  // Modes are copied with their id and name only, so further fields of the engine's records don't
  // reach plugins.
  if (name === 'modes') return collection.modes.map(({ modeId, name: label }) => ({ modeId, name: label }))
  return Object.hasOwn(collection, name) ? collection[name] : null
}

export function setCollectionProperty(
  context: PluginContext,
  id: string,
  name: string,
  value: unknown,
): void {
  // The name is the only property that can be written. Others are refused before
  // `context.write()`.
  if (name !== 'name') refuse(`Cannot assign to read only property '${name}' of VariableCollection`)
  context.write()
  const args = { collection: id, name: String(value) }
  throwIfRefused(context.ed.engine.command('RENAME_VARIABLE_COLLECTION', args), 'name')
}

export function createCollection(context: PluginContext, name: unknown): { id: string } {
  context.write()
  const { status, created } = context.ed.engine.runCommand('CREATE_VARIABLE_COLLECTION', {
    name: String(name),
  })
  return { id: created[0] ?? refuse(`Couldn't create the collection (status ${status})`) }
}

export function removeCollection(context: PluginContext, id: string): void {
  requireCollection(context, id)
  context.write()
  throwIfRefused(context.ed.engine.command('DELETE_VARIABLE_COLLECTION', { collection: id }), 'variable')
}

/**
 * Adds, renames or removes a mode of a collection. An unknown `action` must not count as "remove", which would delete
 * the values of all variables in this mode.
 */
export function editCollectionModes(
  context: PluginContext,
  action: unknown,
  collectionId: string,
  modeIdOrName: unknown,
  newName: unknown,
): string | null {
  // `modeIdOrName` depends on the action: for "add" it is the new mode's name, and "Mode" if
  // absent; for "rename" and "remove" it is the id of an existing mode. `newName` matters only for
  // "rename".
  const { engine } = context.ed
  context.write()
  const run = () => {
    switch (action) {
      case 'add':
        return engine.runCommand('ADD_VARIABLE_MODE', {
          collection: collectionId,
          name: String(modeIdOrName ?? 'Mode'),
        })
      case 'rename':
        return engine.runCommand('RENAME_VARIABLE_MODE', {
          collection: collectionId,
          mode: String(modeIdOrName),
          name: String(newName),
        })
      case 'remove':
        return engine.runCommand('DELETE_VARIABLE_MODE', {
          collection: collectionId,
          mode: String(modeIdOrName),
        })
      default:
        return refuse(`Unknown change of a mode: ${String(action)}`)
    }
  }
  const { status, created } = run()
  if (status !== OK) refuse(`in ${String(action)}Mode: the collection refused (status ${status})`)
  // The id of an added mode, which `addMode` hands to the plugin, or null if the command created
  // nothing.
  return created[0] ?? null
}
