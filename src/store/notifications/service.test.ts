/*
 * Checks the notifications service and its inbox together, without a network or real time. Each
 * test builds its own service around a fake cloud client, which answers every call with the same
 * counts, and around sockets and timers that are only recorded. A test plays the server by calling
 * a recorded socket's event handlers, and lets time pass by running a recorded timer. What the
 * service asks, sends and reports is then compared with plain lists.
 */
import { expect, test } from 'vitest'
import type { NotificationEvent } from '../../shared/notifications/notification-types.ts'
import type { SocketEvents } from '../cloud/link-host.ts'
import { createNotificationsApi, NotificationsService } from './service.ts'

/** Creates an account with an inbox, and a clock that lists the pending timers. */
function setUp(signedIn = true) {
  const said: [string, unknown][] = []
  const sockets: (SocketEvents & { sent: unknown[] })[] = []
  const waits: { ms: number; run(): void }[] = []
  let tellSession = () => {}
  const cloud = {
    signedIn,
    async call(method: string, path: string, body?: unknown): Promise<unknown> {
      said.push([`${method} ${path}`, body])
      return { items: [], unread: 2, pending: 1 }
    },
    onSession(listener: () => void) {
      tellSession = listener
      return () => {}
    },
  }
  const service = new NotificationsService(cloud, {
    address: () => (cloud.signedIn ? 'ws://x' : null),
    connect(_, events) {
      const sent: unknown[] = []
      sockets.push({ ...events, sent })
      // Data and close codes land in one list, so a test can find both `'ping'` and `1000` there.
      return { send: (data) => sent.push(data), close: (code) => sent.push(code) }
    },
    time: {
      now: () => 0,
      after(ms, run) {
        const wait = { ms, run }
        waits.push(wait)
        return () => void waits.splice(waits.indexOf(wait), 1)
      },
    },
  })
  const events: NotificationEvent[] = []
  service.onChange((event) => events.push(event))
  const session = (on: boolean) => {
    // The service reads `signedIn` inside its session listener, so the flag has to change first.
    cloud.signedIn = on
    tellSession()
  }
  return { api: createNotificationsApi(service), service, said, sockets, waits, events, session }
}

test('only valid arguments are sent to the service', async () => {
  const { api, said } = setUp()
  // The filter `all`, the empty key and the fraction 2.5 are each dropped, which leaves a path
  // without a query.
  await api.list({ filter: 'all', fileKey: '', limit: 2.5 })
  await api.list({ filter: 'unread', fileKey: 'a b', before: 'c', limit: 5 })
  await api.markRead({ ids: ['a', 3] })
  await api.markRead({ all: true, ids: ['a'], read: false })
  await api.answer('x/../y', 'yes')
  expect(said).toEqual([
    ['GET /notifications', undefined],
    ['GET /notifications?filter=unread&file=a+b&before=c&limit=5', undefined],
    ['POST /notifications/read', { ids: ['a'], read: true }],
    ['POST /notifications/read', { all: true, read: false }],
    ['POST /notifications/x%2F..%2Fy/answer?filter=requests', { approve: false }],
  ])
})

test('changed counts and all news are reported, and the counts are reset after a logout', async () => {
  const { api, sockets, events, session, service } = setUp()
  await api.list({})
  // The counts are the same as after the first list, so this one adds no event.
  await api.list({})
  const fonts: unknown[] = []
  service.onFonts(
    (notice) => fonts.push(notice),
    () => fonts.push('missed'),
  )
  const hear = (message: unknown) => sockets[0]!.message(JSON.stringify(message))
  // A message is reported even if its counts are unchanged, and `desktop: 1` becomes false, since
  // only `true` is accepted.
  hear({ t: 'notifications', unread: 2, pending: 1, item: { id: 'n' }, desktop: 1 })
  hear({ t: 'fonts' })
  hear({ t: 'fonts', orgId: 'o', version: 4 })
  sockets[0]!.message('pong')
  // After a reconnection it isn't known which messages were missed.
  sockets[0]!.open()
  // The logout comes before this answer is taken in, so the call rejects instead of storing counts
  // of the previous session.
  const late = api.list({})
  session(false)
  // Adds neither an event nor a second close code: the counts are already 0 and the socket is
  // gone.
  session(false)
  await expect(late).rejects.toThrow('meanwhile')
  expect(events).toEqual([
    { unread: 2, pending: 1 },
    { unread: 2, pending: 1, item: { id: 'n' }, desktop: false },
    { unread: 0, pending: 0 },
  ])
  expect(fonts).toEqual([{ t: 'fonts', orgId: 'o', version: '4' }, 'missed'])
  expect(sockets[0]!.sent).toEqual([1000])
  hear({ t: 'notifications', unread: 9, pending: 9 })
  expect(service.unread).toBe(0)
})

test('the inbox reconnects, with increasing pauses between the attempts', () => {
  const { service, sockets, waits, session } = setUp()
  const breakOff = () => {
    sockets.at(-1)!.close(1006)
    const [wait] = waits.splice(0)
    wait!.run()
    return wait!.ms / 1000
  }
  // The wait is 2 ** attempt seconds, so the sixth would be 64, but it is capped at 60.
  expect(Array.from({ length: 7 }, breakOff)).toEqual([2, 4, 8, 16, 32, 60, 60])
  sockets.at(-1)!.open()
  waits[0]!.run()
  expect(sockets.at(-1)!.sent).toEqual(['ping'])
  // Running a timer doesn't take it off the list, and `breakOff` would mistake the old ping for
  // the retry.
  waits.splice(0)
  expect(breakOff()).toBe(2)
  // When the device is online again, it reconnects immediately.
  sockets.at(-1)!.close(1006)
  const tries = sockets.length
  service.retryNow()
  service.retryNow()
  expect([sockets.length, waits]).toEqual([tries + 1, []])
  sockets.at(-1)!.open()
  service.networkChanged(false)
  expect(sockets).toHaveLength(tries + 1)
  service.networkChanged(true)
  expect(sockets).toHaveLength(tries + 2)
  session(false)
  sockets.at(-1)!.close(1006)
  expect(waits).toEqual([])
})

test('without an account, calls are handled on the device', async () => {
  const { api, said, sockets } = setUp(false)
  expect(await api.list({})).toEqual({ items: [], unread: 0, pending: 0 })
  expect(await api.markRead({ all: true })).toEqual({ unread: 0 })
  // The service keeps these settings in memory, so the next `prefs` call returns them without a
  // request.
  await api.setPrefs({ productNews: true })
  expect((await api.prefs()).productNews).toBe(true)
  expect([said, sockets]).toEqual([[], []])
})
