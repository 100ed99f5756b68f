import {
  type Comment,
  type CommentAnchor,
  type CommentThread,
  type CommentUser,
  LOCAL_ID,
  type NewComment,
} from '../../shared/comments/records.ts'
import { buildThreads } from '../../shared/comments/threads.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'
import { parseStoredList, type StoredList, serializeStoredList } from '../dev-mode/stored-list.ts'

// Comments of files that aren't shared. Each file has one record, stored next to its document. The functions here don't
// change the record, but return a new one.

/**
 * A comment as it is stored. The first comment of a thread also contains the thread's position, number and time of
 * resolution.
 */
export interface StoredComment extends Comment {
  anchor?: CommentAnchor
  number?: number
  resolvedAt?: number | null
}

export interface LocalComments extends StoredList<StoredComment> {
  /** When the user last read each thread, in ms since 1970. 0 if the thread was marked as unread. */
  reads: Record<string, number>
}

/** Provides the current time and the ids for new comments. */
export interface CommentStamp {
  now: number
  newId(): string
}

const LOCAL_USER: CommentUser = { id: LOCAL_ID, name: 'You', email: null, picture: null }

const isStoredComment = (value: unknown): value is StoredComment =>
  isObject(value) &&
  ['id', 'threadId', 'message'].every((field) => typeof value[field] === 'string') &&
  (value.parentId === null || typeof value.parentId === 'string') &&
  isObject(value.user) &&
  typeof value.createdAt === 'number' &&
  Array.isArray(value.mentions) &&
  Array.isArray(value.reactions)

/** Parses a file's record. Throws if the text can't be parsed, see `parseStoredList`. */
export function parseComments(text: string | null): LocalComments {
  const { entries, strange, fields } = parseStoredList(text, 'comments', isStoredComment)
  const { reads, ...others } = fields
  const times = isObject(reads) ? Object.entries(reads).filter(([, at]) => typeof at === 'number') : []
  return { entries, strange, fields: others, reads: Object.fromEntries(times) as Record<string, number> }
}

export const serializeComments = ({ reads, fields, ...list }: LocalComments): string =>
  serializeStoredList('comments', { ...list, fields: { ...fields, reads } })

/**
 * Returns the threads of a record. Comments that were written on this device are shown as comments by `currentUser`.
 */
export function buildLocalThreads(
  { entries, reads }: LocalComments,
  currentUser: CommentUser,
): CommentThread[] {
  const shown = (user: CommentUser) => (user.id === LOCAL_ID ? currentUser : user)
  const rows = entries.map(({ anchor, number, resolvedAt, ...comment }) => ({
    comment: {
      ...comment,
      user: shown(comment.user),
      reactions: comment.reactions.map((each) => ({ ...each, users: each.users.map(shown) })),
    },
    anchor,
    number,
    resolvedAt,
    resolvedBy: resolvedAt ? currentUser : null,
  }))
  return buildThreads(rows, reads, currentUser.id)
}

export function addComment(
  record: LocalComments,
  input: NewComment,
  { now, newId }: CommentStamp,
): LocalComments {
  const { entries, reads } = record
  const { threadId, anchor, message, mentions, attachments, messageMeta } = input
  if (threadId && !entries.some(({ id, parentId }) => id === threadId && parentId === null))
    throw new StoreError('not-found', t('No such thread'))
  const id = newId()
  const comment: StoredComment = {
    id,
    threadId: threadId ?? id,
    parentId: threadId ?? null,
    user: LOCAL_USER,
    message,
    mentions,
    createdAt: now,
    editedAt: null,
    reactions: [],
    ...(attachments?.length && { attachments }),
    ...(messageMeta && { messageMeta }),
  }
  if (!threadId) {
    const number = 1 + entries.reduce((most, each) => Math.max(most, each.number ?? 0), 0)
    Object.assign(comment, { anchor, number, resolvedAt: null })
  }
  return { ...record, entries: [...entries, comment], reads: { ...reads, [comment.threadId]: now } }
}

/** Changes one comment. Throws if it doesn't exist, because it may have been deleted in another window. */
export function changeComment(
  record: LocalComments,
  id: string,
  change: (comment: StoredComment) => StoredComment,
): LocalComments {
  if (!record.entries.some((each) => each.id === id))
    throw new StoreError('not-found', t('This comment was deleted'))
  return { ...record, entries: record.entries.map((each) => (each.id === id ? change(each) : each)) }
}

/** Deletes a comment. If it is the first one of a thread, the whole thread is deleted. */
export function removeCommentOrThread(record: LocalComments, id: string): LocalComments {
  const { [id]: _, ...reads } = record.reads
  return {
    ...record,
    reads,
    entries: record.entries.filter((each) => each.id !== id && each.threadId !== id),
  }
}

export function setReadTimes(
  record: LocalComments,
  threadIds: readonly string[],
  readAt: number,
): LocalComments {
  return { ...record, reads: { ...record.reads, ...Object.fromEntries(threadIds.map((id) => [id, readAt])) } }
}

export function setReaction(
  comment: StoredComment,
  emoji: string,
  isAdded: boolean,
  now: number,
): StoredComment {
  const old = comment.reactions.find((each) => each.emoji === emoji)
  if (isAdded && !old)
    return { ...comment, reactions: [...comment.reactions, { emoji, users: [LOCAL_USER], createdAt: now }] }
  const reactions = comment.reactions.map((each) => {
    if (each !== old) return each
    const others = each.users.filter(({ id }) => id !== LOCAL_ID)
    if (!isAdded) return { ...each, users: others }
    return others.length < each.users.length ? each : { ...each, users: [...others, LOCAL_USER] }
  })
  return { ...comment, reactions: reactions.filter(({ users }) => users.length > 0) }
}
