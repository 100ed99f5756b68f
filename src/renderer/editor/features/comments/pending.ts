import {
  type Comment,
  type CommentAnchor,
  type CommentsState,
  type CommentThread,
  isMentionSegment,
  type Mentionable,
} from '../../../../shared/comments/records.ts'
import { mentionsIn } from '../../../../shared/comments/text.ts'
import type { Written } from './view.ts'

/** Real ids have no colon. */
const PENDING = 'pending:'
export const isPending = ({ id }: { id: string }): boolean => id.startsWith(PENDING)

/** A comment that is on its way to the store. */
export interface Pending {
  comment: Comment
  /** Of a new thread. */
  anchor?: CommentAnchor
}

export function pendingComment(
  { me }: Pick<CommentsState, 'me'>,
  written: Written,
  place: { threadId: string } | { anchor: CommentAnchor },
): Pending {
  const id = PENDING + Math.random().toString(36).slice(2)
  const reply = 'threadId' in place
  return {
    comment: {
      id,
      threadId: reply ? place.threadId : id,
      parentId: reply ? place.threadId : null,
      user: me,
      createdAt: Date.now(),
      editedAt: null,
      reactions: [],
      ...written,
    },
    ...(!reply && { anchor: place.anchor }),
  }
}

/** The file's comments with those on their way: new threads behind the others, answers in theirs. */
export function withPending(data: CommentsState, pending: readonly Pending[]): CommentsState {
  if (pending.length === 0) return data
  const threads = data.threads.map((thread) => {
    const replies = pending.filter(({ comment }) => comment.parentId === thread.id)
    if (replies.length === 0) return thread
    return { ...thread, comments: [...thread.comments, ...replies.map(({ comment }) => comment)] }
  })
  const fresh = pending.flatMap(({ comment, anchor }): CommentThread[] =>
    anchor
      ? [
          {
            id: comment.id,
            number: 0,
            anchor,
            comments: [comment],
            resolvedAt: null,
            resolvedBy: null,
            unread: false,
            readAt: 0,
          },
        ]
      : [],
  )
  return { ...data, threads: [...threads, ...fresh] }
}

/** Whether the store has it, under an id of its own by now. */
export function hasArrived({ comment, anchor }: Pending, data: CommentsState | null): boolean {
  const isIt = (each: Comment | undefined) =>
    each?.user.id === comment.user.id && each.message === comment.message.trim()
  return (data?.threads ?? []).some(({ id, comments, anchor: { pageId, x, y } }) =>
    anchor
      ? isIt(comments[0]) && pageId === anchor.pageId && x === anchor.x && y === anchor.y
      : id === comment.threadId && comments.slice(1).some(isIt),
  )
}

export const writtenIn = ({ message, mentions, messageMeta, attachments }: Comment): Written => ({
  message,
  mentions,
  ...(messageMeta && { messageMeta }),
  ...(attachments && { attachments }),
})

/** Those picked in the composer, those in its lists, and those whose names were just typed. */
export function mentionsOf(
  { message, mentions, messageMeta }: Written,
  people: readonly Mentionable[],
): string[] {
  const inLists = (messageMeta ?? []).flatMap((segment) =>
    'children' in segment
      ? segment.children.flatMap(({ children }) => children.filter(isMentionSegment))
      : [],
  )
  return [...new Set([...mentions, ...inLists.map(({ user_id }) => user_id), ...mentionsIn(message, people)])]
}
