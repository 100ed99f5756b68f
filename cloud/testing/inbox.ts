import { once } from 'node:events'
import { vi } from 'vitest'
import { WebSocket } from 'ws'
import { INBOX_PATH } from '../../src/shared/cloud/room.ts'
import type { TestCloud } from './service.ts'

export const openInbox = (cloud: TestCloud, token: string) =>
  new WebSocket(`${cloud.service.origin.replace('http', 'ws')}${INBOX_PATH}?token=${token}`)

/** What somebody is told from now on. */
export async function listenIn(cloud: TestCloud, who: keyof TestCloud['people']) {
  const heard: Record<string, unknown>[] = []
  const inbox = openInbox(cloud, cloud.people[who].token)
  inbox.on('message', (data) => heard.push(JSON.parse(String(data))))
  await once(inbox, 'open')
  // it is let in a moment after it was opened
  await vi.waitFor(async () => {
    await cloud.call(who, 'POST /notifications/read', { body: { all: true, read: true } })
    if (heard.length === 0) throw new Error('not let in yet')
  })
  return { heard, close: () => inbox.close() }
}
