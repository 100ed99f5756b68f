/*
 * Turns variables into marked JSON text and turns such text back into new variables. Ids mean
 * nothing in another file, so modes and alias targets travel by name, and the paste maps those
 * names to the ids it has just created. Text from the clipboard goes through the parser first,
 * which rejects foreign text, and its entries then go to the paste. The paste works in two passes
 * inside one batch: it creates the variables, then sets their values.
 */
import { isObject } from '../../../shared/json.ts'
import { ownProperty } from '../../../shared/tokens/format.ts'
import { joinGroupName, nextFreeName, splitName } from '../../../shared/variables/names.ts'
import {
  isVarType,
  type Literal,
  resolveVariable,
  type VariableValue,
  type VarType,
  valueInMode,
} from '../../../shared/variables/values.ts'
import type { EditorController } from '../controller/controller.ts'
import { runEngineCommand, showErrorIfRefused } from './engine-commands.ts'
import { reloadLocalAssets } from './variable-index.ts'
import { collectionFullText, toEngineValue } from './variables.ts'

/** Copies variables to the clipboard as text, so that they can be pasted into other files. */

type CopiedValue = { alias: string } | { literal: unknown }

export interface ClipboardVariable {
  name: string
  type: VarType
  description: string
  scopes: readonly string[] | null
  /**
   * The variable's value in each mode, by the name of the mode. An alias contains the name of another copied variable.
   */
  values: Readonly<Record<string, CopiedValue>>
  /**
   * Name of the collection's first mode, whose value stands in when the target has a mode that the
   * source lacked.
   */
  defaultMode: string
}

/** Marks a text on the clipboard as copied variables. */
const CLIPBOARD_MARK = 'com.vuzir.copiedVariables'

export function variablesToClipboardText(ed: EditorController, ids: readonly string[]): string {
  const { lookup } = reloadLocalAssets(ed)
  // Decides for each alias whether it can stay one: a target outside this set won't be in the
  // text, so its resolved value is written instead.
  const copied = new Set(ids)
  const variables = ids.flatMap((id): ClipboardVariable[] => {
    const variable = lookup.variable(id)
    const collection = variable && lookup.collection(variable.collection)
    if (!collection) return []
    const { name, type, description, scopes } = variable
    const values = collection.modes.flatMap((mode): [string, CopiedValue][] => {
      const value = valueInMode(variable, mode.id, collection)
      if (value.kind === 'literal') return [[mode.name, { literal: value.value }]]
      const target = copied.has(value.id) && lookup.variable(value.id)
      if (target) return [[mode.name, { alias: target.name }]]
      const literal = resolveVariable(value.id, lookup)
      // An alias that resolves to nothing leaves its mode out of `values`, and the paste then
      // falls back to another mode's value.
      return literal === null ? [] : [[mode.name, { literal }]]
    })
    const defaultMode = collection.modes[0]?.name ?? ''
    return [{ name, type, description, scopes, values: Object.fromEntries(values), defaultMode }]
  })
  return JSON.stringify({ [CLIPBOARD_MARK]: 1, variables })
}

/** Parses copied variables from the clipboard. Returns null if the text is something else. */
export function parseCopiedVariables(text: string): ClipboardVariable[] | null {
  let json: unknown
  try {
    json = JSON.parse(text)
  } catch {
    return null
  }
  // Gives false unless the mark is exactly 1, so one array check covers both a missing mark and a
  // missing list.
  const list = ownProperty(json, CLIPBOARD_MARK) === 1 && ownProperty(json, 'variables')
  if (!Array.isArray(list)) return null
  const isCopied = (each: unknown): each is ClipboardVariable =>
    typeof ownProperty(each, 'name') === 'string' &&
    isVarType(ownProperty(each, 'type')) &&
    isObject(ownProperty(each, 'values'))
  // Malformed entries are dropped one by one, so the result can be empty without being null.
  return list.filter(isCopied)
}

/**
 * With copied modes Light (the default) and Dark, a target mode Dark gets Dark's value, while a
 * target mode Compact gets Light's.
 */
const copiedValueForMode = ({ values, defaultMode }: ClipboardVariable, mode: string) =>
  ownProperty(values, mode) ?? ownProperty(values, defaultMode) ?? Object.values(values)[0]

/** Creates copied variables in one of the file's own collections. Returns their ids. */
export function pasteClipboardVariables(
  ed: EditorController,
  entries: readonly ClipboardVariable[],
  collectionId: string,
  group = '',
): string[] {
  const { lookup, variables } = reloadLocalAssets(ed)
  const target = lookup.collection(collectionId)
  // Extended collections and those from a library take no new variables here.
  if (!target || target.parent || target.node.sourceLibraryKey) return []
  const names = new Set(variables.filter((each) => each.collection === collectionId).map(({ name }) => name))
  return ed.batch('Paste variables', () => {
    const made = new Map<ClipboardVariable, string>()
    const byName = new Map<string, string>()
    for (const entry of entries) {
      // Keeps just the last part of the old name: “a/Number” and “b/Number” pasted into group “g”
      // become “g/Number” and “g/Number 2”. That works because `names` grows with each variable
      // created.
      const name = nextFreeName(joinGroupName(group, splitName(entry.name).leaf), names)
      const ran = runEngineCommand(ed, 'CREATE_VARIABLE', {
        collection: collectionId,
        type: entry.type,
        name,
      })
      const [id] = showErrorIfRefused(ran, { limit: collectionFullText }).created
      // A full collection ends the creation, but the variables made so far still get their values
      // below. Other refusals skip a single entry.
      if (ran.refusal?.code === 'limit') break
      if (!id) continue
      names.add(name)
      made.set(entry, id)
      byName.set(entry.name, id)
    }
    // Values wait until all variables exist, since an alias may point to an entry further down the
    // list.
    for (const [entry, variable] of made)
      for (const mode of target.modes) {
        const given = copiedValueForMode(entry, mode.name)
        const alias = ownProperty(given, 'alias')
        const id = typeof alias === 'string' ? byName.get(alias) : undefined
        const literal = ownProperty(given, 'literal') as Literal | undefined
        // An alias whose target wasn't created has neither id nor literal, so the value is null
        // and the mode is left as the engine created it.
        const value: VariableValue | null = id
          ? { kind: 'alias', id }
          : literal === undefined
            ? null
            : { kind: 'literal', value: literal }
        if (value)
          runEngineCommand(ed, 'SET_VARIABLE_VALUE', { variable, mode: mode.id, value: toEngineValue(value) })
      }
    return [...made.values()]
  })
}
