import type { Comment, CommentThread } from './records.ts'

/** A stored comment. If it is the first of its thread, it also has the thread's own fields. */
export interface CommentRow
  extends Partial<Pick<CommentThread, 'anchor' | 'number' | 'resolvedAt' | 'resolvedBy'>> {
  comment: Comment
}

const NOWHERE = { pageId: '', x: 0, y: 0, nodeId: null, offset: null }

/**
 * Groups the comments of a file into threads, sorted by thread number. `readTimes` contains the time at which the user
 * last read each thread.
 */
export function buildThreads(
  rows: readonly CommentRow[],
  readTimes: Readonly<Record<string, number>>,
  currentUserId: string,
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
      readAt: readTimes[comment.id] ?? 0,
    })
  }
  for (const { comment } of rows)
    if (comment.parentId !== null) threads.get(comment.threadId)?.comments.push(comment)
  for (const thread of threads.values()) {
    const [first, ...replies] = thread.comments as [Comment, ...Comment[]]
    replies.sort((a, b) => a.createdAt - b.createdAt || a.id.localeCompare(b.id))
    thread.comments = [first, ...replies]
    thread.unread = thread.comments.some(
      ({ user, createdAt }) => user.id !== currentUserId && createdAt > thread.readAt,
    )
  }
  return [...threads.values()].sort((a, b) => a.number - b.number)
}
