import {
  type CommentsState,
  type CommentThread,
  type CommentUser,
  LOCAL_ID,
} from '../../shared/comments/records.ts'
import { isObject } from '../../shared/json.ts'
import { buildLocalThreads, type LocalComments } from './local-comments.ts'

/** Converts the service's description of a user. Missing fields get default values. */
export function parseUser(value: unknown): CommentUser {
  const { id, name, email, picture } = (isObject(value) ? value : {}) as Partial<CommentUser>
  return { id: id ?? LOCAL_ID, name: name || email || '', email: email ?? null, picture: picture ?? null }
}

/** Converts the service's response to the state that pages show. */
export function parseCommentsState(fileKey: string, response: unknown): CommentsState {
  const { me, canResolveAny, canDeleteAny, threads } = isObject(response) ? response : {}
  return {
    fileKey,
    shared: true,
    me: parseUser(me),
    canResolveAny: canResolveAny === true,
    canDeleteAny: canDeleteAny === true,
    threads: Array.isArray(threads) ? (threads as CommentThread[]) : [],
    error: null,
  }
}

/** Combines threads from the service with those in the file's local record, which get the next numbers. */
export function withLocalThreads(sharedState: CommentsState, localRecord: LocalComments): CommentsState {
  if (localRecord.entries.length === 0) return sharedState
  const own = new Map(buildLocalThreads(localRecord, sharedState.me).map((thread) => [thread.id, thread]))
  const threads = sharedState.threads.map((thread) => {
    const half = own.get(thread.id)
    if (!half) return thread
    // An upload of this thread was interrupted, so some comments are still only in the local record.
    own.delete(thread.id)
    const known = new Set(thread.comments.map(({ id }) => id))
    return { ...thread, comments: [...thread.comments, ...half.comments.filter(({ id }) => !known.has(id))] }
  })
  const last = threads.reduce((most, { number }) => Math.max(most, number), 0)
  const others = [...own.values()].map((thread, at) => ({ ...thread, number: last + at + 1 }))
  return { ...sharedState, threads: [...threads, ...others] }
}
