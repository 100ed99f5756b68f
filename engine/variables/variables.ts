/*
 * Carries out the commands that create, edit, order, group and delete the variables of a
 * collection. A handler resolves the ids it was given, refuses bad input through `it.refuse`, and
 * then writes node records through `it.steps.write`. A group has no record of its own: it is the
 * part of a variable's name before a slash, so the group commands find their members by prefix and
 * rewrite names. Order is kept in `sortPosition` keys, which `roomAt` supplies for a place among
 * the siblings. Values are stored per mode, either on the variable or, for a mode of an extension,
 * on an override node below that extension.
 */
import type { CodeSyntaxPlatform, VariableScope } from '../../src/shared/schema/index.ts'
import {
  cleanName,
  inGroup,
  nextName,
  renameGroupIn,
  splitName,
  stripNumber,
} from '../../src/shared/variables/names.ts'
import {
  defaultLiteral,
  isVarType,
  LIMITS,
  toData,
  VAR_TYPE_LABEL,
  type VariableValue,
  withValue,
} from '../../src/shared/variables/values.ts'
import { type Args, command } from '../commands/command.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { assetCopy } from './collections.ts'
import { givenValue } from './given.ts'
import {
  ensureInternal,
  internalCanvas,
  named,
  needCollection,
  needOwn,
  roomAt,
  texts,
  variablesOf,
} from './lists.ts'
import { shelfOf, type Variable } from './shelf.ts'
import { removeVariables } from './uses.ts'

function needVariable(it: EngineInstance, id: unknown): { node: DocNode; variable: Variable } {
  const node = needOwn(it, id, 'VARIABLE', 'The variable')
  return { node, variable: shelfOf(it.doc).variable(node.key)! }
}

/**
 * Ids that don't lead to a variable are skipped without an error, so a stale id in a selection
 * doesn't stop the command. It is refused only if nothing is left, which lets callers read the
 * first element without a check.
 */
function needVariables(it: EngineInstance, ids: unknown): DocNode[] {
  const nodes = texts(ids).flatMap((id) => {
    const node = it.doc.node(id)
    return node?.rec.type === 'VARIABLE' ? [needOwn(it, id, 'VARIABLE', 'The variable')] : []
  })
  if (!nodes.length) it.refuse({ code: 'not-found', name: 'The variable' })
  return nodes
}

const nameOf = (node: DocNode) => node.rec.name ?? ''
/**
 * Names the step by the number of layers it touches; a count of 0 or 1 takes the singular.
 */
const several = (it: EngineInstance, count: number, one: string, more: string) =>
  named(it, count > 1 ? more : one)

/** A clean name that no other variable of the collection has. */
function freeName(it: EngineInstance, name: unknown, others: readonly DocNode[]): string {
  const clean = typeof name === 'string' ? cleanName(name) : ''
  // A slash is let through, because it places the variable in a group.
  if (!clean || /[.{}]/.test(clean)) it.refuse({ code: 'name-invalid', name: String(name ?? '') })
  if (others.some((node) => nameOf(node) === clean)) it.refuse({ code: 'name-taken', name: clean })
  return clean
}

function create(it: EngineInstance, { collection: id, type, name, value }: Args): string[] {
  const { node, collection } = needCollection(it, id)
  if (collection.parent) it.refuse({ code: 'inherited', name: collection.name })
  if (!isVarType(type)) it.refuse({ code: 'wrong-type', name: String(type) })
  const siblings = variablesOf(shelfOf(it.doc), node.key)
  // Checked before the one new variable is added, so a collection can reach the limit but not pass
  // it.
  if (siblings.length >= LIMITS.variables) it.refuse({ code: 'limit', n: LIMITS.variables })
  // An automatic name is numbered against top-level names only. A name with a slash belongs to a
  // group and can't equal a label without one.
  const leaves = siblings.map(nameOf).filter((each) => !each.includes('/'))
  const label = name ? freeName(it, name, siblings) : nextName(VAR_TYPE_LABEL[type], leaves)
  // Only a missing value gets the type's default. An explicit null still goes through
  // `givenValue`.
  const first: VariableValue =
    value === undefined ? { kind: 'literal', value: defaultLiteral(type) } : givenValue(it, type, value)
  // Each mode of the collection starts with an entry for the same first value, and the position
  // comes after the last sibling.
  const variable = it.steps.write!.create(ensureInternal(it), {
    type: 'VARIABLE',
    name: label,
    variableSetID: { guid: node.guid },
    variableResolvedType: type,
    variableDataValues: {
      entries: collection.modes.map((mode) => ({
        modeID: mode.id as never,
        variableData: toData(type, first),
      })),
    },
    sortPosition: roomAt(it, siblings, siblings.length)[0]!,
    visible: false,
  })
  return [variable.key]
}

/**
 * Writes a value for one mode. The mode belongs either to the variable's own collection, where the
 * value goes into the variable itself, or to an extension of that collection, where it goes into
 * an override.
 */
function setValue(it: EngineInstance, { variable: id, mode, value }: Args) {
  const shelf = shelfOf(it.doc)
  const node = typeof id === 'string' ? it.doc.node(id) : null
  const variable = node && shelf.variable(node.key)
  if (!node || !variable) it.refuse({ code: 'not-found', name: 'The variable' })
  const given = givenValue(it, variable.type, value, variable)
  const write = it.steps.write!
  if (shelf.collection(variable.collection)?.modes.some((each) => each.id === mode)) {
    // Ownership is checked in this branch only, since the other one changes the extension and not
    // the variable.
    needOwn(it, id, 'VARIABLE', 'The variable')
    write.set(node, {
      variableDataValues: withValue(node.rec.variableDataValues, variable.type, mode as string, given),
    })
    return
  }
  // a mode of an extension: the value stands there, whoever owns the variable
  const extension = internalCanvas(it.doc)?.nodes.find(
    (each) =>
      each.type === 'VARIABLE_SET' &&
      shelf.collection(each.key)?.modes.some((one) => one.id === mode) &&
      shelf.lineage(each.key).some((one) => one.id === variable.collection),
  )
  // Reached when the mode belongs neither to the variable's collection nor to a collection that
  // has it in its lineage.
  if (!extension) it.refuse({ code: 'not-found', name: 'The mode' })
  needOwn(it, extension.key, 'VARIABLE_SET', 'The collection')
  const known = overrideIn(extension, node)
  // Without an earlier override, `withValue` starts from undefined. With one, its stored values
  // are the base for the new entry.
  const variableDataValues = withValue(known?.rec.variableDataValues, variable.type, mode as string, given)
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
 * Finds the child that overrides a variable by comparing keys: a guid with session 1 and local id
 * 20 is matched as "1:20".
 */
const overrideIn = (extension: DocNode, { key }: DocNode) =>
  extension.nodes.find(({ rec }) => {
    const id = rec.overriddenVariableId?.guid
    return id && `${id.sessionID}:${id.localID}` === key
  })

function resetOverrides(it: EngineInstance, { collection: id, variables, mode }: Args) {
  const { node } = needCollection(it, id)
  const chosen = texts(variables)
  several(it, chosen.length, 'Reset change', 'Reset changes')
  for (const each of chosen) {
    const variable = it.doc.node(each)
    const override = variable && overrideIn(node, variable)
    if (!override) continue
    // Keeps the entries of the other modes. Without a mode the test is false for each entry, so
    // the whole override goes. With entries for 1:5 and 1:6, resetting 1:5 leaves one entry and
    // the override stays; resetting 1:6 as well removes the node.
    const entries = (override.rec.variableDataValues?.entries ?? []).filter(({ modeID }) => {
      return mode !== undefined && `${modeID?.sessionID}:${modeID?.localID}` !== mode
    })
    if (entries.length) it.steps.write!.set(override, { variableDataValues: { entries } })
    else it.steps.write!.remove(override)
  }
}

function duplicate(it: EngineInstance, { variables }: Args): string[] {
  const sources = needVariables(it, variables)
  several(it, sources.length, 'Duplicate variable', 'Duplicate variables')
  const shelf = shelfOf(it.doc)
  const held = variablesOf(shelf, shelf.variable(sources[0]!.key)!.collection).length
  // The whole batch is counted before the first copy is made. With room for two more, three
  // sources are refused at once instead of stopping halfway.
  if (held + sources.length > LIMITS.variables) it.refuse({ code: 'limit', n: LIMITS.variables })
  return sources.map((source) => {
    it.settle()
    // Read again on each pass, because the previous pass has created another variable that matters
    // for names and positions.
    const siblings = variablesOf(shelf, shelf.variable(source.key)!.collection)
    const { group, leaf } = splitName(nameOf(source))
    // The name and position must follow the spread, or the source's own would win. A source at
    // index 2 gets its copy at index 3, directly behind it.
    const copy = it.steps.write!.create(ensureInternal(it), {
      ...assetCopy(source.rec),
      name: nextName(inGroup(group, stripNumber(leaf)), siblings.map(nameOf)),
      sortPosition: roomAt(it, siblings, siblings.indexOf(source) + 1)[0]!,
    })
    return copy.key
  })
}

function move(it: EngineInstance, { variables, index, group }: Args) {
  const moving = needVariables(it, variables)
  several(it, moving.length, 'Move variable', 'Move variables')
  const shelf = shelfOf(it.doc)
  const collection = shelf.variable(moving[0]!.key)!.collection
  // The index counts among the variables that stay. Moving B in A, B, C, D to index 2 looks at A,
  // C, D and puts B between C and D.
  const others = variablesOf(shelf, collection).filter((node) => !moving.includes(node))
  // Done before the positions are written, since a taken name can refuse the move. Any string
  // counts as a group here, even an empty one; otherwise the names stay as they are.
  if (typeof group === 'string') regroup(it, moving, group)
  // A missing or non-numeric index becomes 0, the front of the list.
  const keys = roomAt(it, others, Number(index) || 0, moving.length)
  for (const [i, node] of moving.entries()) it.steps.write!.set(node, { sortPosition: keys[i]! })
}

/** Puts variables into a group, where no two may come to bear one name. */
function regroup(it: EngineInstance, moving: readonly DocNode[], path: string) {
  const shelf = shelfOf(it.doc)
  const all = variablesOf(shelf, shelf.variable(moving[0]!.key)!.collection)
  const taken = new Set(all.filter((node) => !moving.includes(node)).map(nameOf))
  // Works out all names before the loop below writes the first, so a refusal comes before any
  // rename.
  const names = moving.map((node) => {
    const name = cleanName(inGroup(path, splitName(nameOf(node)).leaf))
    if (taken.has(name) && name !== nameOf(node)) it.refuse({ code: 'name-taken', name })
    taken.add(name)
    return name
  })
  for (const [i, node] of moving.entries()) it.steps.write!.set(node, { name: names[i]! })
}

function group(it: EngineInstance, { variables, name }: Args) {
  const chosen = needVariables(it, variables)
  const clean = typeof name === 'string' ? cleanName(name) : ''
  if (!clean || /[.{}]/.test(clean)) it.refuse({ code: 'name-invalid', name: String(name ?? '') })
  // The new group lies inside the group of the first chosen variable. If that is "Brand/Red" and
  // the name is "Warm", all chosen variables move to "Brand/Warm", keeping their last name part.
  regroup(it, chosen, inGroup(splitName(nameOf(chosen[0]!)).group, clean))
}

/** The variables of a group, with all below it. */
function groupOf(it: EngineInstance, { collection: id, group: path }: Args) {
  const { node } = needCollection(it, id)
  const all = variablesOf(shelfOf(it.doc), node.key)
  // The slash keeps "Brand" from matching "Brandy/Red", while "Brand/Dark/Red" still counts as
  // inside.
  const inside = all.filter((each) => typeof path === 'string' && nameOf(each).startsWith(`${path}/`))
  // A group exists only as long as a variable bears its prefix. A path that isn't a string also
  // ends here, which makes the cast below sound.
  if (!inside.length) it.refuse({ code: 'not-found', name: 'The group' })
  return { inside, others: all.filter((each) => !inside.includes(each)), path: path as string }
}

function renameGroup(it: EngineInstance, args: Args) {
  const { inside, others, path } = groupOf(it, args)
  const clean = typeof args.name === 'string' ? cleanName(args.name) : ''
  if (!clean || /[.{}]/.test(clean)) it.refuse({ code: 'name-invalid', name: String(args.name ?? '') })
  const to = inGroup(splitName(path).group, clean)
  // Refuses a target that is already a variable or a group, so renaming can't merge two groups.
  // Keeping the same path passes without this check.
  if (to !== path && others.some((each) => nameOf(each) === to || nameOf(each).startsWith(`${to}/`)))
    it.refuse({ code: 'name-taken', name: clean })
  for (const node of inside) it.steps.write!.set(node, { name: renameGroupIn(nameOf(node), path, to)! })
}

function duplicateGroup(it: EngineInstance, args: Args): string[] {
  const { inside, others, path } = groupOf(it, args)
  const groups = [...inside, ...others].map((each) => splitName(nameOf(each)).group)
  const to = nextName(stripNumber(path), groups)
  const created = duplicate(it, { variables: inside.map(({ key }) => key) })
  // `created` runs parallel to `inside`. The new name is built from the source's name, not from
  // the numbered name that `duplicate` gave the copy, so "Brand/Red" can become "Brand 2/Red".
  for (const [i, id] of created.entries())
    it.steps.write!.set(it.doc.node(id)!, { name: renameGroupIn(nameOf(inside[i]!), path, to)! })
  // Comes after `duplicate`, which names the step for single variables.
  named(it, 'Duplicate group')
  return created
}

export const variableCommands: Record<string, Command> = {
  CREATE_VARIABLE: command('Create variable', '{collection, type, name?, value?}: in every mode', create),
  RENAME_VARIABLE: command('Rename variable', '{variable, name}', (it, { variable: id, name }) => {
    const { node, variable } = needVariable(it, id)
    // Leaves out the variable itself, so that giving it its present name again isn't refused as
    // taken.
    const others = variablesOf(shelfOf(it.doc), variable.collection).filter((each) => each !== node)
    it.steps.write!.set(node, { name: freeName(it, name, others) })
  }),
  SET_VARIABLE_VALUE: command('Edit variable', '{variable, mode, value}: a literal or {alias}', setValue),
  SET_VARIABLE_DESCRIPTION: command('Edit variable', '{variable, description}', (it, args) => {
    const { node } = needVariable(it, args.variable)
    it.steps.write!.set(node, { description: String(args.description ?? '') || undefined })
  }),
  SET_VARIABLE_CODE_SYNTAX: command(
    'Edit variable',
    '{variable, platform, value}: "" drops it',
    (it, args) => {
      const { node } = needVariable(it, args.variable)
      const platform = args.platform as CodeSyntaxPlatform
      const value = typeof args.value === 'string' ? args.value : ''
      // Drops the platform's old entry first, so there is at most one new entry for it. The filter
      // also yields a new array, so the push below doesn't alter the stored one.
      const entries = (node.rec.codeSyntax?.entries ?? []).filter((entry) => entry.platform !== platform)
      if (value.trim()) entries.push({ platform, value })
      it.steps.write!.set(node, { codeSyntax: entries.length ? { entries } : undefined })
    },
  ),
  SET_VARIABLE_SCOPES: command('Edit variable', '{variables, scopes: null is all}', (it, args) => {
    // Null clears the field, which stands for all scopes. An empty list is stored as a list and is
    // not the same.
    const variableScopes = args.scopes === null ? undefined : (texts(args.scopes) as VariableScope[])
    for (const node of needVariables(it, args.variables)) it.steps.write!.set(node, { variableScopes })
  }),
  SET_VARIABLE_HIDDEN: command('Edit variable', '{variables, hidden}: from publishing', (it, args) => {
    // Only a strict true hides the variable. Anything else clears the field instead of storing
    // true.
    for (const node of needVariables(it, args.variables))
      it.steps.write!.set(node, { isPublishable: args.hidden === true ? false : undefined })
  }),
  DELETE_VARIABLES: command('Delete variable', '{variables}', (it, { variables }) => {
    const nodes = needVariables(it, variables)
    several(it, nodes.length, 'Delete variable', 'Delete variables')
    removeVariables(it, nodes)
  }),
  DUPLICATE_VARIABLES: command('Duplicate variable', '{variables}', duplicate),
  MOVE_VARIABLES: command('Move variable', '{variables, index, group?}: index among the others', move),
  GROUP_VARIABLES: command('New group with selection', '{variables, name}', group),
  RENAME_VARIABLE_GROUP: command('Rename', '{collection, group, name}', renameGroup),
  DELETE_VARIABLE_GROUP: command('Delete', '{collection, group}', (it, args) => {
    removeVariables(it, groupOf(it, args).inside)
  }),
  DUPLICATE_VARIABLE_GROUP: command('Duplicate group', '{collection, group}', duplicateGroup),
  UNGROUP_VARIABLES: command('Ungroup', '{collection, group}', (it, args) => {
    const { inside, others, path } = groupOf(it, args)
    const parent = splitName(path).group
    const taken = new Set(others.map(nameOf))
    // A clash gets the next free number here instead of a refusal. Each new name joins `taken`, so
    // two members of the group can't end up with the same one.
    for (const node of inside) {
      const name = nextName(renameGroupIn(nameOf(node), path, parent)!, taken)
      taken.add(name)
      it.steps.write!.set(node, { name })
    }
  }),
  RESET_VARIABLE_OVERRIDE: command('Reset change', '{collection, variables, mode?}', resetOverrides),
}
