/*
 * Implements the agent tools that create a variable, set its values per mode, and edit or delete
 * it. Each tool looks up its variable or collection first, then sends engine commands through
 * `runEngineCommandOrThrow` inside `env.write`. Values go through `parseVariableValue`, which
 * checks aliases and literals before the engine gets them. Creating and editing share
 * `editVariableFields` for the optional fields. Apart from deletion, replies come from
 * `describeVariable`, which reads the variable back from the engine after the change.
 */
import type { VariableCollectionInfo, VariableInfo } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { parseColorValue } from '../../../../../shared/design/tool-colors.ts'
import { MAX_EXACT_NUMBER } from '../../../../../shared/document/max-exact-number.ts'
import { isObject } from '../../../../../shared/json.ts'
import { MODEL } from '../../../../../shared/schema/index.ts'
import { truncateText } from '../../../../../shared/text/truncate.ts'
import { normalizeLayerId, rejectCall, type ToolEnv } from '../../calls/tool-env.ts'
import { formatVariableValue } from '../reading/variables.ts'
import { runEngineCommandOrThrow } from '../run-engine.ts'
import { requireCollection, requireModeId } from './collections.ts'

type Args = Readonly<Record<string, unknown>>

/** Types of variables that agents can create. Those for durations and easing curves belong to animations. */
export const VARIABLE_TYPES: readonly string[] = ['COLOR', 'FLOAT', 'STRING', 'BOOLEAN']

const requireVariable = ({ ed }: ToolEnv, id: unknown): VariableInfo =>
  ed.engine.variable(normalizeLayerId(id)) ??
  rejectCall(`No variable ${normalizeLayerId(id) || '(none given)'}.`)

/**
 * Values are keyed by mode name, as agents see modes, while the engine keys them by mode id. A
 * given collection decides both where the variable is looked up and which modes are shown, so the
 * two always belong together.
 */
function describeVariable(env: ToolEnv, id: string, collectionToShow?: VariableCollectionInfo) {
  const { engine } = env.ed
  const variable = collectionToShow
    ? engine.variables(collectionToShow.id, { includeRemote: true }).find((each) => each.id === id)
    : engine.variable(id)
  // The change is already made when this is called, so a variable that can't be read back gives
  // null in the reply instead of an error.
  if (!variable) return null
  const collection = collectionToShow ?? requireCollection(env, variable.variableCollectionId)
  const values = variable.valuesByMode as Record<string, unknown>
  return {
    id,
    name: variable.name,
    type: variable.resolvedType,
    collection: collection.name,
    values: Object.fromEntries(
      collection.modes.map(({ modeId, name }) => [name, formatVariableValue(values[modeId]) ?? null]),
    ),
  }
}

/**
 * Any object with a `type` counts as an alias, except for easing variables, whose own values may
 * have a `type`. For those, only `alias` or the exact type `VARIABLE_ALIAS` marks one.
 */
const isAlias = (type: unknown, value: unknown): value is Record<string, unknown> =>
  isObject(value) &&
  ('alias' in value || value.type === 'VARIABLE_ALIAS' || ('type' in value && type !== 'EASING'))

/** Converts an agent's value into the form that the document stores. Throws if it doesn't suit the variable's type. */
function parseVariableValue({ ed }: ToolEnv, type: unknown, value: unknown): unknown {
  if (isAlias(type, value)) {
    // Agents may write `{alias: id}` or the stored form with `id`. If both are there, `alias` wins
    // unless it is null.
    const id = normalizeLayerId(value.alias ?? value.id)
    if (!ed.engine.variable(id)) rejectCall(`alias: no variable ${id}`)
    return { type: 'VARIABLE_ALIAS', id }
  }
  // `JSON.stringify` returns undefined for a missing value, hence "nothing". The limit of 200
  // keeps a huge value from filling the message.
  const expected = (what: string) =>
    rejectCall(`value: ${what} (got ${truncateText(JSON.stringify(value) ?? 'nothing', 200)})`)
  switch (type) {
    case 'COLOR':
      return parseColorValue(value) ?? expected('a colour "#RRGGBB(AA)"')
    // NaN fails the comparison, so it is rejected along with numbers that are too large.
    case 'FLOAT':
      // Layers can't store larger numbers exactly, so reject them here.
      return typeof value === 'number' && Math.abs(value) <= MAX_EXACT_NUMBER ? value : expected('a number')
    case 'STRING':
      return typeof value === 'string' ? value : expected('a string')
    case 'BOOLEAN':
      return typeof value === 'boolean' ? value : expected('true or false')
  }
  // Reached only for existing variables of other types, since new ones are limited to
  // `VARIABLE_TYPES`. Their values go to the engine unchanged.
  return value
}

/**
 * Returns the exact name of an enumeration's value, ignoring upper and lower case. Throws for unknown names, because
 * the file couldn't be saved with them.
 */
function requireEnumName(enumName: string, path: string, value: unknown): string {
  const names = [...MODEL.definition(enumName).byName.keys()]
  const asked = String(value).toUpperCase()
  return (
    names.find((name) => name.toUpperCase() === asked) ??
    rejectCall(`${path}: one of ${names.join(', ')} (got ${JSON.stringify(value)})`)
  )
}

/**
 * Runs inside the caller's `env.write`. Each field is changed only if the call gives it with the
 * expected type, so the others keep their values.
 */
function editVariableFields(env: ToolEnv, variableId: string, args: Args) {
  const { description, scopes, hiddenFromPublishing, codeSyntax } = args
  if (typeof description === 'string')
    runEngineCommandOrThrow(env, 'SET_VARIABLE_DESCRIPTION', { variable: variableId, description })
  // An empty list is sent too. All names are resolved before the command is run, so one unknown
  // scope stops the whole change of scopes.
  if (Array.isArray(scopes))
    runEngineCommandOrThrow(env, 'SET_VARIABLE_SCOPES', {
      variables: [variableId],
      scopes: scopes.map((scope) => requireEnumName('VariableScope', 'scopes', scope)),
    })
  if (typeof hiddenFromPublishing === 'boolean')
    runEngineCommandOrThrow(env, 'SET_VARIABLE_HIDDEN', {
      variables: [variableId],
      hidden: hiddenFromPublishing,
    })
  if (isObject(codeSyntax))
    for (const [key, value] of Object.entries(codeSyntax)) {
      const platform = requireEnumName('CodeSyntaxPlatform', 'codeSyntax', key)
      // Null is sent as empty text, not as the word "null".
      runEngineCommandOrThrow(env, 'SET_VARIABLE_CODE_SYNTAX', {
        variable: variableId,
        platform,
        value: String(value ?? ''),
      })
    }
}

/**
 * The collection, the type and the mode names are checked before `env.write`, so a mistake in them
 * is reported before anything is created.
 */
export function createVariableTool(env: ToolEnv, args: Args): ToolResult {
  const collection = requireCollection(env, args.collectionId)
  const type = String(args.type ?? '').toUpperCase()
  if (!VARIABLE_TYPES.includes(type)) rejectCall(`type: ${VARIABLE_TYPES.join(', ')}`)
  const name = typeof args.name === 'string' ? args.name.trim() : ''
  // The map is keyed by mode id. If two keys resolve to the same mode, the later value wins.
  const values = new Map(
    Object.entries(isObject(args.values) ? args.values : {}).map(([mode, value]) => [
      requireModeId(collection, mode),
      value,
    ]),
  )
  // `value` fills only the modes that `values` leaves out. With modes Light and Dark, `values:
  // {Light: 1}` and `value: 2` give Light 1 and Dark 2.
  if (args.value !== undefined)
    for (const { modeId } of collection.modes) if (!values.has(modeId)) values.set(modeId, args.value)
  const id = env.write('Create variable', () => {
    const given = { collection: collection.id, type, ...(name && { name }) }
    const [variable] = runEngineCommandOrThrow(env, 'CREATE_VARIABLE', given)
    if (!variable) return rejectCall("The variable wasn't created.")
    for (const [mode, value] of values)
      runEngineCommandOrThrow(env, 'SET_VARIABLE_VALUE', {
        variable,
        mode,
        value: parseVariableValue(env, type, value),
      })
    editVariableFields(env, variable, args)
    return variable
  })
  return createTextResult({ variable: describeVariable(env, id) })
}

/**
 * Returns the collection in which to set a variable's values. This is the requested collection if it contains the
 * variable, or else the variable's own.
 */
function findValueCollection(env: ToolEnv, { id, variableCollectionId }: VariableInfo, requestedId: unknown) {
  const collections = env.ed.engine.variableCollections({ includeRemote: true })
  const holds = ({ variableIds }: VariableCollectionInfo) => (variableIds as string[]).includes(id)
  return (
    collections.find((each) => each.id === normalizeLayerId(requestedId) && holds(each)) ??
    collections.find((each) => each.id === variableCollectionId) ??
    rejectCall(`No collection for ${id}.`)
  )
}

export function setVariableValueTool(env: ToolEnv, args: Args): ToolResult {
  const variable = requireVariable(env, args.variableId)
  const collection = findValueCollection(env, variable, args.collectionId)
  const single = args.mode == null ? null : { [String(args.mode)]: args.value }
  // `values` takes precedence over `mode` and `value` if a call gives both.
  const values = isObject(args.values) ? args.values : single
  if (!values) return rejectCall('Give values: {modeName: value} (or mode + value).')
  env.write('Edit variable', () => {
    for (const [name, value] of Object.entries(values))
      runEngineCommandOrThrow(env, 'SET_VARIABLE_VALUE', {
        variable: variable.id,
        mode: requireModeId(collection, name),
        value: parseVariableValue(env, variable.resolvedType, value),
      })
  })
  // Passes the collection used for writing, so that the reply shows the modes that were just set
  // even if it isn't the variable's own collection.
  return createTextResult({ variable: describeVariable(env, variable.id, collection) })
}

export function editVariableTool(env: ToolEnv, args: Args): ToolResult {
  const { id } = requireVariable(env, args.variableId)
  // Only a literal true deletes. The other arguments of such a call are ignored.
  if (args.delete === true) {
    env.write('Delete variable', () => runEngineCommandOrThrow(env, 'DELETE_VARIABLES', { variables: [id] }))
    return createTextResult({ deleted: id })
  }
  env.write('Edit variable', () => {
    if (typeof args.name === 'string')
      runEngineCommandOrThrow(env, 'RENAME_VARIABLE', { variable: id, name: args.name })
    editVariableFields(env, id, args)
  })
  return createTextResult({ variable: describeVariable(env, id) })
}
