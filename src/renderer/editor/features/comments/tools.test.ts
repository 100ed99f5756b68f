/*
 * Runs the comment tools through a test agent against a small in-memory conversation, and checks
 * separately how a layer and an offset become a pin position. In the first test the steps build on
 * each other: a comment is added, answered, edited and resolved, and the final listing shows the
 * sum of those changes. The second test needs only an editor with a rotated frame, because it
 * calls the position function directly.
 */
import { expect, test } from 'vitest'
import type { Comment, CommentsState, CommentUser } from '../../../../shared/comments/records.ts'
import { createTestAgent } from '../../agents/tools/fixture.ts'
import { registerFeature } from '../../registry.ts'
import { anchorFromArgs, createCommentTools } from './tools.ts'

const ME: CommentUser = { id: 'me', name: 'Ada', email: null, picture: null }
const OTHER: CommentUser = { ...ME, id: 'other', name: 'Bo' }

/**
 * Keeps threads in one `state` object that the repository's methods change. `find` reads that
 * object directly, so a test can check what was stored and not just what a tool answered.
 */
function conversation() {
  let next = 0
  const state: CommentsState = {
    fileKey: 'file',
    shared: true,
    me: ME,
    canResolveAny: true,
    canDeleteAny: true,
    threads: [],
    error: null,
  }
  // Without `threadId`, the comment starts a thread and its own id becomes the thread's id.
  // Replies carry that id as both `threadId` and `parentId`.
  const write = (user: CommentUser, message: string, mentions: string[], threadId?: string): Comment => {
    const id = `comment-${++next}`
    return {
      id,
      threadId: threadId ?? id,
      parentId: threadId ?? null,
      user,
      message,
      mentions,
      createdAt: next,
      editedAt: null,
      reactions: [],
    }
  }
  const find = (id: string) =>
    state.threads.flatMap(({ comments }) => comments).find((each) => each.id === id)!
  // Answers are deep copies, so a state that a tool already holds doesn't change with a later
  // write.
  const answer = async () => structuredClone(state)
  const repository = {
    list: answer,
    async add({ message, mentions, anchor, threadId }: any) {
      const own = write(ME, message, mentions, threadId)
      const thread = state.threads.find(({ id }) => id === threadId)
      // A reply also brings in a comment by Bo, so the new state has two unknown ids and the tool
      // must return the one written by `ME`.
      if (thread) thread.comments.push(own, write(OTHER, 'At the same time', [], threadId))
      else
        state.threads.push({
          id: own.id,
          number: state.threads.length + 1,
          anchor,
          comments: [own],
          resolvedAt: null,
          resolvedBy: null,
          unread: false,
          readAt: 0,
        })
      return answer()
    },
    async edit(id: string, message: string, mentions: string[]) {
      // Replaces the mentions with whatever is passed, so a tool that left out the old ones would
      // lose them.
      Object.assign(find(id), { message, mentions })
      return answer()
    },
    async setResolved(id: string, resolved: boolean) {
      state.threads.find((each) => each.id === id)!.resolvedAt = resolved ? 1 : null
      return answer()
    },
    async react(id: string, emoji: string) {
      find(id).reactions.push({ emoji, users: [ME], createdAt: 1 })
      return answer()
    },
    mentionable: async () => [{ id: 'other', name: 'Bo', email: 'bo@example.com' }],
  }
  return { repository, find }
}

test('agents comment, reply and edit as the user, and editing keeps the mentions', async () => {
  const { ed, json, text } = await createTestAgent()
  const { repository, find } = conversation()
  const tools = createCommentTools(
    () => repository as never,
    async () => {},
  )
  const forget = registerFeature('comments', { tools: async () => tools })
  // Without a file key, even reading is refused. The next line sets one for the rest of the test.
  expect(await text('get_comments')).toContain("isn't among the user's files")
  Object.assign(ed.source, { fileKey: 'file' })
  // The 5 isn't a string and must be dropped, which the check after the edit confirms.
  const { commentId } = await json('add_comment', { message: 'Hello', mentions: ['other', 5], x: 10, y: 20 })
  const reply = await json('reply_comment', { threadId: commentId, message: 'Again' })
  expect(find(reply.commentId)).toMatchObject({ message: 'Again', user: ME })
  await json('edit_comment', { commentId, message: 'Hello there' })
  expect(find(commentId)).toMatchObject({ message: 'Hello there', mentions: ['other'] })
  // One call can both react and resolve.
  await json('resolve_comment', { threadId: commentId, react: { commentId, emoji: '👍' } })
  expect((await json('get_comments')).threads).toEqual([])
  // The page id is written with a dash here, and must still match the page of the anchor.
  const all = await json('get_comments', { includeResolved: true, pageId: '0-1' })
  expect(all.threads).toMatchObject([
    { at: { x: 10, y: 20 }, resolved: true, comments: [{ reactions: ['👍 1'] }, {}, {}] },
  ])
  expect(all.mentionable).toHaveLength(1)
  expect(await text('resolve_comment')).toBe('Give threadId (to resolve) or react {commentId, emoji}.')
  expect(await text('add_comment', { message: ' ' })).toBe('message: a text is needed.')
  expect(await text('delete_comment', { commentId: 'gone' })).toContain('no comment gone')
  expect(await text('reply_comment', { threadId: 'gone', message: 'Hm' })).toContain('no thread gone')
  forget()
})

// The frame is turned by 90°, so an offset that was added without the rotation would end up in the
// wrong place.
test('places a pin on its layer, even if that is rotated', async () => {
  const { env, json } = await createTestAgent()
  const { created, nodes } = await json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        x: 100,
        y: 50,
        rotation: 90,
        children: [{ type: 'RECTANGLE', name: 'Inner', x: 30, y: 10 }],
      },
    ],
  })
  const nodeId = nodes.find(({ name }: { name: string }) => name === 'Inner').nodeId
  const { m02, m12 } = env.ed.engine.readNode(created[0].id)!.transform as { m02: number; m12: number }
  // `offset` has no `y`, which counts as 0. The anchor is expected on the frame, although the
  // rectangle inside it was asked for.
  const anchor = anchorFromArgs(env, { nodeId, offset: { x: 5 } })
  // the frame is rotated to the left by 90°: its right is up on the page, and its bottom is right
  expect(anchor).toMatchObject({ nodeId: created[0].id, pageId: '0:1' })
  // Within the frame the point is (30 + 5, 10 + 0) = (35, 10). The quarter turn swaps the axes, so
  // it lies 10 from the frame's origin horizontally and 35 vertically.
  expect([Math.abs(anchor.x - m02), Math.abs(anchor.y - m12)]).toEqual([10, 35])
  expect(() => anchorFromArgs(env, { nodeId: '0:1' })).toThrow('0:1 is a page')
  expect(() => anchorFromArgs(env, { pageId: '0:1' })).toThrow('Where: nodeId')
  // The page is checked before the coordinates, so the missing `x` and `y` don't matter here.
  expect(() => anchorFromArgs(env, { pageId: '7:7' })).toThrow('has Page 1 (0:1), Page 2 (0:9)')
})
