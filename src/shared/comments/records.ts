// Records of comments, as exchanged between the store, the service and pages. Times are in ms since 1970.

/** Id of the user on this device, in files that aren't shared. No account has this id. */
export const LOCAL_ID = 'local'
export const COMMENT_ID = /^[A-Za-z0-9_-]{6,64}$/

export interface CommentUser {
  /** Id of an account, email address of a member without an account, or `LOCAL_ID`. */
  id: string
  name: string
  email: string | null
  picture: string | null
}

export interface CommentAnchor {
  pageId: string
  /** Position of the comment's pin on the page. */
  x: number
  y: number
  /** The top-level layer with which the comment's pin moves, or null if there is none. */
  nodeId: string | null
  /** Position of the pin relative to the layer `nodeId`. */
  offset: { x: number; y: number } | null
  /** Time in the animation at which the comment was made, for comments on motion. */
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
  /** The users who reacted, in the order of their reactions. */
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
  /** Id of the blob with a video's preview image. */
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
  /** Number of the thread in its file, starting at 1. It is 0 until the thread has been given a number. */
  number: number
  anchor: CommentAnchor
  comments: Comment[]
  resolvedAt: number | null
  resolvedBy: CommentUser | null
  unread: boolean
  /** When the user last read the thread. 0 if never, or if the user marked it as unread. */
  readAt: number
}

export interface CommentsState {
  fileKey: string
  /** Whether the comments are stored on the server. */
  shared: boolean
  me: CommentUser
  canResolveAny: boolean
  canDeleteAny: boolean
  threads: CommentThread[]
  /** Error message if the newest comments couldn't be loaded. */
  error: string | null
}

export interface Mentionable {
  id: string
  name: string
  email: string | null
}

export interface NewComment {
  message: string
  mentions: string[]
  /** Position of the comment, if it starts a new thread. */
  anchor?: CommentAnchor
  /** The thread, if the comment is a reply. */
  threadId?: string
  attachments?: CommentAttachment[]
  messageMeta?: MessageSegment[]
}

/**
 * Whether the user may resolve and reopen a thread. This is allowed for the author of its first comment, and for people
 * who may resolve any thread in the file.
 */
export const canResolve = (
  data: Pick<CommentsState, 'canResolveAny' | 'me'>,
  thread: Pick<CommentThread, 'comments'>,
): boolean => data.canResolveAny || thread.comments[0]?.user.id === data.me.id
