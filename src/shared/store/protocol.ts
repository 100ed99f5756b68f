import type { SerializedError } from './errors.ts'
import type { StoreRole } from './methods.ts'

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

/** `file.changes` reaches the file's subscribers, `file.snapshot` its opener, every other topic each connection. */
export type StoreTopic =
  | 'workspace'
  | 'library'
  | 'file.changes'
  | 'file.snapshot'
  | 'multiplayer'
  | 'session'
  | 'uploads'
  | 'blobs'
  | 'comments'
  | 'notifications'
  | 'cloud'
  | 'org'
  | 'branches'
  | 'fonts'
  | 'plugins'
  | 'devmode'
  | 'brands'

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
