/*
 * Confirms a merge or an update that settles all conflicts with one side. The direction only
 * selects the texts; the chosen side goes to the parent, which does the actual work.
 */
import { useState } from 'react'
import { tx } from '../../../../../shared/i18n/index.ts'
import type { MergeDirection, MergeSide } from '../../../../../shared/merge/index.ts'
import { Button, Dialog, RadioGroup, useT } from '../../../../design/index.ts'

/**
 * Indexed by the merge direction, so each direction needs an entry. The strings are translated
 * only when rendered, and the action goes through `tx` with the 'branch' context, unlike the title
 * and body.
 */
const TEXTS = {
  merge: {
    title: 'Force merge',
    body: 'Merge the branch into the main file without reviewing its conflicts one by one.',
    action: 'Merge',
  },
  update: {
    title: 'Force update from main',
    body: 'Bring the main file’s changes into the branch without reviewing its conflicts one by one.',
    action: 'Apply changes',
  },
} as const

interface ForceDialogProps {
  direction: MergeDirection
  onClose: () => void
  onConfirm: (side: MergeSide) => Promise<unknown>
}

/** Asks which side to keep in all conflicts, instead of deciding them one by one. */
export function ForceMergeDialog({ direction, onClose, onConfirm }: ForceDialogProps) {
  const t = useT()
  // The main file is preselected for both directions, including an update of the branch.
  const [side, setSide] = useState<MergeSide>('main')
  const [busy, setBusy] = useState(false)
  const { title, body, action } = TEXTS[direction]
  // Keeps the button in its loading state until the parent's promise settles, whether it succeeds
  // or fails. The dialog doesn't close itself.
  const confirm = async () => {
    setBusy(true)
    await onConfirm(side).finally(() => setBusy(false))
  }
  return (
    <Dialog
      open
      title={t(title)}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="destructive" loading={busy} onClick={() => void confirm()}>
            {tx('branch', action)}
          </Button>
        </>
      }
    >
      <div className="branch-form">
        <p>{t(body)}</p>
        <RadioGroup
          label={t('On conflicts, keep')}
          value={side}
          options={[
            { value: 'main', label: t('Main file') },
            { value: 'branch', label: t('Branch') },
          ]}
          onChange={setSide}
        />
      </div>
    </Dialog>
  )
}
