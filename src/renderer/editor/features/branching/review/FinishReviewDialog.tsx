/*
 * Asks for a review verdict and a comment, and keeps the comment as a draft tied to the branch.
 * The draft is dropped after a successful submission or on Cancel. If the parent reports that the
 * review is over, the form stays open but can't be submitted.
 */
import { useState } from 'react'
import type { ReviewVerdict } from '../../../../../shared/store/index.ts'
import { Button, Dialog, RadioGroup, TextArea, useT } from '../../../../design/index.ts'
import { useDraft } from '../../../../form-drafts.ts'

interface FinishReviewProps {
  branchFileKey: string
  /**
   * Why the review can no longer be submitted, or null. The typed comment stays in the form, so that the user can copy
   * it.
   */
  over: string | null
  onClose: () => void
  /** Resolves to true once the review is submitted. */
  onSubmit: (verdict: ReviewVerdict, comment: string) => Promise<boolean>
}

export function FinishReviewDialog({
  branchFileKey,
  over: blockedReason,
  onClose,
  onSubmit,
}: FinishReviewProps) {
  const t = useT()
  const [verdict, setVerdict] = useState<ReviewVerdict>('approved')
  // The key contains the branch's file key, so that drafts for different branches don't mix. Only
  // the comment is a draft; the verdict starts at 'approved' on each mount.
  const [comment, setComment, forget] = useDraft(`review:${branchFileKey}`, '')
  const [busy, setBusy] = useState(false)
  const submit = async () => {
    setBusy(true)
    const isSent = await onSubmit(verdict, comment.trim()).finally(() => setBusy(false))
    // A result of false keeps the draft, and a rejection never reaches this line, so the user
    // doesn't lose the text in either case.
    if (isSent) forget()
  }
  // Only the Cancel button discards the draft. The dialog's own close handler calls `onClose`
  // directly and leaves the draft in place.
  const cancel = () => {
    forget()
    onClose()
  }
  return (
    <Dialog
      open
      title={t('Finish your review')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={cancel}>{t('Cancel')}</Button>
          <Button
            variant="primary"
            loading={busy}
            disabled={blockedReason !== null}
            onClick={() => void submit()}
          >
            {t('Submit')}
          </Button>
        </>
      }
    >
      <div className="branch-form">
        <RadioGroup
          label={t('Review')}
          value={verdict}
          options={[
            { value: 'approved', label: t('Approve') },
            { value: 'changes-suggested', label: t('Suggest changes') },
          ]}
          onChange={setVerdict}
        />
        <p>
          {blockedReason ??
            (verdict === 'approved'
              ? t('Add any comments you want to make (optional).')
              : t('Add any general comments you want to make (optional).'))}
        </p>
        <TextArea label={t('Comment')} value={comment} onChange={setComment} />
      </div>
    </Dialog>
  )
}
