// Starts the application with a cloud service, and simulates people who open a shared file and move their pointers.
import { rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { startApplication } from '../../e2e/application.ts'
import { CloudProcess, createFakeBrowser, signUpAndShareByLink } from '../../e2e/cloud-users.ts'
import type { EditorControls } from '../../e2e/editor.ts'
import { PROTOCOL_VERSION } from '../../src/shared/cloud/room.ts'

/** Runs `work` with an application that uses this data folder, and deletes the folder afterwards. */
export async function runWithSimulatedUsers(
  userData: string,
  work: (
    app: Awaited<ReturnType<typeof startApplication>>,
    /** Shares a file and lets this many simulated people open it. */
    invite: (editor: EditorControls, count: number) => Promise<WebSocket[]>,
  ) => Promise<void>,
): Promise<void> {
  const cloud = new CloudProcess()
  await cloud.start()
  const browser = createFakeBrowser()
  const app = await startApplication({ userData, env: { ...browser.env, MIRELO_HEADLESS: '1440x900' } })
  const sockets: WebSocket[] = []
  try {
    await work(app, async (editor, count) => {
      const link = await signUpAndShareByLink(app, editor, browser, cloud.origin)
      sockets.push(...(await connectSimulatedUsers(cloud.origin, link, count)))
      return sockets
    })
  } finally {
    for (const socket of sockets) socket.terminate()
    await app.end()
    await cloud.stop()
    await sleep(500)
    rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 200 })
  }
}

/** Lets simulated people open a shared file by its link. */
async function connectSimulatedUsers(origin: string, shareLink: string, count: number): Promise<WebSocket[]> {
  const key = new URL(shareLink).pathname.split('/').at(-1)!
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
      JSON.stringify({
        t: 'hello',
        since: 0,
        v: PROTOCOL_VERSION,
        client: `bench-${i}`,
        copy: `copy-${i}`.padEnd(24, 'x'),
      }),
    )
    // wait for the service's first response, because other people see this person only after it
    await new Promise((done) => socket.once('message', done))
  }
  return sockets
}

export function sendPointer(socket: WebSocket, x: number, y: number): void {
  const data = { cursor: { x, y }, page: '0:1', selection: [], view: { x: 0, y: 0, zoom: 1 } }
  socket.send(JSON.stringify({ t: 'presence', data }))
}
