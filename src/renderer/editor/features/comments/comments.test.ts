/*
 * Checks the comment feature without a browser page or a real store: first the plain functions
 * that filter threads, anchor pins and group them, then CommentsController. Controller tests get
 * their fakes from `open()`, which records each call and leaves each write to the store pending
 * until the test settles it. That gap lets a test act as a user who keeps typing, closes cards or
 * reloads while a request is under way. Unsent text is followed through three places: the visible
 * draft, the hidden drafts and the unsent replies. The last test goes through `feature.attach`
 * instead, with a mocked service.
 */
import { expect, test, vi } from 'vitest'
import type {
  Comment,
  CommentsState,
  CommentThread,
  CommentUser,
} from '../../../../shared/comments/records.ts'
import type { ToastOptions } from '../../../design/overlay/toasts.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { EditorParts } from '../../registry.ts'
import { createAnchorAt, type LayerPositionReader, pinPositionOf } from './anchors.ts'
import {
  CommentsController,
  type CommentsHost,
  type CommentsRepository,
  type UnsentComments,
} from './controller.ts'
import { feature } from './index.ts'
import { clampCardToWindow, clusterPins, sortPinsByProximity, threadAuthors, zoomForCluster } from './pins.ts'
import { type CommentsView, commentMarksOnTimeline, filterAndSortThreads, loadPrefs } from './view.ts'

/**
 * Vitest moves `vi.mock` calls above the imports, so the object that a mock factory returns must
 * be hoisted too. The last test sets what these two functions return.
 */
const service = vi.hoisted(() => ({ commentsOf: vi.fn(), loadUnsentComments: vi.fn() }))
vi.mock('./service.ts', () => service)
vi.mock('./CommentPins.tsx', () => ({ CommentPins: null }))
vi.mock('./CommentsPanel.tsx', () => ({ CommentsPanel: null }))

const user = (id: string): CommentUser => ({ id, name: id, email: `${id}@x.y`, picture: null })

/**
 * `more` overrides fields of the thread and `said` those of its first comment. That comment has
 * the same id as the thread, so removing comment 't2' deletes thread t2.
 */
function thread(number: number, by: string, more: Partial<CommentThread> = {}, said: Partial<Comment> = {}) {
  const id = `t${number}`
  const comment: Comment = {
    id,
    threadId: id,
    parentId: null,
    user: user(by),
    message: `Note ${number}`,
    mentions: [],
    createdAt: number * 10,
    editedAt: null,
    reactions: [],
    ...said,
  }
  return {
    id,
    number,
    anchor: { pageId: '0:1', x: 0, y: 0, nodeId: null, offset: null },
    comments: [comment],
    resolvedAt: null,
    resolvedBy: null,
    unread: false,
    readAt: 0,
    ...more,
  } satisfies CommentThread
}

const stateOf = (threads: CommentThread[]): CommentsState => ({
  fileKey: 'F',
  shared: true,
  me: user('me'),
  canResolveAny: true,
  canDeleteAny: false,
  threads,
  error: null,
})

// Threads 2, 3 and 4 all end up with the creation time 30, thread 3 through the default of number
// * 10. The expected orders therefore also show how ties are broken.
test("lists threads by the panel's filters and sort order", () => {
  const elsewhere = { pageId: '0:9', x: 0, y: 0, nodeId: null, offset: null, timeMs: 4 }
  const threads = [
    thread(1, 'me', { unread: true }),
    thread(2, 'ann', { anchor: elsewhere }, { mentions: ['me@x.y'], createdAt: 30 }),
    thread(3, 'bo', { resolvedAt: 5 }),
    thread(4, 'bo', {}, { createdAt: 30, message: 'Blue BUTTON' }),
  ]
  const view: CommentsView = {
    data: stateOf(threads),
    open: null,
    draft: null,
    search: '',
    people: [],
    ...loadPrefs(),
  }
  const listed = (patch: Partial<CommentsView>) =>
    filterAndSortThreads({ ...view, ...patch }, '0:1').map(({ number }) => number)
  // Thread 3 is resolved and left out. Of the two threads from time 30, the higher number comes
  // first.
  expect(listed({})).toEqual([4, 2, 1])
  // Unread thread 1 goes ahead although it is the oldest, with time 10. The other three are tied
  // at 30 and follow by descending number.
  expect(listed({ showResolved: true, sort: 'unread' })).toEqual([1, 4, 3, 2])
  // Thread 1 counts because 'me' wrote it, thread 2 because it mentions the address of 'me'.
  expect(listed({ onlyMine: true })).toEqual([2, 1])
  expect(listed({ onlyPage: true })).toEqual([4, 1])
  // The search ignores case and outer spaces. It finds thread 4 by its message and thread 2 by its
  // author.
  expect([listed({ search: ' button ' }), listed({ search: 'ANN' })]).toEqual([[4], [2]])
  expect(commentMarksOnTimeline(view, '0:9')).toEqual([{ id: 't2', number: 2, timeMs: 4 }])
})

test('moves a pin with the frame under it, on the page or in a section', () => {
  const places = {
    frame: { type: 'FRAME', page: '0:1', x: 100, y: 50 },
    inner: { type: 'FRAME', page: '0:1', x: 110, y: 60 },
    line: { type: 'LINE', page: '0:1', x: 0, y: 0 },
    section: { type: 'SECTION', page: '0:1', x: 0, y: 0 },
    screen: { type: 'FRAME', page: '0:1', x: 10, y: 10 },
    arrow: { type: 'LINE', page: '0:1', x: 0, y: 0 },
  }
  // `button` has a parent but no entry in `places`, so its position can't be read and the search
  // for a frame has to continue with `screen`.
  const parents: Record<string, string> = {
    frame: '0:1',
    inner: 'frame',
    line: '0:1',
    section: '0:1',
    screen: 'section',
    button: 'screen',
    arrow: 'section',
  }
  const layers: LayerPositionReader = {
    parentOf: (id) => parents[id] ?? null,
    placeOf: (id) => places[id as keyof typeof places] ?? null,
  }
  // The anchor belongs to the outer `frame`, not to `inner`. Its offset is 120.4 - 100, rounded to
  // 20, and 70 - 50 = 20. The time is rounded as well.
  const anchor = createAnchorAt(layers, '0:1', { x: 120.4, y: 70 }, 'inner', 2000.4)
  expect(anchor).toEqual({
    pageId: '0:1',
    x: 120,
    y: 70,
    nodeId: 'frame',
    offset: { x: 20, y: 20 },
    timeMs: 2000,
  })
  places.frame.x = 500
  // The position is the frame's current place plus the stored offset: 500 + 20 = 520.
  expect(pinPositionOf(anchor, layers)).toEqual({ page: '0:1', x: 520, y: 70 })
  // If the frame can't be found, the pin falls back to the page position that was stored with the
  // anchor.
  expect(pinPositionOf(anchor, { placeOf: () => null })).toEqual({ page: '0:1', x: 120, y: 70 })
  // A line directly on the page has no frame or section above it, so the anchor only stores the
  // page position. The same goes for an id that has no parent at all.
  expect(createAnchorAt(layers, '0:1', { x: 1, y: 1 }, 'line').nodeId).toBeNull()
  expect(createAnchorAt(layers, '0:1', { x: 1, y: 1 }, 'lost').nodeId).toBeNull()
  // Inside a section, a frame takes precedence over the section. The arrow has no frame around it
  // and is anchored to the section itself.
  expect(createAnchorAt(layers, '0:1', { x: 1, y: 1 }, 'button').nodeId).toBe('screen')
  expect(createAnchorAt(layers, '0:1', { x: 1, y: 1 }, 'arrow').nodeId).toBe('section')
})

test('combines pins that are close together until the user zooms in', () => {
  const pins = [0, 20, 300].map((x, at) => ({
    thread: thread(at + 1, at ? 'ann' : 'me', { unread: true }),
    x,
    y: 0,
  }))
  const sizes = (zoom: number, alone?: string) =>
    clusterPins(pins, zoom, alone).map(({ threads }) => threads.length)
  // The distance on screen decides. At zoom 1, the pins at 0 and 20 are combined; at zoom 2 they
  // are 40 apart and separate. At 0.1, even the pin at 300 is only 30 from the first. Naming t2
  // keeps it out of any cluster.
  expect([sizes(1), sizes(2), sizes(0.1), sizes(1, 't2')]).toEqual([[2, 1], [1, 1, 1], [3], [1, 1, 1]])
  const [cluster] = clusterPins(pins, 1)
  // The cluster sits halfway between its pins at 0 and 20.
  expect(cluster!.x).toBe(10)
  expect(threadAuthors(pins.map((pin) => pin.thread))).toMatchObject([{ unread: 1 }, { unread: 2 }])
  const closer = zoomForCluster(10, 1, { width: 1000, height: 700 })
  // Feeding the returned zoom back into `clusterPins` proves that it is large enough to separate
  // the pins.
  expect(sizes(closer)).toEqual([1, 1, 1])
  expect(zoomForCluster(0, 3, { width: 1000, height: 700 })).toBe(6)
})

test('moves the focus to the nearest pin, and keeps cards inside the window', () => {
  const pins = [9, 1, 5, 2].map((x) => ({ x, y: 0 }))
  // The order starts at the smallest x, not at the first element, and then goes on to the nearest
  // remaining pin.
  expect(sortPinsByProximity(pins).map(({ x }) => x)).toEqual([1, 2, 5, 9])
  const many = Array.from({ length: 101 }, (_, at) => ({ x: -at, y: 0 }))
  // A list of 101 pins comes back in its given order. It runs from 0 down to -100, so starting at
  // the smallest x, as above, would have reversed it.
  expect(sortPinsByProximity(many)).toEqual(many)
  const window = { width: 800, height: 600 }
  // A margin of 8 is kept on each side: 800 - 300 - 8 = 492 from the left, and -5 becomes 8 at the
  // top.
  expect(clampCardToWindow({ left: 790, top: -5 }, { width: 300, height: 100 }, window)).toEqual({
    left: 492,
    top: 8,
  })
})

/** Creates a controller. `settle()` lets the test complete or fail the last request to the store. */
function open(threads: CommentThread[] = []) {
  const toasts: ToastOptions[] = []
  const revealed: unknown[] = []
  const said: [string, ...unknown[]][] = []
  let settle = { done: (_: CommentsState) => {}, fail: (_: Error) => {} }
  const write =
    (name: string) =>
    (...args: unknown[]) => {
      // The call is recorded before anything is settled, so the length of `said` shows how many
      // requests have started.
      said.push([name, ...args])
      return new Promise<CommentsState>((done, fail) => {
        settle = { done, fail }
      })
    }
  const names = ['add', 'edit', 'remove', 'setResolved', 'setRead', 'react', 'move']
  const comments = {
    ...Object.fromEntries(names.map((name) => [name, write(name)])),
    // The array is copied at the time of the call. A test can change `threads` afterwards, and the
    // controller only notices at the next reload.
    list: async () => stateOf([...threads]),
    mentionable: async () => [{ id: 'ann', name: 'Ann', email: null }],
    watch: () => () => {},
  } as unknown as CommentsRepository
  const host: CommentsHost = {
    // The time of 5000 differs from the times in the threads, so a test can tell whether a moved
    // comment kept its own.
    anchorAt: (x, y) => ({ pageId: '0:1', x, y, nodeId: null, offset: null, timeMs: 5000 }),
    showAnchor: (anchor) => revealed.push(anchor),
    selectCommentTool() {},
    showToast: (toast) => toasts.push(toast),
    linkTo: async (id) => `https://x/f/F?comment=${id}`,
    copy: async () => {},
  }
  const kept: (string | null)[] = []
  // Stores text instead of the object, which fixes the state at the time of the call and resembles
  // what a reopened page would parse. Null stays null, to tell "nothing unsent" from a stored
  // value.
  host.keep = (unsent) => kept.push(unsent && JSON.stringify(unsent))
  const controller = new CommentsController(comments, host)
  // `settle` is returned through a function because each write replaces the variable. Returning
  // its value would hand out the initial functions, which do nothing.
  return { controller, toasts, revealed, said, kept, settle: () => settle }
}

test('a comment that cannot be saved becomes a draft again, without replacing another draft', async () => {
  const { controller, toasts, said, settle } = open([thread(1, 'ann')])
  await controller.start()
  controller.startDraft(4, 5)
  const written = { message: 'For @ann', mentions: ['bo'] }
  // `post()` runs up to the request before it returns, because there is no earlier reply to wait
  // for. The next lines can therefore check the state without awaiting anything.
  const posting = controller.post(written)
  expect(controller.get().draft).toBeNull()
  expect(controller.get().data?.threads[1]).toMatchObject({
    number: 0,
    anchor: { x: 4 },
    comments: [{ user: user('me') }],
  })
  expect(said[0]![1]).toMatchObject({ message: 'For @ann', mentions: ['bo', 'ann'] })
  // another user's comment arrives in the meantime
  await controller.reload()
  // The store only returns t1. The second thread is the pending one, which is added again to each
  // new answer.
  expect(controller.get().data?.threads).toHaveLength(2)
  controller.startDraft(8, 9)
  settle().fail(new Error('No way'))
  expect(await posting).toBe(false)
  expect(toasts).toMatchObject([{ kind: 'error', message: 'No way' }])
  // The failed thread disappears from the list, but its text waits among the hidden drafts because
  // the draft at 8 is in use. Closing that one brings it back.
  expect(controller.get()).toMatchObject({ draft: { anchor: { x: 8 } }, data: { threads: [{ id: 't1' }] } })
  controller.closeDraft()
  const lost = { anchor: { x: 4 }, written }
  expect(controller.get().draft).toMatchObject(lost)
  // opening a thread doesn't discard it either
  controller.openThread('t1')
  expect(controller.get()).toMatchObject({ open: 't1', draft: null })
  controller.startDraft(1, 2)
  controller.closeDraft()
  expect(controller.get().draft).toMatchObject(lost)
  const again = controller.post(written)
  // The store's answer replaces the pending thread, so the number changes from 0 to 2.
  settle().done(stateOf([thread(1, 'ann'), thread(2, 'me')]))
  expect(await again).toBe(true)
  expect(controller.get()).toMatchObject({ draft: null, data: { threads: [{}, { number: 2 }] } })
})

test('keeps an unsent reply if its card is closed or saving fails', async () => {
  const { controller, settle } = open([thread(1, 'ann')])
  await controller.start()
  const written = { message: 'Yes', mentions: [] }
  controller.setUnsentReply('t1', written)
  controller.openThread('t1')
  controller.openThread(null)
  // Opening and closing the card doesn't touch the stored reply, so this is still the same object.
  expect(controller.unsentReply('t1')).toBe(written)
  const sending = controller.reply('t1', written)
  // The reply leaves the field as soon as it is sent. Otherwise, a failure would join it with
  // itself.
  expect(controller.unsentReply('t1')).toBeUndefined()
  controller.setUnsentReply('t1', { message: 'And no', mentions: [] })
  settle().fail(new Error('No way'))
  expect(await sending).toBe(false)
  expect(controller.unsentReply('t1')?.message).toBe('Yes\nAnd no')
  // The counter goes up with each restore, which makes the change visible in the view even if
  // nothing else in it differs.
  expect(controller.get().returned).toBe(1)
})

test('sends replies one after another, and restores them in order if one fails', async () => {
  const { controller, said, settle } = open([thread(1, 'ann')])
  await controller.start()
  const reply = (message: string) => controller.reply('t1', { message, mentions: [] })
  const shown = () => controller.get().data!.threads[0]!.comments.map(({ message }) => message)
  const [first, ...others] = [reply('One'), reply('Two'), reply('Three')]
  // All three replies are shown at once, although only the first has been sent. The others wait
  // for the one before them to be saved.
  expect(shown()).toEqual(['Note 1', 'One', 'Two', 'Three'])
  expect(said).toHaveLength(1)
  settle().done(stateOf([thread(1, 'ann')]))
  expect(await first).toBe(true)
  // The second request starts a few promise steps after the first is saved. Until then, `settle()`
  // would still refer to the first one.
  await vi.waitFor(() => expect(said).toHaveLength(2))
  controller.setUnsentReply('t1', { message: 'Four', mentions: [] })
  settle().fail(new Error('No way'))
  // 'Three' is never sent, because its predecessor failed. It goes back above 'Four' first, and
  // 'Two' waits for that before it is placed on top, which keeps the order in which they were
  // written.
  expect(await Promise.all(others)).toEqual([false, false])
  expect([said.length, shown(), controller.unsentReply('t1')!.message]).toEqual([
    2,
    ['Note 1'],
    'Two\nThree\nFour',
  ])
  // if the reply field is empty, the caret goes below the restored text
  controller.setUnsentReply('t1', null)
  // A failed reply is no longer remembered as the predecessor, so this one is sent immediately and
  // can be settled on the next line.
  const fifth = reply('Five')
  settle().fail(new Error('No way'))
  expect([await fifth, controller.unsentReply('t1')!.message]).toEqual([false, 'Five\n\n'])
})

test('keeps an unsent reply if somebody else deletes the thread, but not if its author does', async () => {
  const threads = [thread(1, 'ann'), thread(2, 'me'), thread(3, 'bo')]
  const { controller, toasts, settle } = open(threads)
  await controller.start()
  const [first, second] = [
    { message: 'Yes', mentions: [] },
    { message: 'No', mentions: [] },
  ]
  controller.openThread('t1')
  controller.setUnsentReply('t1', first)
  // This request is still open when its thread disappears, so its text isn't among the unsent
  // replies at the time of the reload.
  const sending = controller.reply('t3', second)
  threads.splice(0)
  await controller.reload()
  // The reload notes where the deleted threads were. Because t1 was open, its reply appears at
  // once as a new comment at that position.
  expect(controller.get()).toMatchObject({ open: null, draft: { anchor: { pageId: '0:1' }, written: first } })
  expect(toasts).toHaveLength(1)
  // a reply that was being sent isn't lost either
  settle().fail(new Error('No such comment'))
  // After the failure, the reply to t3 also finds its thread gone and becomes a hidden draft,
  // behind the visible one.
  await sending
  controller.closeDraft()
  expect(controller.get().draft?.written?.message).toContain('No')
  controller.closeDraft()

  threads.push(thread(2, 'me'))
  await controller.reload()
  controller.openThread('t2')
  controller.setUnsentReply('t2', first)
  // `remove()` takes the unsent reply away before it sends the request. When the answer arrives
  // without t2, there is nothing left to turn into a new comment.
  const removing = controller.remove('t2')
  settle().done(stateOf([]))
  await removing
  expect(controller.get()).toMatchObject({ open: null, draft: null })
  expect(controller.unsent()).toBeNull()
})

test('shows a linked thread, marks it as read, resolves it and opens it again', async () => {
  const timed = { pageId: '0:1', x: 0, y: 0, nodeId: null, offset: null, timeMs: 2000 }
  const threads = [thread(1, 'ann', { resolvedAt: 4, unread: true, anchor: timed })]
  const { controller, toasts, revealed, said, settle } = open(threads)
  await controller.start()
  controller.openThread('t1', true)
  // A resolved thread would be filtered out of the list, so revealing it also switches on the
  // display of resolved threads.
  expect(controller.get()).toMatchObject({ open: 't1', showResolved: true })
  expect([revealed, said]).toEqual([[timed], [['setRead', ['t1'], true]]])
  void controller.move('t1', 3, 4)
  // The new position carries the time 5000 from the host, but the thread's own 2000 is sent.
  expect(said.at(-1)).toMatchObject(['move', 't1', { x: 3, timeMs: 2000 }])
  const resolving = controller.setThreadResolved('t1', true)
  settle().done(stateOf(threads))
  await resolving
  expect(controller.get().open).toBeNull()
  // Runs the Undo action of the toast, which sends the opposite request.
  toasts[0]!.action!.onAction()
  expect(said.at(-1)).toEqual(['setResolved', 't1', false])
})

test('restores unsent comments when the page is opened again', async () => {
  const [before, after] = [open([thread(1, 'ann')]), open([thread(1, 'ann')])]
  await Promise.all([before, after].map(({ controller }) => controller.start()))
  // without unsent text, nothing is stored that could replace the text of another page
  expect(before.kept).toEqual([])
  before.controller.startDraft(4, 5)
  before.controller.setDraftText({ message: 'A little larger?', mentions: [] })
  before.controller.setUnsentReply('t1', { message: 'Yes, and', mentions: [] })
  after.controller.restoreUnsentComments(JSON.parse(before.kept.at(-1)!))
  expect(after.controller.get().draft).toMatchObject({
    anchor: { x: 4 },
    written: { message: 'A little larger?' },
  })
  // No thread was open when the text was stored, so the draft is shown and the view moves to it.
  expect(after.revealed).toMatchObject([{ x: 4 }])
  expect(after.controller.unsentReply('t1')).toMatchObject({ message: 'Yes, and' })
  after.controller.closeDraft()
  after.controller.setUnsentReply('t1', null)
  // Once the last text is discarded, null is passed on, so that the stored copy doesn't outlive
  // it.
  expect(after.kept.at(-1)).toBeNull()
})

test('restores comments that were being sent when the page was closed, unless they arrived', async () => {
  const before = open([thread(1, 'ann')])
  await before.controller.start()
  before.controller.startDraft(4, 5)
  // Neither request is ever settled, as if the page had closed first. Both comments are therefore
  // stored under `sent`.
  void before.controller.post({ message: 'Too small ', mentions: [] })
  void before.controller.reply('t1', { message: 'Yes', mentions: [] })
  const kept = JSON.parse(before.kept.at(-1)!) as UnsentComments
  const anchor = kept.sent![0]!.anchor!

  const lost = open([thread(1, 'ann')])
  await lost.controller.start()
  // A lost comment with an anchor becomes a draft, one without becomes a reply. The lost reply
  // also sets `open`, so that its author notices it.
  expect(lost.controller.convertLostToUnsent(kept)).toEqual({
    drafts: [{ anchor, written: { message: 'Too small ', mentions: [] } }],
    answers: [['t1', { message: 'Yes', mentions: [] }]],
    open: 't1',
  })

  const answered = thread(1, 'ann')
  answered.comments.push({ ...answered.comments[0]!, id: 'c9', user: user('me'), message: 'Yes' })
  // The stored message lacks the trailing space that was typed, and still counts as having
  // arrived.
  const arrived = open([answered, thread(2, 'me', { anchor }, { message: 'Too small' })])
  await arrived.controller.start()
  const none = arrived.controller.convertLostToUnsent(kept)
  expect(none).toEqual({ drafts: [], answers: [], open: null })
  arrived.controller.restoreUnsentComments(none, true)
  // Null is stored although nothing unsent was ever reported by this controller. Without this
  // forced update, the old copy would remain and return on a later visit.
  expect(arrived.kept).toEqual([null])
})

test('restoring unsent comments late neither replaces newer text nor moves the view', async () => {
  const { controller, kept, revealed } = open([thread(1, 'ann')])
  const words = (message: string) => ({ message, mentions: [] })
  await controller.start()
  controller.startDraft(8, 9)
  controller.setDraftText(words('Newer'))
  controller.setUnsentReply('t1', words('and then'))
  const { anchor } = controller.get().draft!
  const older = { anchor: { ...anchor, x: 4 }, written: words('Older') }
  controller.restoreUnsentComments({ drafts: [older], answers: [['t1', words('First')]], open: 't1' })
  const { drafts } = JSON.parse(kept.at(-1)!) as UnsentComments
  // The visible draft comes first and the restored one queues behind it. The restored reply, in
  // contrast, goes above the newer text.
  expect(drafts.map(({ written }) => written?.message)).toEqual(['Newer', 'Older'])
  expect(controller.unsentReply('t1')?.message).toBe('First\nand then')
  // The request to open t1 is ignored because the user is already writing a comment.
  expect([controller.get().open, revealed]).toEqual([null, []])
  controller.closeDraft()
  expect(controller.get().draft).toEqual(older)

  // a user who is drawing sees the draft only after choosing the comment tool
  controller.closeDraft()
  controller.restoreUnsentComments({ drafts: [older], answers: [], open: null }, true)
  expect([controller.get().draft, revealed]).toEqual([null, []])
  controller.showHiddenDraft()
  expect([controller.get().draft, revealed]).toEqual([older, [older.anchor]])
})

test.each([
  ['COMMENT', 'Larger?'],
  ['MOVE', undefined],
])('after an early key press, an unsent comment is only shown if the tool is %s', async (tool, shown) => {
  const { controller } = open([])
  const anchor = { pageId: '0:1', x: 4, y: 5, nodeId: null, offset: null }
  const written = { message: 'Larger?', mentions: [] }
  service.commentsOf.mockReturnValue(controller)
  service.loadUnsentComments.mockReturnValue({ drafts: [{ anchor, written }], answers: [], open: null })
  // Plain event targets stand in for the page, just long enough to attach the feature and send it
  // a key press before the comments have loaded.
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('document', { body: new EventTarget() })
  const ui = { get: () => ({}), set() {} }
  const store = { tool, subscribe: () => () => {} }
  const ed = { store, ui, engine: {} } as unknown as EditorController
  feature.attach!(ed, {} as EditorParts)
  window.dispatchEvent(new Event('keydown'))
  vi.unstubAllGlobals()
  // `start()` returns the same promise on each call, so this waits for the one and only first
  // load. The extra microtask below gives work chained to it a chance to finish.
  await controller.start()
  await Promise.resolve()
  expect(controller.get().draft?.written?.message).toBe(shown)
})
