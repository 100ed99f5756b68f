import { t, tp } from '../../../shared/i18n/index.ts'
import {
  type AliasData,
  exportModeAsTokens,
  type ParsedToken,
  type ParsedTokenFile,
  parseTokens,
  parseVuzirId,
  type TokenFile,
} from '../../../shared/tokens/index.ts'
import { cleanVariableName, nextFreeName } from '../../../shared/variables/names.ts'
import { isScope } from '../../../shared/variables/scopes.ts'
import {
  resolveVariable,
  VARIABLE_LIMITS,
  type VariableValue,
  valueInMode,
} from '../../../shared/variables/values.ts'
import { downloadBytes, safeFileName } from '../../boot/download.ts'
import { pickFiles } from '../../boot/pick-files.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { warnUnlessExportAllowed } from '../export/permission.ts'
import { addMode, renameMode } from './collections.ts'
import { runEngineCommand } from './engine-commands.ts'
import {
  type EditorCollection,
  type EditorVariable,
  type LocalAssets,
  reloadLocalAssets,
} from './variable-index.ts'
import { collectionFullText, setVariableValue, writeVariableValue } from './variables.ts'

/** Exports variables to design token files, one for each mode, and imports such files. */

/** The name and content of a token file. */
export interface TokenText {
  name: string
  text: string
}

/** Maximum number of names to list in a message. */
const MAX_LISTED_NAMES = 5
const joinNames = (names: readonly string[]) =>
  names.length > MAX_LISTED_NAMES ? `${names.slice(0, MAX_LISTED_NAMES).join(', ')}, …` : names.join(', ')

/**
 * Returns the variables of a collection. An extended collection contains no variables itself, so this returns the
 * variables of the original collection.
 */
export function variablesOfCollection(
  { variables, library }: LocalAssets,
  collection: EditorCollection,
): EditorVariable[] {
  let owner = collection
  while (owner.parentCollection) owner = owner.parentCollection as EditorCollection
  const list = owner.node.sourceLibraryKey ? library.variables : variables
  return list.filter((each) => each.collection === owner.id)
}

// ---------------------------------------------------------------- export

/** Returns a token file for each of the given modes, or for all modes of the collection. */
export function createTokenFiles(
  ed: EditorController,
  collectionId: string,
  modeIds?: readonly string[],
): (TokenText & TokenFile)[] {
  const assets = reloadLocalAssets(ed)
  const collection = assets.lookup.collection(collectionId)
  if (!collection) return []
  const variables = variablesOfCollection(assets, collection)
  const taken: string[] = []
  return (modeIds ?? collection.modes.map((mode) => mode.id)).map((mode) => {
    const file = exportModeAsTokens(collection, variables, mode, assets.lookup, (variable) => {
      const value = valueInMode(variable, mode, collection)
      return value.kind === 'literal' ? value.value : resolveVariable(value.id, assets.lookup)
    })
    const label = collection.modes.find((each) => each.id === mode)?.name ?? 'Mode 1'
    const name = nextFreeName(safeFileName(label), taken)
    taken.push(name)
    return { name: `${name}.json`, ...file }
  })
}

export function downloadTokenFiles(
  ed: EditorController,
  collectionId: string,
  modeIds?: readonly string[],
): void {
  if (!warnUnlessExportAllowed(ed)) return
  const files = createTokenFiles(ed, collectionId, modeIds)
  for (const { name, text } of files) downloadBytes(new TextEncoder().encode(text), name, 'application/json')
  // all files have the same variables, so the first file shows which ones were left out
  const { left = [] } = files[0] ?? {}
  if (left.length === 0) return
  const message = tp(
    left.length,
    '{n} variable was left out: token files can’t hold names with a “$”. {names}',
    '{n} variables were left out: token files can’t hold names with a “$”. {names}',
    { names: joinNames(left) },
  )
  showToast({ kind: 'error', message })
}

// ---------------------------------------------------------------- import

export const isTokenFile = ({ name }: { name: string }) => /\.json$/i.test(name)

export const readTextFiles = (files: readonly File[]): Promise<TokenText[]> =>
  Promise.all(files.map(async (file) => ({ name: file.name, text: await file.text() })))

export const pickJsonFiles = async (multiple: boolean): Promise<TokenText[]> =>
  readTextFiles(await pickFiles('.json,application/json', multiple))

/** Parses token files. If one of them isn't valid, the user gets an error message and the result is null. */
function parseTokenFilesOrShowError(
  files: readonly TokenText[],
): { name: string; file: ParsedTokenFile }[] | null {
  const parsed = []
  for (const { name, text } of files) {
    try {
      // some editors write a byte order mark at the start of a file, which isn't valid JSON
      parsed.push({ name, file: parseTokens(text.replace(/^\uFEFF/, '')) })
    } catch {
      const message = t("Couldn't import “{name}”: it isn't a design tokens JSON file", { name })
      showToast({ kind: 'error', message })
      return null
    }
  }
  return parsed
}

/**
 * Shows the result of an import to the user, with the tokens that were left out because their value isn't understood.
 * If `importedNames` contains the names of the imported variables, also lists the tokens for which no variable was
 * imported.
 */
function showImportResult(
  message: string,
  files: readonly { file: ParsedTokenFile }[],
  importedNames?: ReadonlySet<string>,
): void {
  const unread = [...new Set(files.flatMap(({ file }) => file.unread))]
  const names = new Set(files.flatMap(({ file }) => file.tokens.map(({ name }) => name)))
  const left = [...names].filter(
    (name) => importedNames && !importedNames.has(name) && !unread.includes(name),
  )
  const lost = [
    unread.length > 0 &&
      tp(
        unread.length,
        'The value of {n} token isn’t understood and was left out: {names}',
        'The values of {n} tokens aren’t understood and were left out: {names}',
        { names: joinNames(unread) },
      ),
    left.length > 0 &&
      tp(
        left.length,
        '{n} token was left out, since not all files have it with the same type or no variable can have its name: {names}',
        '{n} tokens were left out, since not all files have them with the same type or no variable can have their names: {names}',
        { names: joinNames(left) },
      ),
  ].filter(Boolean)
  if (lost.length === 0) return void showToast({ message })
  showToast({ kind: 'error', message: [message, ...lost].join('. ') })
}

/**
 * Finds the variable that an alias in a token file refers to, by its id or by the names of the variable and its
 * collection.
 */
function findAliasTarget(
  { id, name, collectionId, collection }: AliasData,
  { variables, library, lookup }: LocalAssets,
): string | null {
  const known = [...variables, ...library.variables]
  const local = id && parseVuzirId(id)
  if (local && lookup.variable(local)) return local
  const home = collectionId && parseVuzirId(collectionId)
  const found =
    name &&
    ((home && known.find((each) => each.collection === home && each.name === name)) ||
      (collection &&
        known.find((each) => each.name === name && lookup.collection(each.collection)?.name === collection)))
  return found ? found.id : null
}

function resolveTokenValue(
  { value }: ParsedToken,
  byName: ReadonlyMap<string, EditorVariable>,
  assets: LocalAssets,
): VariableValue | null {
  if (value.kind === 'literal') return value
  const id = value.kind === 'reference' ? byName.get(value.name)?.id : findAliasTarget(value.target, assets)
  if (id) return { kind: 'alias', id }
  return value.kind === 'alias' && value.fallback !== null ? { kind: 'literal', value: value.fallback } : null
}

/**
 * Sets the values of a mode from tokens that have the same name and type as a variable. Returns the number of values
 * that were set.
 */
function setValuesFromTokens(
  ed: EditorController,
  collection: EditorCollection,
  modeId: string,
  tokens: readonly ParsedToken[],
): number {
  const assets = reloadLocalAssets(ed)
  const byName = new Map(variablesOfCollection(assets, collection).map((each) => [each.name, each]))
  const values = tokens.flatMap((token) => {
    const variable = byName.get(token.name)
    const value = variable?.type === token.type ? resolveTokenValue(token, byName, assets) : null
    return variable && value ? [{ id: variable.id, value }] : []
  })
  // set plain values first, because they may replace an old alias that would form a loop with a new one
  const literals = values.filter(({ value }) => value.kind === 'literal')
  const aliases = values.filter(({ value }) => value.kind === 'alias')
  let left = [...literals, ...aliases]
  for (let before = -1; left.length !== before; ) {
    before = left.length
    left = left.filter(({ id, value }) => !writeVariableValue(ed, id, modeId, value).ok)
  }
  // The remaining aliases refer to one another in a loop. Set one of them again with `setVariableValue`, which shows
  // the user an error message.
  const told = left.slice(0, 1).filter(({ id, value }) => setVariableValue(ed, id, modeId, value))
  return values.length - left.length + told.length
}

/**
 * Sets the values of a mode from a token file, without creating or renaming anything. Returns the number of values that
 * were set.
 */
export function importTokensIntoMode(
  ed: EditorController,
  collectionId: string,
  modeId: string,
  file: TokenText,
): number {
  const parsed = parseTokenFilesOrShowError([file])
  const target = reloadLocalAssets(ed).lookup.collection(collectionId)
  if (!parsed || !target) return 0
  const { tokens } = parsed[0]!.file
  const updated = ed.batch('Import mode', () => setValuesFromTokens(ed, target, modeId, tokens))
  const message = tp(
    tokens.length,
    'Imported {updated} of {n} variable',
    'Imported {updated} of {n} variables',
    { updated },
  )
  showImportResult(message, parsed)
  return updated
}

const baseName = (file: string) => file.replace(/\.[^.]*$/, '')

/**
 * Returns the tokens that are in all files and have the same type in each of them. Tokens whose names aren't allowed
 * for variables are left out.
 */
function tokensInAllFiles([first, ...others]: readonly { file: ParsedTokenFile }[]): ParsedToken[] {
  const types = others.map(({ file }) => new Map(file.tokens.map(({ name, type }) => [name, type])))
  return (first?.file.tokens ?? []).filter(
    ({ name, type }) => !/[.{}]/.test(name) && types.every((each) => each.get(name) === type),
  )
}

/**
 * Adds each file as a mode to a collection, and creates the variables that the collection lacks. Returns the number of
 * new variables.
 */
export function importTokenFiles(
  ed: EditorController,
  collectionId: string,
  files: readonly TokenText[],
): number {
  const parsed = parseTokenFilesOrShowError(files)
  const collection = reloadLocalAssets(ed).lookup.collection(collectionId)
  if (!parsed?.length || !collection || collection.parent) return 0
  const wanted = tokensInAllFiles(parsed)
  const [created, taken, modes] = ed.batch('Import variables', () => {
    const before = variablesOfCollection(reloadLocalAssets(ed), collection)
    const places = parsed.flatMap(({ name, file }, at) => {
      const label = file.modeName || baseName(name)
      const takesFirst = before.length === 0 && at === 0
      if (takesFirst) renameMode(ed, collectionId, collection.defaultMode, label)
      const mode = takesFirst ? collection.defaultMode : addMode(ed, collectionId, undefined, label)
      return mode ? [{ mode, tokens: file.tokens }] : []
    })
    if (places.length === 0) return [0, new Set<string>(), 0]
    const made = createMissingVariables(ed, collectionId, before, wanted)
    const types = new Map(
      variablesOfCollection(reloadLocalAssets(ed), collection).map(({ name, type }) => [name, type]),
    )
    const names = new Set(wanted.filter((each) => types.get(each.name) === each.type).map(({ name }) => name))
    for (const { mode, tokens } of places)
      setValuesFromTokens(
        ed,
        collection,
        mode,
        tokens.filter(({ name }) => names.has(name)),
      )
    return [made, names, places.length]
  })
  if (modes > 0) {
    const message = t('Imported {variables} in {modes}', {
      variables: tp(taken.size, '{n} variable', '{n} variables'),
      modes: tp(modes, '{n} mode', '{n} modes'),
    })
    showImportResult(message, parsed, taken)
  }
  return created
}

/**
 * Creates the variables that a collection lacks. Consecutive ones with the same type and scopes are created in one
 * call, because thousands of calls would block the page for seconds.
 */
function createMissingVariables(
  ed: EditorController,
  collectionId: string,
  existingVariables: readonly EditorVariable[],
  tokens: readonly ParsedToken[],
): number {
  const names = new Set(existingVariables.map(({ name }) => name))
  const missing = tokens.flatMap((token) => {
    const name = cleanVariableName(token.name)
    if (!name || names.has(name)) return []
    names.add(name)
    return [{ ...token, name }]
  })
  const room = Math.max(0, VARIABLE_LIMITS.variables - existingVariables.length)
  if (missing.length > room) showToast({ kind: 'error', message: collectionFullText() })
  const runs: { type: ParsedToken['type']; scopes: string; names: string[] }[] = []
  for (const { name, type, scopes } of missing.slice(0, room)) {
    const offered = scopes?.filter(isScope)
    const key = offered && !offered.includes('ALL_SCOPES') ? JSON.stringify(offered) : ''
    const last = runs.at(-1)
    if (last?.type === type && last.scopes === key) last.names.push(name)
    else runs.push({ type, scopes: key, names: [name] })
  }
  let made = 0
  for (const { type, scopes, names } of runs) {
    const { created } = runEngineCommand(ed, 'CREATE_VARIABLE', { collection: collectionId, type, names })
    made += created.length
    if (scopes && created.length > 0)
      runEngineCommand(ed, 'SET_VARIABLE_SCOPES', { variables: created, scopes: JSON.parse(scopes) })
  }
  return made
}
