/*
 * Checks where posts end up on a social board, how copies, carousels and campaigns keep their
 * data, and what undo takes back. Every test gets a fresh board with its own step runner, and
 * keepPostsArranged is attached to it. Tests that depend on the arranger give it time through
 * settled before they look at the result. Positions are then read through places, for boxes by id,
 * or through inOrder, for the reading order, which is compared with the order in which the posts
 * were added.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keepPostsArranged } from './arranger.ts'
import { postContaining, socialOf } from './board.ts'
import { boardBrandId, setBoardBrand } from './board-brand.ts'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from './fixture.ts'
import { newStepRunner, readPost, type UndoStepRunner } from './post-data.ts'
import { addPostToPage, changePostFormat, saveOrRemoveCampaign, updatePostData } from './posts.ts'
import { createPreviewProfile } from './profile.ts'

let ed: TestBoard
let write: UndoStepRunner
let detach = () => {}

beforeEach(async () => {
  ed = await createTestBoard()
  write = newStepRunner(ed)
  detach = keepPostsArranged(ed)
})
afterEach(() => {
  detach()
  closeBoard(ed)
})

const settled = () => new Promise((done) => setTimeout(done, 5))
const places = () =>
  Object.fromEntries(
    socialOf(ed)
      .get()
      .posts.map(({ id, x, y, width, height }) => [id, [x, y, width, height]]),
  )
/**
 * Sorts by y and only on a tie by x, so it needs the posts of a row to have exactly the same y.
 * The ids are copied first because sort changes its array.
 */
const inOrder = (ids: readonly string[]) => {
  const { posts } = socialOf(ed).get()
  return [...ids].sort((a, b) => {
    const [p, q] = [a, b].map((id) => posts.find((post) => post.id === id)!)
    return p!.y - q!.y || p!.x - q!.x
  })
}

test('puts new posts into their grids, and each undo removes one', async () => {
  const posts = [1, 2, 3, 4].map(() => addPostToPage(ed, write, { formatId: 'instagram.post' }))
  const story = addPostToPage(ed, write, { formatId: 'instagram.story' })
  await settled()
  expect(inOrder(posts)).toEqual(posts)
  const now = places()
  // The fourth post opens the second row: same x as the first, and lower by the height of 1350 and
  // a gap of 80, so 1430 in all.
  expect(now[posts[3]!]).toEqual([now[posts[0]!]![0], now[posts[0]!]![1]! + 1350 + 80, 1080, 1350])
  expect(now[story]![0]).toBeGreaterThan(now[posts[2]!]![0]! + 1080)
  // Takes back the story, the last one added. Had arranging been a step of its own, this undo
  // would only move posts and five would remain.
  ed.engine.undo()
  expect(Object.keys(places())).toHaveLength(4)
  expect(() => addPostToPage(ed, write, { formatId: 'nowhere.post' })).toThrow()
})

test('returns the same board until a post or a campaign changes', async () => {
  const post = addPostToPage(ed, write, { formatId: 'instagram.post' })
  const text = addTestLayer(ed, post, [10, 10, 400, 80], { type: 'TEXT', textData: { characters: 'Yaz' } })
  await settled()
  const before = socialOf(ed).get()
  ed.engine.setProps([text], { textData: { characters: 'Kış' } })
  // toBe compares identity: a change inside a text layer must not make a new board object, while
  // the caption and the campaign below must.
  expect(socialOf(ed).get()).toBe(before)
  updatePostData(ed, write, [post], { caption: 'Kış' })
  const after = socialOf(ed).get()
  expect(after.posts).toMatchObject([{ data: { caption: 'Kış' } }])
  saveOrRemoveCampaign(ed, write, ed.store.page, { id: 'c', name: 'Kış', brandId: null, created: 1 })
  expect(socialOf(ed).get()).not.toBe(after)
})

test('finds the post that contains a layer, and doesn’t read the page if there is none', () => {
  const frame = addTestLayer(ed, ed.store.page, [5000, 0, 400, 400], { type: 'FRAME' })
  const inFrame = addTestLayer(ed, frame, [10, 10, 40, 40], {})
  // Reading several nodes at once, or with glance, counts as reading the page; looking up from a
  // layer may only ask for single nodes.
  const read = vi.spyOn(ed.engine, 'readNodes')
  expect(postContaining(ed, inFrame)).toBeNull()
  expect(read.mock.calls.filter(([refs]) => refs.length > 1)).toEqual([])
  expect(read.mock.calls.filter(([, options]) => options?.glance)).toEqual([])
  const post = addPostToPage(ed, write, { formatId: 'instagram.post' })
  const inPost = addTestLayer(ed, post, [10, 10, 40, 40], {})
  expect([post, inPost].map((id) => postContaining(ed, id)?.id)).toEqual([post, post])
})

test('sorts a moved post in where the user dropped it, in one undo step', async () => {
  const posts = [1, 2, 3].map(() => addPostToPage(ed, write, { formatId: 'instagram.post' }))
  await settled()
  const before = places()
  // m02 and m12 are the position, so this drops the third post at x -400 and y 180, ahead of the
  // first.
  ed.engine.setProps([posts[2]!], { transform: { m00: 1, m01: 0, m02: -400, m10: 0, m11: 1, m12: 180 } })
  await settled()
  expect(inOrder(posts)).toEqual([posts[2], posts[0], posts[1]])
  expect(places()[posts[2]!]).toEqual(before[posts[0]!])
  ed.engine.undo()
  await settled()
  expect(places()).toEqual(before)
  // A write by the arranger after the undo would have emptied the redo list.
  expect(ed.engine.undoState().canRedo).toBe(true)
})

test('pastes a post next to the selected one, not into it', async () => {
  const posts = [1, 2].map(() => addPostToPage(ed, write, { formatId: 'instagram.post' }))
  await settled()
  ed.engine.setSelection([posts[0]!])
  const copied = ed.engine.encodeSelectionKiwi()!
  ed.engine.setSelection([posts[1]!])
  ed.engine.pasteKiwi(copied)
  await settled()
  // Boxes become strings because a Set compares arrays by identity. Three different places mean
  // that the copy is a post of its own and doesn't lie exactly on an original.
  expect(new Set(Object.values(places()).map(String)).size).toBe(3)
  ed.engine.undo()
  expect(Object.keys(places())).toEqual(posts)
})

test('copies for another format are drafts, and the original posts don’t change', async () => {
  const posts = [1, 2].map(() => addPostToPage(ed, write, { formatId: 'instagram.post' }))
  // The status shows that copies start over as drafts. '#Deniz deniz' is stored as one tag, Deniz,
  // without the sign and without the repetition in another case.
  updatePostData(ed, write, posts, { caption: 'Yaz', hashtags: ['#Deniz deniz'], status: 'exported' })
  await settled()
  const before = places()
  const selected = ed.selection
  const copies = changePostFormat(ed, write, posts, 'linkedin.landscape', { duplicate: true })
  await settled()
  expect(copies).toHaveLength(2)
  expect(ed.selection).toEqual(selected)
  expect(readPost(ed, copies[0]!)).toMatchObject({
    formatId: 'linkedin.landscape',
    status: 'draft',
    exportedAt: null,
    caption: 'Yaz',
    hashtags: ['Deniz'],
  })
  expect(places()[copies[1]!]!.slice(2)).toEqual([1200, 627])
  expect(new Set(Object.values(places()).map(String)).size).toBe(4)
  // toMatchObject, because the copies are in places() too; the originals must still have their old
  // boxes.
  expect(places()).toMatchObject(before)
  ed.engine.undo()
  expect(places()).toEqual(before)
})

test('removing a campaign keeps its posts', () => {
  const { page } = ed.store
  const campaign = { id: 'c', name: 'Yaz', brandId: null, created: 1 }
  saveOrRemoveCampaign(ed, write, page, campaign)
  const post = addPostToPage(ed, write, { formatId: 'x.post', campaignId: 'c' })
  // The same id again replaces the campaign instead of adding a second one, so there is still one
  // group.
  saveOrRemoveCampaign(ed, write, page, { ...campaign, name: 'Kış' })
  expect(socialOf(ed).get().groups).toMatchObject([{ campaign: { name: 'Kış' }, posts: [{ id: post }] }])
  saveOrRemoveCampaign(ed, write, page, { id: 'c', remove: true })
  expect(socialOf(ed).get().groups).toMatchObject([{ campaign: null, posts: [{ id: post }] }])
})

test('the profile shows a post whose format has no slides, despite its old carousel data', () => {
  const formats = ['instagram.post', 'instagram.post', 'instagram.carousel', 'instagram.carousel']
  const posts = formats.map((formatId) => addPostToPage(ed, write, { formatId }))
  // at % 2 gives the indexes 0, 1, 0, 1. The second post stays in the feed although its index is
  // 1, as its format has no slides; the fourth is a later slide and drops out.
  for (const [at, id] of posts.entries())
    updatePostData(ed, write, [id], { group: { id: 'g', index: at % 2 } })
  expect(createPreviewProfile(socialOf(ed).get()).feed.map(({ id }) => id)).toEqual(posts.slice(0, 3))
})

test('numbers the slides of a carousel in the order of the board', async () => {
  const posts = [1, 2, 3].map(() => addPostToPage(ed, write, { formatId: 'instagram.carousel' }))
  for (const [index, id] of posts.entries()) updatePostData(ed, write, [id], { group: { id: 'g', index } })
  // Puts the first slide at x 9000, behind the other two, so the indexes 0, 1, 2 become 2, 0, 1.
  ed.engine.setProps([posts[0]!], { transform: { m00: 1, m01: 0, m02: 9000, m10: 0, m11: 1, m12: 224 } })
  await settled()
  expect(posts.map((id) => readPost(ed, id)?.group?.index)).toEqual([2, 0, 1])
})

const copied = async (ids: readonly string[]) => {
  ed.engine.setSelection(ids)
  const { created } = ed.engine.runCommand('DUPLICATE', { refs: ids })
  await settled()
  return created
}
const slideOf = (id: string) => readPost(ed, id)!.group!

test('slides added one after another form a carousel, and a copy of all forms a second one', async () => {
  const formatId = 'instagram.carousel'
  const slides = [addPostToPage(ed, write, { formatId })]
  // Each slide is added behind the last one, giving three with the indexes 0, 1 and 2; without
  // behind, the next post starts its own carousel.
  for (let count = 1; count < 3; count++)
    slides.push(addPostToPage(ed, write, { formatId, behind: slideOf(slides.at(-1)!) }))
  const other = addPostToPage(ed, write, { formatId })
  const carousel = slideOf(slides[0]!).id
  expect(slides.map(slideOf)).toEqual([0, 1, 2].map((index) => ({ id: carousel, index })))
  expect(slideOf(other).id).not.toBe(carousel)

  const [copy] = await copied([slides[1]!])
  expect(slideOf(copy!).id).toBe(carousel)
  const all = [...slides, copy!]
  // The copy of one slide has joined its carousel, which now has four. Copying all four gives a
  // carousel with a new id, and the first one keeps its slides.
  const copies = await copied(all)
  const second = slideOf(copies[0]!).id
  expect(second).not.toBe(carousel)
  expect(copies.map((id) => slideOf(id).id)).toEqual(copies.map(() => second))
  expect(copies.map((id) => slideOf(id).index).sort()).toEqual([0, 1, 2, 3])
  expect(new Set(all.map((id) => slideOf(id).id))).toEqual(new Set([carousel]))
  // there are more slides than fit into a row, but the slides of each carousel stay together
  const inRows = inOrder([...all, other, ...copies]).map((id) => slideOf(id).id)
  // Counts the posts whose carousel differs from that of the post before, the very first included.
  // Nine slides of three carousels give exactly three; a carousel torn apart by another would give
  // more.
  expect(inRows.filter((id, at) => id !== inRows[at - 1])).toHaveLength(3)
  changePostFormat(ed, write, [all[0]!], 'instagram.post')
  expect(readPost(ed, all[0]!)?.group).toBeNull()
  // when its format has slides again, the post starts a new carousel, to which slides can be added
  changePostFormat(ed, write, [all[0]!], formatId)
  expect(slideOf(all[0]!)).toMatchObject({ id: expect.not.stringMatching(second), index: 0 })
})

// The last number is the width of the upright box around the turned post of 1080 by 1350. At 30°
// it is 1080 · cos 30° + 1350 · 0.5 = 935.3 + 675, rounded to 1610.
test.each<[string, [number, number, number, number], number]>([
  ['mirrored', [-1, 0, 0, 1], 1080],
  ['turned by a quarter', [0, -1, 1, 0], 1350],
  ['turned by 30°', [Math.cos(Math.PI / 6), -0.5, 0.5, Math.cos(Math.PI / 6)], 1610],
])(
  'a post that is %s keeps its place in the order, and covers no other post',
  async (_, [m00, m01, m10, m11], width) => {
    const posts = [1, 2, 3].map(() => addPostToPage(ed, write, { formatId: 'instagram.post' }))
    await settled()
    const [x, y] = places()[posts[1]!]!
    const middle = { x: x! + 540, y: y! + 675 }
    // Solves m00 · 540 + m01 · 675 + m02 = middle.x, so the post turns around its middle instead
    // of its corner. For the quarter turn m02 is middle.x + 675 and m12 is middle.y - 540.
    const m02 = middle.x - 540 * m00 - 675 * m01
    const m12 = middle.y - 540 * m10 - 675 * m11
    ed.engine.setProps([posts[1]!], { transform: { m00, m01, m02, m10, m11, m12 } })
    await settled()
    expect(inOrder(posts)).toEqual(posts)
    const boxes = posts.map((id) => places()[id]!.map(Math.round))
    expect(boxes[1]![2]).toBe(width)
    for (const [at, [left]] of boxes.entries())
      if (at) expect(left).toBeGreaterThanOrEqual(boxes[at - 1]![0]! + boxes[at - 1]![2]!)
  },
)

test('copies for another format are in the order of the board, not in stacking order', async () => {
  const posts = [1, 2, 3, 4, 5].map(() => addPostToPage(ed, write, { formatId: 'instagram.post' }))
  for (const [at, id] of posts.entries()) updatePostData(ed, write, [id], { caption: String(at) })
  const [first] = posts
  // Puts the first post on top in the stacking order. The ids go in reversed as well, so neither
  // the stacking nor the order of the argument would give 0 to 4.
  ed.engine.moveNodes([first!], ed.store.page, 5)
  const captions = (ids: readonly string[]) => inOrder(ids).map((id) => readPost(ed, id)!.caption)
  const copies = changePostFormat(ed, write, posts.toReversed(), 'linkedin.landscape', { duplicate: true })
  await settled()
  expect(captions(copies)).toEqual(['0', '1', '2', '3', '4'])
  // several rows of low posts are so close together that they would be one row of tall posts
  const stories = changePostFormat(ed, write, copies, 'instagram.story')
  await settled()
  expect(captions(stories)).toEqual(['0', '1', '2', '3', '4'])
})

test('in a design file posts stay where they are, and a copied carousel becomes a new one', async () => {
  // Posts aren't moved in this kind of file, as the comparison with before shows, but the copies
  // still get a carousel of their own.
  Object.assign(ed.source, { editorType: 'design' })
  const formatId = 'instagram.carousel'
  const slides: string[] = []
  for (const _ of [1, 2]) {
    const behind = slides.length ? readPost(ed, slides.at(-1)!)?.group : undefined
    slides.push(addPostToPage(ed, write, { formatId, behind }))
  }
  const before = places()
  ed.engine.setSelection(slides)
  ed.engine.runCommand('DUPLICATE', {})
  await settled()
  const { posts } = socialOf(ed).get()
  expect(posts).toHaveLength(4)
  expect(places()).toMatchObject(before)
  const carousels = posts.map(({ data }) => data.group!.id)
  expect(new Set(carousels).size).toBe(2)
  expect(posts.map(({ data }) => data.group!.index).sort()).toEqual([0, 0, 1, 1])
})

test('a board can have no brand although its posts have one', () => {
  addPostToPage(ed, write, { formatId: 'x.post', brandId: 'a' })
  expect(boardBrandId(ed)).toBe('a')
  // The null is stored as a choice: before it, the board took brand a from its post, and after the
  // undo it does so again.
  setBoardBrand(ed, null)
  expect(boardBrandId(ed)).toBeNull()
  ed.engine.undo()
  expect(boardBrandId(ed)).toBe('a')
})
