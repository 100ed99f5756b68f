/*
 * Reads one file's comments from text, changes them and writes them back as text. A caller starts
 * with `readComments`, passes the record through the functions that change it, and ends with
 * `writeComments`. `react` works on a single comment, so it fits as the `change` of
 * `changeComment`. What was written here is stored under `LOCAL_ID`, and `localThreads` puts in
 * the real user only for showing.
 */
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
import { type KeptList, readList, writeList } from '../dev-mode/record.ts'

// The comments of a file that no server has: one record beside it. Each change answers a new record.

/** The first of a thread also holds what belongs to the thread. */
export interface StoredComment extends Comment {
  /**
   * These three are set on a thread's first comment only; replies go without them.
   */
  anchor?: CommentAnchor
  number?: number
  resolvedAt?: number | null
}

export interface LocalComments extends KeptList<StoredComment> {
  /** When the threads were read; 0 for marked unread. */
  reads: Record<string, number>
}

/** Who writes, and when. */
export interface Writer {
  now: number
  newId(): string
}

const YOU: CommentUser = { id: LOCAL_ID, name: 'You', email: null, picture: null }

/**
 * Checks just the fields named here, so the optional ones may still hold anything.
 */
const isStored = (value: unknown): value is StoredComment =>
  isObject(value) &&
  ['id', 'threadId', 'message'].every((field) => typeof value[field] === 'string') &&
  (value.parentId === null || typeof value.parentId === 'string') &&
  isObject(value.user) &&
  typeof value.createdAt === 'number' &&
  Array.isArray(value.mentions) &&
  Array.isArray(value.reactions)

/** Throws for a text that can't be read, see `readList`. */
export function readComments(text: string | null): LocalComments {
  const { entries, strange, fields } = readList(text, 'comments', isStored)
  // `reads` gets a place of its own in the record, and the other fields are kept so that
  // `writeComments` can write them back.
  const { reads, ...others } = fields
  // Times that aren't numbers are dropped, and a missing `reads` becomes an empty record.
  const times = isObject(reads) ? Object.entries(reads).filter(([, at]) => typeof at === 'number') : []
  return { entries, strange, fields: others, reads: Object.fromEntries(times) as Record<string, number> }
}

export const writeComments = ({ reads, fields, ...list }: LocalComments): string =>
  writeList('comments', { ...list, fields: { ...fields, reads } })

/** The threads as `me` sees them: whatever was written here is theirs. */
export function localThreads({ entries, reads }: LocalComments, me: CommentUser): CommentThread[] {
  // Needed for the users of reactions as well as for authors, or the user's own reactions would
  // appear as somebody else's.
  const shown = (user: CommentUser) => (user.id === LOCAL_ID ? me : user)
  const rows = entries.map(({ anchor, number, resolvedAt, ...comment }) => ({
    comment: {
      ...comment,
      user: shown(comment.user),
      reactions: comment.reactions.map((each) => ({ ...each, users: each.users.map(shown) })),
    },
    anchor,
    number,
    resolvedAt,
    resolvedBy: resolvedAt ? me : null,
  }))
  return buildThreads(rows, reads, me.id)
}

export function addComment(record: LocalComments, input: NewComment, { now, newId }: Writer): LocalComments {
  const { entries, reads } = record
  const { threadId, anchor, message, mentions, attachments, messageMeta } = input
  // A reply must name a thread's first comment. The id of another reply is refused, so threads
  // stay one level deep.
  if (threadId && !entries.some(({ id, parentId }) => id === threadId && parentId === null))
    throw new StoreError('not-found', t('No such thread'))
  // A first comment uses its own id as `threadId`; `removeComment` relies on this to find the
  // whole thread.
  const id = newId()
  const comment: StoredComment = {
    id,
    threadId: threadId ?? id,
    parentId: threadId ?? null,
    user: YOU,
    message,
    mentions,
    createdAt: now,
    editedAt: null,
    reactions: [],
    ...(attachments?.length && { attachments }),
    ...(messageMeta && { messageMeta }),
  }
  if (!threadId) {
    // Replies count as 0. With threads 1 and 4 left, the next is 5, so gaps aren't filled; the
    // first thread of a file gets 1.
    const number = 1 + entries.reduce((most, each) => Math.max(most, each.number ?? 0), 0)
    Object.assign(comment, { anchor, number, resolvedAt: null })
  }
  // Writing in a thread also marks it as read up to now.
  return { ...record, entries: [...entries, comment], reads: { ...reads, [comment.threadId]: now } }
}

/** Fails for a comment that isn't there: somebody deleted it in another window. */
export function changeComment(
  record: LocalComments,
  id: string,
  change: (comment: StoredComment) => StoredComment,
): LocalComments {
  if (!record.entries.some((each) => each.id === id))
    throw new StoreError('not-found', t('This comment was deleted'))
  return { ...record, entries: record.entries.map((each) => (each.id === id ? change(each) : each)) }
}

/** With a thread's first comment goes the whole thread. */
export function removeComment(record: LocalComments, id: string): LocalComments {
  // `reads` is keyed by thread, so this forgets the time of a thread that goes.
  const { [id]: _, ...reads } = record.reads
  return {
    ...record,
    reads,
    entries: record.entries.filter((each) => each.id !== id && each.threadId !== id),
  }
}

export function markRead(record: LocalComments, ids: readonly string[], at: number): LocalComments {
  return { ...record, reads: { ...record.reads, ...Object.fromEntries(ids.map((id) => [id, at])) } }
}

export function react(comment: StoredComment, emoji: string, on: boolean, now: number): StoredComment {
  // Each emoji has one entry that lists its users. `old` is undefined if nobody has used this one
  // yet; taking it back then changes nothing.
  const old = comment.reactions.find((each) => each.emoji === emoji)
  if (on && !old)
    return { ...comment, reactions: [...comment.reactions, { emoji, users: [YOU], createdAt: now }] }
  const reactions = comment.reactions.map((each) => {
    if (each !== old) return each
    const others = each.users.filter(({ id }) => id !== LOCAL_ID)
    if (!on) return { ...each, users: others }
    // If filtering made the list shorter, the user was in it already, and a second click adds no
    // duplicate.
    return others.length < each.users.length ? each : { ...each, users: [...others, YOU] }
  })
  // An emoji whose last user took it back disappears: with users [YOU] and `on` false the list
  // becomes empty and the entry goes.
  return { ...comment, reactions: reactions.filter(({ users }) => users.length > 0) }
}
