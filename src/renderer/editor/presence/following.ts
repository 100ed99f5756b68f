import type { PresencePerson } from './people.ts'

// Rules for following another user, and for the spotlight, with which a presenter invites all other users to follow.
// Times are in ms since the epoch.

/** How long an invitation to follow a presenter is shown before the user follows automatically, in ms. */
export const AUTO_FOLLOW_DELAY_MS = 5000
/**
 * Length of the countdown before the user follows another presenter, because the one they followed has stopped
 * presenting. In ms.
 */
export const NEXT_PRESENTER_DELAY_MS = 3000
/** If another person asks the user to present, how long this request is shown. In ms. */
const PRESENT_REQUEST_MS = 15_000

/**
 * Whom the user follows, who invites them to follow, and whether they present themselves. People are identified by
 * `who` of `PresencePerson`, which stays the same when they reconnect.
 */
export interface FollowState {
  following: string | null
  /** Whether the followed person was presenting when the user began to follow them. */
  asPresenter: boolean
  /** Presenters whom the user doesn't want to follow. They are removed from this list when they stop presenting. */
  declined: readonly string[]
  offer: {
    who: string
    /** Whether this presenter takes over from the one whom the user followed. */
    switching: boolean
    /** When the user starts to follow automatically, or null if only the user can start it. */
    at: number | null
  } | null
  /** When the user started to present, or null if they don't. */
  spotlightSince: number | null
  ask: { who: string; until: number } | null
}

export const NOT_FOLLOWING: FollowState = {
  following: null,
  asPresenter: false,
  declined: [],
  offer: null,
  spotlightSince: null,
  ask: null,
}

type People = readonly PresencePerson[]

const isPresenting = (people: People, who: string | null) =>
  people.some((person) => person.who === who && person.presence?.spotlight === true)
const withoutPerson = (list: readonly string[], who: string) => list.filter((each) => each !== who)

/**
 * Returns the new state after people joined, left, or started or stopped presenting. `followsAutomatically` says
 * whether the user follows presenters automatically.
 */
export function updateFollowState(
  state: FollowState,
  people: People,
  now: number,
  followsAutomatically = true,
): FollowState {
  const isHere = (who: string) => people.some((person) => person.who === who)
  let { following, asPresenter, offer, ask } = state
  if (following !== null && !isHere(following)) [following, asPresenter] = [null, false]
  const declined = state.declined.filter((who) => isPresenting(people, who))
  const next = people.find(({ who, presence }) => presence?.spotlight && !declined.includes(who))
  const switching =
    following !== null && asPresenter && !isPresenting(people, following) && next !== undefined
  if (switching) [following, asPresenter] = [null, false]
  if (offer && (following !== null || !isPresenting(people, offer.who))) offer = null
  if (next && !offer && following === null && state.spotlightSince === null) {
    const wait = switching ? NEXT_PRESENTER_DELAY_MS : AUTO_FOLLOW_DELAY_MS
    offer = { who: next.who, switching, at: followsAutomatically ? now + wait : null }
  }
  if (ask && !isHere(ask.who)) ask = null
  return { ...state, following, asPresenter, declined, offer, ask }
}

export const startFollowing = (state: FollowState, personKey: string, people: People): FollowState => ({
  ...state,
  following: personKey,
  asPresenter: isPresenting(people, personKey),
  declined: withoutPerson(state.declined, personKey),
  offer: null,
  // a user can't present and follow at the same time
  spotlightSince: null,
})

const declinedWith = (watching: FollowState, who: string) => [...withoutPerson(watching.declined, who), who]

export function stopFollowing(state: FollowState, people: People): FollowState {
  const { following } = state
  if (following === null) return state
  const declined = isPresenting(people, following) ? declinedWith(state, following) : state.declined
  return { ...state, following: null, asPresenter: false, declined }
}

export const declineFollowOffer = (state: FollowState): FollowState =>
  state.offer ? { ...state, declined: declinedWith(state, state.offer.who), offer: null } : state

export const setPresenting = (state: FollowState, presents: boolean, now: number): FollowState =>
  presents
    ? { ...state, following: null, asPresenter: false, offer: null, ask: null, spotlightSince: now }
    : { ...state, spotlightSince: null }

/** Notes that another person has asked the user to present. Ignored if the user is already presenting. */
export const storePresentRequest = (state: FollowState, requesterKey: string, now: number): FollowState =>
  state.spotlightSince === null
    ? { ...state, ask: { who: requesterKey, until: now + PRESENT_REQUEST_MS } }
    : state

/** Returns when `applyExpiredCountdowns` must be called next, or null if no countdown is running. */
export function nextDeadline({ offer, ask }: FollowState): number | null {
  const times = [offer?.at, ask?.until].filter((at) => at != null)
  return times.length > 0 ? Math.min(...times) : null
}

/**
 * Handles countdowns that are over. Follows the presenter who has invited the user, and removes a request to present
 * that the user hasn't responded to.
 */
export function applyExpiredCountdowns(state: FollowState, people: People, now: number): FollowState {
  const { offer, ask } = state
  const waiting = ask && ask.until <= now ? { ...state, ask: null } : state
  return offer?.at != null && offer.at <= now ? startFollowing(waiting, offer.who, people) : waiting
}
