import { t, tp } from '../../../shared/i18n/index.ts'
import { AUTO_FOLLOW_DELAY_MS, NEXT_PRESENTER_DELAY_MS } from './following.ts'
import type { PresencePerson } from './people.ts'
import type { PresenceState } from './presence.ts'

/** How long presenters without followers see "Waiting for followers", in ms. */
export const WAITING_FOR_FOLLOWERS_MS = 15_000

/** A notice over the canvas about following or presenting. It has the colour of `person`, whom it is about. */
export interface FollowNotice {
  kind: 'following' | 'offer' | 'presenting' | 'ask'
  person: PresencePerson | null
  text: string
  /** The end of the notice's countdown, in ms since the epoch, and the countdown's full length, in ms. */
  countdown: { until: number; of: number } | null
}

type FollowNoticeState = Pick<
  PresenceState,
  'following' | 'offer' | 'spotlightSince' | 'followers' | 'askedBy'
>

/** Returns the notices to show now, for example whom the user follows and who offers to present. */
export function followNotices(state: FollowNoticeState, now: number): FollowNotice[] {
  const { following, offer, spotlightSince, followers, askedBy } = state
  if (following) {
    const { name, presence } = following
    const text = presence?.spotlight ? t('{name} is spotlighting', { name }) : t('Following {name}', { name })
    return [{ kind: 'following', person: following, text, countdown: null }]
  }
  const notices: FollowNotice[] = []
  if (offer) {
    const { person, switching, at } = offer
    const { name } = person
    const text = switching ? t('Switching to {name}', { name }) : t('{name} is spotlighting', { name })
    const of = switching ? NEXT_PRESENTER_DELAY_MS : AUTO_FOLLOW_DELAY_MS
    notices.push({ kind: 'offer', person, text, countdown: at === null ? null : { until: at, of } })
  }
  if (spotlightSince !== null) {
    const until = spotlightSince + WAITING_FOR_FOLLOWERS_MS
    const presenting = { kind: 'presenting', person: null } as const
    if (followers > 0)
      notices.push({ ...presenting, text: tp(followers, '{n} follower', '{n} followers'), countdown: null })
    else if (now < until)
      notices.push({
        ...presenting,
        text: t('Waiting for followers'),
        countdown: { until, of: WAITING_FOR_FOLLOWERS_MS },
      })
  }
  if (askedBy && !offer) {
    const text = t('{name} is asking you to spotlight', { name: askedBy.name })
    notices.push({ kind: 'ask', person: askedBy, text, countdown: null })
  }
  return notices
}
