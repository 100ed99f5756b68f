import { expect, test } from 'vitest'
import type { Peer } from '../../../../../engine/index.ts'
import { AgentPresence, type AgentPresenceHost, type PresenceClock, type View } from './presence.ts'

/** Layers "a…" lie on page A, "b…" on page B; their number is where. */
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
      presence.pageChanged()
    },
    pageOf: (id) => ({ a: 'A', b: 'B' })[id[0]!] ?? null,
    pageName: (id) => `Page ${id}`,
    bounds: (id) => ({ x: Number(id.slice(1)), y: 0, width: 100, height: 100 }),
    view: () => view,
    centerOn(x, y, zoom) {
      view = { x, y, zoom }
      moves.push(view)
      presence.cameraChanged()
    },
    viewport: () => ({ w: 1000, h: 1000 }),
    draw: (peers) => {
      drawn = peers
    },
    cursorsOn: () => true,
    leaveColleague: () => {},
    shown: () => true,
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
      presence.cameraChanged()
    },
    pass(ms: number) {
      const end = now + ms
      for (;;) {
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

test('an agent’s layers flash, its cursor glides to them, and then it costs nothing', () => {
  const { presence, pass, drawn, pending } = scene()
  presence.activity(CLAUDE, ['a0'])
  pass(20)
  expect(drawn()).toMatchObject([{ name: 'Claude', cursor: { x: 0 }, selection: ['a0'] }])
  presence.activity(CLAUDE, ['a500', 'b1'])
  pass(40)
  const [{ cursor, selection }] = drawn() as [Peer]
  expect(cursor!.x).toBeGreaterThan(0)
  expect(cursor!.x).toBeLessThan(500)
  expect(selection).toEqual(['a500'])
  pass(3000)
  expect(drawn()).toMatchObject([{ cursor: { x: 500 }, selection: [] }])
  // only the ends of its cursor and of its stay are left
  expect(pending()).toBe(2)
  pass(60_000)
  expect(drawn()).toEqual([])
  expect(presence.get().agents).toHaveLength(1)
  pass(5 * 60_000)
  expect(presence.get().agents).toEqual([])
})

test('who follows an agent goes along, to other pages too, until the view is moved by hand', () => {
  const { presence, pass, moves, hand } = scene()
  presence.activity(CLAUDE, ['a2000'])
  presence.follow(CLAUDE.key)
  pass(1000)
  expect(moves.at(-1)).toMatchObject({ x: 2050, y: 50 })
  for (const at of ['a3000', 'a4000', 'a5000']) presence.activity(CLAUDE, [at])
  pass(400)
  expect(moves.at(-1)).toMatchObject({ x: 2050 })
  pass(2000)
  expect(moves.at(-1)).toMatchObject({ x: 5050 })
  presence.activity(CLAUDE, ['b10'])
  pass(2000)
  expect(presence.get()).toMatchObject({ following: CLAUDE.key, agents: [{ page: 'B', pageName: 'Page B' }] })
  hand({ ...moves.at(-1)!, x: moves.at(-1)!.x + 0.5 })
  expect(presence.get().following).toBe(CLAUDE.key)
  hand({ x: 0, y: 0, zoom: 1 })
  expect(presence.get().following).toBeNull()
})

test('an agent that left is no longer followed; programs stay as long as they are connected', () => {
  const { presence, pass } = scene()
  presence.join(CLAUDE)
  presence.follow(CLAUDE.key)
  presence.leave(CLAUDE.key, 4000)
  pass(3000)
  expect(presence.get().following).toBe(CLAUDE.key)
  pass(1000)
  expect(presence.get()).toEqual({ agents: [], following: null })
  presence.syncClients([{ key: 'client:x', name: 'x' }])
  expect(presence.get().agents).toMatchObject([
    { kind: 'client', color: expect.not.stringMatching('#8e4ec6') },
  ])
  presence.syncClients([])
  expect(presence.get().agents).toEqual([])
})
