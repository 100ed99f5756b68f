/*
 * Tests the logic behind the bell and the administered workspace without rendering anything. Small
 * fake services stand in for the backend, and the tests decide when these answer, which makes the
 * order of events and responses repeatable.
 */
import { expect, test, vi } from 'vitest'
import type { NotificationPage } from '../../../shared/notifications/notification-types.ts'
import { administeredWorkspaceId, type OrgInfo } from './administered-workspace.ts'
import { NotificationPages, NotificationsBellState, type NotificationsService } from './bell.ts'

const info = (id: string, more: Partial<OrgInfo> = {}): OrgInfo => ({
  id,
  role: 'member',
  workspaceAdminOf: [],
  settings: { domainCapture: true, externalContent: 'restricted' },
  ...more,
})
const item = (id: string, updatedAt: number) => ({ id, kind: 'comment', count: 1, updatedAt })
/**
 * Waits for a timer, which fires after the pending promise callbacks have run, so the fake
 * service's answers have been processed by then.
 */
const tick = () => new Promise((done) => setTimeout(done))

test('members have a workspace that they administer, admins of the whole organisation don’t', () => {
  const workspaceAdminOf = ['one', 'two']
  expect(administeredWorkspaceId('a', info('a', { workspaceAdminOf }))).toBe('one')
  expect(administeredWorkspaceId('a', info('a', { workspaceAdminOf, role: 'admin' }))).toBeNull()
  // The info belongs to organisation `a` while `b` is asked for, as can happen just after
  // switching, so it must not be used.
  expect(administeredWorkspaceId('b', info('a', { workspaceAdminOf }))).toBeNull()
})

test('the bell shows a dot for notifications since it was last opened, even after a restart', async () => {
  // Outlives the first bell, so the second one can read the stored time as it would after a
  // restart.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  })
  let tell: Parameters<NotificationsService['watch']>[0] = () => {}
  let isLoggedIn = false
  const service: NotificationsService = {
    list: async () => {
      // Makes the first read in the constructor fail, which leaves the counts at 0.
      if (!isLoggedIn) throw new Error('the account changed meanwhile')
      return { items: [item('a', 1000)], unread: 1, pending: 0 }
    },
    watch(listener) {
      tell = listener
      return () => {}
    },
  }
  const bell = new NotificationsBellState(service, 'me')
  await tick()
  isLoggedIn = true
  // The event has no item, but `unread` rises from 0 to 1, so the bell reads the latest
  // notification. Its time of 1000 is later than the stored 0, which sets `fresh`.
  tell({ unread: 1, pending: 0 })
  await tick()
  expect(bell.state).toEqual({ unread: 1, pending: 0, fresh: true })
  bell.markSeen()
  expect(bell.state.fresh).toBe(false)
  // The time lies 5 seconds ahead, like that of a service whose clock runs fast. `markSeen` stores
  // the later of this and the current time, so the dot still goes out.
  tell({ unread: 2, pending: 0, item: item('b', Date.now() + 5000) })
  expect(bell.state).toMatchObject({ unread: 2, fresh: true })
  bell.markSeen()
  const again = new NotificationsBellState(service, 'me')
  await tick()
  expect(again.state.fresh).toBe(false)
})

test('older notifications are requested only once and listed without duplicates', async () => {
  const pages: Record<string, NotificationPage> = {
    first: { items: [item('a', 2)], unread: 3, pending: 0, next: 'older' },
    older: {
      items: [item('a', 2), item('b', 1)],
      unread: 2,
      pending: 1,
    },
  }
  const asked: unknown[] = []
  const list = async (query: { before?: string }) => {
    asked.push(query)
    await tick()
    return pages[query.before ?? 'first']!
  }
  const notifications = new NotificationPages({ list }, { filter: 'unread' })
  await notifications.loadFirstPage()
  // The second call starts while the first is waiting, so it returns without a request. Item `a`
  // is on both pages but is listed once.
  await Promise.all([notifications.loadNextPage(), notifications.loadNextPage()])
  expect(asked).toEqual([{ filter: 'unread' }, { filter: 'unread', before: 'older' }])
  expect(notifications.page).toMatchObject({ unread: 2, items: [{ id: 'a' }, { id: 'b' }] })
  // The older page has no `next`, so this call asks for nothing.
  await notifications.loadNextPage()
  expect(asked).toHaveLength(2)
})

test('a late response to an earlier request doesn’t replace newer notifications', async () => {
  const answers: ((page: NotificationPage) => void)[] = []
  const list = new NotificationPages({ list: () => new Promise((done) => answers.push(done)) })
  const reads = [list.loadFirstPage(), list.loadFirstPage()]
  // The second request is answered first. The first one's answer then carries an outdated number,
  // 1 instead of 2, and is dropped, so `unread` stays 1.
  answers[1]!({ items: [], unread: 1, pending: 0 })
  answers[0]!({ items: [], unread: 0, pending: 0 })
  await Promise.all(reads)
  expect(list.page?.unread).toBe(1)
})
