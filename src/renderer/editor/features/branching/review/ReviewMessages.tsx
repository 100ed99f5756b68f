import { useEffect, useState } from 'react'
import type { BranchRecord } from '../../../../../shared/store/index.ts'
import { ScrollArea, useT } from '../../../../design/index.ts'
import { loadMemberName } from './people.ts'

const VERDICTS = { pending: '', approved: 'Approved', 'changes-suggested': 'Changes suggested' } as const

/** Shows the message of the review request, and the reviewers' verdicts and comments. */
export function ReviewMessages({ record }: { record: BranchRecord }) {
  const t = useT()
  const { review, mainFileKey } = record
  const [author, setAuthor] = useState<string | null>(null)
  const requestedBy = review?.requestedBy
  useEffect(() => {
    let open = true
    if (requestedBy) void loadMemberName(mainFileKey, requestedBy).then((name) => open && setAuthor(name))
    return () => {
      open = false
    }
  }, [mainFileKey, requestedBy])
  if (!review || review.state === 'closed') return null
  const { description, reviewers } = review
  const said = [
    { id: 'request', name: author ?? '', verdict: t('Requested a review'), words: description },
    ...reviewers.map(({ userId, name, verdict, comment }) => ({
      id: userId,
      name: name ?? '',
      verdict: VERDICTS[verdict] && t(VERDICTS[verdict]),
      words: comment,
    })),
  ].filter(({ id, verdict, words }) => words !== '' || (id !== 'request' && verdict !== ''))
  if (said.length === 0) return null
  return (
    <ScrollArea className="branch-words" role="region" aria-label={t('Review')}>
      {said.map(({ id, name, verdict, words }) => (
        <div key={id}>
          <h3>
            {name} <small>{verdict}</small>
          </h3>
          {words && <p>{words}</p>}
        </div>
      ))}
    </ScrollArea>
  )
}
