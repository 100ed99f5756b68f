import type { AgentChat, CardAnswer, QuestionCard, StudioTask } from '../../../../shared/agents/chats.ts'
import { DEFAULT_TEAM } from '../../../../shared/agents/default-team.ts'
import { DEFAULT_MANAGER_SETTINGS } from '../../../../shared/agents/manager-settings.ts'
import { createTextResult, textOfResult } from '../../../../shared/agents/tool-call.ts'
import { type Brand, defaultFormats, type Product } from '../../../../shared/brands/records.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import type { PostProblem } from '../../../../shared/social/index.ts'
import { isSocialFile } from '../../controller/modes.ts'
import type { TestBoard } from '../../social/fixture.ts'
import { slotsOf } from '../../social/templates/slots.ts'
import { runTool } from '../calls/run-tool.ts'
import { type TaskOutcome, TaskQueue } from '../tasks/queue.ts'
import { AgentTurns } from '../turns/turns.ts'
import { readLayerBox } from './create-env.ts'
import type { ManagerEnv, StudioImageRequest } from './manager-env.ts'
import { runManagerTool } from './tools/index.ts'

const createBrandImage = (id: string, role: 'packshot' | 'label' | 'logo' | 'style') => ({
  id,
  role,
  name: id,
  width: 10,
  height: 10,
  mime: 'image/png' as const,
})
/**
 * Image ids derive from the product's id: "p" gets the packshots "p-1" and "p-2" and the label
 * "p-3". Overrides come last and replace whole fields, so `images: []` means no images at all.
 */
export const createTestProduct = (id: string, name: string, overrides: Partial<Product> = {}): Product => ({
  id,
  brandId: 'b',
  name,
  shape: 'A blue jerrycan',
  notes: '',
  created: 0,
  updated: 0,
  images: [
    createBrandImage(`${id}-1`, 'packshot'),
    createBrandImage(`${id}-2`, 'packshot'),
    createBrandImage(`${id}-3`, 'label'),
  ],
  labels: [{ id: 'l', text: '20 L', tier: 'sharp' }],
  labelsConfirmed: true,
  ...overrides,
})
/**
 * Its id must stay equal to the `brandId` of the test products and to the id that `brands.get`
 * below accepts.
 */
export const testBrand: Brand = {
  id: 'b',
  name: 'Ada',
  tone: 'Calm',
  fonts: ['Lora'],
  colors: [{ name: 'Sea', hex: '#0044AA' }],
  formats: defaultFormats(),
  libraryFileKey: null,
  created: 0,
  updated: 0,
  logos: [createBrandImage('logo', 'logo'), createBrandImage('mood', 'style')],
  products: [createTestProduct('p', 'Jerrycan'), createTestProduct('q', 'Bottle')],
}

const AGENT = { id: 'claude-code', kind: 'claude-code', label: 'Claude Code', available: true, models: [] }

/**
 * Creates the environment of a manager agent for tests. A test determines in `world` how other agents, the image model
 * and the user behave.
 */
export function createTestManagerEnv(ed: TestBoard) {
  const turns = new AgentTurns(ed)
  let chat: AgentChat = {
    id: 'c',
    title: '',
    updatedAt: 0,
    providerId: null,
    messages: [],
    imageRoute: { providerId: 'gemini-images' },
  }
  // The lists and maps record calls. `answer`, `worker` and `image` are read at the moment of each
  // call, so a test can replace them between calls, for instance with a function that throws.
  const world = {
    cards: [] as QuestionCard[],
    answer: { cancelled: true } as CardAnswer,
    asked: [] as StudioImageRequest[],
    read: [] as string[],
    libraries: [] as string[],
    prompts: new Map<string, string>(),
    placed: [] as string[],
    blurred: [] as object[],
    shown: [] as Box[],
    pins: new Map<string, readonly PostProblem[]>(),
    worker: async (_task: StudioTask): Promise<TaskOutcome> => ({ summary: 'Done' }),
    image: async (_request: StudioImageRequest) => {},
    // A function, because `setData` assigns a new object; a plain property would keep showing the
    // first chat.
    chat: () => chat,
  }
  const write = <Result>(label: string, change: () => Result) => turns.writeAction(label, change)
  const env: ManagerEnv = {
    chatId: 'c',
    messageId: 'm',
    signal: new AbortController().signal,
    ed,
    settings: () => DEFAULT_MANAGER_SETTINGS,
    providers: () => [AGENT],
    team: () => DEFAULT_TEAM,
    queue: new TaskQueue({ limits: () => ({ agent: 2, image: 2 }), onChange: () => {} }),
    data: () => chat,
    setData: (change) => {
      // A shallow merge, as in `{ ...chat, messages }`: a returned `messages` list replaces the
      // old one entirely.
      chat = { ...chat, ...change(chat) }
    },
    ask: async (card) => {
      world.cards.push(card)
      // Cancelled by default, so a test that needs a reply must set `world.answer` before the tool
      // asks.
      return world.answer
    },
    suggest: (card) => void world.cards.push(card),
    noteTask: () => {},
    runWorker: async (task, prompt) => {
      // Keyed by title, so of two tasks with the same title only the later prompt remains.
      world.prompts.set(task.title, prompt)
      return world.worker(task)
    },
    brands: {
      // Only these three methods exist, hence the cast below; a tool that calls another one fails
      // with a TypeError.
      list: async () => [testBrand],
      get: async (id: string) => (id === 'b' ? testBrand : null),
      image: async (_: string, id: string) => {
        world.read.push(id)
        return { data: 'AAAA', mime: 'image/png' }
      },
    } as unknown as ManagerEnv['brands'],
    library: async (name) => createTextResult(name),
    brandLibrary: async () => ({}),
    hasLibrary: async (fileKey) => world.libraries.includes(fileKey),
    runImage: async (request) => {
      // Recorded before `world.image` runs, so a request that is made to fail still counts as
      // asked.
      world.asked.push(request)
      await world.image(request)
      // The size is always 1080 × 1350, whatever the request asked for.
      return { data: new Uint8Array(3), mime: 'image/png', width: 1080, height: 1350, credits: 8 }
    },
    imageRoutes: async () => [],
    blur: async (nodeId, boxes) => void world.blurred.push({ nodeId, boxes }),
    attach: async (files) => files.map(({ name }) => ({ path: `/chat/${name}`, name, mime: 'image/png' })),
    tool: async (name, args) => {
      // Images can't be decoded in tests, so only note where this one was placed.
      const isPicture = name === 'place_image' || (name === 'fill_slots' && args.picture)
      // Everything that doesn't place an image runs for real, including `fill_slots` without a
      // picture.
      if (!isPicture) return runTool({ ed, write }, name, args)
      world.placed.push(String(args.nodeId))
      return createTextResult({})
    },
    step: async (label, change) => write(label, change),
    page: () => ed.store.page,
    show: (box) => void world.shown.push(box),
    read: (id) => readLayerBox(ed, id),
    pictureOf: async () => 'AAAA',
    pictureSlot: (id) => slotsOf(ed, id).find(({ data }) => data.role === 'picture')?.nodeId ?? null,
    social: () => isSocialFile(ed),
    posts: {
      problems: (id) => world.pins.get(id) ?? [],
      // Pins live in this map and not in the board's post data, so tests set them up and check
      // them through `world.pins`.
      setProblems: async (id, change) => void world.pins.set(id, change(world.pins.get(id) ?? [])),
    },
  }
  const call = async (name: string, args: object = {}) => {
    const result = await runManagerTool(env, name, args as Record<string, unknown>)
    const text = textOfResult(result)
    // Parsed only on request, since the text of an error needn't be JSON.
    return { text, isError: result.isError === true, json: () => JSON.parse(text) }
  }
  return { env, world, call }
}
