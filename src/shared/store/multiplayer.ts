import type {
  EditRequest,
  FileInfo,
  FileMember,
  FileReport,
  SharedFile,
  TeamPerson,
} from '../cloud/records.ts'
import type { FromRoom, IceServer, RoomPeer, RoomPolicy, RoomRole } from '../cloud/room.ts'
import type { Answer, Body } from '../cloud/routes.ts'
import type { OpenIntent } from '../shared-link.ts'
import type { RestAnswerGiven, RestJobRequest } from './rest.ts'
import type { UploadRecord } from './transfers.ts'

/** Why an organisation's access rules don't let the user open a file. */
export interface AccessRejection {
  code: string
  gate?: unknown
}

/** The state of a file that can be shared with other people. */
export interface SharedFileState {
  shared: boolean
  key: string | null
  role: RoomRole | null
  /** Set if the file already has the maximum number of editors, so this user can only view it. */
  limited?: 'editors'
  /** Set if too many cursors are already shown in the file. Other users then don't see this user's cursor. */
  cursorHidden?: true
  /** Whether the user may only view the file's prototype, according to the service's last response. */
  prototypeOnly?: boolean
  /** Whether the user may copy and export the file, according to the service's last response. */
  canExport?: boolean
  /** Set if the file is in the trash. Users who have it open can continue. */
  trashed?: true
  /** Set if the file is a branch whose main file is in the trash. */
  mainTrashed?: true
  connection: 'offline' | 'connecting' | 'live'
  peers: RoomPeer[]
  /** The number of this client in the live session, or null if there is no connection. */
  me: number | null
  policy: RoomPolicy | null
  ice: IceServer[]
  blocked: AccessRejection | null
  /** How many people have asked to be allowed to edit, as far as this device knows. */
  requests: number
  /** Whether the link's password was changed and the user has to enter the new one. */
  locked: boolean
  /**
   * Set if `locked` has another reason: the user was removed from the file, and can only continue by using its link.
   */
  uninvited?: true
  /** When changes made offline last overwrote changes of other people, in milliseconds since 1970. */
  wroteOverAt?: number
  unacked: { since: number | null; lastAckAt: number } | null
  /** Set while images from this device are being uploaded. Changes are sent without waiting for them. */
  sendsImages?: true
}

/**
 * Whether the user only has permission to view the file. False for editors who can't edit at the moment because there
 * are too many.
 */
export const hasViewerRole = ({ role, limited }: SharedFileState): boolean => role === 'viewer' && !limited

/** The progress of downloading a shared file. */
export type DownloadState =
  { received: number; total: number | null; reading?: true } | { done: true } | { error: string }

export type ReplacementReason = 'too-old' | 'parted' | 'read-only' | 'too-large'

/** An event about a shared file. */
export interface MultiplayerEvent {
  fileKey: string
  state: SharedFileState
  message?: FromRoom
  /**
   * Set if only the cursors and similar information about other people changed. Pages in which other files are open
   * don't receive such events.
   */
  isPresence?: true
  opening?: DownloadState
  /** The key of the file that replaces this one. */
  replacedBy?: string
  replacedWhy?: ReplacementReason
  /** Set if the file isn't available at the service any more. */
  isOver?: true
  /**
   * Set if another program has requested the file through the REST API. It has to be opened in an editor, which then
   * responds.
   */
  restWanted?: true
  /** A request of another program which an open editor has to handle. */
  restJob?: RestJobRequest
}

export interface SignedInSession {
  server: string
  token: string
  userId?: string
  /** Set for users without an account, who have opened a link. */
  isGuest?: true
}
/**
 * A session that ended although the user didn't log out. `userId` is missing if it isn't known whose session it was.
 */
export interface EndedSession {
  userId?: string
  /** Whether the account was deleted, so the user can't log in again. */
  isDeleted?: boolean
}
/** Sent when the session ended without the user's request. */
export interface SessionEvent {
  reason?: string
}

/** Changes to what people can do with a file's link. */
export type LinkPatch = Body<'PATCH /files/:key/link'>

/** Requests for sharing files and working on them together. */
export interface MultiplayerRepository {
  /** Sets the session of the signed-in user. Null means that the user has logged out. */
  setSession(session: SignedInSession | EndedSession | null): Promise<{ signedIn: boolean }>
  /**
   * Returns the ids of all accounts that have files on this device. Files that can't be opened any more don't count.
   */
  owners(): Promise<string[]>
  status(): Promise<{ signedIn: boolean }>
  fileState(fileKey: string): Promise<SharedFileState>
  /** Uploads a file so that it can be shared. Does nothing if the service already has it. */
  share(fileKey: string, content: { snapshot: Uint8Array; headSeq: number }): Promise<SharedFileState>
  /** Lists the files that other people have shared with the user. */
  listRemote(): Promise<SharedFile[]>
  /**
   * Opens a shared file and creates a local copy of it.
   * - With `early`, the method returns before the copy is complete.
   * - With `fresh`, an existing copy is updated to the service's latest document, unless it has unsent changes. That
   *   document also contains the shapes of texts whose fonts are missing on this device.
   */
  openShared(
    key: string,
    password?: string,
    intent?: OpenIntent,
    options?: { early?: boolean; fresh?: boolean },
  ): Promise<{ fileKey: string }>
  /**
   * Returns what the page should show first after opening the file, for example a certain layer. Each request can only
   * be taken once; after that, the method returns null.
   */
  takeOpenIntent(fileKey: string): Promise<OpenIntent | null>
  unlockFile(fileKey: string, password?: string): Promise<SharedFileState>
  setLinkPassword(fileKey: string, password: string | null): Promise<void>
  transferOwnership(fileKey: string, email: string): Promise<FileMember[]>
  signal(fileKey: string, to: number, data: unknown): Promise<unknown>
  presence(fileKey: string, data: unknown): Promise<unknown>
  members(fileKey: string): Promise<FileMember[]>
  /** Lists the members of a file, including those who can access it through its team. */
  people(fileKey: string): Promise<FileMember[]>
  fileInfo(fileKey: string): Promise<FileInfo>
  setViewersCanCopy(fileKey: string, isAllowed: boolean): Promise<FileInfo>
  requestEdit(fileKey: string): Promise<void>
  requests(fileKey: string): Promise<EditRequest[]>
  answerRequest(fileKey: string, userId: string, approve: boolean): Promise<EditRequest[]>
  setLinkAccess(fileKey: string, linkAccess: FileInfo['linkAccess']): Promise<FileInfo>
  updateLink(fileKey: string, patch: LinkPatch): Promise<FileInfo>
  invite(fileKey: string, email: string, role: 'viewer' | 'editor'): Promise<FileMember[]>
  removeMember(fileKey: string, email: string): Promise<FileMember[]>
  /** Lists the people who can access the file through its team, and whether they were excluded from it. */
  exclusions(fileKey: string): Promise<TeamPerson[]>
  exclude(fileKey: string, userId: string): Promise<TeamPerson[]>
  include(fileKey: string, userId: string): Promise<TeamPerson[]>
  /** Returns null if the service doesn't have the file. */
  fileReport(fileKey: string): Promise<FileReport | null>
  fileActivity(
    fileKey: string,
    query?: { cursor?: number; limit?: number; kinds?: readonly string[] },
  ): Promise<Answer<'GET /files/:key/activity'> | null>
  uploads(): Promise<UploadRecord[]>
  retryUpload(id: string): Promise<void>
  cancelUpload(id: string): Promise<void>
  /**
   * Tells the service that this editor can handle requests of other programs for the file, or no longer can. Returns
   * the token that identifies the editor.
   */
  restRender(
    fileKey: string,
    on: boolean,
    options?: { helper?: boolean },
    token?: string,
  ): Promise<string | null>
  restAnswer(fileKey: string, id: string, answer: RestAnswerGiven): Promise<void>
}
