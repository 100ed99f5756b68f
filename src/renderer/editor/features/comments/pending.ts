import {
  type Comment,
  type CommentAnchor,
  type CommentsState,
  type CommentThread,
  isMentionSegment,
  type Mentionable,
} from '../../../../shared/comments/records.ts'
import { findMentionedIds } from '../../../../shared/comments/text.ts'
import type { CommentContent } from './view.ts'

/**
 * Prefix of the temporary ids of comments that are still being sent. Ids from the store never contain a colon, so the
 * two can't be confused.
 */
const PENDING_PREFIX = 'pending:'
export const isPending = ({ id }: { id: string }): boolean => id.startsWith(PENDING_PREFIX)

/** A comment that is being sent to the store. */
export interface PendingComment {
  comment: Comment
  /** The position of the new thread, if the comment starts one. Missing for replies. */
  anchor?: CommentAnchor
}

export function createPendingComment(
  { me }: Pick<CommentsState, 'me'>,
  content: CommentContent,
  destination: { threadId: string } | { anchor: CommentAnchor },
): PendingComment {
  const id = PENDING_PREFIX + Math.random().toString(36).slice(2)
  const reply = 'threadId' in destination
  return {
    comment: {
      id,
      threadId: reply ? destination.threadId : id,
      parentId: reply ? destination.threadId : null,
      user: me,
      createdAt: Date.now(),
      editedAt: null,
      reactions: [],
      ...content,
    },
    ...(!reply && { anchor: destination.anchor }),
  }
}

/**
 * Combines the comments from the store with comments that are still being sent. Replies are added at the end of their
 * thread, and new threads at the end of the list.
 */
export function addPendingComments(data: CommentsState, pending: readonly PendingComment[]): CommentsState {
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

/**
 * Whether the store has received this comment. The store gives comments a new id, so they are recognised by author,
 * text and position.
 */
export function hasArrived({ comment, anchor }: PendingComment, data: CommentsState | null): boolean {
  const isIt = (each: Comment | undefined) =>
    each?.user.id === comment.user.id && each.message === comment.message.trim()
  return (data?.threads ?? []).some(({ id, comments, anchor: { pageId, x, y } }) =>
    anchor
      ? isIt(comments[0]) && pageId === anchor.pageId && x === anchor.x && y === anchor.y
      : id === comment.threadId && comments.slice(1).some(isIt),
  )
}

export const contentOf = ({ message, mentions, messageMeta, attachments }: Comment): CommentContent => ({
  message,
  mentions,
  ...(messageMeta && { messageMeta }),
  ...(attachments && { attachments }),
})

/**
 * Returns the ids of all people mentioned in a comment. Mentions are either picked from the suggestions or typed as a
 * full name.
 */
export function collectMentionedIds(
  { message, mentions, messageMeta }: CommentContent,
  people: readonly Mentionable[],
): string[] {
  const inLists = (messageMeta ?? []).flatMap((segment) =>
    'children' in segment
      ? segment.children.flatMap(({ children }) => children.filter(isMentionSegment))
      : [],
  )
  return [
    ...new Set([...mentions, ...inLists.map(({ user_id }) => user_id), ...findMentionedIds(message, people)]),
  ]
}
