/*
 * Lets agents read and change the comments of the open file. A changing tool first lists the
 * current comments, checks the agent's arguments against that list, writes through the repository,
 * waits for the user's view to update and then reports a short result. Bad arguments reject the
 * call with a message that tells the agent what to give instead. The repository and the update
 * step are passed in, so the same tools can run against another store.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { CommentAnchor, CommentsState } from '../../../../shared/comments/records.ts'
import { isObject } from '../../../../shared/json.ts'
import {
  type AgentToolFunctions,
  agentPageOf,
  normalizeLayerId,
  rejectCall,
  requireFileKey,
  requireLayer,
  requireText,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { layerToPageTransform } from '../../controller/geometry.ts'
import { createAnchorAt } from './anchors.ts'
import type { CommentsRepository } from './controller.ts'
import { commentsOf, createCommentsRepository, createLayerPositionReader } from './service.ts'

/**
 * Arguments come from the agent unchecked. Test or convert each value before using it.
 */
type Args = Readonly<Record<string, unknown>>
type Repository = Omit<CommentsRepository, 'watch'>

const MAX_MENTIONS = 50

/**
 * Missing values, strings, NaN and infinity count as 0, so the offset `{ x: 5 }` means 5 to the
 * right and 0 down.
 */
const toCoordinate = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

/**
 * Returns the position for a comment that an agent adds, either on a layer or at a point of a page. `offset` is
 * relative to the layer and rotates with it.
 */
export function anchorFromArgs(env: ToolEnv, { nodeId, offset, pageId, x, y }: Args): CommentAnchor {
  const { ed } = env
  const layers = createLayerPositionReader(ed)
  // A layer takes precedence: if `nodeId` is given, `pageId`, `x` and `y` are ignored.
  if (nodeId != null) {
    const { guid, type } = requireLayer(env, nodeId, [])
    if (type === 'CANVAS') rejectCall(`${guid} is a page: give pageId with x and y, or a layer on it.`)
    const place = layers.placeOf(guid) ?? rejectCall(`${guid} isn't on a page.`)
    const { m00, m01, m02, m10, m11, m12 } = layerToPageTransform(ed, guid)
    const { x: right, y: down }: Args = isObject(offset) ? offset : {}
    const [dx, dy] = [toCoordinate(right), toCoordinate(down)]
    // Applies the layer's full transform, so the offset turns and scales with it. For a layer at
    // (100, 50) with m00 = 0, m01 = 1, m10 = -1 and m11 = 0, the offset (5, 0) gives (100, 45).
    const point = { x: m00 * dx + m01 * dy + m02, y: m10 * dx + m11 * dy + m12 }
    return createAnchorAt(layers, place.page, point, guid)
  }
  const pages = ed.engine.pages()
  // Without `pageId`, the comment goes to the agent's page.
  const asked = pageId == null ? agentPageOf(env) : normalizeLayerId(pageId)
  const page = pages.find(({ guid }) => guid === asked)
  if (!page)
    return rejectCall(
      `No page ${asked} (has ${pages.map(({ guid, name }) => `${name} (${guid})`).join(', ')}).`,
    )
  // `Number.isFinite` doesn't convert, so the string '10' is rejected too. The casts below rely on
  // this check.
  if (!Number.isFinite(x) || !Number.isFinite(y))
    rejectCall('Where: nodeId (a layer, the pin at its top-left or at `offset`), or pageId with x and y.')
  return createAnchorAt(layers, page.guid, { x: x as number, y: y as number }, undefined)
}

/**
 * Anything but an array means no mentions. Entries that aren't strings are removed before the
 * limit applies, so they don't use up places.
 */
const mentionsFromArg = (value: unknown): string[] =>
  Array.isArray(value)
    ? value.filter((each): each is string => typeof each === 'string').slice(0, MAX_MENTIONS)
    : []

const allComments = ({ threads }: CommentsState) => threads.flatMap(({ comments }) => comments)

const LIST_HINT = '(get_comments lists them)'

/** Returns the comment with the id that an agent has passed. Rejects the tool call if there is no such comment. */
function requireComment(state: CommentsState, requestedId: unknown, argName = 'commentId') {
  const asked = requireText(requestedId, argName, 200)
  return (
    allComments(state).find(({ id }) => id === asked) ??
    rejectCall(`${argName}: no comment ${asked} ${LIST_HINT}.`)
  )
}

function requireThreadId({ threads }: CommentsState, requestedId: unknown): string {
  const asked = requireText(requestedId, 'threadId', 200)
  return threads.some(({ id }) => id === asked)
    ? asked
    : rejectCall(`threadId: no thread ${asked} ${LIST_HINT}.`)
}

/**
 * Lists unresolved threads on all pages unless the arguments say otherwise. Resolved ones are
 * included only for exactly `true`.
 */
async function getComments(comments: Repository, { pageId, includeResolved }: Args): Promise<ToolResult> {
  const { me, shared, threads } = await comments.list()
  const page = pageId == null ? null : normalizeLayerId(pageId)
  const shown = threads.filter(
    ({ anchor, resolvedAt }) =>
      (includeResolved === true || resolvedAt === null) && (page === null || anchor.pageId === page),
  )
  // Only shared files have this looked up. If the lookup fails, the people are left out and the
  // threads are still returned.
  const people = shared ? await comments.mentionable().catch(() => []) : []
  // Positions are rounded and reactions shortened to an emoji and a count, such as "👍 1". Empty
  // mentions and reactions are omitted.
  return createTextResult({
    me: me.name,
    shared,
    threads: shown.map(({ id, number, anchor, resolvedAt, unread, comments: list }) => ({
      threadId: id,
      number,
      pageId: anchor.pageId,
      at: {
        x: Math.round(anchor.x),
        y: Math.round(anchor.y),
        ...(anchor.nodeId && { nodeId: anchor.nodeId }),
      },
      resolved: resolvedAt !== null,
      unread,
      comments: list.map(({ id: commentId, user, message, mentions, reactions, createdAt }) => ({
        id: commentId,
        author: user.name,
        message,
        ...(mentions.length > 0 && { mentions }),
        ...(reactions.length > 0 && {
          reactions: reactions.map(({ emoji, users }) => `${emoji} ${users.length}`),
        }),
        at: new Date(createdAt).toISOString(),
      })),
    })),
    ...(people.length > 0 && { mentionable: people.map(({ id, name, email }) => ({ id, name, email })) }),
  })
}

/**
 * Creates the tools with which agents read and change comments. `changed` is called after each change, to update the
 * comments that the user sees.
 */
export function createCommentTools(
  repositoryOf: (fileKey: string) => Repository,
  changed: (env: ToolEnv) => Promise<void> | undefined,
): AgentToolFunctions {
  // `now` is the state from before the change. The function must return the state after it,
  // because the result is built from that.
  type Write = (comments: Repository, args: Args, now: CommentsState, env: ToolEnv) => Promise<CommentsState>
  // Wraps a change in the steps that the writing tools share. Set `adds` for tools that create a
  // comment, so that the result contains its id.
  const writing =
    (tool: string, write: Write, adds = false) =>
    async (env: ToolEnv, args: Args): Promise<ToolResult> => {
      const comments = repositoryOf(requireFileKey(env))
      // This list must be read before the write: it serves to check the ids that the agent passes,
      // and to tell new comments from old ones.
      const before = await comments.list()
      const known = adds ? new Set(allComments(before).map(({ id }) => id)) : null
      const state = await write(comments, args, before, env)
      // Reached only if the write succeeded, since a rejected call throws before this.
      await changed(env)
      // Find the new comment, to return its id to the agent. Other people may have commented at the same time, so only
      // search for comments by this user.
      const own =
        known && allComments(state).find(({ id, user }) => !known.has(id) && user.id === state.me.id)
      // `threads` counts all threads in the new state, resolved or not. `commentId` is missing for
      // tools that don't add a comment.
      return createTextResult({
        done: tool,
        threads: state.threads.length,
        ...(own && { commentId: own.id }),
      })
    }
  return {
    get_comments: (env, args) => getComments(repositoryOf(requireFileKey(env)), args),
    add_comment: writing(
      'add_comment',
      (comments, args, _now, env) =>
        comments.add({
          message: requireText(args.message, 'message'),
          mentions: mentionsFromArg(args.mentions),
          anchor: anchorFromArgs(env, args),
        }),
      true,
    ),
    reply_comment: writing(
      'reply_comment',
      (comments, args, now) =>
        comments.add({
          message: requireText(args.message, 'message'),
          mentions: mentionsFromArg(args.mentions),
          threadId: requireThreadId(now, args.threadId),
        }),
      true,
    ),
    edit_comment: writing('edit_comment', (comments, args, now) => {
      // The mentions come from the stored comment. A `mentions` argument from the agent has no
      // effect here.
      const { id, mentions } = requireComment(now, args.commentId)
      // Keep all existing mentions.
      return comments.edit(id, requireText(args.message, 'message'), mentions)
    }),
    resolve_comment: writing('resolve_comment', async (comments, { threadId, resolved, react }, now) => {
      // Stays null if neither a reaction nor a thread was given, which rejects the call at the
      // end. If both were given, the reaction comes first and the state after resolving is
      // returned.
      let state: CommentsState | null = null
      if (isObject(react)) {
        const emoji = requireText(react.emoji, 'react.emoji', 32)
        const { id } = requireComment(now, react.commentId, 'react.commentId')
        // Leaving out `on` adds the reaction, and only `false` takes it away. `resolved` works the
        // same way below.
        state = await comments.react(id, emoji, react.on !== false)
      }
      if (threadId != null)
        state = await comments.setResolved(requireThreadId(now, threadId), resolved !== false)
      return state ?? rejectCall('Give threadId (to resolve) or react {commentId, emoji}.')
    }),
    delete_comment: writing('delete_comment', (comments, args, now) =>
      comments.remove(requireComment(now, args.commentId).id),
    ),
  }
}

/**
 * After a change, the open file's comments controller reloads. If the file has no controller,
 * there is nothing to wait for.
 */
export const tools = createCommentTools(createCommentsRepository, ({ ed }) => commentsOf(ed)?.reload())
