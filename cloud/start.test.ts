/*
 * Checks that the service can stop while one client leaves the closing handshake unanswered and
 * another reconnects as soon as it is told to leave.
 */
import { expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { CLOSE, INBOX_PATH } from '../src/shared/cloud/room.ts'
import { startTestCloud } from './testing/service.ts'

it('stops even if a client connects again during shutdown', { timeout: 60_000 }, async () => {
  const cloud = await startTestCloud()
  const key = await cloud.addFile()
  const { token } = cloud.people.owner
  const sockets: WebSocket[] = []
  const open = (path: string) => {
    const socket = new WebSocket(`${cloud.service.origin.replace('http', 'ws')}${path}?token=${token}`)
    sockets.push(socket)
    // An error event without a listener would be thrown, and the service cuts these connections
    // off.
    socket.on('error', () => {})
    return new Promise<WebSocket>((done) => socket.on('open', () => done(socket)))
  }
  // This client doesn't read the close message, so the service has to wait for its connection.
  const slow = await open(`/files/${key}/ws`)
  slow.pause()
  const bell = await open(INBOX_PATH)
  // Resolves only once the second connection is open, but with the close code of the first.
  const back = new Promise((done) => bell.on('close', (code) => done(open(INBOX_PATH).then(() => code))))
  const stopped = cloud.stop()
  expect(await back).toBe(CLOSE.moving)
  await stopped
  for (const socket of sockets) socket.terminate()
})
