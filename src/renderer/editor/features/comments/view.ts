import type {
  CommentAnchor,
  CommentsState,
  CommentThread,
  Mentionable,
  MessageSegment,
  NewComment,
} from '../../../../shared/comments/records.ts'
import { searchKey } from '../../../../shared/store/browse.ts'
import { followKept, keepRecord, keptRecord } from '../../../kept.ts'

export type CommentSort = 'date' | 'recent' | 'unread'
export type CommentNotifications = 'everything' | 'mentions' | 'nothing'
export type CommentFilter = 'showResolved' | 'onlyMine' | 'onlyPage'

export interface CommentPrefs extends Record<CommentFilter, boolean> {
  sort: CommentSort
  notifications: CommentNotifications
}

/** What was written, as the composer gave it. */
export type Written = Pick<NewComment, 'message' | 'mentions' | 'messageMeta' | 'attachments'>

export const segmentsOf = ({ messageMeta, message }: Written): MessageSegment[] =>
  messageMeta ?? [{ t: message }]

/** A new comment that is being written. */
export interface Draft {
  anchor: CommentAnchor
  /** What couldn't be saved, to go on from. */
  written?: Written
}

export interface CommentsView extends CommentPrefs {
  /** With what is still on its way to the store. */
  data: CommentsState | null
  open: string | null
  draft: Draft | null
  /** How many answers couldn't be saved: each time, their field begins anew with what stood in it. */
  returned?: number
  search: string
  people: readonly Mentionable[]
}

const PREFS_KEY = 'quorix-comments'

const oneOf = <T extends string>(value: unknown, choices: readonly T[], usual: T): T =>
  choices.includes(value as T) ? (value as T) : usual

export function loadPrefs(): CommentPrefs {
  const { sort, notifications, showResolved, onlyMine, onlyPage } = keptRecord(PREFS_KEY)
  return {
    sort: oneOf(sort, ['recent', 'unread'], 'date'),
    notifications: oneOf(notifications, ['mentions', 'nothing'], 'everything'),
    showResolved: showResolved === true,
    onlyMine: onlyMine === true,
    onlyPage: onlyPage === true,
  }
}

export function savePrefs({ sort, notifications, showResolved, onlyMine, onlyPage }: CommentPrefs): void {
  keepRecord(PREFS_KEY, { sort, notifications, showResolved, onlyMine, onlyPage })
}

export const followPrefs = (changed: () => void): (() => void) => followKept(PREFS_KEY, changed)

/** The threads of the panel, filtered and in its order. */
export function listedThreads(view: CommentsView, currentPage: string): CommentThread[] {
  const { data, showResolved, onlyPage, onlyMine, sort } = view
  if (!data) return []
  const { id, email } = data.me
  const wanted = searchKey(view.search.trim())
  const isMine = ({ comments }: CommentThread) =>
    comments.some(
      ({ user, mentions }) =>
        user.id === id || mentions.includes(id) || (email !== null && mentions.includes(email)),
    )
  const isFound = ({ comments }: CommentThread) =>
    comments.some(
      ({ message, user }) => searchKey(message).includes(wanted) || searchKey(user.name).includes(wanted),
    )
  const timeOf = ({ comments }: CommentThread) =>
    (sort === 'recent' ? comments.at(-1) : comments[0])?.createdAt ?? 0
  return data.threads
    .filter(
      (thread) =>
        (showResolved || thread.resolvedAt === null) &&
        (!onlyPage || thread.anchor.pageId === currentPage) &&
        (!onlyMine || isMine(thread)) &&
        (!wanted || isFound(thread)),
    )
    .sort(
      (a, b) =>
        (sort === 'unread' ? Number(b.unread) - Number(a.unread) : 0) ||
        timeOf(b) - timeOf(a) ||
        b.number - a.number,
    )
}

export interface TimeMark {
  id: string
  number: number
  timeMs: number
}

/** Where the motion's timeline shows comments of a page. */
export function timedThreads(
  { data, showResolved }: Pick<CommentsView, 'data' | 'showResolved'>,
  page: string,
): TimeMark[] {
  return (data?.threads ?? []).flatMap(({ id, number, anchor, resolvedAt }) =>
    anchor.pageId === page && anchor.timeMs !== undefined && (showResolved || resolvedAt === null)
      ? [{ id, number, timeMs: anchor.timeMs }]
      : [],
  )
}
