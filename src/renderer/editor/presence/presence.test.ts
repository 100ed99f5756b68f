/*
 * Checks how presence behaves towards the room, the canvas and the engine. Most tests call
 * `openWithPresence`, which starts a real `Presence` on a fake room, canvas and audio devices,
 * then feed it room states with `hear` and compare what it sent, showed, drew or keeps in its
 * state. Time is simulated, so delays and countdowns pass only when a test advances the clock. The
 * last tests call the functions for avatars, incoming data and chat lines directly, and give
 * `PresenceSink` a fake engine.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Peer } from '../../../../engine/index.ts'
import type { RoomPeer } from '../../../shared/cloud/room.ts'
import { chatText, NEW_CHAT, sendTypedLine, setTypedLine } from './cursor-chat.ts'
import { followNotices, WAITING_FOR_FOLLOWERS_MS } from './follow-notices.ts'
import { AUTO_FOLLOW_DELAY_MS, NEXT_PRESENTER_DELAY_MS } from './following.ts'
import { CURSOR_IDLE_MS, chatOpacity } from './peer-cursors.ts'
import { removeOutdatedSessions, sortAvatars, toPresencePerson } from './people.ts'
import { Presence, type RoomState, SEND_EVERY_MS } from './presence.ts'
import { limitChatText, type PresenceData, parsePresence } from './presence-data.ts'
import { PresenceSink } from './presence-sink.ts'

// `Date.now()` and `setTimeout` both follow the fake clock. The code compares timestamps and sets
// timers from them, so the two must advance together.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const VIEW = { x: 1, y: 2, zoom: 1 }
/**
 * The key of a person is made of `userId` and `client`, both derived from the name here. Two peers
 * with the same name are thus one person with two sessions, unless `client` is empty. Then the
 * session number is the key.
 */
const peer = (
  sessionID: number,
  name: string,
  more: Partial<PresenceData> = {},
  client = name,
): RoomPeer => ({
  sessionID,
  client,
  userId: `u-${name}`,
  name,
  color: '#0c8ce9',
  role: 'editor',
  presence: { cursor: { x: 0, y: 0 }, page: '0:1', selection: [], view: VIEW, ...more },
})

/** Opens a file for one user, in a room whose state the test sets with `hear`. */
async function openWithPresence(first: RoomPeer[] = []) {
  const sent: PresenceData[] = []
  const shown: unknown[] = []
  let drawn: Peer[] = []
  let draws = 0
  let selection: string[] = []
  // The canvas below reads these values at each call, so a test can change them while the file is
  // open.
  const choices = { cursors: true, follows: true }
  let tell: Parameters<Presence['room']['watch']>[0] = () => {}
  let state: RoomState = {
    shared: true,
    role: 'editor',
    connection: 'live',
    peers: first,
    me: 1,
    policy: { cursorChat: true, audio: true },
  }
  const presence = new Presence(
    {
      fileState: async () => state,
      watch(listener) {
        tell = listener
        return () => {}
      },
      sendPresence: async (data) => sent.push(data),
      signal: async () => {},
    },
    {
      page: () => '0:1',
      selection: () => selection,
      // Has more decimals than are sent, so that the rounding shows in the messages: 10.123
      // becomes 10.12, and 1.234567 becomes 1.23457.
      view: () => ({ x: 10.123, y: 0, zoom: 1.234567 }),
      show: (page, view) => shown.push([page, view]),
      drawPeople(people) {
        drawn = people
        draws++
      },
      showsCursors: () => choices.cursors,
      followsSpotlight: () => choices.follows,
    },
    {
      microphone: () => Promise.reject(new Error('none')),
      connection: () => {
        throw new Error('nobody else is in the call')
      },
      play: () => ({ level: () => 0, end() {} }),
      close() {},
    },
  )
  presence.start()
  // Lets the promise of `fileState` settle and then runs the timer of the first message, whose
  // wait is 0 because nothing has been sent before. Each test therefore starts with one message in
  // `sent`.
  await vi.advanceTimersByTimeAsync(0)
  // The patch is merged into the state and stays for later calls, whereas a signal is delivered
  // only once. Omitted fields keep their last value.
  const hear = (patch: Partial<RoomState>, signal?: { from: number; data: unknown }) => {
    state = { ...state, ...patch }
    tell({ state, signal })
  }
  // Draws without advancing the clock, so pointers glide but nothing gets older. If the last frame
  // changed nothing, the result is the list from an earlier draw.
  const frames = (count = 1) => {
    for (let frame = 0; frame < count; frame++) presence.drawAndGetNextDelay()
    return drawn
  }
  const select = (ids: string[]) => {
    selection = ids
    presence.scheduleSend()
  }
  const summary = () => {
    const { following, offer, spotlightSince } = presence.get()
    return [following?.name ?? null, offer?.person.name ?? null, spotlightSince !== null]
  }
  return { presence, sent, shown, choices, hear, frames, select, summary, draws: () => draws }
}

test('sends many changes as one message with the newest values', async () => {
  const { presence, sent, select, hear } = await openWithPresence()
  expect(sent).toMatchObject([{ cursor: null, view: { x: 10.12, zoom: 1.23457 } }])
  presence.setPointer({ x: 1.006, y: 2 })
  presence.setPointer({ x: 3.456, y: 2 })
  select(Array.from({ length: 500 }, (_, at) => `1:${at}`))
  // The first message went out at 0 ms, so the changes wait until 50 ms. Only the last pointer
  // counts: 3.456 is rounded to 3.46, and 500 selected layers are cut to 200.
  await vi.advanceTimersByTimeAsync(SEND_EVERY_MS)
  expect(sent).toHaveLength(2)
  expect([sent[1]!.cursor, sent[1]!.selection.length]).toEqual([{ x: 3.46, y: 2 }, 200])
  // The timer still runs, but the new snapshot has the same text as the last message, so nothing
  // is sent.
  presence.scheduleSend()
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toHaveLength(2)
  // after reconnecting, the others know nothing about this user yet
  hear({ me: 2 })
  await vi.advanceTimersByTimeAsync(SEND_EVERY_MS)
  expect(sent).toHaveLength(3)
})

test('offers to follow a presenter, and not again until they present anew', async () => {
  const { presence, shown, hear, summary } = await openWithPresence()
  const leading = peer(2, 'Ann', { spotlight: true })
  hear({ peers: [leading] })
  expect(summary()).toEqual([null, 'Ann', false])
  await vi.advanceTimersByTimeAsync(AUTO_FOLLOW_DELAY_MS)
  expect([summary(), shown]).toEqual([['Ann', null, false], [['0:1', VIEW]]])
  // Ann goes on presenting, so the same state arrives again and must not bring back the offer.
  // Only a state in which she doesn't present, followed by one in which she does, leads to a new
  // offer.
  presence.stopFollowing()
  hear({ peers: [leading] })
  expect(summary()).toEqual([null, null, false])
  hear({ peers: [peer(2, 'Ann')] })
  hear({ peers: [leading] })
  expect(summary()).toEqual([null, 'Ann', false])
  presence.declineSpotlight()
  presence.setSpotlight(true)
  // Bo's `observing` is this user's session number, so he counts as a follower. He isn't offered
  // as a presenter while this user presents, but is as soon as they stop, because
  // `setSpotlight(false)` refreshes the people. Ann isn't offered then, as her offer was declined.
  hear({ peers: [leading, peer(3, 'Bo', { spotlight: true, observing: 1 })] })
  expect([summary(), presence.get().followers]).toEqual([[null, null, true], 1])
  presence.setSpotlight(false)
  expect(summary()).toEqual([null, 'Bo', false])
})

test('offers the next presenter with a shorter countdown', async () => {
  const { presence, hear, summary } = await openWithPresence([peer(2, 'Ann', { spotlight: true })])
  presence.follow(2)
  hear({ peers: [peer(2, 'Ann')] })
  expect(summary()).toEqual(['Ann', null, false])
  // The offer ends the following of Ann at once. Until the countdown is over, the user follows
  // nobody.
  hear({ peers: [peer(2, 'Ann'), peer(3, 'Bo', { spotlight: true })] })
  expect([summary(), presence.get().offer?.switching]).toEqual([[null, 'Bo', false], true])
  await vi.advanceTimersByTimeAsync(NEXT_PRESENTER_DELAY_MS)
  expect(summary()).toEqual(['Bo', null, false])
})

test('never follows a presenter by itself if the user has turned that off', async () => {
  const { choices, hear, summary } = await openWithPresence()
  choices.follows = false
  hear({ peers: [peer(2, 'Ann', { spotlight: true })] })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(summary()).toEqual([null, 'Ann', false])
})

test('goes on following a person who reconnects soon, but not one who stays away', async () => {
  const { presence, sent, hear, summary } = await openWithPresence([peer(2, 'Ann')])
  presence.follow(2)
  hear({ peers: [], connection: 'connecting' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(summary()[0]).toBe('Ann')
  // Session 7 has the same user and client as session 2, so it is the same `who`. It replaces the
  // entry kept for the lost connection, and the next message names the new session number.
  hear({ peers: [peer(7, 'Ann')], connection: 'live' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect([summary()[0], sent.at(-1)!.observing]).toEqual(['Ann', 7])
  // This time Ann stays away for longer than the 5 seconds for which a disconnected person is
  // kept.
  hear({ peers: [] })
  await vi.advanceTimersByTimeAsync(10_000)
  expect([summary()[0], presence.get().peers]).toEqual([null, []])
})

test('removes a person who closed the file, even if their device still synchronises it', async () => {
  const { presence, hear, summary } = await openWithPresence([peer(2, 'Ann')])
  presence.follow(2)
  hear({ peers: [{ ...peer(3, 'Ann'), presence: undefined }] })
  expect(summary()).toEqual(['Ann', null, false])
  // The entry is kept only while its end lies after the current time. When the timer fires at
  // exactly 5000 ms the two are equal, so Ann is removed at that moment.
  await vi.advanceTimersByTimeAsync(5000)
  expect([summary(), presence.get().peers]).toEqual([[null, null, false], []])
})

test('shows a request to present for a while, but never to a presenter', async () => {
  const { presence, hear } = await openWithPresence([peer(2, 'Ann')])
  const ask = { from: 2, data: { kind: 'ask-spotlight' } }
  hear({}, ask)
  expect(presence.get().askedBy?.name).toBe('Ann')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(presence.get().askedBy).toBeNull()
  presence.setSpotlight(true)
  hear({}, ask)
  expect(presence.get().askedBy).toBeNull()
})

test('moves pointers smoothly, hides resting ones and draws only what changed', async () => {
  const { hear, frames, draws, choices } = await openWithPresence([peer(2, 'Ann', { chat: 'Hi' })])
  expect(frames()[0]).toMatchObject({ id: '2', cursor: { x: 0 }, chat: 'Hi' })
  hear({ peers: [peer(2, 'Ann', { chat: 'Hi', cursor: { x: 100, y: 0 } })] })
  // The first frame drew the pointer directly at its target, as there was no earlier position.
  // This one covers 35% of the way, from 0 to 35.
  const { x } = frames()[0]!.cursor!
  expect(x > 0 && x < 100).toBe(true)
  // After n frames 100 × 0.65^n units remain. That falls below the arrival distance of 0.05 in the
  // 18th frame, where the pointer jumps to exactly 100.
  expect(frames(60)[0]!.cursor).toEqual({ x: 100, y: 0 })
  const before = draws()
  frames(60)
  expect(draws()).toBe(before)
  choices.cursors = false
  // A chat is drawn only beside a visible pointer, so hiding the pointers hides it too.
  expect(frames()[0]).toMatchObject({ cursor: null, chat: null })
  choices.cursors = true
  // The extra millisecond is needed because a pointer is hidden only after more than
  // `CURSOR_IDLE_MS`.
  await vi.advanceTimersByTimeAsync(CURSOR_IDLE_MS + 1)
  expect(frames()[0]).toMatchObject({ cursor: null, chat: null })
  hear({ peers: [peer(2, 'Ann', { page: '0:2' })] })
  expect(frames()).toEqual([])
})

test('requests frames while a pointer moves or a chat fades, and one to hide a resting pointer', async () => {
  const { presence, hear } = await openWithPresence([peer(2, 'Ann', { chat: 'Hi' })])
  let asked = 0
  presence.drawAndGetNextDelay()
  presence.needsRedraw.on(() => asked++)
  hear({ peers: [peer(2, 'Ann', { chat: 'Hi', cursor: { x: 100, y: 0 } })] })
  expect([asked, presence.drawAndGetNextDelay()]).toEqual([1, 0])
  const waits: number[] = []
  // The glide ends after about 270 ms. The first wait lasts until the chat begins to fade at 5000
  // ms, and the second from the end of the fade, just after 8000 ms, until the pointer is hidden
  // at 30,001 ms. Then nothing is left to change, the delay is Infinity and the loop ends.
  for (let wait = 0; wait < Number.POSITIVE_INFINITY; wait = presence.drawAndGetNextDelay()) {
    if (wait > 0) waits.push(wait)
    // A delay of 0 means the next frame is due at once. The clock must still advance by one frame,
    // or the chat would never finish fading and the loop wouldn't end.
    await vi.advanceTimersByTimeAsync(wait || 16)
  }
  expect(waits).toHaveLength(2)
  expect(waits[0]).toBeGreaterThan(4000)
  expect(waits[1]).toBeGreaterThan(20_000)
})

test('moving pointers change neither the list of people nor the follower’s view', async () => {
  const { presence, shown, hear } = await openWithPresence([peer(2, 'Ann'), peer(3, 'Bo')])
  presence.follow(2)
  const before = presence.get()
  expect(shown).toHaveLength(1)
  hear({ peers: [peer(2, 'Ann', { cursor: { x: 5, y: 5 } }), peer(3, 'Bo', { cursor: { x: 6, y: 6 } })] })
  // Compares identity, not content: pointers are removed from the people before they are compared
  // with the old ones, so the whole state stays the same object.
  expect(presence.get()).toBe(before)
  const view = { ...VIEW, zoom: 2 }
  hear({ peers: [peer(2, 'Ann', { view }), peer(3, 'Bo')] })
  expect(presence.get().peers[1]).toBe(before.peers[1])
  expect([shown.length, shown[1]]).toEqual([2, ['0:1', view]])
})

test('an organisation can forbid the chat and the call while they are open', async () => {
  const { presence, sent, hear } = await openWithPresence()
  presence.setChatText('one\ntwo\nthree')
  await presence.joinAudio()
  await vi.advanceTimersByTimeAsync(100)
  // The fake microphone is refused, and the user is expected to join muted all the same. Of the
  // three chat lines only the last two are kept.
  expect(sent.at(-1)).toMatchObject({ chat: 'two\nthree', audio: { muted: true } })
  hear({ policy: { cursorChat: false, audio: false } })
  presence.setChatText('psst')
  await presence.joinAudio()
  await vi.advanceTimersByTimeAsync(100)
  expect(Object.keys(sent.at(-1)!)).toEqual(['cursor', 'page', 'selection', 'view'])
})

test('keeps the old objects for rules that haven’t changed', async () => {
  const { presence, hear } = await openWithPresence()
  // Creates a new object at each call, so the old one can only survive if the contents are
  // compared.
  const blocked = () => ({ code: 'org_gate', gate: { kind: 'two_factor' } })
  hear({ blocked: blocked(), requests: 2 })
  const before = presence.get()
  hear({ blocked: blocked(), policy: { cursorChat: true, audio: true } })
  expect(presence.get().policy).toBe(before.policy)
  expect(presence.get().blocked).toBe(before.blocked)
  expect(before).toMatchObject({ blocked: blocked(), requests: 2, locked: false })
})

test('shows notices about presenters and followers, with their countdowns', async () => {
  const { presence, hear } = await openWithPresence()
  // `later` moves only the time passed to `followNotices`. The clock stands still, so no timer of
  // `Presence` runs in between.
  const shown = (later = 0) =>
    followNotices(presence.get(), Date.now() + later).map(({ text, countdown }) => [
      text,
      countdown?.of ?? null,
    ])
  hear({ peers: [peer(2, 'Ann', { spotlight: true })] })
  expect(shown()).toEqual([['Ann is spotlighting', AUTO_FOLLOW_DELAY_MS]])
  presence.follow(2)
  expect(shown()).toEqual([['Ann is spotlighting', null]])
  presence.setSpotlight(true)
  expect(shown()).toEqual([['Waiting for followers', WAITING_FOR_FOLLOWERS_MS]])
  expect(shown(WAITING_FOR_FOLLOWERS_MS)).toEqual([])
  hear({ peers: [peer(2, 'Ann', { observing: 1 })] })
  expect(shown(WAITING_FOR_FOLLOWERS_MS)).toEqual([['1 follower', null]])
})

test('shows one avatar for each client, presenters and followed people first', () => {
  const peers = [
    peer(2, 'bo'),
    peer(5, 'bo'),
    peer(3, 'Ann', {}, ''),
    peer(4, 'Ann', {}, ''),
    peer(6, '', {}, 'x'),
  ]
  const people = removeOutdatedSessions(peers).map(toPresencePerson)
  // Session 2 gives way to session 5 of the same client. Sessions 3 and 4 name no client, so both
  // stay although the user is the same.
  expect(people.map(({ id }) => id)).toEqual([5, 3, 4, 6])
  expect(sortAvatars(people, {}).map(({ id }) => id)).toEqual([3, 4, 5, 6])
  // Being anonymous outweighs everything else, so person 6 stays last even as the presenter.
  expect(sortAvatars(people, { presenter: 6, followed: 5 }).map(({ id }) => id)).toEqual([5, 3, 4, 6])
})

test('leaves out invalid fields that other clients send', () => {
  const odd = {
    page: '0:1',
    cursor: { x: 'a', y: 1 },
    selection: ['1:2', 4],
    view: { x: 1, y: 1, zoom: 0 },
    chat: 4,
  }
  expect(parsePresence(odd)).toEqual({ page: '0:1', cursor: null, selection: ['1:2'], view: null })
  expect([parsePresence(null), parsePresence({ page: 4 })]).toEqual([null, null])
  // The text is cut by code points, so no emoji is split although each takes two UTF-16 units.
  expect(limitChatText(`${'😀'.repeat(300)}\u0007`)).toBe('😀'.repeat(100))
})

test('shows the line of a chat that was sent and the one being typed', () => {
  const first = sendTypedLine(setTypedLine(NEW_CHAT, 'Look'))!
  expect(chatText(first)).toBe('Look\n')
  // Sending a second line drops the first, as the chat holds only one sent line and the one being
  // typed.
  expect(chatText(sendTypedLine(setTypedLine(first, 'here'))!)).toBe('here\n')
  expect(sendTypedLine(first)).toBeNull()
  expect([chatOpacity(0), chatOpacity(1e9)]).toEqual([1, 0])
})

test('passes people and agents to the engine together, and only when they changed', () => {
  const told: Peer[][] = []
  const sink = new PresenceSink({ destroyed: false, setPresence: (peers) => void told.push(peers) })
  const one = { id: '1', name: 'a', color: '#000000', cursor: null, selection: [], chat: null }
  sink.set('agents', [one])
  // The combined list is still just the agent, so the engine isn't told again. That is why `told`
  // has two entries after three calls.
  sink.set('people', [])
  sink.set('people', [{ ...one, id: '2' }])
  expect(told.map((peers) => peers.map(({ id }) => id))).toEqual([['1'], ['2', '1']])
})
