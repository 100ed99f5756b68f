import { expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { CLOSE, INBOX_PATH } from '../src/shared/cloud/room.ts'
import { startTestCloud } from './testing/service.ts'

it('ends though somebody comes back while it takes its leave', { timeout: 60_000 }, async () => {
  const cloud = await startTestCloud()
  const key = await cloud.addFile()
  const { token } = cloud.people.owner
  const sockets: WebSocket[] = []
  const open = (path: string) => {
    const socket = new WebSocket(`${cloud.service.origin.replace('http', 'ws')}${path}?token=${token}`)
    sockets.push(socket)
    socket.on('error', () => {})
    return new Promise<WebSocket>((done) => socket.on('open', () => done(socket)))
  }
  // reads no farewell, so the service waits for it
  const slow = await open(`/files/${key}/ws`)
  slow.pause()
  const bell = await open(INBOX_PATH)
  const back = new Promise((done) => bell.on('close', (code) => done(open(INBOX_PATH).then(() => code))))
  const stopped = cloud.stop()
  expect(await back).toBe(CLOSE.moving)
  await stopped
  for (const socket of sockets) socket.terminate()
})
