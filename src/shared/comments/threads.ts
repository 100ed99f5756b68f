import type { Comment, CommentThread } from './records.ts'

/** A comment with what its thread has, where it is the first of one. */
export interface CommentRow
  extends Partial<Pick<CommentThread, 'anchor' | 'number' | 'resolvedAt' | 'resolvedBy'>> {
  comment: Comment
}

const NOWHERE = { pageId: '', x: 0, y: 0, nodeId: null, offset: null }

/** The threads of a file, by number. `reads` says when the viewer last read each. */
export function buildThreads(
  rows: readonly CommentRow[],
  reads: Readonly<Record<string, number>>,
  meId: string,
): CommentThread[] {
  const threads = new Map<string, CommentThread>()
  for (const { comment, anchor, number, resolvedAt, resolvedBy } of rows) {
    if (comment.parentId !== null) continue
    threads.set(comment.id, {
      id: comment.id,
      number: number ?? 0,
      anchor: anchor ?? NOWHERE,
      comments: [comment],
      resolvedAt: resolvedAt ?? null,
      resolvedBy: resolvedBy ?? null,
      unread: false,
      readAt: reads[comment.id] ?? 0,
    })
  }
  for (const { comment } of rows)
    if (comment.parentId !== null) threads.get(comment.threadId)?.comments.push(comment)
  for (const thread of threads.values()) {
    const [first, ...replies] = thread.comments as [Comment, ...Comment[]]
    replies.sort((a, b) => a.createdAt - b.createdAt || a.id.localeCompare(b.id))
    thread.comments = [first, ...replies]
    thread.unread = thread.comments.some(
      ({ user, createdAt }) => user.id !== meId && createdAt > thread.readAt,
    )
  }
  return [...threads.values()].sort((a, b) => a.number - b.number)
}
