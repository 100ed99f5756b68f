import { ClientFiles } from './client-files.ts'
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
import type { FileChange, SnapshotAhead } from './files.ts'
import type { SessionEvent } from './multiplayer.ts'
import { type StoreHello, type StoreResponse, type StoreTopic, topicOf } from './protocol.ts'
import type { UploadEvent } from './transfers.ts'
import type { StoreTransport } from './transport.ts'

export interface StoreClientOptions {
  /** Takes the failures of steps that run in the background. */
  onError?: (error: unknown) => void
  /** An address that shows the blob; by default the one under which the application serves it. */
  blobUrl?: (sha1: string) => string
  /** Given, documents come packed and are unpacked here: they cross the port several times as fast. */
  inflateRaw?: (bytes: Uint8Array) => Promise<Uint8Array>
  /** How long a call waits for a lost store before it fails, in milliseconds. */
  patienceMs?: number
}

const PATIENCE_MS = 60_000

type Watch<E, Name extends string = 'watch'> = { [N in Name]: (listener: (event: E) => void) => () => void }
/** What some families have besides, or in another form. */
interface Special {
  files: ClientFiles['api']
  blobs: { url(sha1: string): string }
  multiplayer: Watch<SessionEvent, 'watchSession'> & Watch<UploadEvent, 'watchUploads'>
}

/** A client's repositories: every method of the store's table, and the listeners it answers by itself. */
type ClientRepositories = {
  [N in RepositoryName]: (N extends 'files' ? unknown : StoreRepositories[N]) &
    ([EventOf<N>] extends [never] ? unknown : Watch<EventOf<N>>) &
    (N extends keyof Special ? Special[N] : unknown)
}

interface PendingCall {
  m: string
  a: unknown[]
  resolve: (value: unknown) => void
  reject: (error: unknown) => void
}

/** The repositories, which the constructor makes from the method table. */
export interface StoreClient extends ClientRepositories {}

/**
 * The one way into the store, for the main process and for every page. It outlives the store process:
 * on a new port it takes its edit sessions back, sends the changes again that nobody acknowledged,
 * subscribes again, and only then lets other calls out.
 */
export class StoreClient {
  generation = 0
  role: StoreRole | null = null
  /** Emits after each synchronisation with a store. */
  readonly connected = new Emitter<{ generation: number }>()

  #options: StoreClientOptions
  #transport: StoreTransport | null = null
  #closed = false
  #nextId = 1
  #pending = new Map<number, PendingCall>()
  /** Calls made while the store is away or being synchronised with, in order. */
  #waiting: { go: () => void; fail: (error: StoreError) => void }[] = []
  #open = false
  /** The store is gone and no new port has come yet. */
  #lost = false
  #patience: ReturnType<typeof setTimeout> | undefined
  #streams = new Map<StoreTopic, Emitter<unknown>>()
  #files: ClientFiles

  constructor(options: StoreClientOptions = {}) {
    this.#options = options
    this.#files = new ClientFiles({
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

  /** Takes the first port, or a new one after the store restarted. */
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
    const error = connectionClosed()
    for (const call of this.#pending.values()) call.reject(error)
    this.#pending.clear()
    for (const waiting of this.#waiting.splice(0)) waiting.fail(error)
    this.#files.close(error)
  }

  #call(m: string, a: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#lost && !isResent(m)) return reject(notConnected())
      this.#whenOpen(() => this.#send({ m, a, resolve, reject }), reject)
    })
  }

  #whenOpen(go: () => void, fail: (error: StoreError) => void) {
    if (this.#closed) fail(connectionClosed())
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
      if (!this.#transport) throw notConnected()
      this.#transport.send({ t: 'req', id, m: call.m, a: call.a })
    } catch (error) {
      if (isResent(call.m) && !isCloneError(error)) return
      this.#pending.delete(id)
      call.reject(isCloneError(error) ? error : notConnected())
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
      if (topic === 'file.changes') this.#files.deliver(d as FileChange)
      else if (topic === 'file.snapshot') this.#files.takeSnapshot(d as SnapshotAhead)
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

  /** What can't be sent twice fails now; the rest waits for the next hello. */
  #dropPending() {
    for (const [id, call] of this.#pending) {
      if (isResent(call.m)) continue
      this.#pending.delete(id)
      call.reject(notConnected())
    }
  }

  async #synchronise(transport: StoreTransport) {
    const calls = [...this.#pending.values()]
    this.#pending.clear()
    const resend = calls.filter((call) => call.m !== 'files.append')
    // batches of tracked sessions are sent from there; an append without one can't be known to be safe
    for (const call of calls) if (call.m === 'files.append') call.reject(notConnected())
    const current = () => transport === this.#transport && !this.#lost && !this.#closed
    await this.#files.synchronise(current)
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

  /** A store that doesn't come back must not leave its callers waiting for ever. */
  #startPatience() {
    clearTimeout(this.#patience)
    this.#patience = setTimeout(() => {
      const error = notConnected()
      for (const [id, call] of this.#pending) {
        if (call.m === 'files.append') continue
        this.#pending.delete(id)
        call.reject(error)
      }
      for (const waiting of this.#waiting.splice(0)) waiting.fail(error)
      this.#files.tellUnsaved(error)
    }, this.#options.patienceMs ?? PATIENCE_MS)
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

function isResent(method: string): boolean {
  return method === 'files.append' || isRepeatable(method)
}

/** An argument that can't be copied: sending it again would fail again. */
function isCloneError(error: unknown): boolean {
  return error instanceof TypeError || (error as { name?: string } | null)?.name === 'DataCloneError'
}

const notConnected = () => new StoreError('offline', "The store isn't connected")
const connectionClosed = () => new StoreError('offline', 'The store connection is closed')
