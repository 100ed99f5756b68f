import { useEffect, useState } from 'react'
import { t as say, tp } from '../../../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../../../shared/store/browse.ts'
import { type BranchRecord, errorMessageForUsers } from '../../../../../shared/store/index.ts'
import { useAccount } from '../../../../account/use-account.ts'
import {
  Avatar,
  Button,
  ScrollArea,
  SearchField,
  Spinner,
  showToast,
  TextArea,
  useT,
} from '../../../../design/index.ts'
import { useFormDraft } from '../../../../form-drafts.ts'
import type { Branching } from '../state.ts'
import { listReviewerCandidates, type ReviewerCandidate } from './people.ts'

interface RequestReviewProps {
  branching: Branching
  record: BranchRecord
  step: 'reviewers' | 'describe'
  onNext: () => void
  onSent: (record: BranchRecord) => void
}

const reviewRequestOf = ({ review }: BranchRecord) => ({
  chosen: review?.reviewers.map(({ userId }) => userId) ?? [],
  description: review?.description ?? '',
})

export function RequestReviewForm({ branching, record, step, onNext, onSent }: RequestReviewProps) {
  const t = useT()
  const me = useAccount().state?.user?.id
  const [people, setPeople] = useState<readonly ReviewerCandidate[] | null>(null)
  const [search, setSearch] = useState('')
  const [now, setNow] = useState(record)
  const {
    fields: { chosen, description },
    edit,
    applyTo,
    deleteDraft,
  } = useFormDraft(`review-request:${record.branchFileKey}`, reviewRequestOf(now))
  const [busy, setBusy] = useState(false)
  useEffect(() => {
    let open = true
    // Another user may have requested a review since `record` was loaded. If loading it again fails, the form keeps
    // using `record`.
    branching.branches.get(record.branchFileKey).then(
      (found) => open && setNow(found),
      () => {},
    )
    void listReviewerCandidates(record.mainFileKey, me).then((found) => open && setPeople(found))
    return () => {
      open = false
    }
  }, [branching, record.branchFileKey, record.mainFileKey, me])

  const send = async () => {
    const { branches } = branching
    setBusy(true)
    try {
      const asked = applyTo(reviewRequestOf(await branches.get(record.branchFileKey)))
      const input = { reviewerIds: asked.chosen, description: asked.description.trim() }
      await branches.requestReview(record.branchFileKey, input)
      deleteDraft()
      onSent(await branches.get(record.branchFileKey))
    } catch (error) {
      const reason = { error: errorMessageForUsers(error) ?? '' }
      showToast({ kind: 'error', message: say('Couldn’t request the review: {error}', reason) })
    } finally {
      setBusy(false)
    }
  }
  if (step === 'describe')
    return (
      <div className="branch-step">
        <h3>{t('Request review')}</h3>
        <TextArea
          label={t('Description')}
          placeholder={t('Add a description of your changes')}
          minRows={4}
          value={description}
          onChange={(text) => edit({ description: text })}
        />
        <Button variant="primary" disabled={chosen.length === 0} loading={busy} onClick={() => void send()}>
          {tp(chosen.length, 'Send to {n} reviewer', 'Send to {n} reviewers')}
        </Button>
      </div>
    )
  const wanted = normalizeForSearch(search.trim())
  const shown = people?.filter(({ name, email }) =>
    [name ?? '', email].some((text) => normalizeForSearch(text).includes(wanted)),
  )
  return (
    <div className="branch-step">
      <h3>{t('Reviewers')}</h3>
      <SearchField
        autoFocus
        label={t('Search')}
        placeholder={t('Search')}
        value={search}
        onChange={setSearch}
      />
      {!shown ? (
        <Spinner />
      ) : people?.length === 0 ? (
        <p>{t('No one else can edit the main file. Share it to invite reviewers.')}</p>
      ) : (
        <ScrollArea className="branch-people">
          {shown.map(({ userId, name, email, picture }) => {
            const isChosen = chosen.includes(userId)
            return (
              <div key={userId}>
                <Avatar name={name || email} src={picture} size={24} />
                <span>
                  {name || email}
                  <small>{email}</small>
                </span>
                <Button
                  variant={isChosen ? 'secondary' : 'tinted'}
                  onClick={() =>
                    edit({
                      chosen: isChosen ? chosen.filter((each) => each !== userId) : [...chosen, userId],
                    })
                  }
                >
                  {isChosen ? t('Remove') : t('Add')}
                </Button>
              </div>
            )
          })}
        </ScrollArea>
      )}
      <Button variant="primary" disabled={chosen.length === 0} onClick={onNext}>
        {t('Request review')}
      </Button>
    </div>
  )
}
