import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import type { BranchRecord } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { Listeners } from '../../source/listeners.ts'

const versionListeners = new Listeners()

/** Reloads the version lists that are currently shown. */
export const reloadVersions = (): void => versionListeners.emit()

/** Returns the file's versions: undefined while they are loading, null if they couldn't be loaded. */
export function useVersions({ source }: EditorController): readonly VersionInfo[] | null | undefined {
  const [versions, setVersions] = useState<readonly VersionInfo[] | null>()
  useEffect(() => {
    let reading = 0
    const read = () => {
      const own = ++reading
      const found = source.listVersions?.() ?? Promise.resolve([])
      found.then(
        (list) => own === reading && setVersions(list),
        () => own === reading && setVersions((before) => before ?? null),
      )
    }
    read()
    const stops = [
      versionListeners.add(read),
      // Merging a branch, or updating it from the main file, also creates versions, so reload the list then.
      getStoreClient().branches.watch(({ type }) => type !== 'branch.main-changed' && read()),
    ]
    return () => {
      reading = Number.NaN
      for (const stop of stops) stop()
    }
  }, [source])
  return versions
}

/**
 * Returns the branches whose merge into this file can be undone. Each key is the id of the version that the merge
 * created.
 */
export function useUndoableMerges({ source: { fileKey } }: EditorController, reloadTrigger: unknown) {
  const [merges, setMerges] = useState<ReadonlyMap<string, BranchRecord>>(new Map())
  useEffect(() => {
    if (!fileKey || !reloadTrigger) return
    let open = true
    getStoreClient()
      .branches.list(fileKey, 'archived')
      .then(
        (branches) => {
          const merged = branches.filter(
            ({ status, branchKey, preMergeVersionId }) =>
              status === 'merged' && !branchKey && preMergeVersionId,
          )
          if (open) setMerges(new Map(merged.map((branch) => [branch.mergeVersionId!, branch])))
        },
        () => {},
      )
    return () => {
      open = false
    }
  }, [fileKey, reloadTrigger])
  return merges
}

/**
 * Replaces the document's content with an earlier version, as one step that the user can undo. Returns false if it
 * fails, after showing an error.
 */
export async function restoreVersion(
  ed: EditorController,
  version: Pick<VersionInfo, 'id'>,
  title?: string,
): Promise<boolean> {
  const { source, engine } = ed
  if (!source.restoreVersion) return false
  try {
    await ed.flush()
    const apply = (_: unknown, bytes: Uint8Array) => {
      if (engine.applyChangesKiwi(bytes, 'restore') !== 0) throw new Error('the change was refused')
    }
    await source.restoreVersion(version.id, apply, title)
    void librariesOf(ed).reconcile()
    showToast({ message: t('Version restored') })
    reloadVersions()
    return true
  } catch (error) {
    console.warn('version history: not restored', error)
    showToast({ kind: 'error', message: t("The version couldn't be restored") })
    return false
  }
}

export const closeHistory = (ed: EditorController) => {
  ed.ui.set({ versionDialog: null, historyVersion: null })
  ed.focusCanvas()
}
