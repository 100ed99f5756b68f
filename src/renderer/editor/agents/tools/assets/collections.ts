/*
 * Creates and edits variable collections for agents, and looks up collections and modes for the
 * tools. Both tools run their engine commands in a single write and then read the collection
 * again, so the result shows its state after the change. Edits are driven by the table `ACTIONS`,
 * which maps each action to one engine command and the arguments it needs.
 */
import type { CommandName, VariableCollectionInfo } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { normalizeLayerId, rejectCall, type ToolEnv } from '../../calls/tool-env.ts'
import { runEngineCommandOrThrow } from '../run-engine.ts'

type Args = Readonly<Record<string, unknown>>

/**
 * Returns undefined if there is no such collection, which the edit tool relies on after a
 * deletion.
 */
const findCollection = ({ ed }: ToolEnv, id: string) =>
  ed.engine.variableCollections({ includeRemote: true }).find((each) => each.id === id)

/**
 * Rejects the call if the collection doesn't exist, so callers can use the result without a check.
 */
export const requireCollection = (env: ToolEnv, id: unknown): VariableCollectionInfo =>
  findCollection(env, normalizeLayerId(id)) ??
  rejectCall(
    `No collection ${normalizeLayerId(id) || '(none given)'} (get_variable_defs with all: true lists them).`,
  )

/** Returns the id of a mode. Agents can pass either its id or its name. Rejects the call if there is no such mode. */
export function requireModeId({ name, modes }: VariableCollectionInfo, modeIdOrName: unknown): string {
  // Ids are compared across all modes before names, so a mode whose name equals another mode's id
  // can't take its place. Names must match exactly, including case, and the first of several equal
  // names wins.
  const found =
    modes.find(({ modeId }) => modeId === normalizeLayerId(modeIdOrName)) ??
    modes.find((each) => each.name === modeIdOrName)
  return (
    found?.modeId ??
    rejectCall(
      `mode: ${name} has no mode ${String(modeIdOrName ?? '(none given)')} (it has ${modes.map((each) => each.name).join(', ')})`,
    )
  )
}

const describeCollection = ({ id, name, modes, parentCollectionId }: VariableCollectionInfo) => ({
  id,
  name,
  modes: modes.map((mode) => ({ id: mode.modeId, name: mode.name })),
  ...(typeof parentCollectionId === 'string' && { extends: parentCollectionId }),
})

export function createCollectionTool(env: ToolEnv, args: Args): ToolResult {
  const name = typeof args.name === 'string' && args.name.trim() ? args.name.trim() : 'Collection'
  // `['Light', 'Dark']` gives "Light" as `first` and "Dark" in `others`. Without a list both are
  // empty, and the collection keeps the mode it was created with.
  const [first, ...others] = Array.isArray(args.modes) ? args.modes.map(String) : []
  const id = env.write('Create collection', () => {
    const [collection] = runEngineCommandOrThrow(env, 'CREATE_VARIABLE_COLLECTION', { name })
    if (!collection) return rejectCall("The collection wasn't created.")
    if (first !== undefined) {
      // A new collection already has one mode, so the first name goes to that mode. Adding it
      // instead would leave three modes for two names.
      const mode = requireCollection(env, collection).modes[0]!.modeId
      runEngineCommandOrThrow(env, 'RENAME_VARIABLE_MODE', { collection, mode, name: first })
    }
    // Added one after the other, so the modes keep the order of the list.
    for (const each of others) runEngineCommandOrThrow(env, 'ADD_VARIABLE_MODE', { collection, name: each })
    return collection
  })
  return createTextResult({ collection: describeCollection(requireCollection(env, id)) })
}

/**
 * For each action that agents can run on a collection: the engine's command, whether it needs a mode, and whether it
 * takes a name.
 */
const ACTIONS: Readonly<
  Record<string, { run: CommandName; mode?: true; name?: 'needed' | 'optional'; more?: object }>
> = {
  rename: { run: 'RENAME_VARIABLE_COLLECTION', name: 'needed' },
  delete: { run: 'DELETE_VARIABLE_COLLECTION' },
  add_mode: { run: 'ADD_VARIABLE_MODE', name: 'optional' },
  rename_mode: { run: 'RENAME_VARIABLE_MODE', mode: true, name: 'needed' },
  delete_mode: { run: 'DELETE_VARIABLE_MODE', mode: true },
  duplicate_mode: { run: 'DUPLICATE_VARIABLE_MODE', mode: true },
  set_default_mode: { run: 'MOVE_VARIABLE_MODE', mode: true, more: { index: 0 } },
  extend: { run: 'EXTEND_VARIABLE_COLLECTION', name: 'optional' },
  duplicate: { run: 'DUPLICATE_VARIABLE_COLLECTION' },
}

export function editCollectionTool(env: ToolEnv, args: Args): ToolResult {
  const collection = requireCollection(env, args.collectionId)
  const asked = String(args.action ?? '')
  // A plain lookup would also find inherited members such as `toString`, which aren't actions.
  const action = Object.hasOwn(ACTIONS, asked) ? ACTIONS[asked]! : null
  if (!action) return rejectCall(`action: ${Object.keys(ACTIONS).join(', ')}`)
  // An optional name is passed on only if the agent gave a string.
  const hasName = action.name === 'needed' || (action.name && typeof args.name === 'string')
  // `more` holds fixed arguments. For `set_default_mode` it is the index 0, as the first mode is
  // the default.
  const given = {
    collection: collection.id,
    ...(action.mode && { mode: requireModeId(collection, args.mode) }),
    ...(hasName && { name: String(args.name ?? '') }),
    ...action.more,
  }
  env.write('Edit collection', () => runEngineCommandOrThrow(env, action.run, given))
  // Doesn't use `requireCollection`, which would reject the call after a successful deletion.
  const now = findCollection(env, collection.id)
  // `collection` describes the one that was passed in. After `extend` or `duplicate`, the new
  // collection's id is found in `collections`.
  return createTextResult({
    collection: now ? describeCollection(now) : 'deleted',
    collections: env.ed.engine.variableCollections().map(({ id, name }) => ({ id, name })),
  })
}
