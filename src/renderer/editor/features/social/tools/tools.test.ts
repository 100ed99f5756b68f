/*
 * Runs the social tools by name, as an agent would, against a real test board, and checks both
 * their answers and the posts they leave behind. A new board and `env` are made for each test,
 * with the agent's page kept apart from the shown one. `ask` is for calls that must succeed and
 * parses their JSON, while `say` returns the plain text, mostly to check a refusal. Later steps of
 * a test build on the ids that earlier calls returned.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createErrorResult, textOfResult } from '../../../../../shared/agents/tool-call.ts'
import type { ToolEnv } from '../../../agents/calls/tool-env.ts'
import { AgentTurns } from '../../../agents/turns/turns.ts'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from '../../../social/fixture.ts'
import { readPost } from '../../../social/post-data.ts'
import { tools } from './index.ts'

/** The page that the agent works on. The user is looking at another one. */
const PAGE = '0:77'
let ed: TestBoard
let env: ToolEnv
let shown: string
beforeEach(async () => {
  ed = await createTestBoard()
  shown = ed.store.page
  // The agent's page is added straight through the engine, without switching to it, so `shown`
  // stays the open page.
  const page = { guid: PAGE, type: 'CANVAS', name: 'Autumn', phase: 'CREATED' }
  const parentIndex = { guid: '0:0', position: '~' }
  const message = { type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [{ ...page, parentIndex }] }
  expect(ed.engine.applyChanges(message as never, 'system')).toBe(0)
  const turns = new AgentTurns(ed)
  env = {
    ed,
    // Writes are bound to `PAGE` here; without that, they would have no tie to the page the agent
    // works on.
    write: (_label, change, refs) => turns.write(null, 'Agent', change, { refs, page: PAGE }),
    page: () => PAGE,
  }
})
afterEach(() => closeBoard(ed))

/**
 * A tool may reject by throwing. Turning that into an error result lets the tests read refusals
 * and answers in the same way.
 */
const run = async (name: string, args: object) => {
  try {
    return await tools[name]!(env, { ...args })
  } catch (error) {
    return createErrorResult(error)
  }
}
const say = async (name: string, args: object = {}) => textOfResult(await run(name, args))
/**
 * The failure message of this check is the tool's own text. Because the JSON is spread into an
 * object, an array answer arrives with the keys 0, 1 and so on, and has to be read with
 * `Object.values`.
 */
const ask = async (name: string, args: object = {}) => {
  const result = await run(name, args)
  expect(result.isError, textOfResult(result)).toBeFalsy()
  return { ...JSON.parse(textOfResult(result)), ...(result.files && { bytes: result.files }) }
}
const words = (characters: string, fontSize: number) => ({
  type: 'TEXT' as const,
  textData: { characters },
  fontSize,
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
})

// Both calls name the first slide, yet the new slides get the indexes 1 and 2 in its group and
// take over its campaign. A post in another format can't be put behind a slide.
test('slides that are added after each other form one carousel', async () => {
  const formatId = 'instagram.carousel'
  const { nodeId: behind, campaignId } = await ask('new_post', { formatId, campaign: 'Autumn' })
  // each new slide is added at the end, no matter which slide `behind` names
  const more = [
    await ask('new_post', { formatId, behind }),
    await ask('new_post', { formatId, behind }),
  ] as const
  const { id } = readPost(ed, behind)!.group!
  expect(more.map(({ nodeId }) => readPost(ed, nodeId))).toMatchObject([
    { group: { id, index: 1 }, campaignId },
    { group: { id, index: 2 }, campaignId },
  ])
  expect(await say('new_post', { formatId: 'instagram.post', behind })).toContain('behind is a slide')
})

// Follows one campaign from its first post to its removal. The order matters: the template is
// saved from the first post after its text layers exist, and the second post is made from that
// template.
test('creates, fills, checks and reads a campaign on a page that isn’t shown', async () => {
  const first = await ask('new_post', { formatId: 'instagram.post', campaign: ' Autumn ', name: 'One' })
  expect(first).toMatchObject({ name: 'One', size: { width: 1080, height: 1350 }, slots: [] })
  const { campaignId, nodeId } = first
  addTestLayer(ed, nodeId, [90, 200, 800, 120], words('Old words', 96))
  addTestLayer(ed, nodeId, [90, 500, 800, 60], words('Below', 32))
  const { templateKey } = await ask('save_as_template', { nodeId, name: 'News' })
  // `list_templates` answers with an array, which `ask` has turned into an object, so its values
  // are taken out again.
  const [template] = await ask('list_templates', { platform: 'instagram' }).then(Object.values)
  expect(template).toMatchObject({ key: templateKey, name: 'News', source: 'local', animated: false })

  const second = await ask('new_post', { formatId: 'instagram.post', campaignId, templateKey })
  expect(second.slots).toMatchObject([
    { role: 'headline', text: 'Old words', locked: false },
    { role: 'body' },
  ])
  // The template has only a headline and a body, so a value for `cta` is refused by name. The next
  // call leaves it out and succeeds.
  const values = { headline: 'New words', cta: 'Buy' }
  expect(await say('fill_slots', { nodeId: second.nodeId, values })).toContain('no slot for cta')
  expect(await ask('fill_slots', { nodeId: second.nodeId, values: { headline: 'New words' } })).toEqual({
    nodeId: second.nodeId,
    filled: ['headline'],
  })
  // The caption keeps its outer spaces and has 10 characters. The count of 17 fits these, 5 for
  // `#a #b` and 2 between them. `#a` and `a` are one hashtag, hence 2 and not 3.
  const told = await ask('set_post', {
    nodeIds: [second.nodeId],
    caption: ' As it is ',
    hashtags: ['#a', 'a', 'b'],
    status: 'approved',
  })
  expect(told.posts).toMatchObject([{ status: 'approved', caption: { count: 17 }, hashtags: { count: 2 } }])

  const board = await ask('get_board')
  expect(board).toMatchObject({ pageId: PAGE, unplaced: [] })
  expect(board.campaigns).toMatchObject([{ name: 'Autumn', posts: [{}, { caption: ' As it is ' }] }])
  // An empty `nodeIds` means all posts of the page here, whereas `apply_template` refuses it.
  expect((await ask('check_posts', { nodeIds: [] })).posts).toHaveLength(2)
  const wide = await ask('resize_post', {
    nodeId: second.nodeId,
    formatId: 'instagram.story',
    duplicate: true,
  })
  expect(wide.posts).toMatchObject([{ width: 1080, height: 1920 }])
  // After all these writes, the user still sees the same page, and nothing was put on it.
  expect(ed.store.page).toBe(shown)
  expect(ed.engine.readNode(shown, { fields: [], childIds: true })?.childIds ?? []).toEqual([])

  // Removing a campaign keeps its posts: the first, the second and the resized copy all become
  // unplaced.
  expect(await ask('set_campaign', { campaignId, remove: true })).toMatchObject({ removed: campaignId })
  expect((await ask('get_board')).unplaced).toHaveLength(3)
  expect(readPost(ed, second.nodeId)?.campaignId).toBeNull()
})

test('marks posts as exported once their files are saved', async () => {
  const { nodeId } = await ask('new_post', { formatId: 'instagram.post' })
  // A failed save has to reach the agent unchanged, and the post must stay a draft, since no file
  // exists yet.
  const full = "The file couldn't be saved: no space left on device"
  env.saveFiles = () => Promise.reject(new Error(full))
  expect(await run('export_posts', { nodeId, preset: 'pdf' })).toEqual(createErrorResult(full))
  expect(readPost(ed, nodeId)?.status).toBe('draft')
  // Returns the size check as part of its text, so the last match also proves that the PDF has
  // more than 100 bytes.
  env.saveFiles = async ([file]) => `Saved: ${file!.name}, ${file!.data.length > 100}`
  expect(await say('export_posts', { nodeId, preset: 'pdf' })).toMatch(/Saved: .*\.pdf, true$/)
  expect(readPost(ed, nodeId)?.status).toBe('exported')
})

test('turns frames into posts if they are directly on the page', async () => {
  const frame = addTestLayer(ed, PAGE, [0, 0, 500, 500], { type: 'FRAME', name: 'Plain' })
  const inner = addTestLayer(ed, frame, [0, 0, 100, 100], { type: 'FRAME', name: 'Inner' })
  expect(await say('set_post', { nodeId: frame, caption: 'x' })).toBe(
    `set_post: ${frame} isn't a post — pass formatId to make it one.`,
  )
  const formatId = 'x.post'
  const { formats } = await ask('list_formats', { platform: 'x' })
  const [{ id }] = formats
  // `inner` lies in another frame, not directly on the page, so even a valid format can't make it
  // a post.
  expect(await say('set_post', { nodeId: inner, formatId: id })).toContain("isn't a top-level frame")
  expect(await say('set_post', { nodeId: frame, formatId: `${formatId}?` })).toBe(
    'set_post: no format x.post? (list_formats lists them).',
  )
  expect(await ask('set_post', { nodeId: frame, formatId: id })).toMatchObject({ posts: [{ formatId: id }] })
  // Becoming a post gives the frame a format but doesn't resize it.
  expect(ed.engine.readNode(frame, { fields: ['size'] })?.size).toEqual({ x: 500, y: 500 })
})

// Each row has a tool, its arguments and a part of the expected text. `9-9` is looked up as `9:9`,
// and 7 and a blank string don't count as node ids. The string `true` isn't refused as a filter:
// the call gets as far as the note for a file without templates.
test.each([
  ['new_post', {}, 'new_post: formatId (list_formats lists them).'],
  ['new_post', { formatId: 'instagram.post', campaignId: 'c' }, 'new_post: no campaign c on this page'],
  ['new_post', { formatId: 'instagram.post', templateKey: 'k' }, 'new_post: no template k (list_templates'],
  ['apply_template', { nodeIds: [] }, 'apply_template: no nodes given — nodeIds is empty.'],
  ['resize_post', { nodeId: '9-9' }, 'No layer 9:9 in this file. Use get_board or get_metadata to find ids.'],
  ['fill_slots', { nodeId: PAGE }, `fill_slots: ${PAGE} isn't a post (get_board lists the posts;`],
  ['check_posts', { nodeIds: [7, ' '] }, 'check_posts: no nodes given'],
  ['check_posts', {}, 'No posts on this page.'],
  ['set_campaign', { remove: true }, 'set_campaign: remove needs the campaignId.'],
  ['set_campaign', { name: ' ' }, 'set_campaign: a new campaign needs its name.'],
  ['list_formats', { platform: 'y' }, 'list_formats: platform is one of instagram, linkedin'],
  ['export_posts', { campaignId: 'c' }, 'export_posts: no campaign c on this page (get_board lists them).'],
  ['list_templates', { animated: 'true' }, 'then offer save_as_template.'],
])('%s %j says what to do instead', async (name, args, words) => {
  expect(await say(name, args)).toContain(words)
})
