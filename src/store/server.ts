import { t } from '../shared/i18n/index.ts'
import type { Emitter } from '../shared/store/emitter.ts'
import { StoreError, serializeError } from '../shared/store/errors.ts'
import {
  type FileChange,
  isFileKey,
  isKnownMethod,
  type OpenOptions,
  roleMayCall,
  SESSION_METHODS,
  type ServiceEvent,
  type StoreEvent,
  type StoreRepositories,
  type StoreRole,
  type StoreTransport,
  type WorkspaceEvent,
} from '../shared/store/index.ts'
import { packJournal } from '../shared/store/journal.ts'
import type { JournaledChange } from './batches.ts'
import { Connection } from './connection.ts'
import type { Log } from './log.ts'

/** Identifies a connection to the store. Edit sessions belong to a connection and end with it. */
export type Owner = object

/** The store behind the server. It runs in the store process or inside a browser page. */
export interface ServedStore {
  api(owner: Owner): StoreRepositories
  readonly workspaceEvents: Pick<Emitter<WorkspaceEvent>, 'on'>
  readonly fileChanges: Pick<Emitter<JournaledChange>, 'on'>
  /** Events of all other services. Each service has a separate topic. */
  readonly serviceEvents: Pick<Emitter<ServiceEvent>, 'on'>
  changesAfter(fileKey: string, fromSeq: number): Promise<ChangesAfter>
  endSessionsOf(owner: Owner): Promise<void>
  readonly log: Log
}

export interface ChangesAfter {
  /**
   * The `label` tells apart different changes with the same number. The service can send such changes after it was
   * restored from a backup.
   */
  changes: (FileChange & { label: string })[]
  /** False if some of the requested changes are no longer kept, or if the file doesn't have that many changes. */
  complete: boolean
  headSeq: number
}

export interface SessionGate {
  isSignedIn(): boolean
  /** Resolves when the main process has first said whether a user is signed in. */
  known: Promise<unknown>
  waitMs?: number
}

export interface ServerOptions {
  generation: number
  session?: SessionGate
  onShutdown?: () => void
}

const SESSION_WAIT_MS = 15_000

/** Methods of `files` whose first argument isn't a file key. */
const METHODS_WITHOUT_FILE_KEY = new Set(['files.importLocalCopy', 'files.importFigBytes'])

export class StoreServer {
  readonly connections = new Set<Connection>()
  #off: (() => void)[]

  constructor(
    readonly store: ServedStore,
    readonly options: ServerOptions,
  ) {
    this.#off = [
      store.workspaceEvents.on((d) => this.broadcast({ t: 'evt', topic: 'workspace', d })),
      store.serviceEvents.on((event) => {
        const { topic, d } = event
        const isPresence = event.topic === 'multiplayer' && event.d.isPresence
        if (!isPresence) return this.broadcast({ t: 'evt', topic, d })
        // Pointer positions change all the time. Only pages that follow the file get them, since each message wakes a
        // page.
        for (const connection of this.connections)
          if (connection.isSubscribedTo(event.d.fileKey)) connection.send({ t: 'evt', topic, d })
      }),
      // pages decode the message themselves, so the decoded form isn't sent
      store.fileChanges.on(({ decoded: _, ...change }) => {
        for (const connection of this.connections) connection.sendOrHoldChange(change)
      }),
    ]
  }

  connect(transport: StoreTransport, role: StoreRole): Connection {
    const connection = new Connection(this.store, transport, role)
    this.connections.add(connection)
    transport.listen(
      (message) => void this.handle(connection, message),
      () => this.disconnect(connection),
    )
    connection.send({ t: 'hello', role, generation: this.options.generation })
    return connection
  }

  disconnect(connection: Connection): void {
    if (!this.connections.delete(connection)) return
    connection.end()
    this.#endSessionsOf(connection)
  }

  #endSessionsOf({ owner }: Connection) {
    this.store
      .endSessionsOf(owner)
      .catch((error) => this.store.log('warn', "ending a closed port's sessions failed", error))
  }

  broadcast(message: StoreEvent): void {
    for (const connection of this.connections) connection.send(message)
  }

  close(): void {
    for (const off of this.#off) off()
    for (const connection of this.connections) {
      connection.end()
      try {
        connection.transport.close()
      } catch {}
    }
    this.connections.clear()
  }

  async handle(connection: Connection, message: unknown): Promise<void> {
    if (typeof message !== 'object' || message === null) return
    const { t: type, id, m, a } = message as { t?: unknown; id?: unknown; m?: unknown; a?: unknown }
    if (type !== 'req' || typeof id !== 'number') return
    const args = Array.isArray(a) ? a : []
    try {
      const v = await this.#answer(connection, m, args)
      connection.send({ t: 'res', id, ok: true, v })
    } catch (error) {
      connection.send({ t: 'res', id, ok: false, e: serializeError(error) })
      return
    }
    // The page disconnected while its file was opening. Its new edit session must end, or the file would stay locked.
    if (!this.connections.has(connection)) return this.#endSessionsOf(connection)
    if (m === 'files.subscribe' || (m === 'files.open' && (args[1] as OpenOptions | undefined)?.subscribe)) {
      connection.releaseHeldChanges(String(args[0]))
    } else if (m === 'store.shutdown') {
      for (const each of this.connections) each.end()
      this.options.onShutdown?.()
    }
  }

  async #answer(connection: Connection, m: unknown, args: unknown[]): Promise<unknown> {
    if (typeof m !== 'string' || !isKnownMethod(m)) throw unknownMethod(m)
    if (!roleMayCall(connection.role, m)) {
      throw new StoreError('forbidden', `${connection.role} may not call ${m}`)
    }
    // a file key becomes the name of a folder, so anything else is rejected
    if (m.startsWith('files.') && !METHODS_WITHOUT_FILE_KEY.has(m) && !isFileKey(args[0])) {
      throw new StoreError('not-found', t('No such file'))
    }
    if (this.options.session && SESSION_METHODS.has(m)) await waitForSignIn(this.options.session)
    return this.#dispatch(connection, m, args)
  }

  async #dispatch(connection: Connection, m: string, args: unknown[]): Promise<unknown> {
    const { files } = connection.api
    const [first, second] = args
    switch (m) {
      case 'files.open': {
        const options = (second as OpenOptions | undefined) ?? { mode: 'view' }
        const { ahead } = options
        const send = (bytes: Uint8Array) =>
          connection.send({ t: 'evt', topic: 'file.snapshot', d: { ahead, bytes } })
        const opened = await files.open(first as string, { ...options, onDeflated: ahead ? send : undefined })
        if (options.subscribe) await connection.subscribe(first as string, opened.headSeq)
        return { ...opened, journal: packJournal(opened.journal) }
      }
      case 'files.subscribe':
        return connection.subscribe(first as string, Number(second) || 0)
      case 'files.unsubscribe':
        connection.unsubscribe(first as string)
        return undefined
      case 'files.close':
        await files.close(first as string, second as number)
        return undefined
    }
    const dot = m.indexOf('.')
    const repository = connection.api[m.slice(0, dot) as keyof StoreRepositories] as unknown as
      | Record<string, ((...args: unknown[]) => unknown) | undefined>
      | undefined
    const method = repository?.[m.slice(dot + 1)]
    if (typeof method !== 'function') throw unknownMethod(m)
    return method.apply(repository, args)
  }
}

const unknownMethod = (m: unknown) => new StoreError('invalid', `unknown method ${m}`)

async function waitForSignIn(gate: SessionGate): Promise<void> {
  if (gate.isSignedIn()) return
  let timer: ReturnType<typeof setTimeout> | undefined
  const patience = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, gate.waitMs ?? SESSION_WAIT_MS)
  })
  await Promise.race([gate.known, patience])
  clearTimeout(timer)
  if (!gate.isSignedIn()) throw new StoreError('forbidden', t('Log in first'))
}
