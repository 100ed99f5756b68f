/*
 * Runs `make_posts` against a test board and a fake environment, from the tool call to the summary
 * of the review task. The fake `world` records requested images, prompts and placed images, and
 * its `worker` and `image` functions can be replaced to make an agent or image fail, hang or draw.
 * Most cases call the tool, wait for the review task, and then compare the returned node ids with
 * the page and the records. The later cases cover images that outlive their layout, rejected
 * arguments, animation, and files without a board.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { FlushReason } from '../../../controller/controller.ts'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from '../../../social/fixture.ts'
import { newStepRunner, readPost } from '../../../social/post-data.ts'
import { addPostToPage } from '../../../social/posts.ts'
import { saveAsTemplate } from '../../../social/templates/save-template.ts'
import { createTestManagerEnv, testBrand } from '../fixture.ts'
import { findNextRowStart } from './frame-rows.ts'
import { placeWaitingImages } from './post-frame.ts'

let ed: TestBoard
let at: ReturnType<typeof createTestManagerEnv>
// Each test gets its own board and environment, because the tests replace functions of `world` and
// count what it recorded.
beforeEach(async () => {
  ed = await createTestBoard()
  at = createTestManagerEnv(ed)
})
afterEach(() => closeBoard(ed))

/**
 * The brand is found by its name regardless of case, although its id is 'b'. Requesting 'post'
 * twice with one variation gives variations 1 and 2 of that format, so this request makes three
 * posts.
 */
const wanted = { brand: 'ada', products: ['Jerrycan'], formats: ['post', 'post', 'story'], variations: 1 }
const layers = () => ed.engine.readNode(ed.store.page, { childIds: true })?.childIds ?? []
/**
 * The review task ends last, so waiting for it alone covers the layouts and images too.
 */
const reviewed = async (id: string) => (await at.env.queue.waitFor([id], 5000))[0]!

test('creates all posts in one undo step, then adds layouts and images', async () => {
  const { world, env, call } = at
  const made = (await call('make_posts', { ...wanted, request: 'Two posts and a story' })).json()
  // Only names that occur more than once get a number, so the story has none.
  expect(made.posts.map(({ name, formatId }: any) => [name, formatId])).toEqual([
    ['Jerrycan – Post 1', 'brand:b:post'],
    ['Jerrycan – Post 2', 'brand:b:post'],
    ['Jerrycan – Story', 'brand:b:story'],
  ])
  const ids = made.posts.map(({ nodeId }: any) => nodeId)
  expect(layers()).toEqual(ids)
  expect(world.shown).toHaveLength(1)
  expect(readPost(ed, ids[0])).toMatchObject({ brandId: 'b', productIds: ['p'], campaignId: made.campaignId })
  // Each post has an agent task followed by its image task, and the review comes last. Other tests
  // pick tasks by these positions.
  expect(made.tasks.map(({ kind }: any) => kind).join(' ')).toBe('agent image agent image agent image review')
  expect(made.next).toContain('set_post')

  const { state, nodeIds, summary } = await reviewed(made.reviewTaskId)
  expect({ state, nodeIds, summary }).toEqual({
    state: 'done',
    nodeIds: ids,
    summary: '3 posts ready for review',
  })
  expect(world.placed).toHaveLength(3)
  // Each photo was read only once for all images.
  expect([...world.read].sort()).toEqual(['logo', 'mood', 'p-1', 'p-2', 'p-3'])
  expect(world.asked[0]).toMatchObject({ aspectRatio: '4:5', size: { width: 1080, height: 1350 } })
  // Three images give only two different numbers: the second post continues at 2, while the story,
  // as another format, starts at 1 again.
  expect(new Set(world.asked.map(({ prompt }) => /Variation \d/.exec(prompt)?.[0]))).toEqual(
    new Set(['Variation 1', 'Variation 2']),
  )
  expect(env.data()).toMatchObject({
    briefs: [{ id: made.briefId }],
    posts: [{ frameNodeId: ids[0] }, {}, {}],
  })

  // Brand, products and variations are left out here and come from the earlier brief. One format
  // with one variation makes one post.
  const again = (await call('make_posts', { briefId: made.briefId, formats: ['story'] })).json()
  expect(again.posts).toHaveLength(1)
  expect(again.campaignId).toBe(made.campaignId)
  await reviewed(again.reviewTaskId)
})

test('removes all posts of a request with one undo', async () => {
  const { reviewTaskId } = (await at.call('make_posts', wanted)).json()
  // Ending every task, including the review, keeps later work from adding its own changes before
  // the undo below. The frames are still there because they were created before the tasks started.
  at.env.queue.stopWhere(() => true)
  await reviewed(reviewTaskId)
  expect(layers()).toHaveLength(3)
  ed.engine.undo()
  expect(layers()).toEqual([])
})

test('finishes the other posts when some of them fail', async () => {
  const { world, env, call } = at
  // Only the second post has variation 2. The story is variation 1 of its own format, so its image
  // succeeds.
  world.image = async ({ prompt }) => {
    if (prompt.includes('Variation 2')) throw new Error('Too many people in it')
  }
  let made: any
  world.worker = async ({ title, id }) => {
    // A worker can start before the result of the call has been assigned to `made`, and the
    // story's branch needs the node id from it.
    await expect.poll(() => made).toBeTruthy()
    if (title.endsWith('Post 1')) env.queue.stop(id)
    if (title.endsWith('Story')) ed.engine.runCommand('DELETE', { refs: [made.posts[2].nodeId] })
    return {}
  }
  made = (await call('make_posts', wanted)).json()
  const { state, nodeIds, summary } = await reviewed(made.reviewTaskId)
  expect(state).toBe('done')
  // The second post stays in the list although its image failed, because its frame is still on the
  // board. Only the deleted story is left out.
  expect(nodeIds).toEqual([made.posts[0].nodeId, made.posts[1].nodeId])
  for (const words of [
    '“Frame: Jerrycan – Post 1” was stopped',
    '“Picture: Jerrycan – Post 2” failed: Too many people in it',
    '“Jerrycan – Story” isn’t there any more',
  ])
    expect(summary).toContain(words)
  // The image of the stopped layout was paid for, so it is placed. The deleted post stays deleted.
  expect(world.placed).toHaveLength(1)
  // All three images were requested, including the failed one and the one whose post was deleted.
  expect(world.asked).toHaveLength(3)
})

test('uses the template for posts whose size it has, and draws the others', async () => {
  const { world, call } = at
  const drawn = addPostToPage(ed, newStepRunner(ed), { formatId: 'instagram.post' })
  const headline = { textData: { characters: 'Big news' }, fontSize: 90 }
  addTestLayer(ed, drawn, [80, 80, 900, 120], { type: 'TEXT', name: 'Title', ...headline })
  const image = { type: 'IMAGE' as const, image: { hash: Array.from({ length: 20 }, () => 7) }, opacity: 1 }
  const photo = addTestLayer(ed, drawn, [0, 300, 1080, 900], {
    type: 'ROUNDED_RECTANGLE',
    fillPaints: [image],
  })
  expect(photo).toBeTruthy()
  // Saving returns either an error or a key, so the check below also narrows the type for
  // `saved.key`.
  const saved = newStepRunner(ed)('Save', () => saveAsTemplate(ed, drawn, { name: 'News' }))
  if ('error' in saved) throw new Error(saved.error)
  const made = (
    await call('make_posts', { ...wanted, formats: ['post', 'story'], template: saved.key })
  ).json()
  // The key is returned unchanged as soon as one post uses the template, even though the story is
  // drawn.
  expect(made.template).toBe(saved.key)
  const records = made.posts.map(({ nodeId }: any) => readPost(ed, nodeId))
  expect(records).toMatchObject([
    { formatId: 'instagram.post', template: { key: saved.key }, brandId: 'b' },
    { formatId: 'brand:b:story', template: null },
  ])
  expect((await reviewed(made.reviewTaskId)).summary).toBe('2 posts ready for review')
  // The placed id is the post frame itself: a frame with a picture slot gets its image through
  // `fill_slots`, which takes the id of the frame.
  expect(world.placed[0]).toBe(made.posts[0].nodeId)
  expect([...world.prompts.values()].map((prompt) => prompt.includes('made from a template'))).toEqual([
    true,
    false,
  ])
  // An unknown template doesn't reject the request. The posts are drawn, and the result says that
  // the template wasn't used.
  const unknown = (await call('make_posts', { ...wanted, template: 'gone' })).json()
  expect(unknown.template).toContain('not used: gone')
})

test('gives agents the logo as a file, unless the brand’s library file has it', async () => {
  const { world, env, call } = at
  // The brand names a library file in both rounds. Only the list of available libraries changes,
  // so the first round has to fall back to the attached logo.
  env.brands.list = async () => [{ ...testBrand, libraryFileKey: 'brands' }]
  for (const [libraries, words] of [
    [[], 'The logo is the attached file /chat/Ada-logo.png'],
    [['brands'], 'the library file brands enabled in this file'],
  ] as const) {
    world.libraries = [...libraries]
    await reviewed((await call('make_posts', { ...wanted, formats: ['post'] })).json().reviewTaskId)
    expect(world.prompts.get('Frame: Jerrycan – Post')).toContain(words)
  }
})

test('places a paid image when the file is closed during the layout', async () => {
  const { world, env, call } = at
  // This promise never settles, so the layout task stays unfinished for the whole test.
  world.worker = () => new Promise(() => {})
  const made = (await call('make_posts', { ...wanted, formats: ['post'] })).json()
  // Index 1 is the image task of the only post, as its agent task comes first.
  await env.queue.whenEnded(made.tasks[1].taskId)
  const flush = (why: FlushReason) => Promise.all([...ed.beforeFlush].map((run) => run(why)))
  // The agent is still drawing the frame, so placing the image now would create a second frame.
  for (const why of ['hide', 'save', 'copy'] as const) await flush(why)
  expect(world.placed).toEqual([])
  // Leaving the file is the last chance to place the image, so it no longer waits for the agent.
  await flush('leave')
  expect(world.placed).toHaveLength(1)
})

test('places a paid image after a crash, when the file is next opened', async () => {
  const { world, env, call } = at
  const blobs = new Map<string, Uint8Array>()
  // `set` returns the map, so its size after adding is the number in the new key. The first call
  // stores 'blob1' in an empty map, and then reads size 1 and returns 'blob1'.
  const put = async (bytes: Uint8Array) => `blob${blobs.set(`blob${blobs.size + 1}`, bytes).size}`
  Object.assign(ed.images, { store: { put, get: async (id: string) => blobs.get(id) ?? null } })
  world.worker = () => new Promise(() => {})
  const made = (await call('make_posts', { ...wanted, formats: ['post', 'post'] })).json()
  // Waits for the image tasks only, because the agent tasks and the review never end here.
  for (const { taskId, kind } of made.tasks) if (kind === 'image') await env.queue.whenEnded(taskId)
  expect([blobs.size, world.placed]).toEqual([2, []])
  const [first, second] = made.posts.map(({ nodeId }: any) => nodeId)
  // The second post's image is still stored. Its post has a known frame id, so no new frame is
  // created for it after this deletion.
  ed.engine.runCommand('DELETE', { refs: [second] })
  await placeWaitingImages(env)
  expect(world.placed).toEqual([env.read(first)!.childIds[0]])
  // The first run cleared `waitingBlob` on both posts, so a second run finds nothing to place.
  await placeWaitingImages(env)
  expect(world.placed).toHaveLength(1)
})

test.each([
  [{ variations: 9 }, '9 variations are too many (at most 8)'],
  [{ variations: 8, formats: ['post', 'story', 'square', 'instagram.reel'] }, '32 posts are too many'],
  [{ products: ['Lamp'] }, 'no product “Lamp” of Ada'],
  [{ brand: 'Eve' }, 'no brand “Eve” in the library'],
  [{ briefId: 'x' }, 'no brief x in this chat'],
])('rejects %o before anything is created', async (args, words) => {
  // An error thrown by the tool arrives as a result with `isError`, not as a rejected promise. In
  // the second row, 8 variations are allowed on their own, but 4 formats × 8 make 32 posts, above
  // the limit of 24.
  const { isError, text } = await at.call('make_posts', { ...wanted, ...args })
  expect(isError).toBe(true)
  expect(text).toContain(words)
  expect(layers()).toEqual([])
  expect(at.world.asked).toEqual([])
})

test('generates no images in a file that the user may only view', async () => {
  ed.ui.set({ viewOnly: true })
  expect((await at.call('make_posts', wanted)).text).toContain('may only view')
  expect([at.env.queue.list(), at.world.asked]).toEqual([[], []])
})

test('animates a reel after its image is placed, within the platform’s maximum length', async () => {
  const { world, call } = at
  const made = (
    await call('make_posts', { ...wanted, formats: ['instagram.reel'], animate: { seconds: 4000 } })
  ).json()
  await reviewed(made.reviewTaskId)
  const animation = [...world.prompts].find(([title]) => title.startsWith('Animate: '))!
  // Prompts are kept in the order in which they were added, so the last key shows that the
  // animation started after the layout.
  expect([...world.prompts.keys()].at(-1)).toBe(animation[0])
  expect(animation[1]).toMatch(/duration: (\d+), playback: "ONCE"/)
  expect(Number(/duration: (\d+)/.exec(animation[1])![1])).toBeLessThan(4000)
})

test('lets agents draw frames in rows in a design file, and adds a missing frame for an image', async () => {
  // From here on the file counts as a design file, so the call reserves positions and agents have
  // to create the frames.
  Object.assign(ed.source, { editorType: 'design' })
  ed.ui.set({ mode: 'design' })
  const { world, env, call } = at
  // Plays the part of the agent: it reads name, size and position from the prompt and creates that
  // frame. The expression depends on the exact wording of `createNewFramePrompt`, so both must
  // change together.
  const draw = async (title: string) => {
    const prompt = world.prompts.get(title)!
    const [, name, width, height, x, y] =
      /named exactly "(.+?)", (\d+) × (\d+), at x (-?\d+), y (-?\d+)/.exec(prompt)!
    const box = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) }
    await env.tool('create_nodes', { nodes: [{ type: 'FRAME', name, ...box }] })
  }
  world.worker = async ({ title }) => {
    // The story's agent fails without drawing. Its image still arrives, so an empty frame is
    // created for it, which is why two frames and two images are expected below.
    if (title.endsWith('Story')) throw new Error('Lost the thread')
    await draw(title)
    return {}
  }
  const first = (await call('make_posts', { ...wanted, formats: ['post', 'story'] })).json()
  const { nodeIds = [], summary } = await reviewed(first.reviewTaskId)
  const places = (ids: readonly string[]) => ids.map((id) => env.read(id)).map((box) => [box?.x, box?.y])
  // The second frame starts at 1080 + 80 = 1160, the width of the first one plus the gap.
  expect(places(nodeIds)).toEqual([
    [0, 0],
    [1160, 0],
  ])
  expect(summary).toContain('Lost the thread')
  expect(world.placed).toHaveLength(2)
  const second = (await call('make_posts', { ...wanted, formats: ['square'] })).json()
  // The next request starts a new row below the tallest frame of the first: the story's height of
  // 1920 plus a gap of 160.
  expect(places((await reviewed(second.reviewTaskId)).nodeIds ?? [])).toEqual([[0, 1920 + 160]])
})

test('starts a row to the right of everything on the page, at the top of the highest layer', () => {
  addTestLayer(ed, ed.store.page, [-200, 300, 300, 100], { type: 'FRAME' })
  // Rotated by 90° around the corner that is now on the right.
  const transform = { m00: 0, m01: -1, m02: 900.4, m10: 1, m11: 0, m12: 40 }
  // The rotation maps a point (x, y) to (900.4 − y, 40 + x), so this layer covers x 400.4 to 900.4
  // and y 40 to 140. Its right edge plus 160 is 1060.4, which gives 1060 as a whole number. Its
  // top at 40 is above the other layer's 300.
  addTestLayer(ed, ed.store.page, [0, 0, 100, 500], { type: 'FRAME', transform })
  expect(findNextRowStart(at.env, ed.store.page)).toEqual({ x: 1060, y: 40 })
})
