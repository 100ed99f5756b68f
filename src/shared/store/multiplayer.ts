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

/** Why an organisation's rules keep a file closed. */
export interface Block {
  code: string
  gate?: unknown
}

/** How a file's people work together on it. */
export interface Together {
  shared: boolean
  key: string | null
  role: RoomRole | null
  /** The room has as many editors as it takes: this person reads. */
  limited?: 'editors'
  /** The file shows as many pointers as it can, and this person's isn't among them. */
  cursorHidden?: true
  /** Only the file's prototype is for them, by what the room said last. */
  prototypeOnly?: boolean
  /** The same for copying and exporting it. */
  canExport?: boolean
  /** It lies in Trash, and whoever has it open may go on. */
  trashed?: true
  /** A branch whose main file lies there. */
  mainTrashed?: true
  connection: 'offline' | 'connecting' | 'live'
  peers: RoomPeer[]
  /** This copy's number in the room. */
  me: number | null
  policy: RoomPolicy | null
  ice: IceServer[]
  blocked: Block | null
  /** People who ask to edit, as far as anybody looked. */
  requests: number
  /** Waits for the link's new password. */
  locked: boolean
  /** Not because the password changed: they were taken out, and only the link is left to them. */
  uninvited?: true
  /** When changes from a time without a connection last went over what others had done, in ms since the epoch. */
  wroteOverAt?: number
  unacked: { since: number | null; lastAckAt: number } | null
  /** Photos of this copy are on their way to the room. Changes don't wait for them. */
  sendsImages?: true
}

/** Whether this person may look at the file and no more. A full room keeps no editor from naming it or branching off. */
export const onlyViews = ({ role, limited }: Together): boolean => role === 'viewer' && !limited

/** A shared file's way onto this computer. */
export type Opening =
  { received: number; total: number | null; reading?: true } | { done: true } | { error: string }

export type ReplacedWhy = 'too-old' | 'parted' | 'read-only' | 'too-large'

/** News of a file and its room. */
export interface MultiplayerEvent {
  fileKey: string
  state: Together
  message?: FromRoom
  /** Nothing is new but what people do there: pages with other files don't hear of it. */
  isPresence?: true
  opening?: Opening
  /** The file that took this one's place. */
  replacedBy?: string
  replacedWhy?: ReplacedWhy
  /** It can't be had from the cloud any more. */
  isOver?: true
  /** Outside programs ask about the file: something, or this. */
  restWanted?: true
  restJob?: RestJobRequest
}

export interface SessionGiven {
  server: string
  token: string
  userId?: string
  /** Somebody without an account, who came by a link. */
  isGuest?: true
}
/** Nobody is signed in, though nobody logged out: the session of `userId` was lost. Missing where nobody noted whose. */
export interface SessionLost {
  userId?: string
  /** With their account: nobody can log in as them again. */
  isDeleted?: boolean
}
/** The session ended: nobody asked for it here. */
export interface SessionEvent {
  reason?: string
}

/** What a file's link lets people do. */
export type LinkPatch = Body<'PATCH /files/:key/link'>

/** Sharing a file, and working on it together. */
export interface MultiplayerRepository {
  /** Null: whoever was here logged out. */
  setSession(session: SessionGiven | SessionLost | null): Promise<{ signedIn: boolean }>
  /** Whose files are on this computer, by the ids of their accounts. Copies that somebody lost for good don't count. */
  owners(): Promise<string[]>
  status(): Promise<{ signedIn: boolean }>
  fileState(fileKey: string): Promise<Together>
  /** Brings the file to the cloud, where it isn't yet. */
  share(fileKey: string, content: { snapshot: Uint8Array; headSeq: number }): Promise<Together>
  /** What others share with this person. */
  listRemote(): Promise<SharedFile[]>
  /** `early` answers before the copy is made; `fresh` gets what fonts drew elsewhere. */
  openShared(
    key: string,
    password?: string,
    intent?: OpenIntent,
    options?: { early?: boolean; fresh?: boolean },
  ): Promise<{ fileKey: string }>
  /** What the page that opens the file is to show first, once. */
  takeOpenIntent(fileKey: string): Promise<OpenIntent | null>
  unlockFile(fileKey: string, password?: string): Promise<Together>
  setLinkPassword(fileKey: string, password: string | null): Promise<void>
  transferOwnership(fileKey: string, email: string): Promise<FileMember[]>
  signal(fileKey: string, to: number, data: unknown): Promise<unknown>
  presence(fileKey: string, data: unknown): Promise<unknown>
  members(fileKey: string): Promise<FileMember[]>
  /** The same with those who have the file by its team. */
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
  /** People who have the file by its team. */
  exclusions(fileKey: string): Promise<TeamPerson[]>
  exclude(fileKey: string, userId: string): Promise<TeamPerson[]>
  include(fileKey: string, userId: string): Promise<TeamPerson[]>
  /** Null for a file that the server doesn't have. */
  fileReport(fileKey: string): Promise<FileReport | null>
  fileActivity(
    fileKey: string,
    query?: { cursor?: number; limit?: number; kinds?: readonly string[] },
  ): Promise<Answer<'GET /files/:key/activity'> | null>
  uploads(): Promise<UploadRecord[]>
  retryUpload(id: string): Promise<void>
  cancelUpload(id: string): Promise<void>
  /** Offers an editor to outside programs, or takes it back. Answers the editor's own token. */
  restRender(
    fileKey: string,
    on: boolean,
    options?: { helper?: boolean },
    token?: string,
  ): Promise<string | null>
  restAnswer(fileKey: string, id: string, answer: RestAnswerGiven): Promise<void>
}
