/*
 * Runs real `BrowserWindow` and `BrowserView` objects against a stubbed core and fake sockets, so
 * no browser is needed. One test covers waiting for input from a page that has ended, the other
 * the frames left in the host page after views close before it connects.
 */
import { expect, test } from 'vitest'
import type { WebSocket } from 'ws'
import type { HostStart, MessageToHost } from '../../shared/page-messages.ts'
import { BrowserView } from './browser-view.ts'
import { BrowserWindow } from './browser-window.ts'
import type { PlatformCore } from './platform-core.ts'

/**
 * Simulates the connection to a window's host page. Records the messages that it receives, and can send messages in its
 * name.
 */
function openPage() {
  const told: MessageToHost[] = []
  const hears: ((event: { data: string }) => void)[] = []
  const socket = {
    readyState: 1,
    bufferedAmount: 0,
    // Each packet is an array with the message first; `say` below builds the same shape.
    send: (text: string) => told.push(JSON.parse(text)[0]),
    close() {},
    addEventListener: (type: string, run: never) => type === 'message' && hears.push(run),
  }
  const say = (message: object) => {
    for (const run of hears) run({ data: JSON.stringify([message, []]) })
  }
  return { told, say, socket: socket as unknown as WebSocket }
}

function openWindow() {
  const views = new Map<string, BrowserView>()
  let numbers = 0
  // Filled when `createHtml` calls the stubbed `windowHtml`, so it must not be read earlier.
  const documents: { start?: HostStart } = {}
  const layer = {
    views,
    menus: { keys: [] },
    system: {},
    blank: { takeHostName: () => '' },
    documents: { windowHtml: (_nonce: string, given: HostStart) => (documents.start = given) },
    address: (name: string) => `http://${name}/`,
    // A name is free again once its view is gone, so a later view can reuse `e1`.
    findFreeHostName: () => (views.has('e1') ? 'e2' : 'e1'),
    number: () => ++numbers,
    issueToken: () => 'token',
    updateActiveState() {},
  } as unknown as PlatformCore
  const window = new BrowserWindow(layer, '1', { bounds: { width: 800, height: 600 }, background: '#fff' })
  const open = (query: string) =>
    new BrowserView(layer, {
      window,
      role: 'editor',
      query,
      background: '#fff',
      facts: () => ({ theme: 'light:light', locale: 'en', version: '', calls: {} }),
    } as never)
  return { window, open, documents }
}

test('does not wait for more input from a page that has ended', async () => {
  const { window, open } = openWindow()
  const [left, next] = [open('left'), open('next')]
  left.focus()
  left.acceptSocket(openPage().socket)
  next.focus()
  // The 500 ms limit is shorter than the window's own 1500 ms patience, so merely running out that
  // patience yields 500 and fails.
  const waited = Promise.race([
    window.whenInputReceived().then(() => 0),
    new Promise((done) => setTimeout(done, 500, 500)),
  ])
  left.destroy()
  expect(await waited).toBe(0)
})

test('removes the frame of a view that ended before the host page was connected, and shows the view that follows it', () => {
  const { window, open, documents } = openWindow()
  const [first, second] = [open('first'), open('second')]
  // Records both frame IDs while the views still exist. No socket is connected yet, so later
  // messages to the host page are dropped until `hello`.
  window.createHtml('')
  first.destroy()
  second.destroy()
  open('third')
  const page = openPage()
  window.acceptSocket(page.socket)
  const state = { width: 800, height: 600, focused: false, fullScreen: false }
  // The reply removes `e2`, but not `e1`, which now belongs to the third view and arrives as a
  // `frame` message instead.
  page.say({ t: 'hello', state, system: {} })

  // Replays the messages over the initial frames, as the host page would; the stale `e1` is
  // replaced only if its load number differs.
  const shown = new Map(documents.start!.frames.map((frame) => [frame.id, frame]))
  for (const message of page.told) {
    if (message.t === 'remove') shown.delete(message.id)
    // The host page reloads a frame only if its load number has changed.
    if (message.t === 'frame' && shown.get(message.frame.id)?.load !== message.frame.load)
      shown.set(message.frame.id, message.frame)
  }
  expect([...shown.values()].map(({ url }) => url)).toEqual(['http://e1/?third'])
})
