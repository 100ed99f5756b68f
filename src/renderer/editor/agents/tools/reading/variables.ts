/*
 * Reads variables and styles and turns them into plain values for agents. The lookups by id and
 * the reading of bindings are shared with other readers. The tool either lists everything in the
 * file by collection and mode, or walks the layers inside the targets and collects the variables
 * bound there with their resolved values. Both ways format values with the same function, so
 * colours look alike.
 */
import type { StyleInfo, VariableInfo } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { colorToHex } from '../../../../../shared/design/tool-colors.ts'
import { isObject } from '../../../../../shared/json.ts'
import { namedOrSelectedLayerIds, type ToolEnv } from '../../calls/tool-env.ts'

type Engine = ToolEnv['ed']['engine']
const INCLUDE_LIBRARIES = { includeRemote: true }
/** Maximum number of layers whose variables are read in one tool call. */
const MAX_LAYERS = 2000

export const variablesById = (engine: Engine): Map<string, VariableInfo> =>
  new Map(engine.variables(null, INCLUDE_LIBRARIES).map((variable) => [variable.id, variable]))

export const stylesById = (engine: Engine): Map<string, StyleInfo> =>
  new Map(engine.styles(null, INCLUDE_LIBRARIES).map((style) => [style.id, style]))

/**
 * A layer whose bindings can't be read counts as having none, so one failure doesn't end a call
 * that covers many layers. Entries without a variable id are dropped.
 */
export function readVariableBindings(engine: Engine, layerId: string) {
  try {
    return engine.boundVariables(layerId).filter(({ variable }) => variable)
  } catch {
    return []
  }
}

/** Converts a variable's value for agents: colours become hex codes. */
export function formatVariableValue(value: unknown): unknown {
  // Unwraps nested objects until it reaches a colour or a plain value: a value of 4 inside an
  // object gives 4, and a colour inside one gives its hex code. Objects with neither shape are
  // returned unchanged.
  if (!isObject(value)) return value
  if ('r' in value && 'g' in value && 'b' in value) return colorToHex(value as never)
  return 'value' in value ? formatVariableValue(value.value) : value
}

/**
 * Runs the tool `get_variable_defs`, which returns the variables that layers use, or all variables and styles of the
 * file.
 */
export function getVariableDefs(env: ToolEnv, args: Record<string, unknown>): ToolResult {
  const { engine } = env.ed
  if (args.all === true) return createTextResult(describeAllVariablesAndStyles(engine))
  const targets = namedOrSelectedLayerIds(env, args)
  const names = variablesById(engine)
  const collections = new Map(engine.variableCollections(INCLUDE_LIBRARIES).map(({ id, name }) => [id, name]))
  // Asks for one layer more than the limit. If 2001 arrive, 2000 are used and the extra one shows
  // that the answer needs a note.
  const read = engine.readNodes(targets, { fields: [], subtree: true, limit: MAX_LAYERS + 1 })
  const layers = read.slice(0, MAX_LAYERS)
  const found = new Map<string, { id: string; value: unknown }>()
  // Remembers the name given to each variable id. Without it, a variable met on a second layer
  // would find its own name taken and be listed twice.
  const keys = new Map<string, string>()
  for (const { guid } of layers)
    for (const { variable: id, resolved } of readVariableBindings(engine, guid)) {
      let key = keys.get(id)
      if (key === undefined) {
        // A variable that isn't in the list uses its id as its name.
        const { name = id, collectionId } = (names.get(id) ?? {}) as Partial<VariableInfo> & {
          collectionId?: string
        }
        // Variables in different collections may have the same name, so add the collection's name or the variable's id.
        key = found.has(name) ? `${collections.get(collectionId ?? '') ?? id}/${name}` : name
        // If two variables called gap come from collections Mobile and Desktop, they become gap
        // and Desktop/gap. A third from another collection called Desktop also gets its id in
        // brackets.
        if (found.has(key)) key = `${key} (${id})`
        keys.set(id, key)
      }
      found.set(key, { id, value: formatVariableValue(resolved) })
    }
  const answer = createTextResult(
    found.size > 0
      ? Object.fromEntries(found)
      : "No variables are used here. Call with all: true for the file's variables and styles.",
  )
  if (read.length <= MAX_LAYERS) return answer
  const note = `Only the first ${MAX_LAYERS} layers were read: there may be more. Ask for the layers inside one by one.`
  return { content: [...answer.content, { type: 'text', text: note }] }
}

/**
 * Lists each collection with its modes and its variables, followed by the styles. The map of all
 * variables is needed because an alias may point to a variable in another collection.
 */
function describeAllVariablesAndStyles(engine: Engine) {
  const names = variablesById(engine)
  const collections = engine.variableCollections(INCLUDE_LIBRARIES).map(({ id, name, modes }) => ({
    id,
    name,
    modes: modes.map((mode) => ({ id: mode.modeId, name: mode.name })),
    variables: engine.variables(id, INCLUDE_LIBRARIES).map((variable) => {
      const raw = (variable.valuesByMode ?? {}) as Record<string, unknown>
      const resolved = (variable.resolvedValuesByMode ?? {}) as Record<string, unknown>
      const values: Record<string, unknown> = {}
      const aliases: Record<string, string> = {}
      for (const mode of modes) {
        const value = raw[mode.modeId]
        // Prefers the resolved value, so an alias shows what it finally stands for; the raw value
        // is used only if there is no resolved one.
        values[mode.name] = formatVariableValue(resolved[mode.modeId] ?? value)
        // Also names the variable that the raw value points to, so the agent sees both the link
        // and the result. If the target isn't known, its id is shown.
        if (isObject(value) && typeof value.alias === 'string')
          aliases[mode.name] = names.get(value.alias)?.name ?? value.alias
      }
      const { id: variableId, name: called, resolvedType: type } = variable
      return {
        id: variableId,
        name: called,
        type,
        values,
        ...(Object.keys(aliases).length > 0 && { aliases }),
      }
    }),
  }))
  const styles = engine
    .styles(null, INCLUDE_LIBRARIES)
    .map(({ id, name, styleType }) => ({ id, name, type: styleType }))
  return { collections, styles }
}
