import { intlLocale, t } from '../../../shared/i18n/index.ts'
import { MAX_EXTENSIONS, VARIABLE_LIMITS } from '../../../shared/variables/values.ts'
import type { EditorController } from '../controller/controller.ts'
import { runEngineCommand, showErrorIfRefused, tryEngineCommand } from './engine-commands.ts'
import { type EditorCollection, localAssets, reloadLocalAssets } from './variable-index.ts'

/**
 * Changes collections of variables and their modes. Functions that create something return its id, or null if that has
 * failed.
 */

export const createCollection = (ed: EditorController): string | null =>
  runEngineCommand(ed, 'CREATE_VARIABLE_COLLECTION', {}).created[0] ?? null

export const deleteCollection = (ed: EditorController, collection: string) =>
  tryEngineCommand(ed, 'DELETE_VARIABLE_COLLECTION', { collection })

export const renameCollection = (ed: EditorController, collection: string, name: string) =>
  tryEngineCommand(ed, 'RENAME_VARIABLE_COLLECTION', { collection, name })

/** Moves a collection to a position among the file's own collections. */
export const moveCollection = (ed: EditorController, collection: string, index: number) =>
  tryEngineCommand(ed, 'MOVE_VARIABLE_COLLECTION', { collection, index })

/** Sorts the file's own collections by name. */
export function sortCollectionsByName(ed: EditorController): void {
  const { compare } = new Intl.Collator(intlLocale(), { numeric: true })
  const sorted = [...reloadLocalAssets(ed).collections].sort((a, b) => compare(a.name, b.name))
  ed.batch('Reorder collections', () => {
    for (const [index, { id }] of sorted.entries()) moveCollection(ed, id, index)
  })
}

export const duplicateCollection = (ed: EditorController, collection: string): string | null =>
  runEngineCommand(ed, 'DUPLICATE_VARIABLE_COLLECTION', { collection }).created[0] ?? null

/** Adds a mode to a collection. With `sourceModeId`, it is a copy of that mode and comes right after it. */
export function addMode(
  ed: EditorController,
  collectionId: string,
  sourceModeId?: string,
  name?: string,
): string | null {
  const ran = sourceModeId
    ? runEngineCommand(ed, 'DUPLICATE_VARIABLE_MODE', { collection: collectionId, mode: sourceModeId, name })
    : runEngineCommand(ed, 'ADD_VARIABLE_MODE', { collection: collectionId, name })
  showErrorIfRefused(ran, { limit: () => t('Limited to {n} modes only', { n: VARIABLE_LIMITS.modes }) })
  return ran.created[0] ?? null
}

export const renameMode = (ed: EditorController, collection: string, mode: string, name: string) =>
  tryEngineCommand(ed, 'RENAME_VARIABLE_MODE', { collection, mode, name })

export const deleteMode = (ed: EditorController, collection: string, mode: string) =>
  tryEngineCommand(ed, 'DELETE_VARIABLE_MODE', { collection, mode })

export const setDefaultMode = (ed: EditorController, collection: string, mode: string) =>
  tryEngineCommand(ed, 'MOVE_VARIABLE_MODE', { collection, mode, index: 0 })

/**
 * Moves a mode to the right by a number of positions, or to the left if `offset` is negative. Returns false if there is
 * no such position.
 */
export function moveMode(
  ed: EditorController,
  collectionId: string,
  modeId: string,
  offset: number,
): boolean {
  const modes = reloadLocalAssets(ed).lookup.collection(collectionId)?.modes ?? []
  const from = modes.findIndex(({ id }) => id === modeId)
  const index = from + offset
  if (from < 0 || index < 0 || index >= modes.length) return false
  return tryEngineCommand(ed, 'MOVE_VARIABLE_MODE', { collection: collectionId, mode: modeId, index })
}

/**
 * Whether a mode of an extended collection has no counterpart any more, because it was deleted in the original
 * collection.
 */
export function isOrphanMode({ parent, parentCollection, modes }: EditorCollection, mode: string): boolean {
  const from = modes.find(({ id }) => id === mode)?.parentMode
  return parent !== null && !parentCollection?.modes.some(({ id }) => id === from)
}

/** Whether a collection can be extended by another one. Chains of extended collections have a maximum length. */
export function canExtend(collection: EditorCollection): boolean {
  let depth = 1
  for (let up = collection.parentCollection; up; up = up.parentCollection) depth++
  return depth < MAX_EXTENSIONS
}

export function extendCollection(ed: EditorController, collection: string): string | null {
  const ran = runEngineCommand(ed, 'EXTEND_VARIABLE_COLLECTION', { collection })
  return showErrorIfRefused(ran, { limit: () => t("Can't extend further") }).created[0] ?? null
}

/** Returns the collections that have more than one mode. */
export const collectionsWithModes = (ed: EditorController): EditorCollection[] => {
  const { collections, library } = localAssets(ed)
  return [...collections, ...library.collections].filter(({ modes }) => modes.length > 1)
}
