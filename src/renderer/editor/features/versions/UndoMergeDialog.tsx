/*
 * Confirms and carries out the undoing of a merge, and tells the user what else goes with it. The
 * version list is searched for two versions: the one from before the merge is restored, and the
 * one that the merge created gives the sequence number after which edits and other merges are
 * lost. `undo` awaits its steps in order: `undoMerge` with `'begin'`, the restore, then
 * `undoMerge` again without it. A rejection at any step skips the rest and shows an error.
 */
import { useState } from 'react'
import { t as say } from '../../../../shared/i18n/index.ts'
import type { BranchRecord } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { Banner, Button, Dialog, showToast, useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { restoreVersion } from './history.ts'

interface UndoMergeProps {
  ed: EditorController
  branch: BranchRecord
  versions: readonly VersionInfo[]
  /** The branches that were merged into this file. Each key is the id of the version that the merge created. */
  merges: ReadonlyMap<string, BranchRecord>
  onDone: () => void
}

export function UndoMergeDialog({ ed, branch, versions, merges, onDone }: UndoMergeProps) {
  const t = useT()
  const [busy, setBusy] = useState(false)
  // Undefined when that version isn't in the list. The dialog then shows a warning and disables
  // the undo button.
  const before = versions.find(({ id }) => id === branch.preMergeVersionId)
  const merge = versions.find(({ id }) => id === branch.mergeVersionId)
  const hasLaterEdits = (ed.source.knownHeadSeq ?? 0) > (merge?.seq ?? Number.POSITIVE_INFINITY)
  // Names of the branches merged after this one. With this merge at 40, a merge at 45 is listed
  // and one at 30 isn't. If this merge's own version or number is missing, infinity is compared
  // with and the list stays empty.
  const later = versions
    .filter(({ id, seq }) => merges.has(id) && (seq ?? 0) > (merge?.seq ?? Number.POSITIVE_INFINITY))
    .map(({ id }) => merges.get(id)!.name)
  const undo = async () => {
    setBusy(true)
    const { branches } = getStoreClient()
    const title = say('Merge of “{name}” undone', { name: branch.name })
    try {
      await branches.undoMerge(branch.branchFileKey, 'begin')
      // Restore the file first, so that the branch stays marked as merged if that fails.
      if (before && (await restoreVersion(ed, before, title))) {
        await branches.undoMerge(branch.branchFileKey)
        showToast({ message: say('Merge undone') })
      }
    } catch {
      showToast({ kind: 'error', message: say('Unable to undo merge') })
    }
    // Runs after a caught error too, so the dialog closes either way and the toast carries the
    // result.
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
        {!before && (
          <Banner tone="warning">
            {t('The state from before the merge is no longer in the version history.')}
          </Banner>
        )}
        {later.length > 0 && (
          <p>
            {t('These branches were merged later. They are taken out too, and become active again: {names}', {
              names: later.join(', '),
            })}
          </p>
        )}
        {hasLaterEdits && (
          <p>{t('What was changed since the merge goes too. It stays in the version history.')}</p>
        )}
      </div>
    </Dialog>
  )
}
