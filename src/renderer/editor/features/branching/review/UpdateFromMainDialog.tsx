import { useState } from 'react'
import { t as say } from '../../../../../shared/i18n/index.ts'
import type { MergeSide } from '../../../../../shared/merge/index.ts'
import { errorMessageForUsers, type Picks } from '../../../../../shared/store/index.ts'
import { Button, Dialog, showToast, useT } from '../../../../design/index.ts'
import type { Branching } from '../state.ts'
import { areConflictsDecided } from './ConflictResolver.tsx'
import { ForceMergeDialog } from './ForceMergeDialog.tsx'
import { MergeSummary, MergeSummaryViewSwitch, type SummaryView } from './Summary.tsx'
import { useMergePreview } from './use-merge-preview.ts'
import '../branching.css'

interface UpdateFromMainProps {
  branching: Branching
  branchFileKey: string
}

/** The window in which a branch receives the latest changes of its main file. */
export function UpdateFromMainDialog({ branching, branchFileKey }: UpdateFromMainProps) {
  const t = useT()
  const previewed = useMergePreview(branching, branchFileKey, 'update')
  const { preview, picks, load } = previewed
  const [view, setView] = useState<SummaryView>('changes')
  const [forcing, setForcing] = useState(false)
  const [busy, setBusy] = useState(false)
  const close = () => branching.open(null)
  const apply = async (resolutions: Picks) => {
    if (!preview) return
    setBusy(true)
    try {
      await branching.branches.applyUpdate(branchFileKey, { previewId: preview.previewId, resolutions })
      close()
      await branching.reloadBranchRecord()
      showToast({ message: say('Updated from the main file') })
    } catch (error) {
      setForcing(false)
      if ((error as { code?: string }).code === 'stale') {
        showToast({ message: say('The files changed. Review the changes again.') })
        await load()
      } else {
        const reason = { error: errorMessageForUsers(error) ?? '' }
        showToast({ kind: 'error', message: say('Couldn’t update the branch: {error}', reason) })
      }
    } finally {
      setBusy(false)
    }
  }
  const force = (side: MergeSide) =>
    apply(Object.fromEntries((preview?.conflicts ?? []).map(({ id }) => [id, side])))
  const ready = preview !== null && areConflictsDecided(preview, picks)
  return (
    <Dialog
      open
      size="large"
      className="branch-window"
      title={t('Update from main file')}
      extra={<MergeSummaryViewSwitch previewed={previewed} view={view} onView={setView} />}
      onClose={close}
      footer={
        <>
          {!!preview?.conflicts.length && (
            <Button onClick={() => setForcing(true)}>{t('Force update…')}</Button>
          )}
          <span className="branch-gap" />
          <Button onClick={close}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!ready} loading={busy} onClick={() => void apply(picks)}>
            {t('Apply changes')}
          </Button>
        </>
      }
    >
      <MergeSummary
        previewed={previewed}
        view={view}
        onView={setView}
        onNext={() => setView('changes')}
        sides={[
          { side: 'base', caption: t('Before') },
          { side: 'main', caption: t('Main file') },
        ]}
      />
      {forcing && <ForceMergeDialog direction="update" onClose={() => setForcing(false)} onConfirm={force} />}
    </Dialog>
  )
}
