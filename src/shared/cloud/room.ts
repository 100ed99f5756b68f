import { crc32 } from '../container/crc32.ts'

// Protocol of the WebSocket /files/{key}/ws?token&pass. It connects clients with a room, which is the live session of a
// file. Numbers in binary frames are big-endian.

/**
 * Path of the WebSocket on which an account receives notifications, whatever files are open. The session
 * token is in the parameter `token`.
 */
export const INBOX_PATH = '/notifications/ws'

/**
 * Version of this protocol and of the rules for merging changes. Rooms refuse clients that use another version, so
 * increase it only if clients of both versions can't work in the same file.
 */
export const PROTOCOL_VERSION = 2
export const HEARTBEAT_TEXT = 'ping'
export const HEARTBEAT_REPLY = 'pong'

/** Timeouts and intervals of the connection to a room, in ms. */
export const ROOM_TIMES = {
  /** Time within which a client must send "hello", its first message. */
  hello: 10_000,
  heartbeat: 15_000,
  deadAfter: 45_000,
  /**
   * If a client has sent a change and receives nothing for `ask` ms, it sends a heartbeat. If it receives nothing for
   * another `answer` ms, it closes the connection.
   */
  ask: 3_000,
  answer: 4_000,
  ack: 15_000,
  ackPerMb: 5_000,
  fullRetry: 30_000,
  movingRetry: 1_000,
  quietCompact: 60_000,
  quietCompactEvery: 600_000,
  savepointEvery: 300_000,
} as const
/** After this many changes since the last snapshot of the file, a client uploads a new snapshot. */
export const COMPACT_EVERY = 500

export const CLOSE = {
  /**
   * The user has no access to the shared file any more. The link to the room is removed, and the copy on the
   * device becomes a local file.
   */
  unshared: 4001,
  /** A newer connection for the same local copy replaced this one. */
  replaced: 4002,
  /**
   * The room can't send the changes that the client is missing. The client's last change (`since` in its hello) is
   * older than all changes that the room keeps, or newer than the room's last change.
   */
  tooOld: 4003,
  full: 4004,
  moving: 4005,
  /**
   * The user's rights have changed. The client requests the file again and reconnects with the new rights.
   */
  access: 4006,
} as const

export type RoomRole = 'owner' | 'editor' | 'viewer'

export interface RoomPolicy {
  cursorChat: boolean
  audio: boolean
}

/** A server that relays audio calls between networks, in the format that browsers expect. */
export interface IceServer {
  urls: string | string[]
  username?: string
  credential?: string
}

export interface RoomPeer {
  sessionID: number
  client: string
  userId: string
  /** Name of the user, empty for a guest. */
  name: string
  color: string
  role: RoomRole
  presence?: unknown
}

/**
 * Whether a peer has the file open. Peers without presence are devices that only synchronise the file in the
 * background.
 */
export const hasFileOpen = ({ presence }: RoomPeer): boolean => presence != null

/** A file's name and whether it is in the trash. Both are the same for all users of the file. */
export interface FileLabel {
  name: string
  /** When the file was moved to the trash, or null if it isn't there. */
  trashedAt: number | null
  /** For a branch: when its main file was moved to the trash, if it is there. */
  mainTrashedAt?: number
}

/** A file's label as the room sends it to one user, together with the sharing settings that concern this user. */
export interface RoomLabel extends FileLabel {
  viewersCanCopy: boolean
  /** Whether the user has access to the file as a member or through a team, not only by its link. */
  invited: boolean
}

/**
 * A request of an external program about a file. Clients that set `render` in their hello compute the
 * response.
 */
export interface RestJob {
  kind: 'file' | 'nodes' | 'images' | 'discovery_text' | 'variables_local' | 'variables_post'
  params?: Record<string, unknown>
  /** Id of a saved version to read instead of the current document. */
  version?: string
  /** For "variables_post": the variables to change. */
  body?: Record<string, unknown>
}

/** One part of the response to a job. Its bytes were uploaded before. */
export interface RestPart {
  name: string
  sha1: string
  size: number
  contentType: string
}

export type ToRoom =
  | {
      t: 'hello'
      /** Number of the last change that the client's local copy of the file contains. */
      since: number
      v: number
      client: string
      beat?: number
      render?: true
      helper?: true
      /**
       * Random id of the client's local copy of the file, with 24 characters. If the same copy connects again, the room
       * closes the older connection.
       */
      copy?: string
      /**
       * SHA-1 of the schema in which this client encodes changes. The client must upload the schema first,
       * because others need it to convert the changes.
       */
      schema?: string
    }
  | { t: 'presence'; data: unknown }
  | { t: 'signal'; to: number; data: unknown }
  | { t: 'rest-job-done'; id: string; parts: RestPart[] }
  /** `err` begins with an HTTP status: "404 Version not found". */
  | { t: 'rest-job-failed'; id: string; err: string }

export type FromRoom =
  | {
      t: 'welcome'
      sessionID: number
      role: RoomRole
      limited?: 'editors'
      /** Whether the user may only play the file's prototype. */
      prototypeOnly?: true
      /** Whether the user may copy and export the file. */
      canExport: boolean
      label: RoomLabel
      cursorHidden?: boolean
      peers: RoomPeer[]
      /**
       * Fingerprint of the change with the number `since` in the client's hello, from `frameFingerprint`. If the client
       * has a different fingerprint for this number, the service was restored from a backup and has other changes under
       * the same numbers. Missing if the room no longer keeps the change.
       */
      last?: string
      snapshotSeq: number
      /**
       * Set if the service has no content for the file, although the client has uploaded it before. This happens after
       * the service was restored from a backup.
       */
      isEmpty?: true
      policy?: RoomPolicy
      /**
       * The schema that the client named in its hello. The room's changes are encoded in it until a `schema` message
       * names another one.
       */
      schema?: string
      ice?: IceServer[]
    }
  /** The changes after this message are encoded in the schema with this hash. */
  | { t: 'schema'; sha1: string }
  | { t: 'ready' }
  | { t: 'policy'; policy: RoomPolicy }
  /** The file was renamed, moved to the trash or restored. */
  | { t: 'label'; label: RoomLabel }
  | { t: 'cursor'; why: 'observed' | 'left' }
  | { t: 'peer-joined'; peer: RoomPeer }
  | { t: 'peer-left'; sessionID: number }
  | { t: 'presence'; sessionID: number; data: unknown }
  | { t: 'signal'; from: number; data: unknown }
  | { t: 'notice'; kind: 'access-request' | 'access-granted' | 'access-denied'; name: string }
  /**
   * A request for permission to edit the file was approved or declined. Also sent to the people who could have decided
   * about it.
   */
  | { t: 'requests' }
  /** A user requested, answered or closed a review of the branch. */
  | { t: 'review' }
  /** An image was uploaded. Changes that use it may have arrived earlier. */
  | { t: 'image'; sha1: string }
  /** A user wrote, changed or read comments. */
  | { t: 'comments' }
  /** The links on layers ("dev-resources") or the code assigned to components ("code-connect") have changed. */
  | { t: 'dev-resources' | 'code-connect' }
  | { t: 'rest-job'; id: string; job: RestJob }
  | {
      t: 'mp-signal'
      /** The room never sends "service-too-old": the client sets it when the room has an older protocol. */
      name: 'too-many-connections' | 'client-too-old' | 'service-too-old' | 'invalid-permissions'
      /**
       * The room's protocol version, for clients that use another one. Rooms with version 1 don't send it.
       */
      v?: number
    }
  | { t: 'error'; code: string; message: string; gate?: unknown }

const CHANGES_UP = 1
const CHANGES_DOWN = 2
/** Header length of a change sent to the room: type (1 byte) and batch (4 bytes). */
export const CHANGES_UP_HEADER = 5
/** Header length of a change sent by the room: type (1 byte), seq, session id and batch (4 bytes each). */
export const CHANGES_DOWN_HEADER = 13

const MARKED = 65_536
/**
 * Returns a fingerprint of a change. It shows whether two changes with the same number are really the same. Only the
 * first 64 KB of a large message are included.
 */
export const frameFingerprint = ({ sessionID, batch, message }: Omit<ServerChange, 'seq'>): string =>
  `${sessionID}.${batch}.${message.length}.${crc32(message.subarray(0, MARKED))}`

export interface ClientChange {
  /** The sender's number of the change. All parts of a split change have the same number. */
  batch: number
  message: Uint8Array
}

export interface ServerChange extends ClientChange {
  seq: number
  sessionID: number
}

const dataViewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export function encodeClientChange({ batch, message }: ClientChange): Uint8Array {
  const frame = new Uint8Array(CHANGES_UP_HEADER + message.length)
  frame[0] = CHANGES_UP
  dataViewOf(frame).setUint32(1, batch)
  frame.set(message, CHANGES_UP_HEADER)
  return frame
}

/**
 * Decodes a change sent to the room. Returns null for any other frame. `message` is a view into the frame,
 * not a copy.
 */
export function decodeClientChange(frame: Uint8Array): ClientChange | null {
  if (frame.length < CHANGES_UP_HEADER || frame[0] !== CHANGES_UP) return null
  return { batch: dataViewOf(frame).getUint32(1), message: frame.subarray(CHANGES_UP_HEADER) }
}

export function encodeServerChange({ seq, sessionID, batch, message }: ServerChange): Uint8Array {
  const frame = new Uint8Array(CHANGES_DOWN_HEADER + message.length)
  const view = dataViewOf(frame)
  frame[0] = CHANGES_DOWN
  view.setUint32(1, seq)
  view.setUint32(5, sessionID)
  view.setUint32(9, batch)
  frame.set(message, CHANGES_DOWN_HEADER)
  return frame
}

/**
 * Decodes a change sent by the room. Returns null for any other frame. `message` is a view into the frame,
 * not a copy.
 */
export function decodeServerChange(frame: Uint8Array): ServerChange | null {
  if (frame.length < CHANGES_DOWN_HEADER || frame[0] !== CHANGES_DOWN) return null
  const view = dataViewOf(frame)
  return {
    seq: view.getUint32(1),
    sessionID: view.getUint32(5),
    batch: view.getUint32(9),
    message: frame.subarray(CHANGES_DOWN_HEADER),
  }
}

/** Joins frames into one response body, each preceded by its length. */
export function packChangeFrames(frames: Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(frames.reduce((sum, frame) => sum + 4 + frame.length, 0))
  const view = dataViewOf(bytes)
  let at = 0
  for (const frame of frames) {
    view.setUint32(at, frame.length)
    bytes.set(frame, at + 4)
    at += 4 + frame.length
  }
  return bytes
}

/**
 * Returns the changes in a body from `packChangeFrames`. Other frames are skipped, as is an incomplete frame at the
 * end.
 */
export function unpackChangeFrames(bytes: Uint8Array): ServerChange[] {
  const view = dataViewOf(bytes)
  const changes: ServerChange[] = []
  for (let at = 0; at + 4 <= bytes.length; ) {
    const end = at + 4 + view.getUint32(at)
    if (end > bytes.length) break
    const change = decodeServerChange(bytes.subarray(at + 4, end))
    if (change) changes.push(change)
    at = end
  }
  return changes
}
