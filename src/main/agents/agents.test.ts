/*
 * Tests `Agents` against a fake platform, but with a real temporary folder and a real local
 * server. Before each test, a new page, a new `Agents` and a running turn called `turn` are set up
 * in the shared variables. A test sends a tool call with `run`, waits until the page has heard a
 * question or a call, answers it as the page with `say` or `answer`, and only then awaits the
 * result. Awaiting earlier would block, because the call is itself waiting for the page. Tests of
 * a restart create a second `Agents` from the same `needs`, which finds the files of the first.
 */
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AttachResult } from '../../shared/agents/attachments.ts'
import {
  createTextResult,
  type PageToolCall,
  type ToolResult,
  textOfResult,
} from '../../shared/agents/tool-call.ts'
import type {
  AiRepository,
  FileMeta,
  FileQuery,
  FolderRecord,
  ListedFile,
  WorkspaceRepository,
} from '../../shared/store/index.ts'
import { createFakePlatform, type FakePlatform, type FakeView } from '../platform/memory-platform.ts'
import { Agents } from './index.ts'
import type { Session } from './server/sessions.ts'
import { toAgentSettings } from './settings.ts'

/**
 * Must be real image data, because the type is checked by content: a text file named `text.png` is
 * refused below.
 */
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

let folder: string
let platform: FakePlatform
let agents: Agents
let page: FakeView
const moveFiles = vi.fn()
const trash = vi.fn(async () => ({ files: [] }))
/**
 * Knows only the key `k`. Other keys reject, and the question to the user then shows the key
 * instead of a name, as with “gone”.
 */
const getFile = async (key: string) =>
  key === 'k' ? ({ name: 'Plan' } as FileMeta) : Promise.reject(new Error('none'))
/**
 * Returns the names that may be deleted. By default that is everything it is given, until the
 * attachment test replaces it with a filter.
 */
const unusedAttachments = vi.fn(async (kept: Record<string, string[]>) => kept)
const listFolders = async () =>
  [
    { id: 'f', name: 'Old', parentId: null, trashedAt: null },
    { id: 'in', name: 'Older', parentId: 'f', trashedAt: null },
  ] as FolderRecord[]
/**
 * The file created at 1 has the key `moved` and lies in `in`, a folder inside `f`, so a test can
 * reach it through its parent's parent. The dates run downwards, while the question to the user
 * lists “N1” first, so wrong sorting would show.
 */
const listFiles = async (query: FileQuery) => {
  const folder = 'folderId' in query ? query.folderId : ''
  const created = { f: [7, 6, 5, 4, 3, 2], in: [1] }[folder] ?? []
  return created.map(
    (at) => ({ fileKey: at === 1 ? 'moved' : `${at}`, name: `N${at}`, createdAt: at }) as ListedFile,
  )
}

/**
 * Stands for the user stopping the turn: its signal is handed to the turn below.
 */
let stopped: AbortController
beforeEach(async () => {
  stopped = new AbortController()
  // The mock is shared by all tests, so without this, call counts would include those of earlier
  // tests.
  trash.mockClear()
  folder = await mkdtemp(join(tmpdir(), 'mirelo-agents-'))
  platform = createFakePlatform(folder)
  const window = platform.openWindow({ bounds: { width: 100, height: 100 }, background: '' })
  page = platform.makeView({
    window,
    role: 'editor',
    query: '',
    background: '',
    facts: () => ({}) as never,
  }) as FakeView
  // Each way to look up a tab leads to this one and so to `page`, which is how calls without a
  // turn reach a page too.
  const tab = { id: 't', kind: 'file', fileKey: 'file', title: '', status: 'ready' }
  const tabs = { state: { tabs: [tab] }, tab: () => tab, front: tab, ensureLoaded: () => ({ view: page }) }
  agents = new Agents({
    platform,
    windows: { controllers: new Map([['main', { tabs, win: window }]]), front: undefined } as never,
    workspace: {
      moveFiles,
      trash,
      getFile,
      listFolders,
      listFiles,
    } as Partial<WorkspaceRepository> as WorkspaceRepository,
    dialogs: { open: async () => [], folder: async () => null },
    orgs: { list: async () => [], get: async () => Promise.reject(new Error('none')) },
    account: () => null,
    chatsOfFiles: { unusedAttachments, gone: async (ids) => ids.filter((id) => id.startsWith('gone')) },
    ai: { skills: async () => [], defaultSkillsOff: async () => [] } as Partial<AiRepository> as AiRepository,
    questions: { ask: async () => 'Cancel' },
    mayCopy: async () => true,
    // The same key as in the turn and in `run`, so that the page, the turn and the calls belong to
    // one file.
    fileOf: () => 'file',
    report() {},
    reportPrompt() {},
  })
  // Registers a turn directly, without starting an agent. Its `cwd` lies two levels inside the
  // chat's folder, while the image test reads from the chat's folder itself.
  agents.turns.set('turn', {
    id: 'turn',
    chatId: 'chat',
    fileKey: 'file',
    view: page,
    connectors: [],
    cwd: join(agents.work, 'chat/tasks/1'),
    imageDirs: [join(folder, 'made')],
    signal: stopped.signal,
  })
  // Because of this folder, `chat` appears in listings of `agents.work` even where a test never
  // mentions it.
  await mkdir(join(agents.work, 'chat/tasks/1'), { recursive: true })
})
afterEach(async () => {
  // Some tests end with fake timers still on, which would otherwise carry over into the next test.
  vi.useRealTimers()
  await rm(folder, { recursive: true })
})

/**
 * Calls a tool as an agent would. A `turnId` of null means an agent outside the chats; leaving it
 * out means the running turn. The signal stands for the client, and aborting it means that the
 * client has given up.
 */
const run = (
  name: string,
  args = {},
  turnId: string | null = 'turn',
  signal = new AbortController().signal,
) => agents.router.run('file', { turnId, client: 'Agent', name, args }, signal)
const textOf = async (answer: Promise<ToolResult>) => textOfResult(await answer)
/**
 * Contains all questions so far, answered or not, so tests expect a growing count: the second
 * question makes it 2, even if the first is settled.
 */
const asked = () => page.heard('agents:onConsent') as { reqId: number }[]
const called = () => page.heard('agents:tool-call') as PageToolCall[]
/**
 * Waits only until there is any call at all. A test that has already made one must first poll for
 * the new count, or it gets the earlier call.
 */
const lastCall = async () => {
  await expect.poll(() => called().length).toBeGreaterThan(0)
  return called().at(-1)!
}
/**
 * Allows by default. `more` is spread last, so `{ allow: false }` turns the answer into a refusal.
 */
const say = (reqId: number, more: object, view = page) =>
  platform.channels.handleNotification(view, 'agents:answerConsent', { reqId, allow: true, ...more })
const answer = (reqId: number, result: object, view = page) =>
  platform.channels.handleNotification(view, 'agents:tool-result', { reqId, content: [], ...result })
/**
 * A second page in the same window, used to send answers from a page that wasn't asked.
 */
const other = () =>
  platform.makeView({
    window: page.window,
    role: 'editor',
    query: '',
    background: '',
    facts: () => ({}) as never,
  }) as FakeView
const TRASH = { action: 'trash', fileKey: 'k' }

test('asks before actions that can’t be undone, and accepts only the answer of the page that was asked', async () => {
  const allowed = textOf(run('file_action', TRASH))
  await expect.poll(asked).toHaveLength(1)
  expect(asked()[0]).toEqual({
    reqId: 1,
    chatId: 'chat',
    turnId: 'turn',
    tool: 'file_action',
    confirm: { action: 'move files to the trash', target: '1 file: “Plan”' },
  })
  // The number is right but the page is wrong, so the question must stay open for the answer that
  // follows.
  say(1, {}, other())
  expect(trash).not.toHaveBeenCalled()
  say(1, {})
  expect(JSON.parse(await allowed)).toEqual({ trashed: { files: ['k'], folders: [] } })

  const refused = textOf(run('file_action', TRASH))
  await expect.poll(asked).toHaveLength(2)
  say(2, { allow: false })
  // The first answer counts. This later permission for the same question changes nothing, so
  // `trash` stays at the one call from the first half.
  say(2, {})
  expect(await refused).toBe(
    "The owner didn't allow file_action (1 file(s): k). Don't call it again for this request.",
  )
  expect(trash).toHaveBeenCalledTimes(1)
})

test('a refusal applies until the turn ends', async () => {
  // a question without an answer isn't refused, and two equal calls at once cause one question until it is answered
  vi.useFakeTimers()
  const silent = run('file_action', TRASH)
  // After five minutes the unanswered question gives up and the call fails.
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  expect((await silent).isError).toBe(true)
  vi.useRealTimers()
  const both = [run('file_action', TRASH), run('file_action', TRASH)]
  // The count is 2 and not 3: one question from the silent call, and one shared by both new calls.
  // A single answer then settles both.
  await expect.poll(asked).toHaveLength(2)
  say(2, { allow: false })
  // the refusal also covers calls that add other files
  const more = { action: 'trash', fileKeys: ['new', 'k', 'k'] }
  for (const refused of [...both, run('file_action', TRASH), run('file_action', more)])
    expect(await textOf(refused)).toContain("The owner didn't allow file_action")
  expect(asked()).toHaveLength(2)
  // nor can the file be deleted with its folder
  const kept = run('file_action', { action: 'trash', fileKey: 'moved' })
  await expect.poll(asked).toHaveLength(3)
  say(3, { allow: false })
  await kept
  // Deleting `f` would also delete `moved`, which was just refused. The call fails without a new
  // question, so the count stays at 3.
  expect((await run('file_action', { action: 'trash', folderIds: ['f'] })).isError).toBe(true)
  expect(asked()).toHaveLength(3)

  // The refusals don't spread to unrelated files: this one is asked about and may be allowed.
  const other = run('file_action', { action: 'trash', fileKey: 'gone' })
  await expect.poll(asked).toHaveLength(4)
  say(4, {})
  expect((await other).isError).toBeUndefined()
  // A new object under the same id counts as a new turn. The earlier refusals no longer apply, so
  // the same request leads to question 5.
  agents.turns.set('turn', { ...agents.turns.get('turn')! })
  void run('file_action', TRASH)
  await expect.poll(asked).toHaveLength(5)
})

test('after two refusals of one kind, a turn and its tasks can’t ask for that kind again', async () => {
  const { signal } = stopped
  const manager = agents.turns.get('turn')!
  // `givenBy` ties the task to its manager, so that refusals to either of them count for both.
  agents.turns.set('task', { ...manager, id: 'task', givenBy: manager })
  // Two kinds of request, reading web pages and using a connector's tool, are counted separately.
  // Different targets still belong to the same kind.
  const web = (target: string) => ({
    tool: 'read_page',
    args: { target },
    access: { capability: 'web', action: 'read', target },
  })
  const find = (query: string) => ({ connectorId: 'c', connector: 'Tickets', tool: 'find', args: { query } })
  let cards = 0
  for (const kind of [web, find]) {
    for (const [turnId, about] of [
      ['turn', 'a.com/1'],
      ['task', 'a.com/2'],
    ] as const) {
      const refused = agents.consent.ask(turnId, kind(about), signal)
      // Each round must add exactly one card. The second kind still gets its cards after the first
      // has been blocked.
      await expect.poll(asked).toHaveLength(++cards)
      say(asked().at(-1)!.reqId, { allow: false })
      expect(await refused).toEqual({ allow: false })
    }
    // One refusal to the turn and one to its task make two. A third target is then refused for
    // both without a card, which leaves 2 cards for each of 2 kinds, 4 in total.
    for (const turnId of ['turn', 'task'])
      expect(await agents.consent.ask(turnId, kind('a.com/3'), signal)).toEqual({ allow: false })
  }
  expect(asked()).toHaveLength(4)
  agents.turns.set('turn', { ...manager })
  void agents.consent.ask('turn', web('a.com/1'), signal)
  await expect.poll(asked).toHaveLength(5)
})

// Each row has a tool, its arguments, the text that the user should see, and what the page answers
// when it is asked for names. In the first row, 6 files in `f` and 1 in the folder inside it make
// 7; five are named, which leaves “2 more”. An invitation without a role counts as “can view”, and
// an id that isn't found is shown as it is, such as `v`.
test.each<[string, object, string, object?]>([
  [
    'file_action',
    { action: 'trash', fileKeys: ['k', 'gone'], folderIds: ['f'] },
    '2 files: “Plan”, “gone” · 1 folder with everything in it: “Old” (7 files: “N1”, “N2”, “N3”, “N4”, “N5”, 2 more)',
  ],
  [
    'share_file',
    { invite: { email: 'a@b.c' }, linkAccess: 'editor' },
    'a@b.c (can view) · Anyone with the link (can edit)',
  ],
  // some models write objects as JSON text, which pages accept
  ['share_file', { invite: '{"email": "a@b.c", "role": "editor"}' }, 'a@b.c (can edit)'],
  [
    'delete_comment',
    { commentId: 'c' },
    'Ada: “Hi”',
    { threads: [{ comments: [{ id: 'c', author: 'Ada', message: 'Hi' }] }] },
  ],
  [
    'add_comment',
    { message: 'Hi', mentions: ['u', 'v'] },
    'Ada, v',
    { mentionable: [{ id: 'u', name: 'Ada' }] },
  ],
  [
    'run_plugin',
    { id: 'p', command: 'c' },
    'Icons › Insert',
    { plugins: [{ id: 'p', name: 'Icons', commands: [{ command: 'c', name: 'Insert' }] }] },
  ],
  ['restore_version', { id: 'v' }, 'version v', { versions: [] }],
])('%s with %j asks the user about “%s”', async (name, args, target, known) => {
  const refused = run(name, args)
  // For these tools the names are in the open file, so the page gets a call first. The question
  // appears only after that call is answered.
  if (known) answer((await lastCall()).reqId, createTextResult(known))
  await expect.poll(asked).toHaveLength(1)
  expect(asked()[0]).toMatchObject({ confirm: { target } })
  // Refusing ends the call without the tool itself running, so the page needn't provide another
  // result.
  say(1, { allow: false })
  expect((await refused).isError).toBe(true)
})

test('no answer, a stopped turn and a reloaded page count as a refusal', async () => {
  vi.useFakeTimers()
  const silent = run('file_action', TRASH)
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  expect((await silent).isError).toBe(true)
  const gone = run('delete_comment')
  // Advancing by zero runs pending promises without letting time pass, so the call is under way
  // before the page reloads.
  await vi.advanceTimersByTimeAsync(0)
  page.reload()
  expect((await gone).isError).toBe(true)
  const [asking, working] = [run('run_plugin'), run('get_selection')]
  await vi.advanceTimersByTimeAsync(0)
  // Ends both calls at once, the one that needs permission and the one already at work in the
  // page.
  stopped.abort()
  expect((await asking).isError).toBe(true)
  expect((await working).isError).toBe(true)
  expect(page.heard('agents:tool-drop')).toHaveLength(1)
})

test('a permission that arrives after the agent has given up starts nothing', async () => {
  const left = new AbortController()
  const late = run('file_action', TRASH, 'turn', left.signal)
  await expect.poll(asked).toHaveLength(1)
  // Must come before the answer: the permission then reaches a question whose client has already
  // left.
  left.abort()
  say(1, {})
  expect((await late).isError).toBe(true)
  expect(trash).not.toHaveBeenCalled()
})

test('agents outside chats run without questions, but can’t share files', async () => {
  expect(await textOf(run('share_file', { linkAccess: 'edit' }, null))).toContain(
    "needs the owner's confirmation in Mirelo's Agents chat",
  )
  expect((await run('share_file', { invite: '{"email": "a@b.c"}' }, null)).isError).toBe(true)
  // The same call that asks in a chat runs here at once, without a question.
  expect((await run('file_action', TRASH, null)).isError).toBeUndefined()
  expect(asked()).toEqual([])
  // Marks the name as a manager's tool. The turn has no manager role, so its call is refused.
  agents.managerNames.add('wait_tasks')
  expect(await textOf(run('wait_tasks'))).toBe("wait_tasks is the manager's tool: a task can't call it.")
  // An unknown turn isn't treated like null: the call is refused and doesn't run as one from
  // outside the chats.
  expect(await textOf(run('get_selection', {}, 'an ended one'))).toContain("This chat's answer is over")
})

test('reads images only from the turn’s folders', async () => {
  const chat = join(agents.work, 'chat')
  // Two dots in the name show that only the last extension is removed: the page receives the name
  // `a.b`.
  await writeFile(join(chat, 'a.b.png'), PNG)
  await writeFile(join(chat, 'text.png'), 'text')
  await writeFile(join(folder, 'secret.png'), PNG)
  // The link lies inside the chat's folder but its target doesn't. The target decides, so it is
  // refused like the file itself.
  await symlink(join(folder, 'secret.png'), join(chat, 'link.png'))
  const placed = run('place_image', { path: 'a.b.png', scaleMode: 'FIT' })
  const { reqId, args } = await lastCall()
  // The page never sees the path. It is replaced by the file's content and name, and other
  // arguments pass through.
  expect(args).toEqual({ data: PNG.toString('base64'), name: 'a.b', scaleMode: 'FIT' })
  answer(reqId, {})
  await placed

  // Paths are also replaced deep inside a tree of nodes, and may be written as file URLs. A given
  // name, here “Sun”, is kept instead of the file's.
  const layers = {
    nodes: [{ type: 'FRAME', children: [{ image: { path: `file://${chat}/a.b.png`, name: 'Sun' } }] }],
  }
  void run('create_nodes', layers)
  await expect.poll(called).toHaveLength(2)
  expect(called()[1]!.args.nodes).toEqual([
    { type: 'FRAME', children: [{ image: { data: PNG.toString('base64'), name: 'Sun' } }] },
  ])
  const refusal = (path: string, tool = 'place_image') => textOf(run(tool, { path }))
  const outside = `only files in your working folder (${chat}) can be placed`
  expect(await refusal('link.png')).toBe(`image "link.png": ${outside}`)
  expect(await refusal(join(folder, 'secret.png'))).toContain(outside)
  expect(await refusal('../../settings.json')).toContain('no such file')
  // The path isn't decoded. If it were, `%2E` would become a dot and `a.b.png` would be found.
  expect(await refusal('a%2Eb.png')).toBe('image "a%2Eb.png": no such file')
  expect(await refusal('text.png')).toBe('image "text.png": not a PNG, JPEG, WebP or GIF')
  expect(await refusal('text.png', 'add_audio')).toBe('audio "text.png": not an AAC, MP3, WAV or M4A file')
  // A call without a turn has no chat folder, so the refusal names the home folder instead.
  expect(await textOf(run('place_image', { path: join(folder, 'secret.png') }, null))).toContain(
    `(${homedir()})`,
  )
  // Still the two calls from above: none of the refused files got as far as the page.
  expect(called()).toHaveLength(2)

  // a manager's library also reads images from these folders, other chats can't
  const logo = { path: 'a.b.png', role: 'logo' }
  void run('library_add_image', logo)
  await expect.poll(called).toHaveLength(3)
  // For an ordinary chat the arguments arrive unchanged, with the path and without any image data.
  expect(called()[2]!.args).toEqual(logo)
  // Changes the registered turn in place, so the next call with the same id comes from a manager.
  agents.turns.get('turn')!.role = 'manager'
  void run('library_add_image', logo)
  await expect.poll(called).toHaveLength(4)
  expect(called()[3]!.args).toEqual({ data: PNG.toString('base64'), name: 'a.b', role: 'logo' })
})

test('returns the first 20 items of a result, and saves its files where the user finds them', async () => {
  const exported = run('export_nodes')
  const { reqId } = await lastCall()
  const content = Array.from({ length: 25 }, (_, at) => ({ type: 'text', text: String(at) }))
  const data = new Uint8Array([1])
  const files = Array.from({ length: 12 }, () => ({ name: '../a:b.png', data }))
  answer(reqId, { content: [{ type: 'audio', data: 'x' }, ...content], files, touched: ['1:2'] })
  const result = await exported
  // The audio item takes up no place: the texts 0 to 19 are the 20 items, and the line about saved
  // files is the 21st.
  expect(result.content).toHaveLength(21)
  expect(textOfResult(result)).toMatch(/^0\n.*\n19\nSaved: .*a_b\.png, .*a_b \(2\)\.png/s)
  // Of the 12 files, 10 are saved. `../a:b.png` becomes `a_b.png`, which keeps it inside the
  // exports, and further ones get a number, such as `a_b (2).png`.
  expect(
    (await readdir(join(agents.work, 'chat/exports'))).filter((name) => name.startsWith('a_b')),
  ).toHaveLength(10)

  const outside = run('export_nodes', {}, null)
  await expect.poll(called).toHaveLength(2)
  // Nothing usable is left of this name, so the file is called `Export`. Without a chat it isn't
  // put into a chat's exports.
  answer(called()[1]!.reqId, { files: [{ name: '...', data }] })
  expect(await textOf(outside)).toBe(`Saved: ${join(folder, 'Export')}`)
  expect(await readFile(join(folder, 'Export'))).toHaveLength(1)

  const lost = run('export_nodes')
  await expect.poll(called).toHaveLength(3)
  // A file without content counts as failed, and makes the whole result an error.
  answer(called()[2]!.reqId, { files: [{ name: 'a.png', data: new Uint8Array() }] })
  expect(await lost).toMatchObject({ isError: true, content: [{ text: "The file couldn't be saved." }] })
})

test('a page can save files before it returns its result, and receives errors', async () => {
  // Saving is tied to a running call: both its number and the page that received it must match.
  const save = (reqId: number, view = page) =>
    platform.channels.call(view, 'agents:saveFiles', { reqId, files: [{ name: 'a.zip', data: PNG }] })
  void run('export_posts')
  const { reqId } = await lastCall()
  const chat = join(agents.work, 'chat')
  expect(await save(reqId)).toBe(`Saved: ${join(chat, 'exports/a.zip')}`)
  await expect(save(reqId, other())).rejects.toThrow('Nobody waits')
  await rm(chat, { recursive: true })
  // A plain file in place of the chat's folder makes it impossible to create `exports`, which
  // forces the error.
  await writeFile(chat, '')
  await expect(save(reqId)).rejects.toThrow("The file couldn't be saved: ")
  answer(reqId, {})
  // The result may take a moment to be processed. Until then saving still fails because of the
  // folder, so this polls until the reason is that the call is over.
  await expect.poll(() => save(reqId).catch(String)).toContain('Nobody waits')
})

test('a call ends on a timeout, when its client gives up or its page closes, and the page is notified', async () => {
  vi.useFakeTimers()
  const late = textOf(run('get_selection'))
  await vi.advanceTimersByTimeAsync(0)
  const [{ reqId }] = called() as [PageToolCall]
  // A result from another page is ignored. If it were accepted, the call would end with this text
  // and not with the timeout.
  answer(reqId, { content: [{ type: 'text', text: 'from elsewhere' }] }, other())
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await late).toBe('The tool took too long (2 min).')
  expect(page.heard('agents:tool-drop')).toEqual([{ reqId }])

  const left = new AbortController()
  void run('get_selection', {}, null, left.signal)
  await vi.advanceTimersByTimeAsync(0)
  left.abort()
  expect(page.heard('agents:tool-drop')).toHaveLength(2)

  const film = run('export_animation')
  // Ten minutes is far beyond the 2 minutes that ended `get_selection`, yet the result is still
  // accepted.
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  answer(called().at(-1)!.reqId, {})
  expect(await textOf(film)).toBe('(no result)')
  // tools that a page provides for its manager say themselves that they take long
  Object.assign(agents.turns.get('turn')!, {
    role: 'manager',
    managerTools: [{ name: 'wait_tasks', description: '', inputSchema: {}, takesLong: true }],
  })
  const tasks = run('wait_tasks')
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  answer(called().at(-1)!.reqId, {})
  expect(await textOf(tasks)).toBe('(no result)')

  const broken = textOf(run('get_selection'))
  await vi.advanceTimersByTimeAsync(0)
  // A reload and a crash both end the running call with the same message, and a reloaded page can
  // receive calls again.
  page.reload()
  expect(await broken).toBe('The file was closed.')
  const crashed = textOf(run('get_selection'))
  await vi.advanceTimersByTimeAsync(0)
  page.crash()
  expect(await crashed).toBe('The file was closed.')
})

test('never uses a port that browsers refuse to connect to', async () => {
  // This port lies within the range that the server chooses from, 3900 to 4799, so even a stored
  // port has to be checked.
  await writeFile(join(agents.folder, 'settings.json'), '{ "port": 4190 }')
  await agents.start()
  expect(new URL(agents.server!.url!).port).not.toBe('4190')
})

test('keeps URL and token between starts, and a copy of unreadable settings', async () => {
  const stored = join(agents.folder, 'settings.json')
  // Cut off in the middle, so it can't be parsed. The start must still succeed and keep these
  // exact bytes in a copy.
  await writeFile(stored, '{ "providerId": ')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  await agents.start()
  expect(await readFile(`${stored}.broken`, 'utf8')).toBe('{ "providerId": ')
  const { url, token } = agents.server!
  expect(await readFile(stored, 'utf8')).not.toContain(token)
  const call = (name: string, value?: object) => platform.channels.call(page, `agents:${name}`, value)
  // The model name of 300 characters is too long and is dropped without an error, while the valid
  // one is stored.
  await call('setSettings', { providerId: 'codex', models: { codex: 'a', long: 'x'.repeat(300) } })
  // Settings are merged: the provider and the model for `codex` remain, although this call names
  // neither.
  expect(await call('setSettings', { models: { cursor: 'b' } })).toEqual({
    providerId: 'codex',
    custom: [],
    models: { codex: 'a', cursor: 'b' },
  })
  const discovery = join(agents.folder, 'server.json')
  expect(JSON.parse(await readFile(discovery, 'utf8'))).toMatchObject({ url, token, pid: process.pid })
  // The mask removes the file type and leaves the permission bits. The empty name below stands for
  // the folder itself.
  const modeOf = async (name: string) => (await stat(join(agents.folder, name))).mode & 0o777
  expect(await Promise.all(['', 'server.json', 'settings.json', 'quorix-mcp.mjs'].map(modeOf))).toEqual([
    ...[0o700, 0o600, 0o600, 0o700],
  ])
  agents.stop()
  // This file tells other programs where the server is, so it must be gone once the server has
  // stopped.
  await expect(readFile(discovery)).rejects.toThrow('ENOENT')
  // Acts as a restart: a new object with the same folder and the same parts.
  const again = new Agents(agents.needs)
  await again.start()
  expect([again.server!.url, again.server!.token]).toEqual([url, token])
  again.stop()
  warn.mockRestore()
})

test('changes port and token after another program has used the port', async () => {
  await agents.start()
  const { url, token } = agents.server!
  agents.stop()
  const { port } = new URL(url!)
  // Takes the port while the application is stopped, as another program might.
  const other = createServer().listen(Number(port), '127.0.0.1')
  await once(other, 'listening')
  agents = new Agents(agents.needs)
  // the other server stops just when the application starts
  setTimeout(() => other.close(), 200)
  await agents.start()
  const now = [agents.server!.url, agents.server!.token]
  expect(now[0]).toMatch(/:(39|4[0-7])\d\d\//)
  // Both must have changed: a new port with the old token isn't enough.
  expect(now).toEqual([expect.not.stringMatching(url!), expect.not.stringMatching(token)])
  agents.stop()
  // the new port and token stay, although the old port is free again
  agents = new Agents(agents.needs)
  await agents.start()
  expect([agents.server!.url, agents.server!.token]).toEqual(now)
  agents.stop()
})

test('disconnecting a program revokes only its own token', async () => {
  // Sends a real request to the server and tells whether it accepts the token.
  const enters = async (token: string) => {
    const body = '{"jsonrpc":"2.0","id":1,"method":"ping"}'
    const headers = { Authorization: `Bearer ${token}` }
    return (await fetch(agents.server!.url!, { method: 'POST', headers, body })).ok
  }
  await agents.start()
  const [codex, cursor] = ['codex', 'cursor'].map((app) => agents.server!.tokenOfApp(app)) as [string, string]
  const all = () => Promise.all([codex, cursor, agents.server!.token].map(enters))
  expect(await all()).toEqual([true, true, true])
  await agents.disconnectApp('codex')
  // The order is codex, cursor, then the server's shared token, so only the first is refused.
  expect(await all()).toEqual([false, true, true])
  // Asking for the token again gives a new one that works, so the program can be connected again.
  expect(await enters(agents.server!.tokenOfApp('codex'))).toBe(true)
  agents.stop()
  agents = new Agents(agents.needs)
  await agents.start()
  // The revocation must survive a restart, as must the tokens that are still valid.
  expect(await all()).toEqual([false, true, true])
  agents.stop()
})

test('reconnecting a program revokes the token that its settings contained', async () => {
  // `connectApp` writes to the program's settings in the home folder. This keeps the test away
  // from the real one.
  vi.stubEnv('HOME', folder)
  await agents.start()
  const server = agents.server!
  // Read before connecting, because `server.token` returns a different value afterwards.
  const [shared, other] = [server.token, server.tokenOfApp('codex')]
  const headers = { Authorization: `Bearer ${shared}` }
  const file = join(folder, '.cursor/mcp.json')
  await mkdir(join(folder, '.cursor'))
  // An earlier kind of entry, with the shared token written into the program's own settings.
  await writeFile(file, JSON.stringify({ mcpServers: { quorix: { url: server.url, headers } } }))
  expect(await agents.connectApp('cursor')).toMatchObject({ ok: true })
  // The body isn't a useful request, so other errors may come back. Only status 401 means that the
  // token was refused.
  const enters = async (token: string) =>
    (await fetch(server.url!, { method: 'POST', headers: { Authorization: `Bearer ${token}` }, body: '[]' }))
      .status !== 401
  expect(await Promise.all([shared, server.token].map(enters))).toEqual([false, true])
  // other programs look up their tokens by name, and find the new ones
  const { apps } = JSON.parse(await readFile(join(agents.folder, 'server.json'), 'utf8'))
  const [, name] = JSON.parse(await readFile(file, 'utf8')).mcpServers.quorix.args
  // Replacing the shared token also replaces those of other programs: the old one for `codex` is
  // refused, and the ones listed in `server.json` work.
  expect(await Promise.all([apps[name], apps['codex 0'], other].map(enters))).toEqual([true, true, false])
  agents.stop()
  vi.unstubAllEnvs()
})

test('doesn’t add a model server if its key can’t be stored', async () => {
  const { providers, keys, settings } = agents
  // Fails once only, so the second attempt with the same server can succeed.
  vi.spyOn(keys, 'set').mockRejectedValueOnce(new Error('no keychain'))
  const server = { label: 'Own', baseUrl: 'http://127.0.0.1:1/v1', apiKey: 'secret' }
  await expect(providers.addServer(server)).rejects.toThrow('no keychain')
  // Nothing may be left in the settings, or there would be a server whose key is missing.
  expect(toAgentSettings(await settings.read()).custom).toEqual([])
  expect((await providers.addServer(server)).custom).toHaveLength(1)
})

test('deleting a chat deletes its folder and moves its exports to the downloads', async () => {
  const chat = join(agents.work, 'chat')
  const { downloads } = platform.app.paths
  await mkdir(join(chat, 'exports'))
  // The user's own file has the same name as an export. It must stay as it is, and the export
  // becomes `Poster (2).png`.
  await writeFile(join(downloads, 'Poster.png'), 'mine')
  const files = ['exports/Poster.png', 'exports/Scene.json', 'Older.pdf', 'mcp.json', 'exports/.env']
  // Each file contains its own path, so the contents show later which file ended up under which
  // name.
  for (const file of files) await writeFile(join(chat, file), file)
  await symlink(join(folder, 'secret.png'), join(chat, 'exports/link.png'))
  await agents.deleteChatKeepingExports('chat')
  expect(await readdir(agents.work)).toEqual([])
  const found = await Promise.all(
    ['Poster.png', 'Poster (2).png', 'Scene.json', 'Older.pdf'].map((name) =>
      readFile(join(downloads, name), 'utf8'),
    ),
  )
  // `Older.pdf` lay directly in the chat's folder and not in `exports`, but is kept as well.
  expect(found).toEqual(['mine', 'exports/Poster.png', 'exports/Scene.json', 'Older.pdf'])
  for (const name of ['mcp.json', '.env', 'link.png'])
    await expect(stat(join(downloads, name))).rejects.toThrow('ENOENT')
  // As a path this would mean the parent of all chat folders, so it must be refused before
  // anything is deleted.
  await expect(agents.deleteChatKeepingExports('..')).rejects.toThrow('not a chat')
})

test('deleting a file moves the exports of its chats to the downloads', async () => {
  const { downloads } = platform.app.paths
  // The fake `gone` reports ids that begin with “gone”, so the folder names decide which chats
  // count as deleted.
  for (const [chat, name] of Object.entries({ gone: 'Poster.png', kept: 'Scene.png' })) {
    await mkdir(join(agents.work, chat, 'exports'), { recursive: true })
    await writeFile(join(agents.work, chat, 'exports', name), name)
  }
  agents.scheduleChatCleanup()
  // Scheduling twice in a row must have the same result as once.
  agents.scheduleChatCleanup()
  await expect.poll(() => readdir(agents.work)).toEqual(['chat', 'kept'])
  expect(await readFile(join(downloads, 'Poster.png'), 'utf8')).toBe('Poster.png')
  await expect(stat(join(downloads, 'Scene.png'))).rejects.toThrow('ENOENT')
})

test('deletes unused folders of earlier chats, unless they have unsent attachments', async () => {
  for (const chat of ['gone', 'goneNow', 'goneUnsent', 'kept'])
    await mkdir(join(agents.work, chat, 'attachments'), { recursive: true })
  await writeFile(join(agents.work, 'goneUnsent/attachments/Brief.pdf'), '%PDF-1.4')
  // Sets the date to 1970, so these folders count as old. It has to come last, because adding
  // something to a folder renews its date.
  for (const chat of ['gone', 'goneUnsent', 'kept']) await utimes(join(agents.work, chat), 1, 1)
  agents.scheduleChatCleanup()
  // `goneNow` stays because it is recent, `goneUnsent` because of its attachment, and `kept`
  // because its chat still exists. Only `gone` meets all the conditions.
  await expect.poll(() => readdir(agents.work)).toEqual(['chat', 'goneNow', 'goneUnsent', 'kept'])
})

test('deletes removed attachments at once, and unused ones at the next start', async () => {
  const attach = (chatId: string, name: string) =>
    platform.channels.call(page, 'agents:attach', {
      chatId,
      files: [{ name, bytes: Buffer.from('%PDF-1.4') }],
    }) as Promise<AttachResult>
  const detach = (path: string) => platform.channels.call(page, 'agents:detach', { path })
  const [sent, unsent, taken] = await Promise.all(
    ['Sent', 'Unsent', 'Taken'].map(async (name) => (await attach('c1', name)).attachments[0]!.path),
  )
  // Stored names begin with 9 extra characters, which are cut off to compare the rest.
  const there = async () =>
    (await readdir(join(agents.work, 'c1/attachments'))).map((name) => name.slice(9)).sort()
  await detach(taken!)
  expect(await there()).toEqual(['Sent.pdf', 'Unsent.pdf'])
  await writeFile(join(folder, 'other.png'), PNG)
  // This path isn't an attachment, so the user's file must remain.
  await detach(join(folder, 'other.png'))
  expect(await readFile(join(folder, 'other.png'))).toEqual(PNG)

  // From now on `Sent` counts as used, and other attachments of the chat as unused.
  unusedAttachments.mockImplementation(async ({ c1 }) => ({
    c1: c1!.filter((name) => !sent!.endsWith(name)),
  }))
  agents = new Agents(agents.needs)
  // Both old files get the same early date, so that only their use tells them apart. `New` is
  // attached later and keeps its recent date.
  await utimes(unsent!, 1, 1)
  await utimes(sent!, 1, 1)
  await attach('c1', 'New')
  await agents.start()
  // `Sent` stays because it is used, and `New` because it is recent, although the fake reports it
  // as unused.
  await expect.poll(there).toEqual(['New.pdf', 'Sent.pdf'])
  agents.stop()
})

test('gives access to data outside the file only to chats, and only with the user’s permission', async () => {
  expect(await textOf(run('list_local_files', {}, null))).toBe(
    "list_local_files works only in Mirelo's Agents chats.",
  )
  const listed = async (chat: object | null) => {
    const lists = await Promise.all(agents.toolSources.map((source) => source({ chat } as Session)))
    return lists.flat().map(({ name }) => name)
  }
  // Without a chat, only the two tools that read skills are offered.
  expect(await listed(null)).toEqual(['get_skill', 'list_skills'])
  expect(await listed({})).toEqual([
    ...['open_web_page', 'capture_web_design', 'find_skills', 'read_skill'],
    ...['list_repos', 'repo_tree', 'read_repo_file', 'search_repo'],
    ...[
      'list_local_files',
      'read_file',
      'search_local_files',
      'capture_app_window',
      'get_skill',
      'list_skills',
    ],
    ...['create_skill', 'update_skill', 'remove_skill', 'install_skill'],
  ])
  const answer = textOf(run('list_local_files'))
  await expect.poll(asked).toHaveLength(1)
  // `remember` stores the answer as a policy: `files` changes to `allow`, while `web` still asks.
  say(asked()[0]!.reqId, { remember: true })
  // Permission to use the tool doesn't open any folder; folders are granted separately.
  expect(await answer).toMatch('No folder is granted.')
  expect(await platform.channels.call(page, 'reach:view', undefined)).toMatchObject({
    settings: { policies: { files: 'allow', web: 'ask' } },
  })
})
