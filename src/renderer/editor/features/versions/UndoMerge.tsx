/*
 * Asks for confirmation and then takes a merged branch out of the file again. `undo` restores the
 * version from before the merge, then has the store undo the merge, and finally leaves the version
 * preview and calls `onDone`. The store call depends on the restore: if that returns false, the
 * branch record isn't touched.
 */
import { useState } from 'react'
import { t as say } from '../../../../shared/i18n/index.ts'
import type { BranchRecord } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { Button, Dialog, showToast, useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { VersionInfo } from '../../source/contract.ts'
import { restoreVersion } from './history.ts'

interface UndoMergeProps {
  ed: EditorController
  branch: BranchRecord
  versions: readonly VersionInfo[]
  onDone: () => void
}

export function UndoMerge({ ed, branch, versions, onDone }: UndoMergeProps) {
  const t = useT()
  const [busy, setBusy] = useState(false)
  const before = versions.find(({ id }) => id === branch.preMergeVersionId)
  const merge = versions.find(({ id }) => id === branch.mergeVersionId)
  // A missing number on either side counts as no later edits, since an unknown head becomes 0 and
  // an unknown merge infinity. With the merge at 40 and the head at 42, the dialog adds its note
  // about later changes.
  const hasLaterEdits = (ed.source.knownHeadSeq ?? 0) > (merge?.seq ?? Number.POSITIVE_INFINITY)
  const undo = async () => {
    setBusy(true)
    // the file first: what can't be taken out of it stays merged
    if (before && (await restoreVersion(ed, before)))
      await getStoreClient()
        .branches.undoMerge(branch.branchFileKey)
        .then(
          () => showToast({ message: say('Merge undone') }),
          () => showToast({ kind: 'error', message: say('Unable to undo merge') }),
        )
    // Also reached when the store refuses, because the second handler above turns the rejection
    // into a toast.
    ed.ui.set({ historyVersion: null })
    onDone()
  }
  return (
    <Dialog
      open
      title={t('Undo merge')}
      onClose={onDone}
      footer={
        <>
          <Button onClick={onDone}>{t('Cancel')}</Button>
          <Button variant="destructive" disabled={!before} loading={busy} onClick={() => void undo()}>
            {t('Undo merge')}
          </Button>
        </>
      }
    >
      <div className="savepoint">
        <p>
          {t(
            'The main file goes back to how it was before “{name}” was merged, and the branch becomes active again.',
            { name: branch.name },
          )}
        </p>
        {hasLaterEdits && (
          <p>{t('What was changed since the merge goes too. It stays in the version history.')}</p>
        )}
      </div>
    </Dialog>
  )
}
