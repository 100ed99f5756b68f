import type { SerializedError } from './errors.ts'
import type { EventOf, RepositoryName, StoreRole } from './families.ts'
import type { SessionEvent } from './multiplayer.ts'
import type { UploadEvent } from './transfers.ts'

/** The store's first message on every connection. */
export interface StoreHello {
  t: 'hello'
  role: StoreRole
  /** Which start of the store this is: a client that sees a new hello synchronises again. */
  generation: number
}

export interface StoreRequest {
  t: 'req'
  id: number
  /** Repository and method joined by a dot. */
  m: string
  a: unknown[]
}

export type StoreResponse =
  { t: 'res'; id: number; ok: true; v?: unknown } | { t: 'res'; id: number; ok: false; e: SerializedError }

export interface StoreEvent {
  t: 'evt'
  topic: StoreTopic
  d: unknown
}

/** What families tell has their names, but for these. */
const TOPICS = { libraries: 'library', orgs: 'org', devMode: 'devmode' } as const

/** `file.changes` reaches the file's subscribers, `file.snapshot` its opener, every other topic each connection. */
export type StoreTopic =
  | Exclude<RepositoryName, keyof typeof TOPICS>
  | (typeof TOPICS)[keyof typeof TOPICS]
  | 'file.changes'
  | 'file.snapshot'
  | 'session'
  | 'uploads'
  | 'fonts'

type TopicOf<N extends RepositoryName> = N extends keyof typeof TOPICS ? (typeof TOPICS)[N] : N

/** What services of the store tell. */
export type ServiceEvent =
  | {
      [N in RepositoryName]: [EventOf<N>] extends [never] ? never : { topic: TopicOf<N>; d: EventOf<N> }
    }[RepositoryName]
  | { topic: 'session'; d: SessionEvent }
  | { topic: 'uploads'; d: UploadEvent }
  /** An organisation's shared fonts are others; after a break, those of any may be. */
  | { topic: 'fonts'; d: { orgId?: string; version?: string } }

export const topicOf = (name: RepositoryName): StoreTopic =>
  name in TOPICS ? TOPICS[name as keyof typeof TOPICS] : (name as StoreTopic)

export interface StoreInit {
  type: 'init'
  workspaceDir: string
  userDataDir: string
  /** The store script's path: its worker thread starts from the same script. */
  entry: string
  generation: number
  deviceOrdinal?: number
  teamName?: string
  seedFigs?: string[]
  /** Refuse to open or create documents until somebody is signed in. */
  requireSession: boolean
  locale: string
}

/** What the store process tells the main process. */
export type StoreChildMessage =
  { type: 'ready'; wid: string; generation: number } | { type: 'error'; message: string; code?: string }

/** A page asks its bridge script for the newest port with the first and is answered with the second. */
export const STORE_PORT_WANTED = 'quorix:store-port-wanted'
export const STORE_PORT_MESSAGE = 'quorix:store-port'
