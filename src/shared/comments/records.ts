// Comments as store, service and pages hand them to each other. Times are ms since the epoch.

/** The person of this computer, in files that no server has. No account has this id. */
export const LOCAL_ID = 'local'
export const COMMENT_ID = /^[A-Za-z0-9_-]{6,64}$/

export interface CommentUser {
  /** An account's id; the address of a member who has no account yet; or `LOCAL_ID`. */
  id: string
  name: string
  email: string | null
  picture: string | null
}

export interface CommentAnchor {
  pageId: string
  /** On the page. */
  x: number
  y: number
  /** The top-level layer that the pin goes along with. */
  nodeId: string | null
  /** From that layer's position. */
  offset: { x: number; y: number } | null
  /** Where in the motion's time, for a comment made there. */
  timeMs?: number
}

export type InlineStyle = 'b' | 'i' | 's'
export const STYLES: ReadonlySet<string> = new Set<InlineStyle>(['b', 'i', 's'])

export interface TextSegment {
  t: string
  styles?: InlineStyle[]
  link?: string
}
export interface MentionSegment {
  t: string
  user_id: string
}
export type InlineSegment = TextSegment | MentionSegment
export interface ListSegment {
  styles: ['ol'] | ['ul']
  children: { children: InlineSegment[] }[]
}
export type MessageSegment = InlineSegment | ListSegment

export const isListSegment = (segment: MessageSegment): segment is ListSegment => 'children' in segment
export const isMentionSegment = (segment: MessageSegment): segment is MentionSegment => 'user_id' in segment

export interface CommentReaction {
  emoji: string
  /** In the order in which they reacted. */
  users: CommentUser[]
  createdAt: number
}

export interface CommentAttachment {
  id: string
  name: string
  mime: string
  size: number
  sha1: string
  width: number
  height: number
  /** The blob with a video's still picture. */
  thumb?: string
  lastModified?: number
}

export interface Comment {
  id: string
  /** The id of the thread's first comment. */
  threadId: string
  parentId: string | null
  user: CommentUser
  message: string
  messageMeta?: MessageSegment[]
  mentions: string[]
  createdAt: number
  editedAt: number | null
  reactions: CommentReaction[]
  attachments?: CommentAttachment[]
}

export interface CommentThread {
  id: string
  /** From 1 in each file; 0 until it has one. */
  number: number
  anchor: CommentAnchor
  comments: Comment[]
  resolvedAt: number | null
  resolvedBy: CommentUser | null
  unread: boolean
  /** 0: never, or marked unread. */
  readAt: number
}

export interface CommentsState {
  fileKey: string
  /** The comments live on the server. */
  shared: boolean
  me: CommentUser
  canResolveAny: boolean
  canDeleteAny: boolean
  threads: CommentThread[]
  /** Why the newest comments couldn't be read. */
  error: string | null
}

/** Somebody who can be mentioned. */
export interface Mentionable {
  id: string
  name: string
  email: string | null
}

export interface NewComment {
  message: string
  mentions: string[]
  /** Of a new thread. */
  anchor?: CommentAnchor
  /** Of an answer. */
  threadId?: string
  attachments?: CommentAttachment[]
  messageMeta?: MessageSegment[]
}

/** Who may close and reopen a thread: whoever began it, and whom the file's rights allow all of them. */
export const canResolve = (
  data: Pick<CommentsState, 'canResolveAny' | 'me'>,
  thread: Pick<CommentThread, 'comments'>,
): boolean => data.canResolveAny || thread.comments[0]?.user.id === data.me.id
