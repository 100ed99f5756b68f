import { once } from 'node:events'
import { vi } from 'vitest'
import { WebSocket } from 'ws'
import { INBOX_PATH } from '../../src/shared/cloud/room.ts'
import type { TestCloud } from './service.ts'

export const connectToNotifications = (cloud: TestCloud, token: string) =>
  new WebSocket(`${cloud.service.origin.replace('http', 'ws')}${INBOX_PATH}?token=${token}`)

/** Connects as a user and collects all notifications that this user receives from now on. */
export async function collectNotifications(cloud: TestCloud, person: keyof TestCloud['people']) {
  const heard: Record<string, unknown>[] = []
  const inbox = connectToNotifications(cloud, cloud.people[person].token)
  inbox.on('message', (data) => heard.push(JSON.parse(String(data))))
  await once(inbox, 'open')
  // Wait until the service has accepted the connection. Marking notifications as read causes a message on this
  // connection, so repeat that until a message arrives.
  await vi.waitFor(async () => {
    await cloud.call(person, 'POST /notifications/read', { body: { all: true, read: true } })
    if (heard.length === 0) throw new Error('not let in yet')
  })
  return { heard, close: () => inbox.close() }
}
