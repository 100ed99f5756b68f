/*
 * Runs a script in a child process and turns its IPC channel into events, a data port and a way to
 * hand over page sockets. Incoming `data` messages go to the port's listener, and the others are
 * emitted as `message`. Sending stops silently once the child has ended or the channel is closed.
 */
import { fork } from 'node:child_process'
import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import type { MainToStore, StoreToMain } from '../../shared/store-process-messages.ts'
import type { BrowserView } from './browser-view.ts'
import { Events } from './events.ts'
import type { Port, StoreEvents, StoreProcess, View } from './types.ts'

export class ForkedStore extends Events<StoreEvents> implements StoreProcess {
  readonly pid: number
  readonly port: Port
  #child
  #running = true

  constructor(script: string, env: Record<string, string>) {
    super()
    const child = fork(script, [], {
      serialization: 'advanced',
      env: { ...process.env, ...env },
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      execArgv: [],
      detached: process.platform !== 'win32',
    })
    this.#child = child
    this.pid = child.pid ?? 0
    // Holds data that arrives while nobody listens. The next `listen` replays it in order.
    const early: unknown[] = []
    let receive: ((value: unknown) => void) | null = null
    child.on('message', (message: StoreToMain) => {
      if (message.type !== 'data') this.emit('message', message)
      else if (receive) receive(message.data)
      else early.push(message.data)
    })
    // Node.js may emit `exit`, `error` or both for a child. The first one counts, so `exit` is
    // emitted at most once, with null after an error.
    const end = (code: number | null) => {
      if (!this.#running) return
      this.#running = false
      this.emit('exit', code)
    }
    child.once('exit', end)
    child.once('error', (error) => {
      console.error('[store]', error)
      end(null)
    })
    this.port = {
      post: (data) => this.post({ type: 'data', data }),
      listen(run) {
        receive = run
        for (const value of early.splice(0)) run(value)
        return () => {
          receive = null
        }
      },
      // Discards later data, whereas the function returned by `listen` lets it queue up again.
      close: () => {
        receive = () => {}
      },
    }
  }

  post(message: unknown) {
    // The empty callback matters: without one, a failed send would raise `error` on the child, and
    // `end` would treat the store as gone.
    if (this.#running && this.#child.connected) this.#child.send(message as MainToStore, () => {})
  }

  connect(view: View, generation: number) {
    ;(view as BrowserView).connectStore(generation)
  }

  /**
   * Passes a page's connection on to the store process. The main process has already checked that the page may connect.
   */
  passConnection(view: View, request: IncomingMessage, socket: Socket, head: Buffer) {
    if (!this.#running || !this.#child.connected) return void socket.destroy()
    // The store gets a fixed path and no cookie. `head` holds bytes already read from the socket,
    // so they must travel along or the start of the page's data would be lost.
    const message: MainToStore = {
      type: 'port',
      role: view.role === 'home' ? 'home' : 'editor',
      request: {
        method: request.method ?? 'GET',
        url: '/_store',
        headers: { ...request.headers, cookie: undefined },
      },
      head: new Uint8Array(head),
    }
    this.#child.send(message, socket, () => {})
    // Node.js delivers this message only after the socket has been passed on completely. The store waits for it before
    // it uses the socket.
    this.post({ type: 'port-free' })
  }

  kill() {
    this.#child.kill('SIGKILL')
  }
}
