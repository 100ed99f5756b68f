import { Emitter } from './emitter.ts'
import { deserializeError, StoreError } from './errors.ts'
import {
  type EventOf,
  FAMILY_NAMES,
  isRepeatable,
  methodsOf,
  type RepositoryName,
  type StoreRepositories,
  type StoreRole,
} from './families.ts'
import { FileSessions } from './file-sessions.ts'
import type { FileChange, SnapshotAhead } from './files.ts'
import type { SessionEvent } from './multiplayer.ts'
import { type StoreHello, type StoreResponse, type StoreTopic, topicOf } from './protocol.ts'
import type { UploadEvent } from './transfers.ts'
import type { StoreTransport } from './transport.ts'

export interface StoreClientOptions {
  /** Receives the errors of steps that run in the background. */
  onError?: (error: unknown) => void
  /**
   * Returns the URL of an image or another binary file, to use it in a page. The default is the URL under which the
   * application serves the file.
   */
  blobUrl?: (sha1: string) => string
  /**
   * Decompresses documents. If this function is given, the store sends documents compressed, which is several times as
   * fast.
   */
  inflateRaw?: (bytes: Uint8Array) => Promise<Uint8Array>
  /** How long a request waits for a store that can't be reached, in milliseconds. After that it fails. */
  patienceMs?: number
}

const DEFAULT_WAIT_MS = 60_000

type WatchMethods<E, Name extends string = 'watch'> = {
  [N in Name]: (listener: (event: E) => void) => () => void
}
/** Methods of some repositories that the client implements itself. */
interface ClientMethods {
  files: FileSessions['api']
  blobs: { url(sha1: string): string }
  multiplayer: WatchMethods<SessionEvent, 'watchSession'> & WatchMethods<UploadEvent, 'watchUploads'>
}

/** The repositories as the client offers them: all requests to the store, and methods to listen for its events. */
type ClientRepositories = {
  [N in RepositoryName]: (N extends 'files' ? unknown : StoreRepositories[N]) &
    ([EventOf<N>] extends [never] ? unknown : WatchMethods<EventOf<N>>) &
    (N extends keyof ClientMethods ? ClientMethods[N] : unknown)
}

interface PendingCall {
  m: string
  a: unknown[]
  resolve: (value: unknown) => void
  reject: (error: unknown) => void
}

/**
 * The client has one property for each repository. The constructor creates them from the table in `families.ts`, so
 * they are declared here.
 */
export interface StoreClient extends ClientRepositories {}

/**
 * The connection to the store, for the main process and for every page. If the store process is restarted, the client
 * first restores its edit sessions, sends unacknowledged changes again and renews its subscriptions. Only then does it
 * send other requests.
 */
export class StoreClient {
  generation = 0
  role: StoreRole | null = null
  /** Emits whenever the connection to a store is ready for requests. */
  readonly connected = new Emitter<{ generation: number }>()

  #options: StoreClientOptions
  #transport: StoreTransport | null = null
  #closed = false
  #nextId = 1
  #pending = new Map<number, PendingCall>()
  /** Requests that were made while the store couldn't be reached, in order. */
  #waiting: { go: () => void; fail: (error: StoreError) => void }[] = []
  #open = false
  /** Whether the connection was lost and hasn't been replaced yet. */
  #lost = false
  #patience: ReturnType<typeof setTimeout> | undefined
  #streams = new Map<StoreTopic, Emitter<unknown>>()
  #files: FileSessions

  constructor(options: StoreClientOptions = {}) {
    this.#options = options
    this.#files = new FileSessions({
      call: (m, ...a) => this.#call(m, a),
      send: (m, a) => this.#sendPromise(m, a),
      whenOpen: (go, fail) => this.#whenOpen(go, fail),
      report: (error) => this.#report(error),
      inflateRaw: options.inflateRaw,
    })
    const repositories: Record<string, Record<string, unknown>> = {}
    for (const name of FAMILY_NAMES) {
      const repository: Record<string, unknown> = {}
      for (const method of methodsOf(name)) {
        repository[method] = (...a: unknown[]) => this.#call(`${name}.${method}`, a)
      }
      repository.watch = this.#watcher(topicOf(name))
      repositories[name] = repository
    }
    repositories.multiplayer!.watchSession = this.#watcher('session')
    repositories.multiplayer!.watchUploads = this.#watcher('uploads')
    repositories.blobs!.url = options.blobUrl ?? ((sha1: string) => `/_blob/${sha1}`)
    Object.assign(repositories.files!, this.#files.api)
    Object.assign(this, repositories)
    this.#startPatience()
  }

  watchFonts(listener: (event: unknown) => void): () => void {
    return this.#stream('fonts').on(listener)
  }

  /** Uses a new connection: the first one, or the one after the store was restarted. */
  attach(transport: StoreTransport): void {
    if (this.#closed) return transport.close()
    const old = this.#transport
    this.#transport = transport
    this.#open = false
    this.#lost = false
    if (old) {
      try {
        old.close()
      } catch {}
      this.#dropPending()
    }
    this.#startPatience()
    transport.listen(
      (message) => this.#onMessage(transport, message),
      () => this.#onClose(transport),
    )
  }

  close(): void {
    if (this.#closed) return
    this.#closed = true
    this.#open = false
    clearTimeout(this.#patience)
    try {
      this.#transport?.close()
    } catch {}
    this.#transport = null
    const error = connectionClosedError()
    for (const call of this.#pending.values()) call.reject(error)
    this.#pending.clear()
    for (const waiting of this.#waiting.splice(0)) waiting.fail(error)
    this.#files.close(error)
  }

  #call(m: string, a: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#lost && !canBeResent(m)) return reject(notConnectedError())
      this.#whenOpen(() => this.#send({ m, a, resolve, reject }), reject)
    })
  }

  #whenOpen(go: () => void, fail: (error: StoreError) => void) {
    if (this.#closed) fail(connectionClosedError())
    else if (this.#open) go()
    else this.#waiting.push({ go, fail })
  }

  #sendPromise(m: string, a: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => this.#send({ m, a, resolve, reject }))
  }

  #send(call: PendingCall) {
    const id = this.#nextId++
    this.#pending.set(id, call)
    try {
      if (!this.#transport) throw notConnectedError()
      this.#transport.send({ t: 'req', id, m: call.m, a: call.a })
    } catch (error) {
      if (canBeResent(call.m) && !isCloneError(error)) return
      this.#pending.delete(id)
      call.reject(isCloneError(error) ? error : notConnectedError())
    }
  }

  #onMessage(transport: StoreTransport, message: unknown) {
    if (transport !== this.#transport || typeof message !== 'object' || message === null) return
    const { t } = message as { t?: unknown }
    if (t === 'hello') {
      const hello = message as StoreHello
      this.generation = hello.generation
      this.role = hello.role
      this.#synchronise(transport).catch((error) => this.#report(error))
    } else if (t === 'res') {
      const response = message as StoreResponse
      const call = this.#pending.get(response.id)
      if (!call) return
      this.#pending.delete(response.id)
      if (response.ok) call.resolve(response.v)
      else call.reject(deserializeError(response.e))
    } else if (t === 'evt') {
      const { topic, d } = message as { topic: StoreTopic; d: unknown }
      if (topic === 'file.changes') this.#files.deliverChange(d as FileChange)
      else if (topic === 'file.snapshot') this.#files.receiveSnapshot(d as SnapshotAhead)
      else this.#streams.get(topic)?.emit(d)
    }
  }

  #onClose(transport: StoreTransport) {
    if (transport !== this.#transport || this.#closed) return
    this.#open = false
    this.#lost = true
    this.#dropPending()
    this.#startPatience()
  }

  /**
   * Rejects the pending requests that can't safely be sent twice. The others are sent again when the connection is
   * ready.
   */
  #dropPending() {
    for (const [id, call] of this.#pending) {
      if (canBeResent(call.m)) continue
      this.#pending.delete(id)
      call.reject(notConnectedError())
    }
  }

  async #synchronise(transport: StoreTransport) {
    const calls = [...this.#pending.values()]
    this.#pending.clear()
    const resend = calls.filter((call) => call.m !== 'files.append')
    // `FileSessions` sends the changes of open sessions again. The other changes fail here: without a session, the
    // store couldn't recognise changes that it has already saved, and would save them twice.
    for (const call of calls) if (call.m === 'files.append') call.reject(notConnectedError())
    const current = () => transport === this.#transport && !this.#lost && !this.#closed
    await this.#files.restoreSessionsAndSubscriptions(current)
    if (!current()) {
      for (const call of resend) this.#pending.set(this.#nextId++, call)
      return
    }
    for (const call of resend) this.#send(call)
    this.#open = true
    clearTimeout(this.#patience)
    for (const waiting of this.#waiting.splice(0)) waiting.go()
    this.connected.emit({ generation: this.generation })
  }

  /**
   * Starts the time limit after which waiting requests fail, so that they don't wait forever if the store doesn't come
   * back.
   */
  #startPatience() {
    clearTimeout(this.#patience)
    this.#patience = setTimeout(() => {
      const error = notConnectedError()
      for (const [id, call] of this.#pending) {
        if (call.m === 'files.append') continue
        this.#pending.delete(id)
        call.reject(error)
      }
      for (const waiting of this.#waiting.splice(0)) waiting.fail(error)
      this.#files.notifySaveFailed(error)
    }, this.#options.patienceMs ?? DEFAULT_WAIT_MS)
    if (typeof this.#patience === 'object') this.#patience.unref?.()
  }

  #stream(topic: StoreTopic): Emitter<unknown> {
    let stream = this.#streams.get(topic)
    if (!stream) this.#streams.set(topic, (stream = new Emitter()))
    return stream
  }

  #watcher(topic: StoreTopic) {
    return (listener: (event: unknown) => void) => this.#stream(topic).on(listener)
  }

  #report(error: unknown) {
    if (this.#options.onError) this.#options.onError(error)
    else console.warn('store client:', error)
  }
}

function canBeResent(method: string): boolean {
  return method === 'files.append' || isRepeatable(method)
}

/**
 * Whether a request failed because one of its arguments can't be copied to another process. Sending it again would fail
 * too.
 */
function isCloneError(error: unknown): boolean {
  return error instanceof TypeError || (error as { name?: string } | null)?.name === 'DataCloneError'
}

const notConnectedError = () => new StoreError('offline', "The store isn't connected")
const connectionClosedError = () => new StoreError('offline', 'The store connection is closed')
