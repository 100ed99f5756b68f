import type {
  CommentAnchor,
  CommentsState,
  CommentThread,
  Mentionable,
  MessageSegment,
  NewComment,
} from '../../../../shared/comments/records.ts'
import { normalizeForSearch } from '../../../../shared/store/browse.ts'
import {
  onDeviceValueChangedElsewhere,
  readDeviceObject,
  writeDeviceObject,
} from '../../../device-storage.ts'

export type CommentSort = 'date' | 'recent' | 'unread'
export type CommentNotifications = 'everything' | 'mentions' | 'nothing'
export type CommentFilter = 'showResolved' | 'onlyMine' | 'onlyPage'

export interface CommentPrefs extends Record<CommentFilter, boolean> {
  sort: CommentSort
  notifications: CommentNotifications
}

/** The content of a comment, as written in the comment field. */
export type CommentContent = Pick<NewComment, 'message' | 'mentions' | 'messageMeta' | 'attachments'>

export const segmentsOf = ({ messageMeta, message }: CommentContent): MessageSegment[] =>
  messageMeta ?? [{ t: message }]

/** A new comment that is being written. */
export interface Draft {
  anchor: CommentAnchor
  /** The initial text, if this is a restored comment that couldn't be saved or wasn't sent. */
  written?: CommentContent
}

export interface CommentsView extends CommentPrefs {
  /** The file's comments, including comments that are still being sent to the store. */
  data: CommentsState | null
  open: string | null
  draft: Draft | null
  /**
   * Increases whenever unsent replies are restored. The reply field is then created again, so that it shows their text.
   */
  returned?: number
  search: string
  people: readonly Mentionable[]
}

const PREFS_KEY = 'quorix-comments'

const validChoice = <T extends string>(value: unknown, choices: readonly T[], usual: T): T =>
  choices.includes(value as T) ? (value as T) : usual

export function loadPrefs(): CommentPrefs {
  const { sort, notifications, showResolved, onlyMine, onlyPage } = readDeviceObject(PREFS_KEY)
  return {
    sort: validChoice(sort, ['recent', 'unread'], 'date'),
    notifications: validChoice(notifications, ['mentions', 'nothing'], 'everything'),
    showResolved: showResolved === true,
    onlyMine: onlyMine === true,
    onlyPage: onlyPage === true,
  }
}

export function savePrefs({ sort, notifications, showResolved, onlyMine, onlyPage }: CommentPrefs): void {
  writeDeviceObject(PREFS_KEY, { sort, notifications, showResolved, onlyMine, onlyPage })
}

export const followPrefs = (changed: () => void): (() => void) =>
  onDeviceValueChangedElsewhere(PREFS_KEY, changed)

/** Returns the threads that the comments panel lists, filtered and sorted. */
export function filterAndSortThreads(view: CommentsView, currentPageId: string): CommentThread[] {
  const { data, showResolved, onlyPage, onlyMine, sort } = view
  if (!data) return []
  const { id, email } = data.me
  const wanted = normalizeForSearch(view.search.trim())
  const isMine = ({ comments }: CommentThread) =>
    comments.some(
      ({ user, mentions }) =>
        user.id === id || mentions.includes(id) || (email !== null && mentions.includes(email)),
    )
  const isFound = ({ comments }: CommentThread) =>
    comments.some(
      ({ message, user }) =>
        normalizeForSearch(message).includes(wanted) || normalizeForSearch(user.name).includes(wanted),
    )
  const timeOf = ({ comments }: CommentThread) =>
    (sort === 'recent' ? comments.at(-1) : comments[0])?.createdAt ?? 0
  return data.threads
    .filter(
      (thread) =>
        (showResolved || thread.resolvedAt === null) &&
        (!onlyPage || thread.anchor.pageId === currentPageId) &&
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

/** Returns the comments on a page that refer to a time in its animation, to mark them on the timeline. */
export function commentMarksOnTimeline(
  { data, showResolved }: Pick<CommentsView, 'data' | 'showResolved'>,
  pageId: string,
): TimeMark[] {
  return (data?.threads ?? []).flatMap(({ id, number, anchor, resolvedAt }) =>
    anchor.pageId === pageId && anchor.timeMs !== undefined && (showResolved || resolvedAt === null)
      ? [{ id, number, timeMs: anchor.timeMs }]
      : [],
  )
}
