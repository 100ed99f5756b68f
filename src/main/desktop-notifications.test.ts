/*
 * Runs the real notification code on a fake platform: events are sent through the fake store, and
 * the test looks at which notices appear and what pressing one does.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startDesktopNotifications } from './desktop-notifications.ts'
import { createFakePlatform } from './platform/memory-platform.ts'
import { Shell } from './shell.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'notices-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('shows notifications on the desktop while no window has the focus, and opens one when it is pressed', async () => {
  const read: unknown[] = []
  const memory = createFakePlatform(folder, {
    'notifications.markRead': (which: unknown) => void read.push(which),
  })
  const shell = new Shell(memory)
  startDesktopNotifications(shell)
  shell.store.start(() => {})
  const window = shell.windows.restoreSession()
  const opened = vi.spyOn(window.tabs, 'openSharedLink').mockImplementation(() => {})
  // Runs the action at once, so that pressing the notice reaches `openSharedLink` without waiting
  // for the gate.
  vi.spyOn(shell.gate, 'whenOpen').mockImplementation((_, run) => {
    run()
    return 'ran'
  })

  const fileKey = 'k'.repeat(22)
  const item = { id: 'n', kind: 'reply', count: 1, updatedAt: 1, fileKey, threadId: 'T', fileName: 'Plan' }
  const tell = (more: object) => memory.stores[0]!.tell('notifications', { unread: 1, pending: 0, ...more })
  tell({})
  // Stays silent because `desktop` is false. The last event stays silent because a window has the
  // focus, so just the one from Ada is left.
  tell({ item, desktop: false })
  tell({ item: { ...item, actor: { name: 'Ada', picture: null } }, desktop: true })
  memory.windows[0]!.become({ focused: true })
  tell({ item, desktop: true })
  expect(memory.notices).toMatchObject([{ title: 'Ada', body: 'Replied · Plan' }])

  memory.notices[0]!.press()
  expect(opened).toHaveBeenCalledWith(fileKey, expect.stringContaining('#comment-T'))
  // Marking as read is a call that the press doesn't wait for, so the test has to poll for it.
  await vi.waitFor(() => expect(read).toEqual([{ ids: ['n'] }]))
})
