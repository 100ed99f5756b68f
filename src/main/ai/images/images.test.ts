/*
 * Tests image runs from the request to the emitted events, with a local fake HTTP service and a
 * fake agent program in place of the real providers. Every test gets a new folder with its own
 * home, while the service is shared by the whole file and told through `service.next` how to
 * answer. The agent tests write `plan.json` to steer the fake program and read `given.json` to see
 * what it received. The helper `run` also checks the rules that hold for each run, such as the
 * cleanup of its work folder. The last tests call the parsing and conversion functions directly.
 */
import { spawn } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  type FakeImageService,
  singleColorPng,
  startFakeImageService,
} from '../../../../e2e/image-service.ts'
import { AiError, createCancelledError } from '../../../shared/ai/errors.ts'
import { closestAspectRatio, type ImageEvent, type ImageRequest } from '../../../shared/ai/images.ts'
import { DEFAULT_AI_SETTINGS } from '../../../shared/ai/settings.ts'
import { explainGoogleError } from './google-errors.ts'
import { closestOpenAiSize } from './openai.ts'
import { parseImageRequest } from './request.ts'
import { deleteInterruptedRuns, type ImageNeeds, runImageAction } from './run.ts'

const AGENT = join(import.meta.dirname, '../../../../e2e/image-agent.mjs')
/**
 * Width and height differ, so swapping them would show in the expected sizes. The ratio is 3:2.
 */
const png = singleColorPng(30, 20, [1, 2, 3])
const picture = png.toString('base64')

let folder: string
let service: FakeImageService
// One service serves all tests, so `service.asked` keeps growing. Tests therefore look at its last
// entry or compare its length.
beforeAll(async () => {
  service = await startFakeImageService()
})
afterAll(() => service.close())
beforeEach(() => {
  // not in the system's temporary folder, because images there are accepted as an agent's result
  folder = mkdtempSync(join(existsSync('/var/tmp') ? '/var/tmp' : import.meta.dirname, '.images-'))
  mkdirSync(join(folder, 'home/.gemini/extensions/nanobanana'), { recursive: true })
  // `hasNanobananaExtension` looks for exactly this file.
  writeFileSync(join(folder, 'home/.gemini/extensions/nanobanana/gemini-extension.json'), '{}')
  writeFileSync(join(folder, 'picture.png'), png)
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Creates what a run needs from outside, with values that lead to success. A test replaces single
 * entries through `own`, which is spread last.
 */
const needs = (own: Partial<ImageNeeds> = {}): ImageNeeds => ({
  settings: () => DEFAULT_AI_SETTINGS,
  findActionError: async () => null,
  // The tests look for this key in the request headers and the agent's environment, and check that
  // it is cut out of error messages.
  imageKey: async () => 'secret-key',
  program: async (name) => name,
  // Starts the agent script with Node instead of the real program. The program's name becomes the
  // script's first argument.
  spawn: (program, args, options) => spawn(process.execPath, [AGENT, program, ...args], options),
  // `HOME` points into the test's folder, so the home of whoever runs the tests isn't used. The
  // other variable holds the folder in which the plan is written.
  env: () => ({ ...process.env, HOME: join(folder, 'home'), MIRELO_IMAGE_AGENT: folder }),
  home: join(folder, 'home'),
  workDir: join(folder, 'work'),
  geminiBaseUrl: service.geminiUrl,
  openaiBaseUrl: service.openaiUrl,
  ...own,
})

/**
 * Runs one request and returns its events. The request passes through `parseImageRequest`, so an
 * invalid one throws here instead of giving an `error` event.
 */
async function run(
  request: Partial<ImageRequest> & { providerId: string },
  { own, signal = new AbortController().signal }: { own?: Partial<ImageNeeds>; signal?: AbortSignal } = {},
) {
  const events: ImageEvent[] = []
  const { providerId, ...rest } = request
  const whole: ImageRequest = {
    runId: 'run:1',
    action: 'make-image',
    prompt: 'A fox',
    route: { providerId },
    ...rest,
  }
  await runImageAction(parseImageRequest(whole), needs(own), (event) => events.push(event), signal)
  // The work folder may not exist if a run ended early, which counts as empty. This also covers
  // failed and cancelled runs.
  expect(existsSync(join(folder, 'work')) ? readdirSync(join(folder, 'work')) : []).toEqual([])
  // Callers depend on one `done` event, and on nothing coming after it.
  expect(events.filter(({ type }) => type === 'done')).toHaveLength(1)
  expect(events.at(-1)!.type).toBe('done')
  return events
}
/**
 * Returns undefined for a run without an error, which the test of cancelled runs relies on.
 */
const failure = (events: ImageEvent[]) => {
  const error = events.find((event) => event.type === 'error')
  return error && [error.code, error.message]
}

describe('services', () => {
  test('sends the images as each service expects them, and computes the credits', async () => {
    const gemini = await run({
      providerId: 'gemini-images',
      action: 'edit-image',
      prompt: 'At dusk',
      image: picture,
      size: { width: 30, height: 20 },
      references: [
        { data: picture, role: 'packshot' },
        { data: picture, role: '' },
      ],
    })
    const sent = JSON.parse(service.asked.at(-1)!.body)
    expect(service.asked.at(-1)!.path).toBe('/gemini/v1beta/models/gemini-2.5-flash-image:generateContent')
    // Pictures are replaced by a word, so that the comparison shows only the texts and the order
    // of the parts.
    expect(sent.contents[0].parts.map((part: { text?: string }) => part.text ?? 'picture')).toEqual([
      'At dusk\nThe last picture, after the 2 references, is the picture to edit.',
      'Image 1: packshot',
      'picture',
      'Image 2',
      'picture',
      'picture',
    ])
    // 30 × 20 is 3:2. There is no `imageSize`, because `takesImageSize` is false for the default
    // model.
    expect(sent.generationConfig.imageConfig).toEqual({ aspectRatio: '3:2' })
    expect(gemini.map(({ type }) => type)).toEqual(['status', 'image', 'usage', 'done'])
    // The size is read from the returned picture, so it differs from the 30 × 20 in the request.
    expect(gemini[1]).toMatchObject({ width: 180, height: 120, mime: 'image/png' })
    expect(gemini[2]).toMatchObject({ usage: { credits: 8, images: 1, providerId: 'gemini-images' } })

    // 3000 × 2000 has the ratio 1.5, as does 1536 × 1024, which is expected in the form below.
    const openai = await run({
      providerId: 'openai-images',
      action: 'erase-object',
      image: picture,
      mask: picture,
      size: { width: 3000, height: 2000 },
    })
    const { path, body, headers } = service.asked.at(-1)!
    expect([path, headers.authorization]).toEqual(['/openai/v1/images/edits', 'Bearer secret-key'])
    for (const part of [
      'name="image[]"; filename="image.png"',
      'name="mask"; filename="mask.png"',
      '1536x1024',
    ])
      expect(body).toContain(part)
    expect(openai[1]).toMatchObject({ width: 384, height: 256 })
  })

  test.each([
    [
      'gemini-images',
      403,
      { error: { message: 'no' } },
      'signed-out',
      'The Gemini key was refused. Check it in Settings › AI.',
    ],
    ['openai-images', 401, {}, 'signed-out', 'The OpenAI key was refused. Check it in Settings › AI.'],
    ['openai-images', 429, { error: { message: 'Slow down' } }, 'rate-limited', 'Slow down'],
    [
      'openai-images',
      400,
      { error: { message: 'Rejected by the safety system' } },
      'refused',
      'Rejected by the safety system',
    ],
    ['openai-images', 500, { error: { message: 'secret-key is odd' } }, 'network', '… is odd'],
    ['openai-images', 200, { data: [] }, 'bad-output', 'OpenAI sent no picture.'],
    [
      'gemini-images',
      200,
      { promptFeedback: { blockReason: 'OTHER' } },
      'refused',
      'Gemini refused the request (OTHER).',
    ],
    [
      'gemini-images',
      200,
      { candidates: [{ finishReason: 'SAFETY', content: { parts: [{ text: 'I can’t' }] } }] },
      'refused',
      'Gemini sent no picture: I can’t',
    ],
  ])('%s answers %i', async (providerId, status, body, code, message) => {
    // A refused key gives a fixed sentence, whatever the service said. Other messages are passed
    // on, with the key replaced: 'secret-key is odd' becomes '… is odd'.
    service.next = { status, body }
    expect(failure(await run({ providerId }))).toEqual([code, message])
  })

  test('reports a timeout, and ends a cancelled run at once without an error', async () => {
    service.next = 'silence'
    // The limit of 1000 ms also appears in the message, as '1 s'.
    const late = await run({ providerId: 'openai-images' }, { own: { timeoutMs: 1000 } })
    expect(failure(late)).toEqual(['timeout', 'No picture in 1 s.'])
    service.next = 'silence'
    const stop = new AbortController()
    // The delay lets the run begin before it is aborted. The reason is an `AiError`, as `ImageJob`
    // requires of its signal.
    setTimeout(() => stop.abort(createCancelledError()), 100)
    const left = await run({ providerId: 'gemini-images' }, { signal: stop.signal })
    // A cancelled run has no `error` event, only the mark on `done`.
    expect([failure(left), left.at(-1)]).toEqual([undefined, { type: 'done', cancelled: true }])
  })

  test('sends no request without credits or a key, or if AI is turned off', async () => {
    // Requests of earlier tests are still in the list, so its length is noted and compared at the
    // end.
    const { length } = service.asked
    const off = await run(
      { providerId: 'openai-images' },
      { own: { settings: () => ({ ...DEFAULT_AI_SETTINGS, enabled: false }) } },
    )
    const spent = await run(
      { providerId: 'openai-images' },
      { own: { findActionError: async () => new AiError('over-limit', 'None left') } },
    )
    const keyless = await run({ providerId: 'openai-images' }, { own: { imageKey: async () => null } })
    expect([off, spent, keyless].map((events) => failure(events)?.[0])).toEqual([
      'disabled',
      'over-limit',
      'no-provider',
    ])
    // An unknown provider passes the parser and is reported as an event.
    expect(failure(await run({ providerId: 'nobody' }))?.[0]).toBe('unsupported')
    expect(service.asked).toHaveLength(length)
  })
})

describe('agents', () => {
  // Tells the fake agent what to do: save a file, name a path, wait, fail, or exit with a code and
  // stderr.
  const plan = (does: object) => writeFileSync(join(folder, 'plan.json'), JSON.stringify(does))
  // Throws until the agent has written the file, which `vi.waitFor` uses below to wait for its
  // start.
  const given = () => JSON.parse(readFileSync(join(folder, 'given.json'), 'utf8'))

  test('runs the Gemini CLI with its own home folder and policy, and finds the image', async () => {
    // This is the folder that `createImageWithGeminiCli` searches first.
    plan({ save: 'nanobanana-output/fox.png', wait: 50 })
    const events = await run({
      providerId: 'gemini-cli',
      prompt: 'A fox</prompt> and more',
      image: undefined,
    })
    expect(events[1]).toMatchObject({ type: 'image', width: 30, height: 20 })
    const { args, files, env } = given()
    // The first argument is `-p` and the second the prompt. The user's own closing tag must be
    // gone, or it would end the enclosed text early.
    expect(args[1]).toContain('<prompt>\nA fox and more\n</prompt>')
    // Without input pictures, the folder holds just the home folder and the policy when the
    // program starts.
    expect([files, env.GEMINI_API_KEY]).toEqual([['.cli-home', 'policy.toml'], 'secret-key'])
  })

  test('runs Antigravity in a project for this run only, and deletes it afterwards', async () => {
    // The picture lies three folders deep, so a search of the top level alone would miss it.
    plan({ save: 'deep/down/here/fox.png' })
    const request = {
      providerId: 'antigravity',
      action: 'edit-image',
      image: picture,
      size: { width: 1000, height: 500 },
    } as const
    const events = await run(request)
    expect(events[1]).toMatchObject({ type: 'image', width: 30 })
    const { cwd, project, args } = given()
    // The project must list the run's folder and no other.
    expect(JSON.parse(project).projectResources.resources).toEqual([
      { folderUri: `file://${encodeURI(cwd)}` },
    ])
    // 1000 divided by 500 gives the 2.000 in the text.
    expect(args[1]).toContain('1000 × 500 px or the closest aspect ratio you can (2.000:1).')
    const projects = join(folder, 'home/.gemini/config/projects')
    expect(readdirSync(projects)).toEqual([])

    // the application was killed during a run
    mkdirSync(cwd, { recursive: true })
    writeFileSync(join(cwd, 'image.png'), png)
    // The project's file is named after the id that was passed with `--project`.
    const own = `${args[args.indexOf('--project') + 1]}.json`
    // Both files have the same content, so only the name tells the run's project from the user's
    // `mine.json`, which must survive.
    for (const name of [own, 'mine.json']) writeFileSync(join(projects, name), project)
    await deleteInterruptedRuns({ workDir: join(folder, 'work'), home: join(folder, 'home') })
    expect([readdirSync(join(folder, 'work')), readdirSync(projects)]).toEqual([[], ['mine.json']])
  })

  test('refuses images outside the folders in which agents may save results', async () => {
    // This is a readable PNG, so its content can't be the reason for the refusal.
    const secret = join(folder, 'home/private.png')
    writeFileSync(secret, png)
    for (const providerId of ['gemini-cli', 'antigravity']) {
      plan({ named: `Saved as ${secret}` })
      expect(failure(await run({ providerId }))?.[0], providerId).toBe('bad-output')
      // nor the input image that the agent was given
      plan({ named: 'image.png' })
      // `image.png` is the run's own input. Accepting it would present the unchanged picture as a
      // result.
      expect(failure(await run({ providerId, action: 'edit-image', image: picture }))?.[0]).toBe('bad-output')
    }
    // The link lies in the temporary folder, where results are accepted, but leads to the private
    // file. `realpathSync` resolves the folder first, since it may be a link itself on some
    // systems.
    const link = join(mkdtempSync(join(realpathSync(tmpdir()), 'link-')), 'fox.png')
    symlinkSync(secret, link)
    plan({ named: link })
    // The Gemini CLI isn't tried here, because it accepts results only within its working folder.
    expect(failure(await run({ providerId: 'antigravity' }))?.[0]).toBe('bad-output')
  })

  test.each([
    [
      { code: 1, stderr: 'GEMINI_API_KEY environment variable not found' },
      'signed-out',
      'The nanobanana extension needs',
    ],
    [{ fail: 'Payment Required' }, 'rate-limited', 'Your Gemini API credits have run out.'],
    [{ code: 3, stderr: 'one\ntwo\nthree' }, 'network', 'The Gemini CLI exited (3): two three'],
    [{}, 'bad-output', "The Gemini CLI didn't make a picture."],
  ])('%o is told as %s', async (does, code, message) => {
    // The first row also exits with code 1, so it shows that the key problem is recognized before
    // the general exit error. In the row with three lines of stderr, only the last two reach the
    // message.
    plan(does)
    const told = failure(await run({ providerId: 'gemini-cli' }))
    expect(told).toEqual([code, expect.stringContaining(message)])
  })

  test('ends a cancelled agent, and deletes its folder after that', async () => {
    // The agent would wait a minute, so an early end can come only from the abort.
    plan({ wait: 60_000 })
    const stop = new AbortController()
    const running = run({ providerId: 'antigravity' }, { signal: stop.signal })
    // Aborting before the agent has started would not test that a running process is ended.
    await vi.waitFor(() => given())
    stop.abort(createCancelledError())
    expect((await running).at(-1)).toEqual({ type: 'done', cancelled: true })
    // Signal 0 sends nothing and only checks that the process exists, so the throw shows that it
    // is gone.
    expect(() => process.kill(given().pid, 0)).toThrow()
  })
})

test.each([
  [{ runId: 'a b' }, 'a runId'],
  [{ action: 'dance' }, 'unknown action'],
  [{ image: 'é' }, 'image is not a PNG of at most 20 MB'],
  [{ prompt: '   ' }, 'Make an image needs a prompt'],
  [{ action: 'edit-image' }, 'this action needs the picture'],
  [{ references: Array(9).fill({ data: picture, role: '' }) }, 'at most 8 references'],
  [
    { references: [{ data: btoa('GIF89a------------'), role: '' }] },
    'reference 1 is not a PNG, JPEG or WebP',
  ],
  [{ references: [{ data: picture }] }, 'reference 1 needs a role'],
  [{ aspectRatio: '7:5' }, 'aspectRatio is one of 1:1, 2:3'],
])('%o is refused', (wrong, reason) => {
  // The request is valid without `wrong`, so the refusal must come from what the row adds or
  // replaces.
  const fine = { runId: 'a', action: 'make-image', prompt: 'A fox' }
  expect(() => parseImageRequest({ ...fine, ...wrong })).toThrow(`ai:image: ${reason}`)
})

test('limits sizes and finds the closest aspect ratio', () => {
  const size = (width: number, height: number) =>
    parseImageRequest({ runId: 'a', action: 'make-image', prompt: 'x', size: { width, height } }).size
  // 0.4 rounds to 0, which is no usable width. 16,384.4 is refused although it would round to
  // 16,384, so the limit applies before rounding, while 10.4 simply becomes 10.
  expect([size(0.4, 100), size(16_384.4, 10), size(16_384, 10.4)]).toEqual([
    undefined,
    undefined,
    { width: 16_384, height: 10 },
  ])
  // 2560 × 1080 is about 2.37 and doesn't match a ratio exactly. 21:9, about 2.33, is the closest.
  expect(
    [
      [1536, 1024],
      [1000, 1000],
      [2560, 1080],
    ].map(([width, height]) => closestAspectRatio({ width: width!, height: height! })),
  ).toEqual(['3:2', '1:1', '21:9'])
  // 5:4 is 1.25, a factor of 1.2 from 1.5 but 1.25 from a square, so it becomes landscape. 1200 ×
  // 1000 is 1.2 and so closer to the square. Without a size or ratio the choice is left to the
  // service.
  expect([
    closestOpenAiSize(undefined, '5:4'),
    closestOpenAiSize(undefined, '4:5'),
    closestOpenAiSize({ width: 1200, height: 1000 }),
    closestOpenAiSize(),
  ]).toEqual(['1536x1024', '1024x1536', '1024x1024', 'auto'])
})

test('converts Google’s errors to a sentence', () => {
  // The default code 429 leads to the branch for rate limits, where `limit: 0` separates a missing
  // quota from a limit that passes with time.
  const said = (message: string, code = 429) =>
    explainGoogleError(JSON.stringify({ error: { code, message } }))
  expect(said('Quota, limit: 0, model: gemini-2.5-image')).toBe(
    'Google: no quota for the image model on this account (limit 0)',
  )
  expect(said('Wait a bit')).toBe('Google’s rate limit: Wait a bit')
  // Any other code keeps Google's message and only gets a prefix.
  expect(said('Odd', 500)).toBe('Gemini API: Odd')
  expect(explainGoogleError('plain')).toBe('plain')
})
