// Starts real store processes for benchmarks, and connects clients to them as the application does.
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { inflateRaw as inflateRawWithCallback } from 'node:zlib'
import { build } from 'esbuild'
import { WebSocket } from 'ws'
import { type PlainSocket, SocketChannel } from '../../src/shared/socket-channel.ts'
import { createConnectionTransport, StoreClient } from '../../src/shared/store/index.ts'
import type { MainToStore } from '../../src/shared/store-process-messages.ts'
import { root } from '../setup.mjs'

const inflate = promisify(inflateRawWithCallback)
/** Decompresses data. Pages use the browser's function for this, which Node.js doesn't have. */
const inflateRaw = (bytes: Uint8Array): Promise<Uint8Array> => inflate(bytes, { chunkSize: 1024 * 1024 })

/** Bundles a program of the store, as the application's build does. */
export async function bundleStore(entryFile: string): Promise<string> {
  // Packages stay outside the bundle, and Node.js looks for them from the bundle's folder upwards.
  // The folder must therefore lie inside the project.
  const folder = join(root, 'scripts/bench/node_modules/.store')
  mkdirSync(folder, { recursive: true })
  // For example, `scripts/bench/_store-memory-process.ts` becomes
  // `scripts-bench-_store-memory-process.js`, so programs with different paths don't overwrite
  // each other.
  const outfile = join(folder, entryFile.replace(/\W+/g, '-').replace(/-ts$/, '.js'))
  await build({
    absWorkingDir: root,
    entryPoints: [entryFile],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    logLevel: 'warning',
  })
  return outfile
}

/**
 * Runs one store process at a time, while its clients outlive it: each `start` attaches them to
 * the new process. The `main` client talks through process messages. The others open a WebSocket
 * to a server in this process, which hands the raw socket over to the store.
 */
export class StoreHost {
  child!: ChildProcess
  generation = 0
  readonly main = new StoreClient({ onError: () => {} })
  #views: StoreClient[] = []
  #server = createServer()

  constructor(
    private readonly entry: string,
    private readonly workspaceDir: string,
    private readonly onMessage: (message: Record<string, unknown>) => void = () => {},
  ) {
    // The handshake isn't answered here. The store gets the request, the socket and the bytes
    // already read, and has to answer itself.
    this.#server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
      const { method = 'GET', url = '/', headers } = request
      const message: MainToStore = { type: 'port', role: 'editor', request: { method, url, headers }, head }
      // Between `kill` and the next `start` no process can take the socket.
      if (!this.child.connected) return void socket.destroy()
      this.child.send(message, socket)
      this.child.send({ type: 'port-free' } satisfies MainToStore)
    })
  }

  async start(): Promise<void> {
    // Only the first start opens the server. Port 0 lets the system pick a free port, which then
    // stays the same across restarts.
    if (!this.#server.listening) await once(this.#server.listen(0, '127.0.0.1'), 'listening')
    this.generation++
    // Advanced serialization lets byte arrays such as `head` and encoded messages pass between the
    // processes as they are.
    const child = fork(this.entry, {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', process.env.STORE_LOG ? 'inherit' : 'ignore', 'ipc'],
      execArgv: process.env.STORE_ARGS?.split(' ') ?? [],
    })
    this.child = child
    const ready = new Promise<void>((resolve, reject) => {
      child.on('message', (message: { type: string; message?: string }) => {
        if (message.type === 'ready') resolve()
        else if (message.type === 'error') reject(new Error(message.message))
        else if (message.type !== 'data') this.onMessage(message)
      })
      // This also fires when a running store is killed, but rejecting has no effect once the
      // promise has resolved.
      child.once('exit', () => reject(new Error('the store exited')))
    })
    // Keeps a rejection from counting as unhandled if a line below throws before `ready` is
    // awaited.
    ready.catch(() => {})
    this.main.attach(
      createConnectionTransport({
        post: (data) => child.connected && child.send({ type: 'data', data }),
        listen: (run) =>
          child.on('message', (message: { type: string; data?: unknown }) => {
            // Both listeners see every message: this one takes `data` for the `main` client, and
            // the one above passes on the rest.
            if (message.type === 'data') run(message.data)
          }),
        onClose: (run) => child.once('exit', run),
        close: () => {},
      }),
    )
    const init: MainToStore = {
      type: 'init',
      workspaceDir: this.workspaceDir,
      userDataDir: `${this.workspaceDir}.user`,
      entry: this.entry,
      generation: this.generation,
      requireSession: false,
      locale: 'en',
    }
    child.send(init)
    // The upgrade requests arrive only after `init` has been sent, so the store receives its
    // settings before the first socket.
    for (const view of this.#views) this.#connect(view)
    await ready
  }

  /** Returns a new client with a separate connection to the store, like the client of a page. */
  connectClient(): StoreClient {
    const client = new StoreClient({ onError: () => {}, inflateRaw })
    this.#views.push(client)
    this.#connect(client)
    return client
  }

  #connect(client: StoreClient) {
    const { port } = this.#server.address() as AddressInfo
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`, { perMessageDeflate: false })
    client.attach(createConnectionTransport(new SocketChannel(socket as unknown as PlainSocket)))
  }

  async kill(): Promise<void> {
    // Listens before the signal is sent, so that the exit can't be missed.
    const exit = once(this.child, 'exit')
    this.child.kill('SIGKILL')
    await exit
  }

  async stop(): Promise<void> {
    const exit = once(this.child, 'exit')
    await this.main.store.shutdown()
    await exit
    // The clients close only now, because the shutdown request needs the connection of `main`.
    for (const client of [this.main, ...this.#views]) client.close()
    // An open server would keep the benchmark's own process running.
    this.#server.close()
  }
}
