/*
 * Runs `IdleTimer` against a simulated clock, timer queue and server, so that hours pass without
 * real waiting. Tests change the server's side through `there`, move time with `pass`, and compare
 * `heard`, which records notices and log-out steps in order. Times in `heard` are in minutes since
 * the start.
 */
import { expect, test } from 'vitest'
import { ACTIVITY_REPORT_INTERVAL_MS, type IdleSession, IdleTimer } from './idle-timer.ts'
import type { IdleNotice } from './state.ts'

const MINUTE = 60_000

function start(idleLimitMs: number | null = 30 * MINUTE) {
  let now = 0
  let timers: { at: number; run: () => void }[] = []
  const there = {
    session: { activeAt: 0, idleLimitMs } as IdleSession,
    isDown: false,
    heard: [] as string[],
    async pass(ms: number) {
      const end = now + ms
      for (;;) {
        // Lets pending promise callbacks finish before the next timer is picked, because they may
        // add or cancel timers. Otherwise the clock could skip a timer that was about to be set.
        for (let i = 0; i < 20; i++) await Promise.resolve()
        const next = timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0]
        if (!next) break
        timers = timers.filter((each) => each !== next)
        now = Math.max(now, next.at)
        next.run()
      }
      now = end
    },
  }
  const say = (notice: IdleNotice) =>
    there.heard.push(
      notice.state === 'warning' ? `${now / MINUTE} until ${notice.logoutAt / MINUTE}` : notice.state,
    )
  const timer = new IdleTimer({
    now: () => now,
    after(ms, run) {
      const own = { at: now + ms, run }
      timers.push(own)
      return () => {
        timers = timers.filter((each) => each !== own)
      }
    },
    async postActive() {
      if (there.isDown) return null
      // The server counts from the moment the report arrives, not from the input that caused it.
      there.session = { ...there.session, activeAt: now }
      return there.session
    },
    fetchSession: async () => (there.isDown ? 'unknown' : there.session),
    endSession: async () => there.heard.push('ended'),
    signOut: () => there.heard.push('signed out'),
    notify: say,
  })
  timer.start(there.session)
  return { timer, there }
}

test('warns an inactive user a minute before logging them out', async () => {
  const { there } = start()
  await there.pass(29 * MINUTE)
  expect(there.heard).toEqual(['29 until 30'])
  await there.pass(MINUTE)
  expect(there.heard.slice(1)).toEqual(['ended', 'signed out', 'logged-out'])
})

test('input during the warning cancels it, here or on another device', async () => {
  const { timer, there } = start()
  await there.pass(29.5 * MINUTE)
  // During a warning, input is reported at once. Activity at 29.5 moves the next warning to 58.5,
  // beyond the 57.5 reached below.
  timer.handleUserInput()
  await there.pass(28 * MINUTE)
  expect(there.heard).toEqual(['29 until 30', 'cleared'])
  // At 58.5 the timer asks the server, learns of activity at 58 and moves the warning to 87
  // without notifying.
  there.session = { ...there.session, activeAt: 58 * MINUTE }
  await there.pass(20 * MINUTE)
  expect(there.heard).toHaveLength(2)
})

test('reports input at most a minute late, so that the session isn’t extended too far', async () => {
  const { timer, there } = start(15 * MINUTE)
  timer.handleUserInput()
  await there.pass(0.5 * MINUTE)
  // The first input was reported at 0, so this one waits until 1. The log-out is therefore due at
  // 16, not at 15.5.
  timer.handleUserInput()
  await there.pass(15.5 * MINUTE)
  expect(there.heard).toEqual(['15 until 16', 'ended', 'signed out', 'logged-out'])
})

test('an unused tab doesn’t end a session that another tab uses', async () => {
  const { there } = start(15 * MINUTE)
  await there.pass(14.5 * MINUTE)
  // The warning came at 14. The check three seconds before 15 finds a log-out time of 29.5 and
  // withdraws it.
  there.session = { ...there.session, activeAt: 14.5 * MINUTE }
  await there.pass(10 * MINUTE)
  expect(there.heard).toEqual(['14 until 15', 'cleared'])
})

test('doesn’t log out an active user while the server is out of reach', async () => {
  const { timer, there } = start()
  there.isDown = true
  await there.pass(28 * MINUTE)
  // This report fails, but the input stays remembered. From 29 on, the report is retried each
  // minute instead of showing a warning.
  timer.handleUserInput()
  await there.pass(10 * MINUTE)
  expect(there.heard).toEqual([])
  there.isDown = false
  // The retry at 39 succeeds, so the only warning comes at 68.
  await there.pass(ACTIVITY_REPORT_INTERVAL_MS)
  await there.pass(29 * MINUTE)
  expect(there.heard).toHaveLength(1)
})

test('waits in steps if the limit exceeds the longest timer', async () => {
  // A timer can wait about 24.8 days at most, so the remaining time is calculated anew after each
  // step.
  const { there } = start(100 * 24 * 60 * MINUTE)
  await there.pass(99 * 24 * 60 * MINUTE)
  expect(there.heard).toEqual([])
})
