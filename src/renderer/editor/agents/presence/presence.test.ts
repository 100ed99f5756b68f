/*
 * Tests agent presence without an editor or real time. `scene` connects it to a fake host and
 * clock, where timers and frames wait in one list until `pass` runs them in order of time. The
 * fake host reports the page and view changes that the presence makes itself, and `hand` reports a
 * move by the user, so the tests cover how the two are told apart.
 */
import { expect, test } from 'vitest'
import type { Peer } from '../../../../../engine/index.ts'
import { AgentPresence, type AgentPresenceHost, type PresenceClock, type View } from './presence.ts'

/**
 * Creates a test scene. Layers "a…" are on page A and layers "b…" on page B; the number after the letter is their
 * position.
 */
function scene() {
  let [now, page] = [0, 'A']
  let view: View = { x: 0, y: 0, zoom: 1 }
  let drawn: readonly Peer[] = []
  const timers: { at: number; fn: () => void }[] = []
  const later = (fn: () => void, ms: number) => {
    const timer = { at: now + ms, fn }
    timers.push(timer)
    return timer
  }
  // Clearing a handle that is unset or has already run must do nothing. Without the check, an
  // index of -1 would make `splice` remove the last timer.
  const drop = (timer: unknown) => {
    const at = timers.indexOf(timer as (typeof timers)[number])
    if (at >= 0) timers.splice(at, 1)
  }
  const clock: PresenceClock = {
    now: () => now,
    setTimeout: later,
    clearTimeout: drop,
    cancelFrame: drop,
    frame: (fn) => later(fn, 16),
  }
  const moves: View[] = []
  const host: AgentPresenceHost = {
    page: () => page,
    setPage: (to) => {
      page = to
      presence.stopFollowingIfPageChanged()
    },
    pageOf: (id) => ({ a: 'A', b: 'B' })[id[0]!] ?? null,
    pageName: (id) => `Page ${id}`,
    // The cursor aims at the top left corner, so a500 puts it at x = 500, while a followed view
    // centres on x = 550.
    bounds: (id) => ({ x: Number(id.slice(1)), y: 0, width: 100, height: 100 }),
    view: () => view,
    centerOn(x, y, zoom) {
      view = { x, y, zoom }
      moves.push(view)
      presence.stopFollowingIfViewMoved()
    },
    viewport: () => ({ w: 1000, h: 1000 }),
    draw: (peers) => {
      drawn = peers
    },
    cursorsOn: () => true,
    stopFollowingColleague: () => {},
    isAgentsShown: () => true,
  }
  const presence = new AgentPresence(host, clock)
  presence.start()
  return {
    presence,
    moves,
    drawn: () => drawn,
    pending: () => timers.length,
    hand(next: View) {
      view = next
      presence.stopFollowingIfViewMoved()
    },
    pass(ms: number) {
      const end = now + ms
      for (;;) {
        // Searches again after each callback, since callbacks add and remove timers. A new frame
        // that is due by `end` still runs in this call.
        const next = timers.filter(({ at }) => at <= end).sort((x, y) => x.at - y.at)[0]
        if (!next) break
        now = next.at
        drop(next)
        next.fn()
      }
      now = end
    },
  }
}
const CLAUDE = { key: 'chat:1', name: 'Claude', kind: 'chat' } as const

test('outlines an agent’s layers briefly and moves its cursor to them, then stops drawing', () => {
  const { presence, pass, drawn, pending } = scene()
  presence.recordActivity(CLAUDE, ['a0'])
  pass(20)
  expect(drawn()).toMatchObject([{ name: 'Claude', cursor: { x: 0 }, selection: ['a0'] }])
  presence.recordActivity(CLAUDE, ['a500', 'b1'])
  // Frames run at 32 and 48 ms, and each covers a fifth of the remaining distance: from 0 to 100,
  // then to 180.
  pass(40)
  const [{ cursor, selection }] = drawn() as [Peer]
  expect(cursor!.x).toBeGreaterThan(0)
  expect(cursor!.x).toBeLessThan(500)
  expect(selection).toEqual(['a500'])
  pass(3000)
  expect(drawn()).toMatchObject([{ cursor: { x: 500 }, selection: [] }])
  // Only two timers are left: one removes the cursor, the other the agent.
  expect(pending()).toBe(2)
  pass(60_000)
  expect(drawn()).toEqual([])
  expect(presence.get().agents).toHaveLength(1)
  pass(5 * 60_000)
  expect(presence.get().agents).toEqual([])
})

test('follows an agent, even to other pages, until the user moves the view', () => {
  const { presence, pass, moves, hand } = scene()
  presence.recordActivity(CLAUDE, ['a2000'])
  presence.follow(CLAUDE.key)
  pass(1000)
  expect(moves.at(-1)).toMatchObject({ x: 2050, y: 50 })
  // The first move began at 0 ms and moves start at least 1500 ms apart, so these calls at 1000 ms
  // share one timer. At 1500 ms it shows the latest layer, a5000.
  for (const at of ['a3000', 'a4000', 'a5000']) presence.recordActivity(CLAUDE, [at])
  pass(400)
  expect(moves.at(-1)).toMatchObject({ x: 2050 })
  pass(2000)
  expect(moves.at(-1)).toMatchObject({ x: 5050 })
  presence.recordActivity(CLAUDE, ['b10'])
  pass(2000)
  expect(presence.get()).toMatchObject({ following: CLAUDE.key, agents: [{ page: 'B', pageName: 'Page B' }] })
  // The zoom is 2 here, so half a page unit is 1 pixel, below the tolerance of 2.
  hand({ ...moves.at(-1)!, x: moves.at(-1)!.x + 0.5 })
  expect(presence.get().following).toBe(CLAUDE.key)
  hand({ x: 0, y: 0, zoom: 1 })
  expect(presence.get().following).toBeNull()
})

test('stops following an agent that has left; connected programs stay', () => {
  const { presence, pass } = scene()
  presence.join(CLAUDE)
  presence.follow(CLAUDE.key)
  presence.leave(CLAUDE.key, 4000)
  pass(3000)
  expect(presence.get().following).toBe(CLAUDE.key)
  pass(1000)
  expect(presence.get()).toEqual({ agents: [], following: null })
  presence.syncClients([{ key: 'client:x', name: 'x' }])
  // Colours go by the count of joins, which doesn't drop when an agent leaves, so this second
  // agent gets the next colour.
  expect(presence.get().agents).toMatchObject([
    { kind: 'client', color: expect.not.stringMatching('#8e4ec6') },
  ])
  presence.syncClients([])
  expect(presence.get().agents).toEqual([])
})
