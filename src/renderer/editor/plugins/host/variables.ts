import { OK, type VariableCollectionInfo, type VariableInfo } from '../../../../../engine/index.ts'
import { LARGEST } from '../../../../shared/document/largest.ts'
import { BINDABLE } from '../../../../shared/variables/bindable.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import { checkWrite, mustNode } from './nodes.ts'

const NAMES = new Map<string, string>(Object.entries(BINDABLE).map(([name, field]) => [field, name]))
export const fieldName = (field: string): string => NAMES.get(field) ?? field

export function bindVariable(it: PluginContext, id: string, name: string, variable: unknown): void {
  mustNode(it, id, [])
  const target = Object.hasOwn(BINDABLE, name) ? BINDABLE[name as keyof typeof BINDABLE] : undefined
  if (!target) return refuse(`setBoundVariable: ${name} can't be bound`)
  it.write()
  const { engine } = it.ed
  const refs = [id]
  const bound = () => engine.boundVariables(id).some((each) => each.target === target)
  if (variable == null && !bound()) return
  const status =
    variable == null
      ? engine.command('DETACH_VARIABLE', { refs, target })
      : engine.command('BIND_VARIABLE', { refs, target, variable: String(variable) })
  if (status !== OK) refuse(`setBoundVariable: ${name} can't be bound here (status ${status})`)
}

export function setMode(it: PluginContext, id: string, collection: unknown, mode: unknown): void {
  const isPage = mustNode(it, id, []).type === 'CANVAS'
  it.write()
  const where = isPage ? { page: id } : { refs: [id] }
  const args = { ...where, collection: String(collection), mode: String(mode ?? '') }
  checkWrite(it.ed.engine.command('SET_VARIABLE_MODE', args), 'explicitVariableModes')
}

// ---------------------------------------------------------------- variables

/** Types of variables that plugins can create. Variables of other types aren't listed for them. */
const TYPES: readonly unknown[] = ['BOOLEAN', 'FLOAT', 'STRING', 'COLOR']

const variableOf = (it: PluginContext, id: string): VariableInfo =>
  it.ed.engine.variable(id) ?? refuse(`The variable ${id} does not exist`)

const toApi = (value: unknown) =>
  isObject(value) && typeof value.alias === 'string' ? { type: 'VARIABLE_ALIAS', id: value.alias } : value

export function variableGet(it: PluginContext, id: string, name: string): unknown {
  const variable = variableOf(it, id)
  if (name === 'variableCollectionId') return variable.collectionId
  if (name !== 'valuesByMode') return Object.hasOwn(variable, name) ? variable[name] : null
  const values = Object.entries(variable.valuesByMode as Record<string, unknown>)
  return Object.fromEntries(values.map(([mode, value]) => [mode, toApi(value)]))
}

export function variableSet(it: PluginContext, id: string, name: string, value: unknown): void {
  it.write()
  const { engine } = it.ed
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

export function variableSetValue(it: PluginContext, variable: string, mode: string, given: unknown): void {
  const alias = isObject(given) && given.type === 'VARIABLE_ALIAS' ? { alias: given.id } : null
  // a colour without an alpha is opaque
  const value = alias ?? (isObject(given) && 'r' in given ? { a: 1, ...given } : given)
  // layers that are bound to the variable couldn't store a larger number
  if (typeof value === 'number' && !(Math.abs(value) <= LARGEST))
    refuse(`setValueForMode: Numbers must be between ${-LARGEST} and ${LARGEST}`)
  it.write()
  const status = it.ed.engine.command('SET_VARIABLE_VALUE', { variable, mode, value })
  if (status !== OK) refuse(`setValueForMode: the value was refused (status ${status})`)
}

export function createVariable(it: PluginContext, name: unknown, collection: unknown, type: unknown) {
  const id = isObject(collection) ? collection.id : collection
  if (typeof id !== 'string') refuse('createVariable: expected a collection')
  if (!TYPES.includes(type)) refuse(`createVariable: invalid type ${String(type)}`)
  it.write()
  const args = { collection: id, type, name: String(name) }
  const { status, created } = it.ed.engine.runCommand('CREATE_VARIABLE', args)
  return { id: created[0] ?? refuse(`Couldn't create the variable (status ${status})`) }
}

export function removeVariable(it: PluginContext, id: string): void {
  variableOf(it, id)
  it.write()
  checkWrite(it.ed.engine.command('DELETE_VARIABLES', { variables: [id] }), 'variable')
}

export const localVariables = (it: PluginContext, type: unknown): { id: string }[] =>
  it.ed.engine
    .variables()
    .filter(({ resolvedType }) => (type == null ? TYPES.includes(resolvedType) : resolvedType === type))
    .map(({ id }) => ({ id }))

// ---------------------------------------------------------------- collections

const collectionOf = (it: PluginContext, id: string): VariableCollectionInfo =>
  it.ed.engine.variableCollections({ includeRemote: true }).find((each) => each.id === id) ??
  refuse(`The variable collection ${id} does not exist`)

export const localCollections = (it: PluginContext): { id: string }[] =>
  it.ed.engine.variableCollections().map(({ id }) => ({ id }))

export function collectionGet(it: PluginContext, id: string, name: string): unknown {
  const collection = collectionOf(it, id)
  if (name === 'modes') return collection.modes.map(({ modeId, name: label }) => ({ modeId, name: label }))
  return Object.hasOwn(collection, name) ? collection[name] : null
}

export function collectionSet(it: PluginContext, id: string, name: string, value: unknown): void {
  if (name !== 'name') refuse(`Cannot assign to read only property '${name}' of VariableCollection`)
  it.write()
  const args = { collection: id, name: String(value) }
  checkWrite(it.ed.engine.command('RENAME_VARIABLE_COLLECTION', args), 'name')
}

export function createCollection(it: PluginContext, name: unknown): { id: string } {
  it.write()
  const { status, created } = it.ed.engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: String(name) })
  return { id: created[0] ?? refuse(`Couldn't create the collection (status ${status})`) }
}

export function removeCollection(it: PluginContext, id: string): void {
  collectionOf(it, id)
  it.write()
  checkWrite(it.ed.engine.command('DELETE_VARIABLE_COLLECTION', { collection: id }), 'variable')
}

/**
 * Adds, renames or removes a mode of a collection. An unknown `what` must not count as "remove", which would delete the
 * values of all variables in this mode.
 */
export function collectionMode(
  it: PluginContext,
  what: unknown,
  collection: string,
  first: unknown,
  second: unknown,
): string | null {
  const { engine } = it.ed
  it.write()
  const run = () => {
    switch (what) {
      case 'add':
        return engine.runCommand('ADD_VARIABLE_MODE', { collection, name: String(first ?? 'Mode') })
      case 'rename':
        return engine.runCommand('RENAME_VARIABLE_MODE', {
          collection,
          mode: String(first),
          name: String(second),
        })
      case 'remove':
        return engine.runCommand('DELETE_VARIABLE_MODE', { collection, mode: String(first) })
      default:
        return refuse(`Unknown change of a mode: ${String(what)}`)
    }
  }
  const { status, created } = run()
  if (status !== OK) refuse(`in ${String(what)}Mode: the collection refused (status ${status})`)
  return created[0] ?? null
}
