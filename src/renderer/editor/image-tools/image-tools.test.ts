/*
 * Checks the rules that the image tools share: when an AI action may run, what each run records as
 * spent, which fill of a layer is worked on and how a finished picture gets into the document. The
 * application and the editor are replaced by small fakes whose settings, events and answers each
 * test chooses. Results are then read back from the mock calls, from the fills of a test engine or
 * from the error code. The signal, the model and the image builder near the top are shared by
 * several tests, so changing one of them shifts the expected values elsewhere.
 */
import { describe, expect, test, vi } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../engine/fixture.ts'
import type { AiCalls } from '../../../shared/ai/calls.ts'
import { AiRunError, createCancelledError } from '../../../shared/ai/errors.ts'
import type { ImageEvent, ImageRequest } from '../../../shared/ai/images.ts'
import { DEFAULT_AI_SETTINGS } from '../../../shared/ai/settings.ts'
import { currentToast } from '../../design/overlay/toasts.ts'
import type { ImportedImage } from '../images/import-media.ts'
import { assertAiActionAllowed } from './app-hooks.ts'
import { topmostImageFillOf } from './image-target.ts'
import { ensureModelDownloaded, runWithLocalModel } from './local-models.ts'
import { chooseImageRoute, requestProviderImage } from './provider-images.ts'
import { BoostAlreadyMaxError, boostedSizeOf } from './tools/boost.ts'
import { tracedSizeOf } from './vectorize.ts'
import {
  addFillAndHideOriginal,
  changeImagesInTurn,
  coverWithImage,
  replaceFill,
  replaceImage,
} from './write-images.ts'

const signal = new AbortController().signal
const model = { id: 'isnet', label: 'ISNet', bytes: 10, files: [] }

/**
 * `state` is what the model list reports, `answer` is the user's reply to the download question,
 * and `final` is what the download resolves to. With the defaults, an absent model is agreed to
 * and arrives ready.
 */
function hooksWith(
  state: 'absent' | 'ready',
  answer: 'yes' | 'no' | 'provider' = 'yes',
  final: object = { state: 'ready' },
) {
  const api = {
    models: async () => ({ info: [model], state: [{ id: 'isnet', state, bytes: 10 }] }),
    modelDownload: vi.fn(async () => final),
    modelStop: vi.fn(async () => {}),
  }
  // The double cast passes the partial fake off as the full interface but keeps the mock types, so
  // that tests can still read `modelDownload.mock`.
  return {
    api: api as unknown as AiCalls & typeof api,
    checkCredits: async () => {},
    record: vi.fn(),
    confirmDownload: vi.fn(async () => answer),
  }
}

describe('a local model', () => {
  const run = { action: 'isolate-object', model: 'isnet', megapixels: 2.5 } as const
  // A successful run on 2.5 megapixels is recorded with one image and 7 credits. A failed one is
  // recorded too, but with `ok: false`, no images and no credits, and its error reaches the caller
  // unchanged.
  test('is downloaded once, and each use is recorded with its price', async () => {
    const absent = hooksWith('absent')
    expect(await runWithLocalModel(absent, run, signal, async () => 'done')).toBe('done')
    expect(absent.api.modelDownload).toHaveBeenCalledOnce()
    const ready = hooksWith('ready')
    await expect(
      runWithLocalModel(ready, run, signal, () => Promise.reject(new Error('odd'))),
    ).rejects.toThrow('odd')
    expect(ready.confirmDownload).not.toHaveBeenCalled()
    expect([absent, ready].map(({ record }) => record.mock.calls)).toEqual([
      [
        [
          {
            action: 'isolate-object',
            providerId: 'local',
            model: 'isnet',
            local: true,
            images: 1,
            credits: 7,
            ok: true,
          },
        ],
      ],
      [
        [
          {
            action: 'isolate-object',
            providerId: 'local',
            model: 'isnet',
            local: true,
            images: 0,
            credits: 0,
            ok: false,
          },
        ],
      ],
    ])
  })
  test('stops silently if the user declines the download, and reports a failed one', async () => {
    const declined = hooksWith('absent', 'no')
    await expect(runWithLocalModel(declined, run, signal, async () => {})).rejects.toMatchObject({
      code: 'cancelled',
    })
    // Declining ends the run before anything is downloaded or recorded, so it leaves no failed
    // entry in the statistics.
    expect([declined.api.modelDownload.mock.calls, declined.record.mock.calls]).toEqual([[], []])
    // Choosing the provider is an ordinary return value and not an error, because the caller has
    // to go on with another route.
    expect(await ensureModelDownloaded(hooksWith('absent', 'provider'), 'isnet', signal, 'Gemini')).toBe(
      'provider',
    )
    const broken = hooksWith('absent', 'yes', { state: 'error', error: 'No room' })
    await expect(ensureModelDownloaded(broken, 'isnet', signal)).rejects.toMatchObject({
      code: 'no-model',
      message: 'No room',
    })
    // "other" isn't in the fake's model list, so it is refused as unavailable, whatever a download
    // would have returned.
    await expect(ensureModelDownloaded(broken, 'other', signal)).rejects.toThrow(
      "This model isn't available.",
    )
    await expect(ensureModelDownloaded({ ...broken, api: null }, 'isnet', signal)).rejects.toThrow(
      'desktop app',
    )
  })
})

describe('an image from a provider', () => {
  const picture: ImageEvent = { type: 'image', data: 'AAAA', mime: 'image/png', width: 1, height: 1 }
  const usage: ImageEvent = {
    type: 'usage',
    usage: { input: 0, output: 0, images: 1, credits: 8, providerId: 'gemini-images', model: 'nano' },
  }
  // Plays `events` to the tool as one provider run. They are delivered during the `image` call
  // itself, so the listener must be registered before that call; otherwise they go to the empty
  // default and are lost.
  function ask(events: ImageEvent[], take: (answer: string) => Promise<unknown>, stop = signal) {
    let hear: (told: { runId: string; event: ImageEvent }) => void = () => {}
    const off = vi.fn()
    const api = {
      onEvent(listener: typeof hear) {
        hear = listener
        return off
      },
      async image({ request }: { request: ImageRequest }) {
        // Events of all runs arrive at the same listener. This "done" belongs to another run and
        // must not end the one being tested.
        hear({ runId: 'another', event: { type: 'done' } })
        for (const event of events) hear({ runId: request.runId, event })
      },
      // Answers a cancellation as a run that ends early, with a "done" event marked as cancelled.
      cancel: async ({ runId }: { runId: string }) =>
        hear({ runId, event: { type: 'done', cancelled: true } }),
    }
    const record = vi.fn()
    const hooks = { api: api as unknown as AiCalls, record }
    const question = { action: 'edit-image', route: { providerId: 'gemini-images' }, prompt: 'x' } as const
    return { result: requestProviderImage(hooks, question, stop, take), record, off }
  }
  const booked = (record: ReturnType<typeof vi.fn>) =>
    record.mock.calls.map(([{ ok, credits, images }]) => [ok, credits, images])

  test('is charged once, even if it can’t be read', async () => {
    const fine = ask([picture, usage, { type: 'done' }], async (data) => data)
    expect([await fine.result, booked(fine.record)]).toEqual(['AAAA', [[true, 8, 1]]])
    expect(fine.off).toHaveBeenCalledOnce()
    // The provider has already charged 8 credits when reading the picture fails. The record
    // therefore keeps the 8 credits but counts no image and no success.
    const odd = ask([picture, usage, { type: 'done' }], () => Promise.reject(new Error('no picture')))
    await expect(odd.result).rejects.toMatchObject({ code: 'bad-output' })
    expect(booked(odd.record)).toEqual([[false, 8, 0]])
  })
  test('fails with the provider’s message, and costs nothing if the user cancels it', async () => {
    const refused = ask([{ type: 'error', code: 'refused', message: 'No' }, { type: 'done' }], async () => {})
    await expect(refused.result).rejects.toMatchObject({ code: 'refused', message: 'No' })
    expect(booked(refused.record)).toEqual([[false, 0, 0]])
    await expect(ask([{ type: 'done' }], async () => {}).result).rejects.toThrow('No picture came back.')
    const stop = new AbortController()
    // Without any events the run stays open, so the abort is what ends it. Nothing is recorded
    // then, unlike a refusal, which leaves an entry with zero credits.
    const left = ask([], async () => {}, stop.signal)
    stop.abort(createCancelledError())
    await expect(left.result).rejects.toMatchObject({ code: 'cancelled' })
    expect(booked(left.record)).toEqual([])
  })
  test('comes from the chosen provider, or otherwise from one that is available', async () => {
    const api = (settings: object, available: string[]) =>
      ({
        settings: async () => ({ ...DEFAULT_AI_SETTINGS, ...settings }),
        imageRoutes: async () =>
          ['gemini-images', 'antigravity', 'openai-images'].map((providerId) => ({
            providerId,
            available: available.includes(providerId),
          })),
      }) as unknown as AiCalls
    const chosen = async (settings: object, available: string[]) =>
      (await chooseImageRoute({ api: api(settings, available) }, 'edit-image')).route.providerId
    // The order of the route list doesn't decide: "gemini-images" comes first there and is
    // available, yet "antigravity" is preferred.
    expect(await chosen({}, ['gemini-images', 'antigravity'])).toBe('antigravity')
    expect(await chosen({}, ['openai-images'])).toBe('openai-images')
    // A provider set by the user wins even though it is missing from the route list and another
    // one is available.
    expect(await chosen({ image: { providerId: 'gemini-cli' } }, ['openai-images'])).toBe('gemini-cli')
  })
})

test('refuses AI actions that are turned off or exceed the credits', async () => {
  // Returns an empty list if the action is allowed, otherwise the error's code and message. By
  // default the limit is enforced and no credits remain, so a case has to lift one of these to
  // pass.
  const check = (settings: object, policy: object = {}, remaining = 0) =>
    assertAiActionAllowed('edit-image', {
      api: { settings: async () => ({ ...DEFAULT_AI_SETTINGS, stopAtLimit: true, ...settings }) },
      policy: async () => ({ disabled: false, limit: null, ...policy }),
      // Hands the allowance back, so the number in the message shows which limit was calculated.
      // Months count from zero in `Date`, so 1 means February.
      balance: async (allowance) => ({
        month: '2027-01',
        used: allowance,
        allowance,
        remaining,
        byAction: {},
        resetsAt: new Date(2027, 1, 1).getTime(),
      }),
    }).then(
      () => [],
      ({ code, message }) => [code, message],
    )
  expect(await check({ enabled: false })).toEqual(['disabled', 'AI is turned off in Settings › AI.'])
  expect((await check({}, { disabled: true }))[0]).toBe('disabled')
  expect(await check({ monthlyCredits: 1500 })).toEqual([
    'over-limit',
    "You've used all 1,500 AI credits for this month. They reset on February 1.",
  ])
  expect((await check({}, { limit: 0 }))[1]).toContain("You don't have any AI credits")
  // The first case passes with no credits left because there is no limit to compare with; the
  // second because 5 credits remain.
  expect([await check({ stopAtLimit: false }), await check({}, {}, 5)]).toEqual([[], []])
  // The organization's limit of 20 applies even though the user has switched off stopping at the
  // limit.
  expect((await check({ stopAtLimit: false }, { limit: 20 }))[0]).toBe('over-limit')
})

const hash = Array.from({ length: 20 }, (_, i) => i)
/**
 * `own` is spread last, so it can replace the type or the whole image as well as add fields.
 */
const image = (own: object = {}) => ({ type: 'IMAGE', image: { hash, name: 'Fox' }, ...own }) as never

test('works on a layer’s topmost visible image', () => {
  const node = (...fillPaints: never[]) => ({ guid: '1:2', type: 'FRAME', fillPaints }) as never
  // The search goes from the last fill down: index 2 is a video and index 1 is hidden, which
  // leaves index 0.
  expect(topmostImageFillOf(node(image(), image({ visible: false }), image({ type: 'VIDEO' })))?.index).toBe(
    0,
  )
  expect(topmostImageFillOf(node(image({ image: { hash: [1] } })))).toBeNull()
  expect(topmostImageFillOf(null)).toBeNull()
})

test('keeps the position of a replaced image, but none of its own data', () => {
  const old = image({
    imageScaleMode: 'TILE',
    scale: 0.5,
    rotation: 90,
    opacity: 0.4,
    originalImageWidth: 100,
    animatedImage: { hash },
    animationFrame: 3,
    thumbHash: [1],
    imageThumbnail: { hash },
  })
  const picture = {
    hash: 'ab'.repeat(20),
    width: 400,
    height: 200,
    name: 'New',
    mime: 'image/png',
    thumbHash: null,
    thumbnail: null,
  }
  const next = replaceImage(old, picture)
  // The new image is four times as wide, so its scale is a quarter of the old one. The tiles then keep their size.
  expect(next).toMatchObject({ scale: 0.125, rotation: 90, opacity: 0.4, originalImageWidth: 400 })
  // These fields describe the old picture. If they survived, the fill would carry the old
  // animation or preview next to the new hash.
  for (const field of ['animatedImage', 'animationFrame', 'thumbHash', 'imageThumbnail'])
    expect(next).not.toHaveProperty(field)
  // Covering the layer gives up the tile mode, rotation and scale, but opacity belongs to the fill
  // and stays.
  const covering = coverWithImage(old, picture)
  expect([covering.imageScaleMode, covering.rotation, covering.scale, covering.opacity]).toEqual([
    'FILL',
    undefined,
    undefined,
    0.4,
  ])
})

test('uses the images that were finished before an error, unless the user cancelled the run', async () => {
  const refs = ['1:1', '1:2', '1:3']
  // Makes a picture for each of three layers, with `fail` called at index `at`. Returns the error
  // message and each layer's number of fills: 2 means that the new picture was added above the
  // hidden original, 1 that the layer is untouched.
  const shown = async (fail: () => never, stop = signal, at = 2) => {
    const engine = testEngine(
      documentOf(...refs.map((id) => layer(id, '0:1', id, { fillPaints: [image()] }))),
    )
    // This `batch` simply runs the function and can't undo anything, so a layer that still has one
    // fill was never written to.
    const ed = { engine, whenFree: async () => true, batch: (_: string, write: () => unknown) => write() }
    const list = refs.map((id) => ({ target: topmostImageFillOf(engine.readNode(id))! }))
    const picture = { hash: 'ab'.repeat(20), width: 4, height: 2, name: 'New' } as ImportedImage
    const make = async (_: unknown, i: number) => (i === at ? fail() : picture)
    const said = await changeImagesInTurn({ ed: ed as never }, 'Boost', { signal: stop }, list, make).catch(
      ({ message }) => message,
    )
    return [said, ...refs.map((id) => engine.readNode(id)?.fillPaints?.length)]
  }
  const spent = () => {
    throw new Error('No credits')
  }
  expect(await shown(spent)).toEqual(['No credits', 2, 2, 1])
  // An ordinary error ends the series: the first layer is written, and the third isn't attempted.
  expect(await shown(spent, signal, 1)).toEqual(['No credits', 2, 1, 1])
  const unfit = () => {
    throw new AiRunError('unsupported', 'No subject')
  }
  // An "unsupported" error concerns just this image. The third layer is still done, and the
  // message is reported at the end.
  expect(await shown(unfit, signal, 1)).toEqual(['No subject', 2, 1, 2])
  const stop = new AbortController()
  const stopped = () => {
    stop.abort(createCancelledError())
    throw new Error('Stopped')
  }
  // After a cancellation even the two finished pictures are dropped, and the abort reason is
  // reported in place of "Stopped".
  expect(await shown(stopped, stop.signal)).toEqual([createCancelledError().message, 1, 1, 1])
})

test('tells the user when a GIF becomes a still image', async () => {
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', { fillPaints: [image({ animatedImage: { hash } })] })),
  )
  const target = topmostImageFillOf(engine.readNode('1:1'))!
  // Changing the opacity keeps the animation, so there is no message. This has to be checked
  // first, because the toast shown by the next step would still be there.
  replaceFill({ engine } as never, target, (paint) => ({ ...paint, opacity: 0.5 }))
  expect(currentToast()).toBeNull()
  const still = { hash: 'ab'.repeat(20), width: 4, height: 2, name: 'New' } as ImportedImage
  addFillAndHideOriginal({ engine } as never, target, (paint) => replaceImage(paint, still))
  expect(currentToast()?.message).toContain('still picture')
})

test('calculates the size of a boosted image', () => {
  const size = (w: number, h: number, layer: [number, number], own: object = {}, anyway = false) => {
    const target = { paint: image(own), node: { size: { x: layer[0], y: layer[1] } } as never }
    const { width, height } = boostedSizeOf(target, { width: w, height: h }, anyway)
    return [width, height]
  }
  // The size follows what the layer shows: 400 wide gives 800, twice as much. In the next case the
  // image's 1000 px already exceed twice 400, and the result is four times the layer, 1600.
  expect(size(200, 120, [400, 240])).toEqual([800, 480])
  expect(size(1000, 500, [400, 200])).toEqual([1600, 800])
  // The image is rotated by 90°, so its width is shown along the layer's height.
  expect(size(200, 100, [100, 200], { rotation: 90 })).toEqual([400, 200])
  expect(size(2000, 1000, [1500, 750])).toEqual([3000, 1500])
  // Twice the layer's width would be 8000, but the result stops at 4096, four times the image's
  // own 1024.
  expect(size(1024, 64, [4000, 250])).toEqual([4096, 256])
  // 800 is already four times the layer's 200, so there is nothing to gain. With `anyway` set, the
  // image is doubled to 1600 regardless.
  expect(() => size(800, 800, [200, 200])).toThrow(BoostAlreadyMaxError)
  expect(size(800, 800, [200, 200], {}, true)).toEqual([1600, 1600])
  // One pixel beyond the upper bound. The height of 10 is also below the minimum, yet the upper
  // bound is what gets reported.
  expect(() => size(2049, 10, [1, 1])).toThrow('up to 2048 px')
  expect(() => size(15, 100, [1, 1])).toThrow('at least 16 px')
})

// Null marks a size that is accepted. Neither 8 × 8 nor 10,000 × 5000 is refused; the refused
// layers are extremely elongated, from 500:1 to 4000:1.
test.each([
  [400, 300, null],
  [8, 8, null],
  [10_000, 5000, null],
  [10_000, 20, 'too small'],
  [8000, 2, 'too small'],
  [3000, 4, 'too large'],
])('a layer of %i × %i is %s', (x, y, reason) => {
  if (reason) expect(() => tracedSizeOf({ x, y })).toThrow(reason)
  else expect(tracedSizeOf({ x, y }).width).toBeGreaterThan(0)
})
