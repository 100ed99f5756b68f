import type { SerializedError } from './errors.ts'
import type { EventOf, RepositoryName, StoreRole } from './families.ts'
import type { SessionEvent } from './multiplayer.ts'
import type { UploadEvent } from './transfers.ts'

/** The first message that the store sends on every connection. */
export interface StoreHello {
  t: 'hello'
  role: StoreRole
  /** How often the store has been started. A client that receives a new hello message restores its sessions. */
  generation: number
}

export interface StoreRequest {
  t: 'req'
  id: number
  /** The repository and the method, for example "files.open". */
  m: string
  /** The arguments of the method. */
  a: unknown[]
}

export type StoreResponse =
  { t: 'res'; id: number; ok: true; v?: unknown } | { t: 'res'; id: number; ok: false; e: SerializedError }

export interface StoreEvent {
  t: 'evt'
  topic: StoreTopic
  d: unknown
}

/** The topics of repositories whose events aren't sent under the repository's own name. */
const TOPICS = { libraries: 'library', orgs: 'org', devMode: 'devmode' } as const

/**
 * What an event is about. `file.changes` is sent to the subscribers of a file, `file.snapshot` to the client that opens
 * it, and all others to every connection.
 */
export type StoreTopic =
  | Exclude<RepositoryName, keyof typeof TOPICS>
  | (typeof TOPICS)[keyof typeof TOPICS]
  | 'file.changes'
  | 'file.snapshot'
  | 'session'
  | 'uploads'
  | 'fonts'

type TopicOf<N extends RepositoryName> = N extends keyof typeof TOPICS ? (typeof TOPICS)[N] : N

/** Events that the store's services send. */
export type ServiceEvent =
  | {
      [N in RepositoryName]: [EventOf<N>] extends [never] ? never : { topic: TopicOf<N>; d: EventOf<N> }
    }[RepositoryName]
  | { topic: 'session'; d: SessionEvent }
  | { topic: 'uploads'; d: UploadEvent }
  /**
   * Sent when an organisation's shared fonts have changed. `orgId` is missing after an interrupted connection, because
   * the fonts of any organisation may have changed during the interruption.
   */
  | { topic: 'fonts'; d: { orgId?: string; version?: string } }

export const topicOf = (name: RepositoryName): StoreTopic =>
  name in TOPICS ? TOPICS[name as keyof typeof TOPICS] : (name as StoreTopic)

export interface StoreInit {
  type: 'init'
  workspaceDir: string
  userDataDir: string
  /** The path of the script that runs the store. The store's worker thread is started from the same script. */
  entry: string
  generation: number
  deviceOrdinal?: number
  teamName?: string
  seedFigs?: string[]
  /** Whether documents can only be opened or created after the user has logged in. */
  requireSession: boolean
  locale: string
}

/** Messages that the store process sends to the main process. */
export type StoreChildMessage =
  { type: 'ready'; wid: string; generation: number } | { type: 'error'; message: string; code?: string }

/**
 * Messages between a page and its bridge script (`src/renderer/bridge`). The page sends the first one to request a
 * connection to the store. The script responds with the second one.
 */
export const STORE_PORT_WANTED = 'quorix:store-port-wanted'
export const STORE_PORT_MESSAGE = 'quorix:store-port'
