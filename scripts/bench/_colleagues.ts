// People who have a shared file open and say where their pointers are.
import { WebSocket } from 'ws'

/** Lets so many people in by the file's link. */
export async function joinRoom(origin: string, link: string, count: number): Promise<WebSocket[]> {
  const key = new URL(link).pathname.split('/').at(-1)!
  const sockets: WebSocket[] = []
  for (let i = 1; i <= count; i++) {
    const answer = await fetch(`${origin}/dev/token`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ email: `person${i}@example.com`, name: `Person ${i}` }),
    })
    const { token } = (await answer.json()) as { token: string }
    const socket = new WebSocket(`${origin.replace('http', 'ws')}/files/${key}/ws?token=${token}`)
    sockets.push(socket)
    await new Promise((done) => socket.once('open', done))
    socket.send(
      JSON.stringify({ t: 'hello', since: 0, v: 1, client: `bench-${i}`, copy: `copy-${i}`.padEnd(24, 'x') }),
    )
    // until the room has answered, nobody would see them
    await new Promise((done) => socket.once('message', done))
  }
  return sockets
}

export function point(socket: WebSocket, x: number, y: number): void {
  const data = { cursor: { x, y }, page: '0:1', selection: [], view: { x: 0, y: 0, zoom: 1 } }
  socket.send(JSON.stringify({ t: 'presence', data }))
}
