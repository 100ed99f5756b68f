/*
 * Tests LibraryUsageQueue and UsageReporter in an in-memory world whose clock, signed-in user,
 * service answer and disk failure are changed through `state`. Queues or reporters made from one
 * world share its saved record, so making another one acts like a restart. The host's timers
 * ignore elapsed time and fire only in runTimers; otherwise a test flushes, closes or reports
 * directly and then compares what was sent.
 */
import { expect, test } from 'vitest'
import { DAY } from '../../shared/library-usage/calendar.ts'
import { MAX_ROW_COUNT, type UsageRow } from '../../shared/library-usage/usage.ts'
import type { NodeChange } from '../../shared/schema/index.ts'
import type { FileMeta } from '../../shared/store/index.ts'
import { LibraryUsageQueue, type SendResult, type SharedRecord } from './queue.ts'
import { UsageReporter } from './reporter.ts'

const NOON = Date.parse('2026-03-10T12:00:00Z')
const space = { orgId: 'org', key: 'cloud-key', teamId: null, projectId: null }
const metas: Record<string, Partial<FileMeta>> = {
  own: { space },
  local: {},
  branch: { space, branch: { mainFileKey: 'own' } },
}
const getMeta = (fileKey: string) => (metas[fileKey] as FileMeta) ?? null

function world() {
  let kept: unknown = null
  const timers = new Set<() => void>()
  const state = {
    now: NOON,
    uid: 'ada' as string | null,
    answer: (() => 'taken') as (rows: readonly UsageRow[]) => SendResult | Promise<SendResult>,
    sent: [] as { id: string; rows: UsageRow[] }[],
    logged: [] as string[],
    full: false,
  }
  const record: SharedRecord = {
    read: async () => structuredClone(kept),
    async change(change) {
      const next = change(structuredClone(kept))
      // Fails only after `change` has run, when the queue has already moved its unsaved counts
      // into the record. The queue must take them back, or they would be lost.
      if (state.full) throw new Error('the disk is full')
      kept = structuredClone(next)
    },
  }
  let ids = 0
  const shared = {
    getMeta,
    record,
    now: () => state.now,
    log: (_: unknown, message: string) => void state.logged.push(message),
    time: {
      after(_ms: number, run: () => void) {
        timers.add(run)
        return () => timers.delete(run)
      },
    },
  }
  const queue = () =>
    new LibraryUsageQueue({
      ...shared,
      userId: () => state.uid,
      newId: () => `batch ${++ids}`,
      async send(rows, id) {
        state.sent.push({ id, rows: [...rows] })
        return state.answer(rows)
      },
    })
  const runTimers = async () => {
    // Loops over a copy because a callback may add timers. A timer runs only if it is still in the
    // set, so one that has been ended stays silent.
    for (const run of [...timers]) if (timers.delete(run)) run()
    await new Promise((done) => setTimeout(done))
  }
  return { state, shared, queue, runTimers, kept: () => kept as { uid: string; rows: UsageRow[] } }
}

const event = (more: object = {}) => ({
  fileKey: 'own',
  libraryKey: 'library-key',
  assetKey: 'button',
  assetType: 'component',
  action: 'insert',
  count: 1,
  at: NOON,
  ...more,
})
const counts = (rows: readonly UsageRow[]) =>
  rows.map(({ day, action, count }) => `${day} ${action} ${count}`)

test('counts survive an offline restart and arrive once, even if a response was lost', async () => {
  const { state, queue, runTimers } = world()
  const first = queue()
  first.record([event(), event({ count: 2 }), event({ action: 'detach' })])
  await runTimers()

  const second = queue()
  second.record([event({ at: NOON - DAY })])
  state.answer = () => 'later'
  await second.flush()
  // Batch 1 is still unacknowledged, so this count has to wait. The next flush repeats batch 1
  // unchanged, then sends this row as batch 2, which makes three requests in all.
  second.record([event()])
  state.answer = () => 'taken'
  await second.flush()
  const [lost, again, rest] = state.sent
  expect(again).toEqual(lost)
  expect(counts(lost!.rows)).toEqual(['2026-03-10 insert 3', '2026-03-10 detach 1', '2026-03-09 insert 1'])
  expect(counts(rest!.rows)).toEqual(['2026-03-10 insert 1'])
  await second.flush()
  expect(state.sent).toHaveLength(3)
})

test('queues only events that an organisation counts', async () => {
  const { state, queue } = world()
  const own = queue()
  // Only the last event gets through: its time NaN is replaced by the current time, and its count
  // 1e9 is capped. The count 0.5 is rounded down to 0 and 'many' becomes NaN, so both fail the
  // check for at least 1.
  own.record([
    null,
    event({ fileKey: 'local' }),
    event({ fileKey: 'branch' }),
    event({ fileKey: 'unknown' }),
    event({ libraryKey: 'abcdefghijABCDEFGHIJ12' }),
    event({ assetType: 'page' }),
    event({ action: 'look' }),
    event({ count: 0.5 }),
    event({ count: 'many' }),
    event({ at: NOON - 40 * DAY }),
    event({ at: Number.NaN, count: 1e9 }),
  ])
  own.record('nothing')
  await own.flush()
  expect(state.sent.map(({ rows }) => counts(rows))).toEqual([[`2026-03-10 insert ${MAX_ROW_COUNT}`]])
})

test('never sends one account’s rows while another is signed in', async () => {
  const { state, queue, kept } = world()
  const own = queue()
  own.record([event()])
  state.uid = null
  await own.flush()
  own.record([event()])
  state.uid = 'ben'
  // The unsaved insert still belongs to 'ada', so this flush for 'ben' doesn't take it. The next
  // recorded event clears it, which leaves only the detach to send.
  await own.flush()
  expect(state.sent).toEqual([])
  own.record([event({ action: 'detach' })])
  await own.flush()
  expect(counts(state.sent[0]!.rows)).toEqual(['2026-03-10 detach 1'])
  expect(kept()).toMatchObject({ uid: 'ben', rows: [] })
})

test('drops refused rows, keeps rows on a full disk, and limits the wait when closing', async () => {
  const { state, queue, runTimers, kept } = world()
  const own = queue()
  state.full = true
  own.record([event()])
  await runTimers()
  expect(state.logged).toEqual(["analytics: couldn't save the queue"])
  state.full = false
  // The count whose save failed is still in memory, so the first flush sends it. A refusal removes
  // the batch just as 'taken' does, and the second flush finds nothing.
  state.answer = () => ({ refused: 'no' })
  await own.flush()
  await own.flush()
  expect(state.sent).toHaveLength(1)

  own.record([event()])
  // This request never settles, so only the timeout can end the wait. Awaiting `closing` before
  // runTimers has fired it would hang the test.
  state.answer = () => new Promise(() => {})
  const closing = own.close()
  await new Promise((done) => setTimeout(done))
  expect(kept()).toMatchObject({ sending: { rows: [{ count: 1 }] } })
  await runTimers()
  await closing
})

test('reports a file’s use of libraries once a day, and only if it has changed', async () => {
  const { state, shared } = world()
  const sent: object[] = []
  let [headSeq, fails] = [1, true]
  const id = (localID: number) => ({ sessionID: 1, localID })
  const under = (localID: number) => ({ guid: id(localID), position: 'a' })
  const copy = { sourceLibraryKey: 'library-key' }
  const nodes: NodeChange[] = [
    { guid: id(1), type: 'FRAME', key: 'buttons', ...copy },
    { guid: id(2), type: 'SYMBOL', key: 'small', parentIndex: under(1) },
    { guid: id(3), type: 'INSTANCE', symbolData: { symbolID: id(2) }, parentIndex: under(2) },
    { guid: id(4), type: 'ROUNDED_RECTANGLE', key: 'brand', styleType: 'FILL', ...copy },
    { guid: id(5), type: 'VARIABLE_SET', key: 'theme', ...copy },
    { guid: id(6), type: 'INSTANCE', symbolData: { symbolID: id(2) }, styleIdForFill: { guid: id(4) } },
    {
      guid: id(7),
      type: 'FRAME',
      styleIdForFill: { guid: id(4) },
      styleIdForStrokeFill: { guid: id(4) },
      variableModeBySetMap: { entries: [{ variableSetID: { guid: id(5) }, variableModeID: id(9) }] },
    },
  ]
  // Each report uses a new reporter, so only the saved record can prevent a repeated one.
  const reporter = () =>
    new UsageReporter({
      ...shared,
      signedIn: () => true,
      headSeq: async () => headSeq,
      nodes: async () => nodes,
      async send(key, { hash, ...lists }) {
        if (fails) throw new Error('offline')
        sent.push({ key, ...lists })
      },
    })
  await reporter().startOrJoinReport('own')
  // The failed send left no entry in the record, so the same day can be tried again. After this
  // success, the third call stops at the day check.
  fails = false
  await reporter().startOrJoinReport('own')
  await reporter().startOrJoinReport('own')
  const library = 'library-key'
  // Node 7 uses 'brand' for both fill and stroke but counts once, which gives 2 together with node
  // 6. The mode '1:9' is the session and local number of its id.
  expect(sent).toEqual([
    {
      key: 'cloud-key',
      assets: [
        { library, asset: 'brand', type: 'style', instances: 2 },
        { library, asset: 'buttons', type: 'component', instances: 1 },
        { library, asset: 'small', type: 'component', instances: 1 },
      ],
      modes: [{ library, collection: 'theme', mode: '1:9', instances: 1 }],
    },
  ])
  state.now += DAY
  await reporter().startOrJoinReport('own')
  // The new number leads to a new snapshot, but the same nodes give the same hash, so nothing is
  // sent. The day is saved nevertheless, so the clock must advance again before the changed nodes
  // can be reported.
  headSeq = 2
  await reporter().startOrJoinReport('own')
  expect(sent).toHaveLength(1)
  nodes.pop()
  state.now += DAY
  headSeq = 3
  await reporter().startOrJoinReport('own')
  expect(sent).toHaveLength(2)
})
