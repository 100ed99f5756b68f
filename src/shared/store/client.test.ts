/*
 * Checks how the store client keeps changes, requests and subscriptions alive while the store
 * crashes, refuses to save or answers late. Each test connects a client to one or more simulated
 * stores, whose answers it scripts and whose log of received requests it can compare. A store
 * counts as ready only after `attach` and then `hello`; `die` simulates a crash, after which the
 * next store is attached to the same client. Tests about retries and time limits use fake timers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { StoreClient } from './client.ts'
import type { ChangeBatch, FileChange } from './files.ts'
import type { StoreRequest } from './protocol.ts'

// `settle` waits for a real timer, so it would hang in a test that runs after one with fake
// timers.
afterEach(() => vi.useRealTimers())

type Answer = (request: StoreRequest) => unknown

/**
 * If `answer` returns this, the simulated store doesn't respond to a request. `fail` makes it respond with an error.
 */
const SILENT = Symbol('silent')
const fail = (code: string) => ({ fail: { code, message: code } })

/**
 * Simulates a store process and the connection to it. `answer` can return a value, an error made
 * with `fail`, `SILENT` or a promise of these. Until the client has called `listen`, `hello`,
 * `event` and `die` have no effect.
 */
function port(answer: Answer) {
  const calls: string[] = []
  let receive = (_: unknown) => {}
  let closed = () => {}
  const transport = {
    send(message: unknown) {
      const request = message as StoreRequest
      const [, second] = request.a as [unknown, { batchSeq?: number } | number | undefined]
      // Only changes have a `batchSeq`, so they are logged as "files.append 3" and other requests
      // by their method alone. This lets the tests check the order in which changes are sent.
      const detail = typeof second === 'object' ? second?.batchSeq : undefined
      calls.push(detail === undefined ? request.m : `${request.m} ${detail}`)
      // The response is sent from a promise callback, so it arrives after `send` has returned, as
      // it would from another process.
      void Promise.resolve(answer(request)).then((v) => {
        if (v === SILENT) return
        const failed = (v as { fail?: unknown } | undefined)?.fail
        const response = failed ? { ok: false, e: failed } : { ok: true, v }
        receive({ t: 'res', id: request.id, ...response })
      })
    },
    listen(onMessage: (message: unknown) => void, onClose: () => void) {
      receive = onMessage
      closed = onClose
    },
    close() {},
  }
  return {
    transport,
    calls,
    hello: (generation = 1) => receive({ t: 'hello', role: 'editor', generation }),
    event: (topic: string, d: unknown) => receive({ t: 'evt', topic, d }),
    die: () => closed(),
  }
}

/**
 * Gives pending promise callbacks time to run, so that scripted answers have reached the client.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 1))
const FILE = 'a'.repeat(22)
const batch = (batchSeq: number): ChangeBatch => ({
  sessionID: 5,
  batchSeq,
  kind: 'edit',
  message: new Uint8Array(),
})
const journal = { seqs: [], kinds: [], sizes: [], messages: new Uint8Array() }
const opened = { mode: 'edit', sessionID: 5, journal }

test('restores a session and sends unacknowledged changes again before any other request', async () => {
  const first = port(({ m, a }) => {
    if (m === 'files.open') return opened
    if (m === 'files.subscribe') return []
    // Changes 1 and 2 are acknowledged. Changes 3 and 4 get no answer, and neither do the other
    // requests, so they are still pending when the store dies.
    return m === 'files.append' && (a[1] as ChangeBatch).batchSeq < 3 ? { seq: 1, hlc: '' } : SILENT
  })
  const client = new StoreClient()
  client.attach(first.transport)
  const listing = client.workspace.listFolders()
  expect(first.calls).toEqual([])
  first.hello()
  await client.files.open(FILE, { mode: 'edit' })
  const heard: number[] = []
  client.files.subscribe(FILE, 0, (change) => heard.push(change.seq))
  const appends = [1, 2, 3, 4].map((n) => client.files.append(FILE, batch(n)))
  const rename = client.workspace.renameFile(FILE, 'x')
  await settle()
  first.event('file.changes', { fileKey: FILE, seq: 1 })
  first.die()
  // The first store may have renamed the file before it died. The client can't know, so it reports
  // an error instead of sending the request again.
  await expect(rename).rejects.toMatchObject({ code: 'offline' })

  const second = port(({ m }) =>
    m === 'files.subscribe' ? [1, 2].map((seq) => ({ fileKey: FILE, seq })) : { seq: 9, hlc: '' },
  )
  client.attach(second.transport)
  const late = client.workspace.getPrefs()
  second.hello(2)
  await Promise.all([...appends, listing, late])
  // The session and its changes come first. Then follows `listFolders`, which the first store
  // never answered, and last `getPrefs`, which was waiting for the connection to be ready.
  expect(second.calls).toEqual([
    'files.reattach',
    'files.append 3',
    'files.append 4',
    'files.subscribe',
    'workspace.listFolders',
    'workspace.getPrefs',
  ])
  expect(heard).toEqual([1, 2])
  client.close()
})

test('no change is lost if the store crashes again while a session is restored', async () => {
  const client = new StoreClient()
  const first = port(({ m }) => (m === 'files.open' ? opened : SILENT))
  client.attach(first.transport)
  first.hello()
  await client.files.open(FILE, { mode: 'edit' })
  const appends = [1, 2].map((n) => client.files.append(FILE, batch(n)))
  first.die()
  // This store doesn't even answer the attempt to restore the session, so both changes are still
  // unsaved when it dies.
  const second = port(() => SILENT)
  client.attach(second.transport)
  second.hello(2)
  await settle()
  second.die()
  await settle()
  // Change 3 is made while no store is connected. It has to queue behind the two older ones.
  appends.push(client.files.append(FILE, batch(3)))

  const third = port(() => ({ seq: 9, hlc: '' }))
  client.attach(third.transport)
  third.hello(3)
  await Promise.all(appends)
  expect(third.calls).toEqual(['files.reattach', 'files.append 1', 'files.append 2', 'files.append 3'])
  client.close()
})

test('a full disk delays changes but keeps their order', async () => {
  vi.useFakeTimers()
  let full = true
  const journaled: number[] = []
  const store = port(({ m, a }) => {
    if (m !== 'files.append') return opened
    const { batchSeq, after } = a[1] as ChangeBatch
    // Like a journal, the store accepts a change only if `after` names the last one saved. While
    // change 1 is refused, changes 2 and 3 are therefore stale. Once 2 has been rejected for good,
    // 3 must be sent with `after` set to 1, or it would never be accepted.
    if (after !== (journaled.at(-1) ?? 0)) return fail('stale')
    if (full) return fail('disk-full')
    if (batchSeq === 2) return fail('too-large')
    journaled.push(batchSeq)
    return { seq: journaled.length, hlc: '' }
  })
  const errors: unknown[] = []
  const client = new StoreClient({ onError: (error) => errors.push(error) })
  client.attach(store.transport)
  store.hello()
  await client.files.open(FILE, { mode: 'edit' })
  const results = Promise.allSettled([1, 2, 3].map((n) => client.files.append(FILE, batch(n))))
  await vi.advanceTimersByTimeAsync(60_000)
  full = false
  await vi.advanceTimersByTimeAsync(20_000)
  // A full disk only delays changes, even for a minute, but a change that is too large fails alone
  // and doesn't block the next one.
  expect((await results).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  expect(journaled).toEqual([1, 3])
  expect(errors[0]).toMatchObject({ code: 'disk-full' })
  client.close()
})

test('trying again reports that the disk is still full, although older responses arrive in between', async () => {
  vi.useFakeTimers()
  const late = (ms: number, code: string) => new Promise((answer) => setTimeout(() => answer(fail(code)), ms))
  let asked = 0
  const store = port(({ m, a }) => {
    if (m !== 'files.append') return opened
    if ((a[1] as ChangeBatch).batchSeq === 2) return late(100, 'stale')
    // The first answer comes at once, because `asked++` is 0 then. Later ones take 200 ms, which
    // leaves time for the stale answer to change 2, due after 100 ms, to arrive in between.
    return late(asked++ && 200, 'disk-full')
  })
  const client = new StoreClient({ onError: () => {} })
  client.attach(store.transport)
  store.hello()
  await client.files.open(FILE, { mode: 'edit' })
  // Nothing awaits these changes, so without the `catch` a rejection would count as an unhandled
  // error and fail the test run.
  for (const n of [1, 2]) client.files.append(FILE, batch(n)).catch(() => {})
  await vi.advanceTimersByTimeAsync(10)
  const held = vi.fn()
  client.files.watchHeld(FILE, held)
  client.files.sendHeld(FILE)
  await vi.advanceTimersByTimeAsync(250)
  expect(held).toHaveBeenCalledWith(expect.objectContaining({ code: 'disk-full' }))
  client.close()
})

test('no change is lost if the disk fails while a session is restored', async () => {
  vi.useFakeTimers()
  const first = port(({ m }) => (m === 'files.open' ? opened : SILENT))
  const client = new StoreClient({ onError: () => {} })
  client.attach(first.transport)
  first.hello()
  await client.files.open(FILE, { mode: 'edit' })
  const appends = [client.files.append(FILE, batch(1))]
  first.die()

  let broken = true
  const second = port(({ m }) => (m === 'files.reattach' && broken ? fail('io') : { seq: 1, hlc: '' }))
  const held: unknown[] = []
  // Records "held" for a reason why changes can't be saved, and null once there is none.
  client.files.watchHeld(FILE, (reason) => held.push(reason && 'held'))
  client.attach(second.transport)
  second.hello(2)
  await vi.advanceTimersByTimeAsync(2000)
  // This change is made while restoring the session still fails. It must not be sent before change
  // 1.
  appends.push(client.files.append(FILE, batch(2)))
  broken = false
  await vi.advanceTimersByTimeAsync(10_000)
  await Promise.all(appends)
  // The number of attempts to restore the session depends on the delays between them, so they are
  // left out of the comparison.
  expect(second.calls.filter((call) => call !== 'files.reattach')).toEqual([
    'files.append 1',
    'files.append 2',
  ])
  expect([held[0], held.at(-1)]).toEqual(['held', null])
  client.close()
})

test('reports missing changes and continues with the latest one', async () => {
  // Only a subscription that starts after change 3 fails, with the news that the store is already
  // at change 40.
  const store = port(({ m, a }) =>
    m === 'files.subscribe' && a[1] === 3
      ? { fail: { code: 'stale', message: '', detail: { headSeq: 40 } } }
      : [],
  )
  const client = new StoreClient()
  client.attach(store.transport)
  store.hello()
  const heard: (number | string)[] = []
  client.files.subscribe(
    FILE,
    3,
    (change: FileChange) => heard.push(change.seq),
    () => heard.push('gap'),
  )
  await settle()
  for (const seq of [40, 41, 43]) store.event('file.changes', { fileKey: FILE, seq })
  // Change 40 is skipped because the listener continues from there. Change 41 follows directly,
  // but before 43 the missing 42 is reported as a gap.
  expect(heard).toEqual(['gap', 41, 'gap', 43])
  client.close()
})

test('a listener whose file could not be read receives its changes later', async () => {
  vi.useFakeTimers()
  let broken = true
  const store = port(() => (broken ? fail('io') : [{ fileKey: FILE, seq: 1 }]))
  const client = new StoreClient({ onError: () => {} })
  client.attach(store.transport)
  store.hello()
  const heard: number[] = []
  client.files.subscribe(FILE, 0, (change) => heard.push(change.seq))
  await vi.advanceTimersByTimeAsync(3000)
  broken = false
  await vi.advanceTimersByTimeAsync(3000)
  expect(heard).toEqual([1])
  client.close()
})

test('requests fail if the store does not come back', async () => {
  vi.useFakeTimers()
  // No store is ever attached before the first check: the time limit already runs from the
  // creation of the client.
  const client = new StoreClient({ patienceMs: 1000 })
  const listing = client.workspace.listFolders()
  // The expectation is set up before time advances, so that the rejection is handled as soon as it
  // happens.
  const refused = expect(listing).rejects.toMatchObject({ code: 'offline' })
  await vi.advanceTimersByTimeAsync(1001)
  await refused

  const store = port(({ m }) => (m === 'files.open' ? opened : SILENT))
  client.attach(store.transport)
  store.hello()
  await client.files.open(FILE, { mode: 'edit' })
  client.files.append(FILE, batch(1)).catch(() => {})
  store.die()
  await vi.advanceTimersByTimeAsync(1001)
  const held = vi.fn()
  client.files.watchHeld(FILE, held)
  client.files.sendHeld(FILE)
  // No time passes after `sendHeld`, so the listener must learn without delay that there is no
  // store to send to.
  expect(held).toHaveBeenCalledWith(expect.objectContaining({ code: 'offline' }))
  client.close()
  // The message is compared because a lost connection and a closed client both have the code
  // "offline".
  await expect(client.files.append(FILE, batch(1))).rejects.toThrow('The store connection is closed')
})

test('a new change that arrives before the earlier ones is delivered after them', async () => {
  const store = port(() => {
    // The event is sent while the request is still being handled, so change 3 reaches the client
    // before the response with changes 1 and 2.
    store.event('file.changes', { fileKey: FILE, seq: 3 })
    return [1, 2].map((seq) => ({ fileKey: FILE, seq }))
  })
  const client = new StoreClient()
  client.attach(store.transport)
  store.hello()
  await settle()
  const heard: number[] = []
  client.files.subscribe(FILE, 0, (change) => heard.push(change.seq))
  await settle()
  expect(heard).toEqual([1, 2, 3])
  client.close()
})
