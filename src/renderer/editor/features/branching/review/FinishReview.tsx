/*
 * Asks for a verdict and an optional comment, then hands both to the parent. The form state lives
 * only in this component, so it is gone once the dialog unmounts.
 */
import { useState } from 'react'
import type { ReviewVerdict } from '../../../../../shared/store/index.ts'
import { Button, Dialog, RadioGroup, TextArea, useT } from '../../../../design/index.ts'

interface FinishReviewProps {
  onClose: () => void
  /**
   * The submit button shows its loading state until this promise settles. The resolved value is
   * ignored, and the dialog doesn't close itself afterwards, so closing is up to the parent.
   */
  onSubmit: (verdict: ReviewVerdict, comment: string) => Promise<unknown>
}

export function FinishReview({ onClose, onSubmit }: FinishReviewProps) {
  const t = useT()
  const [verdict, setVerdict] = useState<ReviewVerdict>('approved')
  const [comment, setComment] = useState('')
  const [busy, setBusy] = useState(false)
  // The busy state is reset in `finally`, so the button becomes usable again after a failure as
  // well. A comment of only spaces is submitted as an empty string.
  const submit = async () => {
    setBusy(true)
    await onSubmit(verdict, comment.trim()).finally(() => setBusy(false))
  }
  return (
    <Dialog
      open
      title={t('Finish your review')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="primary" loading={busy} onClick={() => void submit()}>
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
          {verdict === 'approved'
            ? t('Add any comments you want to make (optional).')
            : t('Add any general comments you want to make (optional).')}
        </p>
        <TextArea label={t('Comment')} value={comment} onChange={setComment} />
      </div>
    </Dialog>
  )
}
