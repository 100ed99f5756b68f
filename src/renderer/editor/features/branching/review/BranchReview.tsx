import { useEffect, useState } from 'react'
import { t as say } from '../../../../../shared/i18n/index.ts'
import type { MergeSide } from '../../../../../shared/merge/index.ts'
import {
  type BranchRecord,
  errorMessageForUsers,
  type MergePreview,
  type Picks,
  type ReviewVerdict,
} from '../../../../../shared/store/index.ts'
import { useAccount } from '../../../../account/use-account.ts'
import { Button, cx, Dialog, showToast, useT } from '../../../../design/index.ts'
import { BranchBadge } from '../../../../files/branches/BranchBadge.tsx'
import { openFile } from '../../../links/open-file.ts'
import type { Branching } from '../state.ts'
import { areConflictsDecided } from './ConflictResolver.tsx'
import { hasSameConflicts } from './changes.ts'
import { FinishReviewDialog } from './FinishReviewDialog.tsx'
import { ForceMergeDialog } from './ForceMergeDialog.tsx'
import { MergeForm } from './MergeForm.tsx'
import { canEditMainFile } from './people.ts'
import { RequestReviewForm } from './RequestReviewForm.tsx'
import { ReviewMessages } from './ReviewMessages.tsx'
import { MergeSummary, MergeSummaryViewSwitch, type SummaryView } from './Summary.tsx'
import { useMergePreview } from './use-merge-preview.ts'
import '../branching.css'

type Step = 'summary' | 'reviewers' | 'describe' | 'merge'
const PREVIOUS_STEP: Readonly<Partial<Record<Step, Step>>> = {
  reviewers: 'summary',
  describe: 'reviewers',
  merge: 'summary',
}

interface BranchReviewProps {
  branching: Branching
  branchFileKey: string
}

/** How often a merge is attempted if other users keep editing the main file in the meantime. */
const MAX_MERGE_ATTEMPTS = 8

const isStale = (error: unknown) => (error as { code?: string }).code === 'stale'

const showFailure = (text: string, error: unknown) =>
  showToast({ kind: 'error', message: say(text, { error: errorMessageForUsers(error) ?? '' }) })

/** Returns why reviewers can no longer submit a review of this branch, or null while they can. */
function whyReviewIsOver({ status, review }: BranchRecord): string | null {
  if (status !== 'active') return say('This branch is merged or archived. You can only look at it.')
  return review?.state === 'closed' ? say('This review was closed.') : null
}

/** The window in which a branch's changes are compared, reviewed by others and merged into the main file. */
export function BranchReview({ branching, branchFileKey }: BranchReviewProps) {
  const t = useT()
  const { branches } = branching
  const me = useAccount().state?.user?.id
  const previewed = useMergePreview(branching, branchFileKey, 'merge')
  const { preview, picks, setPicks, load } = previewed
  const [record, setRecord] = useState<BranchRecord | null>(null)
  const [mayMerge, setMayMerge] = useState(false)
  const [step, setStep] = useState<Step>('summary')
  const [view, setView] = useState<SummaryView>('changes')
  const [dialog, setDialog] = useState<'finish' | 'force' | null>(null)
  const mainFileKey = record?.mainFileKey
  useEffect(() => {
    let open = true
    branches.get(branchFileKey).then(
      (found) => open && setRecord(found),
      () => {},
    )
    // Other users may merge or archive the branch while this window is open.
    const off = branches.watch((event) => {
      if (event.type !== 'branch.main-changed' && event.branch.branchFileKey === branchFileKey)
        setRecord(event.branch)
    })
    return () => {
      open = false
      off()
    }
  }, [branches, branchFileKey])
  useEffect(() => {
    let open = true
    if (mainFileKey) void canEditMainFile(mainFileKey).then((may) => open && setMayMerge(may))
    return () => {
      open = false
    }
  }, [mainFileKey])
  const close = () => branching.open(null)

  const merge = async (resolutions: Picks, title: string, description: string) => {
    if (!preview || !record) return false
    const words = { resolutions, ...(title && { title }), ...(description && { description }) }
    /**
     * Merges what the user has seen in the preview. If the main file has changed since, but without affecting the
     * conflicts, tries again with a new preview.
     */
    const mergeSeen = async (seen: MergePreview, tries = MAX_MERGE_ATTEMPTS): Promise<unknown> => {
      try {
        return await branches.merge(branchFileKey, { previewId: seen.previewId, ...words })
      } catch (error) {
        if (tries <= 1 || !isStale(error)) throw error
        const next = await branches.preview(branchFileKey, 'merge')
        if (!hasSameConflicts(seen, next)) throw error
        return mergeSeen(next, tries - 1)
      }
    }
    try {
      await mergeSeen(preview)
    } catch (error) {
      // The merge may have succeeded although its response was lost.
      const now = await branches.get(branchFileKey).catch(() => null)
      if (now?.status !== 'merged') {
        if (!isStale(error)) {
          showFailure('Couldn’t merge the branch: {error}', error)
          return false
        }
        showToast({ message: say('The files changed. Review the changes again.') })
        setStep('summary')
        await load()
        return false
      }
    }
    showToast({ message: say('Branch merged') })
    close()
    await branching.reloadBranchRecord()
    await openFile(record.mainFileKey)
    return true
  }
  const force = async (side: MergeSide) => {
    setPicks(Object.fromEntries((preview?.conflicts ?? []).map(({ id }) => [id, side])))
    setDialog(null)
    setStep('merge')
  }
  const answer = async (text: string, work: () => Promise<unknown>) => {
    try {
      await work()
      setRecord(await branches.get(branchFileKey))
      setDialog(null)
      return true
    } catch (error) {
      showFailure(text, error)
      // The review may have been closed in the meantime, so show its current state.
      await branches.get(branchFileKey).then(setRecord, () => {})
      return false
    }
  }
  const submit = (verdict: ReviewVerdict, comment: string) =>
    answer('Couldn’t submit the review: {error}', () =>
      branches.answerReview(branchFileKey, { verdict, ...(comment && { comment }) }),
    )

  const footer = () => {
    if (!record || !preview) return null
    const { review, status } = record
    const isOpen = review !== null && review.state !== 'closed'
    const own =
      isOpen && review.requestedBy !== me ? review.reviewers.find(({ userId }) => userId === me) : null
    const isActive = status === 'active'
    const canMerge = mayMerge && isActive
    return (
      <>
        {canMerge && preview.conflicts.length > 0 && (
          <Button onClick={() => setDialog('force')}>{t('Force merge…')}</Button>
        )}
        <span className="branch-gap" />
        {own && own.verdict !== 'pending' && (
          <Button
            onClick={() =>
              void answer('Couldn’t submit the review: {error}', () => branches.withdrawReview(branchFileKey))
            }
          >
            {t('Withdraw review')}
          </Button>
        )}
        {own && (
          <Button variant="primary" onClick={() => setDialog('finish')}>
            {own.verdict === 'pending' ? t('Add your review') : t('Review again')}
          </Button>
        )}
        {!own && isActive && (!isOpen || review.state !== 'in-review') && (
          <Button onClick={() => setStep('reviewers')}>
            {isOpen ? t('Request another review') : t('Request review')}
          </Button>
        )}
        {!own && isOpen && (
          <Button
            onClick={() =>
              void answer('Couldn’t close the request: {error}', () => branches.closeReview(branchFileKey))
            }
          >
            {t('Close request')}
          </Button>
        )}
        {(!own || mayMerge) && (
          <Button
            variant="primary"
            disabled={!canMerge || !areConflictsDecided(preview, picks)}
            onClick={() => setStep('merge')}
          >
            {t('Merge branch')}
          </Button>
        )}
      </>
    )
  }
  const before = PREVIOUS_STEP[step]
  // Hide the conflicts of a merged or archived branch: there is nothing left to decide.
  const seen =
    preview && record && record.status !== 'active'
      ? {
          ...previewed,
          preview: {
            ...preview,
            conflicts: [],
            chunks: preview.chunks.map((chunk) => ({ ...chunk, conflicts: [] })),
          },
        }
      : previewed
  return (
    <Dialog
      open
      size="large"
      className={cx('branch-window', step !== 'summary' && 'is-step')}
      title={record?.name ?? t('Review changes')}
      onBack={before && (() => setStep(before))}
      extra={
        <>
          {record && <BranchBadge branch={record} />}
          {step === 'summary' && <MergeSummaryViewSwitch previewed={seen} view={view} onView={setView} />}
        </>
      }
      onClose={close}
      footer={step === 'summary' && footer()}
    >
      {record && step === 'summary' && <ReviewMessages record={record} />}
      {step === 'summary' && (
        <MergeSummary
          previewed={seen}
          view={view}
          onView={setView}
          onNext={() => mayMerge && record?.status === 'active' && setStep('merge')}
          sides={[
            { side: 'base', caption: t('Before') },
            { side: 'branch', caption: t('Branch') },
          ]}
        />
      )}
      {record && step === 'merge' && (
        <MergeForm record={record} onMerge={(name, description) => merge(picks, name, description)} />
      )}
      {record && (step === 'reviewers' || step === 'describe') && (
        <RequestReviewForm
          key="request"
          branching={branching}
          record={record}
          step={step}
          onNext={() => setStep('describe')}
          onSent={(sent) => {
            setRecord(sent)
            setStep('summary')
          }}
        />
      )}
      {dialog === 'finish' && (
        <FinishReviewDialog
          branchFileKey={branchFileKey}
          over={record && whyReviewIsOver(record)}
          onClose={() => setDialog(null)}
          onSubmit={submit}
        />
      )}
      {dialog === 'force' && (
        <ForceMergeDialog direction="merge" onClose={() => setDialog(null)} onConfirm={force} />
      )}
    </Dialog>
  )
}
