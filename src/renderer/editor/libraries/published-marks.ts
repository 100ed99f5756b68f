import { type Engine, type NodeRecord, OK, type Status } from '../../../../engine/index.ts'
import { type EngineMessage, MODEL } from '../../../shared/schema/index.ts'
import type { LibraryRecord, LibraryVersion } from '../../../shared/store/index.ts'

import { isComponentKind, listOwnAssets } from './library-copies.ts'

/** The record and the latest version of this file as a library. Both are null if it was never published. */
export interface OwnLibrary {
  record: LibraryRecord | null
  manifest: LibraryVersion | null
}

const fieldNumber = (name: string) => MODEL.definition('NodeChange').byName.get(name)!.value

export interface MoveInfo {
  oldKey: string
  pasteFileKey: string
}

/**
 * Returns the library from which a published component was pasted, and the component's key there. Returns null for any
 * other node.
 */
export function pastedFrom(node: NodeRecord | null | undefined): MoveInfo | null {
  const { oldKey, pasteFileKey } = node?.libraryMoveInfo ?? {}
  return oldKey && pasteFileKey ? { oldKey, pasteFileKey } : null
}

/**
 * Corrects the marks that say which version of each asset is published. They can be outdated after an undo, after
 * restoring a version, or in a copied file. The correction is saved like an edit, but isn't an undo step.
 */
export function correctPublishedVersions(
  engine: Engine,
  libraryKey: string,
  { record, manifest }: OwnLibrary,
): Status {
  // If this device has no record, leave the marks as they are. The library may have been published by a colleague,
  // whose device has marked its assets correctly.
  if (!record) return OK
  const listed = new Map(manifest?.assets.map(({ key, versionHash }) => [key, versionHash]))
  const assets = listOwnAssets(engine)
  const moved = new Map(
    engine
      .readNodes(
        assets.flatMap(({ id, kind }) => (isComponentKind(kind) ? [id] : [])),
        { fields: ['libraryMoveInfo'] },
      )
      .flatMap((node) => {
        const info = pastedFrom(node)
        return info ? [[node.guid, info] as const] : []
      }),
  )
  const marks: { key: string; versionHash: string | null }[] = []
  const cleared = new Map<string, number[]>()
  const clear = (id: string, field: string) =>
    cleared.set(id, [...(cleared.get(id) ?? []), fieldNumber(field)])
  for (const { id, key, publishedVersion } of assets) {
    const wanted = (key && listed.get(key)) || null
    const info = moved.get(id)
    if (key && ((publishedVersion || null) !== wanted || (info && wanted))) {
      marks.push({ key, versionHash: wanted })
      continue
    }
    if (!key && publishedVersion) clear(id, 'publishedVersion')
    const came = record.movedIn.some(
      ({ fromLibraryFileKey, fromKey, toLibraryFileKey }) =>
        fromLibraryFileKey === info?.pasteFileKey &&
        fromKey === info.oldKey &&
        toLibraryFileKey === libraryKey,
    )
    if (came) clear(id, 'libraryMoveInfo')
  }
  if (marks.length > 0) {
    const status = engine.markPublished(marks)
    if (status !== OK) return status
  }
  if (cleared.size === 0) return OK
  return writeWithoutUndo(
    engine,
    [...cleared].map(([guid, clearedFields]) => ({ guid, clearedFields })),
  )
}

/** Changes the document without an undo step. Returns a busy status while another change is in progress. */
export const writeWithoutUndo = (engine: Pick<Engine, 'applyChanges'>, nodes: readonly object[]): Status =>
  engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: nodes } as unknown as EngineMessage,
    'system',
  )
