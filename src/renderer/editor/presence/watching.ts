import type { PresencePerson } from './people.ts'

// Who watches whom: following one person, and the spotlight that asks everybody to follow. Times in ms since the epoch.

export const SPOTLIGHT_WAIT_MS = 5000
export const SPOTLIGHT_SWITCH_MS = 3000
const ASK_SHOWS_MS = 15_000

/** People are named by `who`, so that nothing ends when a connection comes back. */
export interface Watching {
  following: string | null
  /** They were presenting when following began. */
  asPresenter: boolean
  /** Presenters whom this person doesn't want to follow, until they present anew. */
  declined: readonly string[]
  offer: {
    who: string
    /** In place of a presenter who stopped. */
    switching: boolean
    /** When it turns into following; null if only the person decides. */
    at: number | null
  } | null
  /** Since when this person presents. */
  spotlightSince: number | null
  ask: { who: string; until: number } | null
}

export const FREE: Watching = {
  following: null,
  asPresenter: false,
  declined: [],
  offer: null,
  spotlightSince: null,
  ask: null,
}

type People = readonly PresencePerson[]

const presents = (people: People, who: string | null) =>
  people.some((person) => person.who === who && person.presence?.spotlight === true)
const without = (list: readonly string[], who: string) => list.filter((each) => each !== who)

/** After people came, left, or began or stopped presenting. `follows`: offers turn into following by themselves. */
export function peopleChanged(watching: Watching, people: People, now: number, follows = true): Watching {
  const isHere = (who: string) => people.some((person) => person.who === who)
  let { following, asPresenter, offer, ask } = watching
  if (following !== null && !isHere(following)) [following, asPresenter] = [null, false]
  const declined = watching.declined.filter((who) => presents(people, who))
  const next = people.find(({ who, presence }) => presence?.spotlight && !declined.includes(who))
  const switching = following !== null && asPresenter && !presents(people, following) && next !== undefined
  if (switching) [following, asPresenter] = [null, false]
  if (offer && (following !== null || !presents(people, offer.who))) offer = null
  if (next && !offer && following === null && watching.spotlightSince === null) {
    const wait = switching ? SPOTLIGHT_SWITCH_MS : SPOTLIGHT_WAIT_MS
    offer = { who: next.who, switching, at: follows ? now + wait : null }
  }
  if (ask && !isHere(ask.who)) ask = null
  return { ...watching, following, asPresenter, declined, offer, ask }
}

export const follow = (watching: Watching, who: string, people: People): Watching => ({
  ...watching,
  following: who,
  asPresenter: presents(people, who),
  declined: without(watching.declined, who),
  offer: null,
  // nobody can lead and follow
  spotlightSince: null,
})

const decline = (watching: Watching, who: string) => [...without(watching.declined, who), who]

export function stopFollowing(watching: Watching, people: People): Watching {
  const { following } = watching
  if (following === null) return watching
  const declined = presents(people, following) ? decline(watching, following) : watching.declined
  return { ...watching, following: null, asPresenter: false, declined }
}

export const declineOffer = (watching: Watching): Watching =>
  watching.offer ? { ...watching, declined: decline(watching, watching.offer.who), offer: null } : watching

export const spotlight = (watching: Watching, on: boolean, now: number): Watching =>
  on
    ? { ...watching, following: null, asPresenter: false, offer: null, ask: null, spotlightSince: now }
    : { ...watching, spotlightSince: null }

/** Somebody would like this person to present. */
export const asked = (watching: Watching, who: string, now: number): Watching =>
  watching.spotlightSince === null ? { ...watching, ask: { who, until: now + ASK_SHOWS_MS } } : watching

/** When `timePassed` has something to do next. */
export function nextMoment({ offer, ask }: Watching): number | null {
  const times = [offer?.at, ask?.until].filter((at) => at != null)
  return times.length > 0 ? Math.min(...times) : null
}

export function timePassed(watching: Watching, people: People, now: number): Watching {
  const { offer, ask } = watching
  const waiting = ask && ask.until <= now ? { ...watching, ask: null } : watching
  return offer?.at != null && offer.at <= now ? follow(waiting, offer.who, people) : waiting
}
