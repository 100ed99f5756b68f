import { crc32 } from '../container/crc32.ts'

// The room's socket, /files/{key}/ws?token&pass. Numbers are big-endian.

/** The socket on which an account hears what is new, wherever it is; its token comes as `token`. */
export const INBOX_PATH = '/notifications/ws'

/** Rooms turn away whoever speaks another one. */
export const PROTOCOL_VERSION = 2
export const HEARTBEAT_TEXT = 'ping'
export const HEARTBEAT_REPLY = 'pong'

/** Times of the connection, in ms. */
export const ROOM_TIMES = {
  /** The hello must come within this. */
  hello: 10_000,
  heartbeat: 15_000,
  deadAfter: 45_000,
  /** After a change the room may be silent this long until it is asked whether it is there, and this long from then on. */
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
/** Frames past the snapshot that make a new one due. */
export const COMPACT_EVERY = 500

export const CLOSE = {
  /** The link is removed, the copy stays as a local file. */
  unshared: 4001,
  /** A newer session of the same copy took over. */
  replaced: 4002,
  /** `since` lies below the kept frames, or above the head. */
  tooOld: 4003,
  full: 4004,
  moving: 4005,
  /** The client asks for the file again and comes back as what it now may. */
  access: 4006,
} as const

export type RoomRole = 'owner' | 'editor' | 'viewer'

export interface RoomPolicy {
  cursorChat: boolean
  audio: boolean
}

/** A server through which audio calls reach other networks, as browsers take it. */
export interface IceServer {
  urls: string | string[]
  username?: string
  credential?: string
}

export interface RoomPeer {
  sessionID: number
  client: string
  userId: string
  /** Empty for a guest. */
  name: string
  color: string
  role: RoomRole
  presence?: unknown
}

/** Whether somebody has the file open. Computers also keep files in step that nobody looks at. */
export const isLooking = ({ presence }: RoomPeer): boolean => presence != null

/** What is written on a file, for everybody who has it. */
export interface FileLabel {
  name: string
  /** Null where it doesn't lie in Trash. */
  trashedAt: number | null
  /** Of a branch whose main file lies there. */
  mainTrashedAt?: number
}

/** The same as rooms say it. */
export interface RoomLabel extends FileLabel {
  viewersCanCopy: boolean
  /** Whether this person is here by more than the file's link. */
  invited: boolean
}

/** What an outside program asks of a file. Editors that say `render` in their hello compute it. */
export interface RestJob {
  kind: 'file' | 'nodes' | 'images' | 'discovery_text' | 'variables_local' | 'variables_post'
  params?: Record<string, unknown>
  /** A saved version in place of the file as it is now. */
  version?: string
  /** Of "variables_post". */
  body?: Record<string, unknown>
}

/** One part of the answer to a job; its bytes were sent before. */
export interface RestPart {
  name: string
  sha1: string
  size: number
  contentType: string
}

export type ToRoom =
  | {
      t: 'hello'
      /** The last frame this copy holds. */
      since: number
      v: number
      client: string
      beat?: number
      render?: true
      helper?: true
      /** 24 characters, kept with the copy's link: a newer session of a copy replaces its older ones. */
      copy?: string
      /** SHA-1 of the schema this client writes. It stores the schema first: others read it to convert the frames. */
      schema?: string
    }
  | { t: 'presence'; data: unknown }
  | { t: 'signal'; to: number; data: unknown }
  | { t: 'rest-job-done'; id: string; parts: RestPart[] }
  /** `err` begins with a status: "404 Version not found". */
  | { t: 'rest-job-failed'; id: string; err: string }

export type FromRoom =
  | {
      t: 'welcome'
      sessionID: number
      role: RoomRole
      limited?: 'editors'
      /** Only the file's prototype is for them. */
      prototypeOnly?: true
      /** Whether they may copy and export the file. */
      canExport: boolean
      label: RoomLabel
      cursorHidden?: boolean
      peers: RoomPeer[]
      /**
       * Of the frame that the hello named: a service that was restored from a backup has others under the same numbers.
       * Missing where it isn't kept any more.
       */
      last?: string
      snapshotSeq: number
      /** The service lacks all of the file's content, though this copy's had arrived: it was restored from a backup. */
      isEmpty?: true
      policy?: RoomPolicy
      /** The one that was named in the hello: frames were written under it until the room says otherwise. */
      schema?: string
      ice?: IceServer[]
    }
  /** The frames that follow were written under this schema. */
  | { t: 'schema'; sha1: string }
  | { t: 'ready' }
  | { t: 'policy'; policy: RoomPolicy }
  /** The file was renamed, thrown away or restored. */
  | { t: 'label'; label: RoomLabel }
  | { t: 'cursor'; why: 'observed' | 'left' }
  | { t: 'peer-joined'; peer: RoomPeer }
  | { t: 'peer-left'; sessionID: number }
  | { t: 'presence'; sessionID: number; data: unknown }
  | { t: 'signal'; from: number; data: unknown }
  | { t: 'notice'; kind: 'access-request' | 'access-granted' | 'access-denied'; name: string }
  /** A request to edit was answered, for those who could answer it, too. */
  | { t: 'requests' }
  /** Somebody asked for the branch's review, answered it or closed it. */
  | { t: 'review' }
  /** A picture came: changes that show it may have come before it. */
  | { t: 'image'; sha1: string }
  /** Somebody wrote, changed or read comments. */
  | { t: 'comments' }
  /** The same for links on layers, and for the code of components. */
  | { t: 'dev-resources' | 'code-connect' }
  | { t: 'rest-job'; id: string; job: RestJob }
  | {
      t: 'mp-signal'
      /** Links say "service-too-old" themselves. */
      name: 'too-many-connections' | 'client-too-old' | 'service-too-old' | 'invalid-permissions'
      /** The room's protocol, to whoever speaks another one. Missing from the first. */
      v?: number
    }
  | { t: 'error'; code: string; message: string; gate?: unknown }

const CHANGES_UP = 1
const CHANGES_DOWN = 2
/** Type and batch. */
export const CHANGES_UP_HEADER = 5
/** Type, seq, session and batch. */
export const CHANGES_DOWN_HEADER = 13

const MARKED = 65_536
/** Tells a frame from any other that had its number. The beginning of a large one is enough. */
export const frameMark = ({ sessionID, batch, message }: Omit<ChangeDown, 'seq'>): string =>
  `${sessionID}.${batch}.${message.length}.${crc32(message.subarray(0, MARKED))}`

export interface ChangeUp {
  /** The sender's own number of the change; its parts share it. */
  batch: number
  message: Uint8Array
}

export interface ChangeDown extends ChangeUp {
  seq: number
  sessionID: number
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export function encodeChangeUp({ batch, message }: ChangeUp): Uint8Array {
  const frame = new Uint8Array(CHANGES_UP_HEADER + message.length)
  frame[0] = CHANGES_UP
  viewOf(frame).setUint32(1, batch)
  frame.set(message, CHANGES_UP_HEADER)
  return frame
}

/** Null for what isn't such a frame. The message is a view into it. */
export function decodeChangeUp(frame: Uint8Array): ChangeUp | null {
  if (frame.length < CHANGES_UP_HEADER || frame[0] !== CHANGES_UP) return null
  return { batch: viewOf(frame).getUint32(1), message: frame.subarray(CHANGES_UP_HEADER) }
}

export function encodeChangeDown({ seq, sessionID, batch, message }: ChangeDown): Uint8Array {
  const frame = new Uint8Array(CHANGES_DOWN_HEADER + message.length)
  const view = viewOf(frame)
  frame[0] = CHANGES_DOWN
  view.setUint32(1, seq)
  view.setUint32(5, sessionID)
  view.setUint32(9, batch)
  frame.set(message, CHANGES_DOWN_HEADER)
  return frame
}

/** Null for what isn't such a frame. The message is a view into it. */
export function decodeChangeDown(frame: Uint8Array): ChangeDown | null {
  if (frame.length < CHANGES_DOWN_HEADER || frame[0] !== CHANGES_DOWN) return null
  const view = viewOf(frame)
  return {
    seq: view.getUint32(1),
    sessionID: view.getUint32(5),
    batch: view.getUint32(9),
    message: frame.subarray(CHANGES_DOWN_HEADER),
  }
}

/** A list of frames as one answer: each behind its length. */
export function packFrames(frames: Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(frames.reduce((sum, frame) => sum + 4 + frame.length, 0))
  const view = viewOf(bytes)
  let at = 0
  for (const frame of frames) {
    view.setUint32(at, frame.length)
    bytes.set(frame, at + 4)
    at += 4 + frame.length
  }
  return bytes
}

/** The changes of such a list. What isn't a change is skipped, and a list that was cut short ends before the cut. */
export function unpackFrames(bytes: Uint8Array): ChangeDown[] {
  const view = viewOf(bytes)
  const changes: ChangeDown[] = []
  for (let at = 0; at + 4 <= bytes.length; ) {
    const end = at + 4 + view.getUint32(at)
    if (end > bytes.length) break
    const change = decodeChangeDown(bytes.subarray(at + 4, end))
    if (change) changes.push(change)
    at = end
  }
  return changes
}
