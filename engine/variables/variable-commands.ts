/*
 * Defines the commands that create, edit, group, move and delete variables, as a table from
 * command name to undo label, arguments and handler. A handler first looks up its nodes through
 * the `require...` helpers, which refuse the command if something is missing or locked, and then
 * writes through `engine.steps.write`. The asset registry supplies collections, modes and the
 * order of variables, while the nodes hold the stored fields. Groups have no node of their own: a
 * group is the part of a variable's name before the last slash, so group commands rename
 * variables. A value for a mode of an extended collection is stored in that extension, not in the
 * variable.
 */
import {
  type ArgumentValues,
  anything,
  flag,
  list,
  number,
  oneOf,
  optional,
  text,
} from '../../src/shared/calls/arguments.ts'
import type { CodeSyntaxPlatform, VariableScope } from '../../src/shared/schema/index.ts'
import {
  cleanVariableName,
  joinGroupName,
  nameAfterGroupRename,
  nextFreeName,
  splitName,
  withoutTrailingNumber,
} from '../../src/shared/variables/names.ts'
import {
  defaultLiteral,
  toVariableData,
  VAR_TYPE_LABEL,
  VAR_TYPES,
  VARIABLE_LIMITS,
  type VariableValue,
  withValueInMode,
} from '../../src/shared/variables/values.ts'
import { defineCommand } from '../commands/command.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import {
  allocateSortPositions,
  ensureInternalPage,
  internalPageOf,
  requireEditable,
  requireEditableCollection,
  setUndoLabel,
  stringsIn,
  variablesOf,
} from './asset-lists.ts'
import { assetRegistryOf, type Variable } from './asset-registry.ts'
import { fieldsForAssetCopy } from './collection-commands.ts'
import { parseVariableValue } from './parse-value.ts'
import { deleteOrSoftDeleteVariables } from './unused-variables.ts'

/**
 * Shared argument definitions, spread into the larger ones below, so a variable or collection is
 * passed under the same key in each command.
 */
const COLLECTION = { collection: text('its id') }
const VARIABLE = { variable: text('its id') }
const VARIABLES = { variables: list(text(), 'their ids') }
const GROUP = { ...COLLECTION, group: text('its path') }

/**
 * Returns the stored node together with the registry's view of it, which knows the collection the
 * variable belongs to.
 */
function requireEditableVariable(engine: EngineInstance, id: string): { node: DocNode; variable: Variable } {
  const node = requireEditable(engine, id, 'VARIABLE', 'The variable')
  return { node, variable: assetRegistryOf(engine.doc).variable(node.key)! }
}

/**
 * Ids that don't belong to a variable are dropped, but a variable that can't be edited refuses the
 * whole command. The result is never empty, and callers rely on that when they read its first
 * element.
 */
function requireEditableVariables(engine: EngineInstance, ids: readonly string[]): DocNode[] {
  const nodes = ids.flatMap((id) => {
    const node = engine.doc.node(id)
    return node?.rec.type === 'VARIABLE' ? [requireEditable(engine, id, 'VARIABLE', 'The variable')] : []
  })
  if (!nodes.length) engine.refuse({ code: 'not-found', name: 'The variable' })
  return nodes
}

const nameOf = (node: DocNode) => node.rec.name ?? ''
const setUndoLabelByCount = (engine: EngineInstance, count: number, one: string, more: string) =>
  setUndoLabel(engine, count > 1 ? more : one)

/**
 * Cleans the name and refuses it if nothing is left or if it contains a dot or a brace, so 'a.b'
 * is refused. A slash is allowed, since it separates groups. Callers must store the returned name,
 * not the one passed in.
 */
function requireValidName(engine: EngineInstance, name: string): string {
  const clean = cleanVariableName(name)
  if (!clean || /[.{}]/.test(clean)) engine.refuse({ code: 'name-invalid', name })
  return clean
}

/**
 * Returns a variable's name without superfluous spaces. Refuses the command if the name is invalid or already used in
 * the collection.
 */
function requireUniqueName(engine: EngineInstance, name: string, siblings: readonly DocNode[]): string {
  const clean = requireValidName(engine, name)
  // When a variable is renamed, `siblings` must not contain the variable itself, or its current
  // name would count as taken.
  if (siblings.some((node) => nameOf(node) === clean)) engine.refuse({ code: 'name-taken', name: clean })
  return clean
}

/** Like `requireUniqueName`, but for several new variables, whose names must also differ from each other. */
function requireUniqueNames(
  engine: EngineInstance,
  names: readonly string[],
  siblings: readonly DocNode[],
): string[] {
  // The set grows with each accepted name, so ['a', 'a'] is refused at the second name even if the
  // collection has no 'a' yet.
  const taken = new Set(siblings.map(nameOf))
  return names.map((name) => {
    const clean = requireValidName(engine, name)
    if (taken.has(clean)) engine.refuse({ code: 'name-taken', name: clean })
    taken.add(clean)
    return clean
  })
}

/**
 * If both `name` and `names` are given, `names` wins and `name` is ignored.
 */
const CREATE = {
  ...COLLECTION,
  type: oneOf(...VAR_TYPES),
  name: optional(text()),
  names: optional(list(text(), 'makes as many at once')),
  value: optional(anything('in every mode')),
}

function createVariables(
  engine: EngineInstance,
  { collection: id, type, name, names, value }: ArgumentValues<typeof CREATE>,
): string[] {
  const { node, collection } = requireEditableCollection(engine, id)
  // An extended collection takes its variables from its parent, so none can be created in it
  // directly.
  if (collection.parent) engine.refuse({ code: 'inherited', name: collection.name })
  const siblings = variablesOf(assetRegistryOf(engine.doc), node.key)
  // Counts the new variables before any of them exists, so a request that goes over the limit
  // creates nothing.
  if (siblings.length + (names?.length ?? 1) > VARIABLE_LIMITS.variables)
    engine.refuse({ code: 'limit', n: VARIABLE_LIMITS.variables })
  const labels = names
    ? requireUniqueNames(engine, names, siblings)
    : [
        name
          ? requireUniqueName(engine, name, siblings)
          : nextFreeName(VAR_TYPE_LABEL[type], siblings.map(nameOf)),
      ]
  // Only a missing value leads to the type's default; null goes to the parser like any other
  // value. Parsing happens before the first node is created.
  const first: VariableValue =
    value === undefined
      ? { kind: 'literal', value: defaultLiteral(type) }
      : parseVariableValue(engine, type, value)
  // Reserves one position per new variable after the existing ones, so several variables keep the
  // order of their names.
  const positions = allocateSortPositions(engine, siblings, siblings.length, labels.length)
  const home = ensureInternalPage(engine)
  // The variables become children of the internal page and are tied to their collection only by
  // `variableSetID`. Each mode of the collection gets an entry with the same value, so no mode
  // starts without one.
  return labels.map((label, index) => {
    const variable = engine.steps.write!.create(home, {
      type: 'VARIABLE',
      name: label,
      variableSetID: { guid: node.guid },
      variableResolvedType: type,
      variableDataValues: {
        entries: collection.modes.map((mode) => ({
          modeID: mode.id as never,
          variableData: toVariableData(type, first),
        })),
      },
      sortPosition: positions[index]!,
      visible: false,
    })
    return variable.key
  })
}

const SET_VALUE = { ...VARIABLE, mode: text('its id'), value: anything('a literal or {alias}') }

/**
 * Stores a value for one mode. The mode decides where it goes: a mode of the variable's own
 * collection changes the variable, and a mode of an extension changes or creates an override
 * there.
 */
function setVariableValue(
  engine: EngineInstance,
  { variable: id, mode, value }: ArgumentValues<typeof SET_VALUE>,
) {
  const registry = assetRegistryOf(engine.doc)
  const node = engine.doc.node(id)
  const variable = node && registry.variable(node.key)
  if (!node || !variable) engine.refuse({ code: 'not-found', name: 'The variable' })
  // A value of the wrong type, or an alias that leads back to this variable, is refused here
  // before anything is written.
  const given = parseVariableValue(engine, variable.type, value, variable)
  const write = engine.steps.write!
  if (registry.collection(variable.collection)?.modes.some((each) => each.id === mode)) {
    requireEditable(engine, id, 'VARIABLE', 'The variable')
    write.set(node, {
      variableDataValues: withValueInMode(node.rec.variableDataValues, variable.type, mode, given),
    })
    return
  }
  // The mode belongs to an extended collection. Store the value there, as an override of the variable
  const extension = internalPageOf(engine.doc)?.nodes.find(
    (each) =>
      each.type === 'VARIABLE_SET' &&
      registry.collection(each.key)?.modes.some((one) => one.id === mode) &&
      registry.collectionWithParents(each.key).some((one) => one.id === variable.collection),
  )
  // The search needs both conditions: the mode belongs to the extension, and the extension
  // descends from the variable's collection. A mode of an unrelated collection therefore ends
  // here.
  if (!extension) engine.refuse({ code: 'not-found', name: 'The mode' })
  // The extension has to be editable, not the variable, because the variable's node isn't touched
  // in this case.
  requireEditable(engine, extension.key, 'VARIABLE_SET', 'The collection')
  const known = overrideIn(extension, node)
  // Without an earlier override this starts from nothing, so the override holds just the modes
  // that were set. The others keep following the parent collection.
  const variableDataValues = withValueInMode(known?.rec.variableDataValues, variable.type, mode, given)
  if (known) write.set(known, { variableDataValues })
  else
    write.create(extension, {
      type: 'VARIABLE_OVERRIDE',
      name: nameOf(node),
      overriddenVariableId: { guid: node.guid },
      variableDataValues,
      visible: false,
    })
}

/**
 * Finds the extension's override of a variable. Overrides are children of the extension and refer
 * to their variable by guid, which is written as "session:local" here to compare it with the
 * node's key.
 */
const overrideIn = (extension: DocNode, { key }: DocNode) =>
  extension.nodes.find(({ rec }) => {
    const id = rec.overriddenVariableId?.guid
    return id && `${id.sessionID}:${id.localID}` === key
  })

const RESET = { ...COLLECTION, ...VARIABLES, mode: optional(text('its id; else in all')) }

/**
 * Removes overrides from an extended collection, for one mode or for all of them. The variables
 * then show the parent's values again.
 */
function resetOverrides(
  engine: EngineInstance,
  { collection: id, variables: chosen, mode }: ArgumentValues<typeof RESET>,
) {
  const { node } = requireEditableCollection(engine, id)
  setUndoLabelByCount(engine, chosen.length, 'Reset change', 'Reset changes')
  for (const each of chosen) {
    const variable = engine.doc.node(each)
    const override = variable && overrideIn(node, variable)
    // Variables without an override already follow the parent, so they are skipped instead of
    // refusing the command.
    if (!override) continue
    // Keeps the entries of the other modes. Without a `mode` the condition is false for each
    // entry, so nothing is kept. With overrides for light and dark, resetting light leaves the
    // dark entry.
    const entries = (override.rec.variableDataValues?.entries ?? []).filter(({ modeID }) => {
      return mode !== undefined && `${modeID?.sessionID}:${modeID?.localID}` !== mode
    })
    // An override without entries has no meaning, so its node is removed with the last entry.
    if (entries.length) engine.steps.write!.set(override, { variableDataValues: { entries } })
    else engine.steps.write!.remove(override)
  }
}

/**
 * Copies each variable to the place right after its source and returns the new ids in the order of
 * the sources. duplicateVariableGroup depends on that order.
 */
function duplicateVariables(
  engine: EngineInstance,
  { variables }: ArgumentValues<typeof VARIABLES>,
): string[] {
  const sources = requireEditableVariables(engine, variables)
  setUndoLabelByCount(engine, sources.length, 'Duplicate variable', 'Duplicate variables')
  const registry = assetRegistryOf(engine.doc)
  const held = variablesOf(registry, registry.variable(sources[0]!.key)!.collection).length
  if (held + sources.length > VARIABLE_LIMITS.variables)
    engine.refuse({ code: 'limit', n: VARIABLE_LIMITS.variables })
  engine.updateDerivedState()
  // Remembers the ordered variables and the used names of each collection. Both are updated by
  // hand after each copy, so the next copy takes the earlier ones into account.
  const collections = new Map<string, { siblings: DocNode[]; names: Set<string> }>()
  return sources.map((source) => {
    const { collection } = registry.variable(source.key)!
    let known = collections.get(collection)
    if (!known) {
      const siblings = [...variablesOf(registry, collection)]
      collections.set(collection, (known = { siblings, names: new Set(siblings.map(nameOf)) }))
    }
    const { siblings, names } = known
    const { group, leaf } = splitName(nameOf(source))
    // The copy stays in the group of its source. A number at the end of the source's name is
    // dropped first, so copying a numbered copy doesn't pile up numbers.
    const name = nextFreeName(joinGroupName(group, withoutTrailingNumber(leaf)), names)
    const at = siblings.indexOf(source) + 1
    // The source's fields come first so that the new name and position replace the copied ones.
    const copy = engine.steps.write!.create(ensureInternalPage(engine), {
      ...fieldsForAssetCopy(source.rec),
      name,
      sortPosition: allocateSortPositions(engine, siblings, at)[0]!,
    })
    // Keeps the list in its real order. With [a, b] copied together, the copy of a goes to index
    // 1, b moves to index 2, and its copy goes to index 3.
    siblings.splice(at, 0, copy)
    names.add(name)
    return copy.key
  })
}

const MOVE = { ...VARIABLES, index: number('among the others'), group: optional(text('its path')) }

/**
 * Places the variables together at `index`, in the order in which they were passed, and optionally
 * puts them into a group.
 */
function moveVariables(engine: EngineInstance, { variables, index, group }: ArgumentValues<typeof MOVE>) {
  const moving = requireEditableVariables(engine, variables)
  setUndoLabelByCount(engine, moving.length, 'Move variable', 'Move variables')
  const registry = assetRegistryOf(engine.doc)
  const collection = registry.variable(moving[0]!.key)!.collection
  // The index counts only the variables that stay. In [a, b, c, d], moving b and c to index 2
  // looks at [a, d] and gives [a, d, b, c].
  const others = variablesOf(registry, collection).filter((node) => !moving.includes(node))
  // A name clash refuses the command here, before any position is written. Without a `group` the
  // names stay as they are.
  if (group !== undefined) moveIntoGroup(engine, moving, group)
  const keys = allocateSortPositions(engine, others, index, moving.length)
  for (const [i, node] of moving.entries()) engine.steps.write!.set(node, { sortPosition: keys[i]! })
}

/** Moves variables into a group. Refuses the command if that would give two variables the same name. */
function moveIntoGroup(engine: EngineInstance, variables: readonly DocNode[], groupPath: string) {
  const registry = assetRegistryOf(engine.doc)
  const all = variablesOf(registry, registry.variable(variables[0]!.key)!.collection)
  const taken = new Set(all.filter((node) => !variables.includes(node)).map(nameOf))
  // Only the last part of a name survives the move: 'bg/primary' moved into 'text' becomes
  // 'text/primary'. The names are collected before the first write, so a refusal leaves no
  // variable renamed.
  const names = variables.map((node) => {
    const name = cleanVariableName(joinGroupName(groupPath, splitName(nameOf(node)).leaf))
    if (taken.has(name) && name !== nameOf(node)) engine.refuse({ code: 'name-taken', name })
    taken.add(name)
    return name
  })
  for (const [i, node] of variables.entries()) engine.steps.write!.set(node, { name: names[i]! })
}

const MAKE_GROUP = { ...VARIABLES, name: text() }

/**
 * The new group is made inside the group of the first chosen variable, and the others join it
 * there. Grouping 'bg/a' and 'text/b' as 'new' gives 'bg/new/a' and 'bg/new/b'.
 */
function groupVariables(engine: EngineInstance, { variables, name }: ArgumentValues<typeof MAKE_GROUP>) {
  const chosen = requireEditableVariables(engine, variables)
  moveIntoGroup(
    engine,
    chosen,
    joinGroupName(splitName(nameOf(chosen[0]!)).group, requireValidName(engine, name)),
  )
}

/**
 * Returns the variables of a group and its subgroups, and the collection's other variables. Refuses the command if the
 * group is empty.
 */
function requireVariablesInGroup(
  engine: EngineInstance,
  { collection: id, group: path }: ArgumentValues<typeof GROUP>,
) {
  const { node } = requireEditableCollection(engine, id)
  const all = variablesOf(assetRegistryOf(engine.doc), node.key)
  // The slash after the path is needed, as 'bg' would otherwise also match 'bgcolor/x'. A variable
  // named exactly like the group isn't part of it.
  const inside = all.filter((each) => nameOf(each).startsWith(`${path}/`))
  if (!inside.length) engine.refuse({ code: 'not-found', name: 'The group' })
  return { inside, others: all.filter((each) => !inside.includes(each)), path }
}

const RENAME_GROUP = { ...GROUP, name: text() }

function renameVariableGroup(engine: EngineInstance, args: ArgumentValues<typeof RENAME_GROUP>) {
  const { inside, others, path } = requireVariablesInGroup(engine, args)
  const clean = requireValidName(engine, args.name)
  // Only the last part of the path is replaced, so a nested group stays in its parent group.
  const to = joinGroupName(splitName(path).group, clean)
  // The new path must be free both as a variable and as a group, so two groups never merge by
  // renaming. Keeping the same path is always accepted, even if a variable outside has that name.
  if (to !== path && others.some((each) => nameOf(each) === to || nameOf(each).startsWith(`${to}/`)))
    engine.refuse({ code: 'name-taken', name: clean })
  for (const node of inside)
    engine.steps.write!.set(node, { name: nameAfterGroupRename(nameOf(node), path, to)! })
}

/**
 * First copies the variables inside their old group, then moves the copies to a new path by
 * renaming them.
 */
function duplicateVariableGroup(engine: EngineInstance, args: ArgumentValues<typeof GROUP>): string[] {
  const { inside, others, path } = requireVariablesInGroup(engine, args)
  const groups = [...inside, ...others].map((each) => splitName(nameOf(each)).group)
  const to = nextFreeName(withoutTrailingNumber(path), groups)
  const created = duplicateVariables(engine, { variables: inside.map(({ key }) => key) })
  // The copies come back in the order of `inside`, so the same index gives the original. The name
  // is built from the original, which drops any number that copying added: the copy of
  // 'bg/primary' ends in '/primary' again.
  for (const [i, id] of created.entries())
    engine.steps.write!.set(engine.doc.node(id)!, {
      name: nameAfterGroupRename(nameOf(inside[i]!), path, to)!,
    })
  // Has to come last, because duplicateVariables sets a label of its own.
  setUndoLabel(engine, 'Duplicate group')
  return created
}

/**
 * The keys are the names by which the engine is asked to run a command. The first argument of
 * defineCommand is the default undo label, which some handlers replace once they know how many
 * variables are affected.
 */
export const variableCommands: Record<string, Command> = {
  CREATE_VARIABLE: defineCommand('Create variable', CREATE, createVariables),
  RENAME_VARIABLE: defineCommand(
    'Rename variable',
    { ...VARIABLE, name: text() },
    (it, { variable: id, name }) => {
      const { node, variable } = requireEditableVariable(it, id)
      // Leaves out the variable itself, so it can keep its name or change only its spaces.
      const others = variablesOf(assetRegistryOf(it.doc), variable.collection).filter((each) => each !== node)
      it.steps.write!.set(node, { name: requireUniqueName(it, name, others) })
    },
  ),
  SET_VARIABLE_VALUE: defineCommand('Edit variable', SET_VALUE, setVariableValue),
  SET_VARIABLE_DESCRIPTION: defineCommand(
    'Edit variable',
    { ...VARIABLE, description: text() },
    (it, args) => {
      const { node } = requireEditableVariable(it, args.variable)
      // An empty text clears the field instead of storing an empty description.
      it.steps.write!.set(node, { description: args.description || undefined })
    },
  ),
  SET_VARIABLE_CODE_SYNTAX: defineCommand(
    'Edit variable',
    { ...VARIABLE, platform: text(), value: text('"" drops it') },
    (it, args) => {
      const { node } = requireEditableVariable(it, args.variable)
      const platform = args.platform as CodeSyntaxPlatform
      const { value } = args
      // Takes out the platform's old entry before adding the new one, so a platform has at most
      // one. A blank value adds nothing and thereby deletes the entry, and the field is cleared
      // when no entry is left.
      const entries = (node.rec.codeSyntax?.entries ?? []).filter((entry) => entry.platform !== platform)
      if (value.trim()) entries.push({ platform, value })
      it.steps.write!.set(node, { codeSyntax: entries.length ? { entries } : undefined })
    },
  ),
  SET_VARIABLE_SCOPES: defineCommand(
    'Edit variable',
    { ...VARIABLES, scopes: anything('a list; null is all') },
    (it, args) => {
      // Null clears the field, which stands for all scopes. An empty list is something else and is
      // stored as a list.
      const variableScopes = args.scopes === null ? undefined : (stringsIn(args.scopes) as VariableScope[])
      for (const node of requireEditableVariables(it, args.variables))
        it.steps.write!.set(node, { variableScopes })
    },
  ),
  SET_VARIABLE_HIDDEN: defineCommand(
    'Edit variable',
    { ...VARIABLES, hidden: flag('from publishing') },
    (it, args) => {
      // Stores false for hidden variables and clears the field otherwise, so true is never
      // written.
      for (const node of requireEditableVariables(it, args.variables))
        it.steps.write!.set(node, { isPublishable: args.hidden ? false : undefined })
    },
  ),
  DELETE_VARIABLES: defineCommand('Delete variable', VARIABLES, (it, { variables }) => {
    const nodes = requireEditableVariables(it, variables)
    setUndoLabelByCount(it, nodes.length, 'Delete variable', 'Delete variables')
    // Variables that are still in use are kept as deleted ones, so layers don't lose their values.
    // The others are removed.
    deleteOrSoftDeleteVariables(it, nodes)
  }),
  DUPLICATE_VARIABLES: defineCommand('Duplicate variable', VARIABLES, duplicateVariables),
  MOVE_VARIABLES: defineCommand('Move variable', MOVE, moveVariables),
  GROUP_VARIABLES: defineCommand('New group with selection', MAKE_GROUP, groupVariables),
  RENAME_VARIABLE_GROUP: defineCommand('Rename', RENAME_GROUP, renameVariableGroup),
  DELETE_VARIABLE_GROUP: defineCommand('Delete', GROUP, (it, args) => {
    // Subgroups go too, because `inside` is chosen by the start of the name.
    deleteOrSoftDeleteVariables(it, requireVariablesInGroup(it, args).inside)
  }),
  DUPLICATE_VARIABLE_GROUP: defineCommand('Duplicate group', GROUP, duplicateVariableGroup),
  UNGROUP_VARIABLES: defineCommand('Ungroup', GROUP, (it, args) => {
    const { inside, others, path } = requireVariablesInGroup(it, args)
    const parent = splitName(path).group
    // Holds only names outside the group at first. Each new name is added, so two freed variables
    // can't end up with the same one.
    const taken = new Set(others.map(nameOf))
    for (const node of inside) {
      // Removes just this level: ungrouping 'a' turns 'a/b/c' into 'b/c'. If the name is taken
      // outside, the variable gets the next free one, whereas moving into a group would refuse the
      // command.
      const name = nextFreeName(nameAfterGroupRename(nameOf(node), path, parent)!, taken)
      taken.add(name)
      it.steps.write!.set(node, { name })
    }
  }),
  RESET_VARIABLE_OVERRIDE: defineCommand('Reset change', RESET, resetOverrides),
}
