import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createFakeInpaintingModel } from '../scripts/models/graphs.ts'
import { loadOrDownloadIsnet } from '../scripts/models/isnet.ts'
import { type ModelServer, startModelServer } from '../scripts/models/repository.ts'
import { skipTestWithout } from '../scripts/needs.ts'
import { parseGuid } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, simulateColleagueChange } from './editor.ts'
import {
  colorOfResponse,
  type FakeImageService,
  singleColorPng,
  startFakeImageService,
} from './image-service.ts'
import { createAndSelectLayers, readColorsAt, readLayer, translation, undoStep } from './paints.ts'

const userData = mkdtempSync(join(tmpdir(), 'mirelo-image-tools-'))
/** A home folder with stand-ins for image agents. */
const agents = mkdtempSync(join(tmpdir(), 'mirelo-image-agents-'))
for (const name of ['gemini', 'agy']) {
  const path = join(agents, 'bin', name)
  mkdirSync(join(agents, 'bin'), { recursive: true })
  const program = join(import.meta.dirname, 'image-agent.mjs')
  writeFileSync(path, `#!/bin/sh\nexec '${process.execPath}' '${program}' ${name} "$@"\n`)
  chmodSync(path, 0o755)
}
const extension = join(agents, '.gemini/extensions/nanobanana')
mkdirSync(extension, { recursive: true })
writeFileSync(join(extension, 'gemini-extension.json'), '{}')
const isnet = await loadOrDownloadIsnet()
let app: Application
let repository: ModelServer
let service: FakeImageService
let editor: EditorControls
beforeAll(async () => {
  repository = await startModelServer({
    lama: { 'inpainting_lama_2025jan.onnx': createFakeInpaintingModel() },
    ...(isnet && { isnet: { 'onnx/model_fp16.onnx': isnet } }),
  })
  service = await startFakeImageService()
  const env = {
    MIRELO_MODELS: repository.catalogue,
    MIRELO_GEMINI: service.geminiUrl,
    MIRELO_OPENAI: service.openaiUrl,
    QUORIX_TEST_KEY: 'ab'.repeat(32),
    HOME: agents,
    PATH: `${join(agents, 'bin')}:${process.env.PATH}`,
    MIRELO_IMAGE_AGENT: agents,
  }
  app = await startApplication({ userData, env })
  editor = await openEditor(app, 'Photos')
})
afterAll(async () => {
  await app?.stop()
  await service?.close()
  await repository?.close()
  for (const folder of [userData, agents]) rmSync(folder, { recursive: true, force: true })
})

/** Stores a test photo in the file and returns its paint: a red sun with fine stripes in front of green leaves. */
const storeTestPhoto = ({ page }: EditorControls, width = 360, height = 240) =>
  page.evaluate(
    async ([w, h]) => {
      const canvas = new OffscreenCanvas(w, h)
      const context = canvas.getContext('2d')!
      context.fillStyle = '#2a7a33'
      context.fillRect(0, 0, w, h)
      for (let i = 0; i < 400; i++) {
        context.fillStyle = `hsl(${100 + (i % 50)} 50% ${20 + (i % 30)}%)`
        context.fillRect((i * 97) % w, (i * 61) % h, 9, 5)
      }
      context.fillStyle = '#e33a20'
      context.beginPath()
      context.arc(w / 2, h / 2, h / 4, 0, 7)
      context.fill()
      context.fillStyle = '#ffb080'
      for (let x = 0; x < w; x += 8) context.fillRect(x, h / 2 - h / 8, 2, h / 4)
      const blob = await canvas.convertToBlob()
      const [image] = (await window.__quorixEditor!.images.importFiles([new File([blob], 'Sun.png')])).images
      return {
        type: 'IMAGE' as const,
        image: { hash: image!.hash.match(/../g)!.map((pair) => Number.parseInt(pair, 16)), name: 'Sun' },
        imageScaleMode: 'FILL' as const,
        originalImageWidth: w,
        originalImageHeight: h,
        visible: true,
        opacity: 1,
      }
    },
    [width, height] as const,
  ) as Promise<any>

const fills = async (id: string) => (await readLayer(editor.page, id))?.fillPaints ?? []
/** The image models take up to a minute on a busy machine. */
const MODEL_MS = 110_000
const waitForChangedFill = async (id: string, work: () => Promise<unknown>) => {
  const before = JSON.stringify(await fills(id))
  await work()
  const end = Date.now() + MODEL_MS
  while (JSON.stringify(await fills(id)) === before) {
    if (Date.now() > end) throw new Error('Waited in vain for another picture')
    await editor.page.waitForTimeout(50)
  }
  await editor.page.waitForSelector('[data-image-busy]', { state: 'detached' })
}
const select = (id: string) =>
  editor.page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), id)
const clickImageTool = (id: string) => editor.page.click(`[data-image-tool="${id}"]`)
/**
 * Compares an export of the layer at four times its size with the previous one. Returns the difference outside a lasso
 * of 40 × 24 in the layer's centre, beyond `margin`, and the difference inside it.
 */
const compareWithPreviousExport = (id: string, margin = 0) =>
  editor.page.evaluate(
    async ([ref, beside]) => {
      const { engine } = window.__quorixEditor!
      const settings = { imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value: 4 } }
      let answer = engine.exportNodes([ref], settings)
      while (answer.status === 'busy') {
        await new Promise((done) => setTimeout(done, 30))
        answer = engine.exportNodes([ref], settings)
      }
      if (answer.status !== 'ok' || !('pixels' in answer)) throw new Error('no pixels')
      const { pixels, width, height } = answer.pixels
      const kept = window as unknown as { before?: Uint8ClampedArray }
      const before = kept.before ?? pixels
      kept.before = pixels
      let [outside, within] = [0, 0]
      for (let i = 0; i < pixels.length; i++) {
        const at = i >> 2
        const dx = Math.abs((at % width) - width / 2) / 4
        const dy = Math.abs(Math.floor(at / width) - height / 2) / 4
        const by = Math.abs(pixels[i]! - before[i]!)
        if (dx > 22 + beside || dy > 14 + beside) outside = Math.max(outside, by)
        else if (dx < 18 && dy < 10) within = Math.max(within, by)
      }
      return { outside, within }
    },
    [id, margin] as const,
  )

test('an edit with a lasso changes only what it surrounds, however the layer is rotated', async () => {
  const turn = (angle: number, x: number, y: number, mirror = 1) => {
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
    return { m00: cos * mirror, m01: -sin, m02: x, m10: sin * mirror, m11: cos, m12: y }
  }
  const paint = await storeTestPhoto(editor)
  const size = { x: 180, y: 120 }
  const crop = { m00: 0.5, m01: 0, m02: 0.3, m10: 0, m11: 0.5, m12: 0.2 }
  const layer = (transform: object, own: object = {}, more: object = {}) =>
    ({ type: 'ROUNDED_RECTANGLE', size, transform, fillPaints: [{ ...paint, ...own }], ...more }) as never
  const [turned, mirrored, , inside] = await createAndSelectLayers(editor, [
    layer(turn(Math.PI / 6, 100, 0)),
    layer(turn(0, 480, 20, -1), { imageScaleMode: 'STRETCH', transform: crop }),
    { type: 'FRAME', size: { x: 260, y: 200 }, transform: turn(-0.3, 100, 330), fillPaints: [] },
    layer(
      turn(0.5, 70, 20),
      { imageScaleMode: 'FIT', rotation: 90 },
      { parentIndex: { guid: '9:3', position: '!' } },
    ),
  ])
  await editor.page.evaluate(() => {
    const { ai } = window.quorix as unknown as { ai: { modelDownload(given: object): Promise<unknown> } }
    return ai.modelDownload({ id: 'lama' })
  })
  const cases = [
    [turned!, 'blur', 0],
    [mirrored!, 'erase-object', 9],
    [inside!, 'blur', 0],
  ] as const
  for (const [id, name, margin] of cases) {
    await select(id)
    const box = await editor.page.evaluate((ref) => window.__quorixEditor!.engine.pageBox([ref])!, id)
    const [x, y] = [300 + box.x + box.width / 2, 100 + box.y + box.height / 2]
    await editor.page.evaluate(() => delete (window as { before?: unknown }).before)
    await compareWithPreviousExport(id)
    await clickImageTool(name)
    const frame = (await (await editor.page.frameElement()).boundingBox())!
    const { mouse, keyboard } = app.window
    const to = (dx: number, dy: number) => mouse.move(frame.x + x + dx, frame.y + y + dy, { steps: 4 })
    await to(-20, -12)
    await mouse.down()
    for (const [dx, dy] of [
      [20, -12],
      [20, 12],
      [-20, 12],
    ] as const)
      await to(dx, dy)
    await mouse.up()
    await waitForChangedFill(id, () => keyboard.press('Enter'))
    const { outside, within } = await compareWithPreviousExport(id, margin)
    expect([name, outside <= 2, within > 8]).toEqual([name, true, true])
  }
})

test(
  'removing a photo’s background asks once, downloads once and is one undo step',
  async () => {
    if (!isnet) skipTestWithout('ISNet')
    const [id] = await createAndSelectLayers(editor, [
      {
        type: 'ROUNDED_RECTANGLE',
        size: { x: 360, y: 240 },
        transform: translation(0, 0),
        fillPaints: [await storeTestPhoto(editor)],
      },
    ])
    const { page } = editor
    const download = () => page.click('[role="dialog"] [data-variant="primary"]')
    // A damaged download is reported. Trying again works, even if the connection breaks in the middle
    repository.trouble.wrongByte = true
    await clickImageTool('remove-background')
    await download()
    await page.waitForSelector('text=ISNet arrived damaged. Try again.')
    expect(await fills(id!)).toHaveLength(1)
    Object.assign(repository.trouble, { breakAfter: 30_000_000 })
    await waitForChangedFill(id!, async () => {
      await clickImageTool('remove-background')
      await download()
    })
    expect(repository.asked.filter(({ range }) => range).length).toBe(1)
    expect((await fills(id!)).map(({ visible }) => visible)).toEqual([false, true])
    // until the result is loaded the layer shows a blurred placeholder
    await waitUntil('the sun alone', async () => {
      const [corner, middle] = await readColorsAt(page, [5, 5], [180, 120])
      return middle![0]! > 200 && corner![1]! - corner![0]! < 20
    })
    await undoStep(page)
    expect(await fills(id!)).toHaveLength(1)
  },
  2 * MODEL_MS,
)

test('a provider generates an image for the selected frame and extends a rotated one', async () => {
  const { page } = editor
  await page.evaluate(async () => {
    type Calls = {
      setImageKey(given: object): Promise<unknown>
      setSettings(given: object): Promise<unknown>
    }
    const { ai } = window.quorix as unknown as { ai: Calls }
    await ai.setImageKey({ provider: 'openai', key: 'sk-test' })
    await ai.setSettings({ patch: { image: { providerId: 'openai-images' } } })
  })
  const quarter = { m00: 0, m01: -1, m02: 400, m10: 1, m11: 0, m12: 0 }
  const [photoLayer, frame] = await createAndSelectLayers(editor, [
    {
      type: 'ROUNDED_RECTANGLE',
      size: { x: 240, y: 160 },
      transform: quarter,
      fillPaints: [await storeTestPhoto(editor)],
    },
    { type: 'FRAME', size: { x: 300, y: 200 }, transform: translation(500, 0), fillPaints: [] },
  ])
  // a refused key is reported and changes nothing
  await select(photoLayer!)
  await clickImageTool('edit-image')
  service.next = { status: 401, body: {} }
  await page.fill('.image-prompt textarea', 'At dusk')
  await page.click('.image-prompt [data-variant="primary"]')
  await page.waitForSelector('text=The OpenAI key was refused.')
  expect(await fills(photoLayer!)).toHaveLength(1)
  await page.click('.image-prompt header button')

  await clickImageTool('expand-image')
  const handle = (await (await page.waitForSelector('[data-expand-handle="e"]')).boundingBox())!
  const { mouse, keyboard } = app.window
  await mouse.move(handle.x + 5, handle.y + 5)
  await mouse.down()
  // the layer is rotated, so its right side points down
  await mouse.move(handle.x + 35, handle.y + 65, { steps: 4 })
  await mouse.up()
  await waitForChangedFill(photoLayer!, () => keyboard.press('Enter'))
  const grown = (await readLayer(page, photoLayer!))!
  expect([grown.size, grown.transform]).toEqual([
    { x: 300, y: 160 },
    expect.objectContaining({ m02: 400, m12: 0 }),
  ])
  const own = colorOfResponse(service.asked.length)
  await waitUntil('the photo with its new side', async () => {
    const [kept, made] = await readColorsAt(page, [320, 120], [320, 290])
    return kept![0]! > 200 && made!.every((value, i) => Math.abs(value - own[i]!) < 12)
  })

  await select(frame!)
  await keyboard.press('Control+/')
  await keyboard.type('Make an image')
  await keyboard.press('Enter')
  await page.fill('.image-prompt textarea', 'A fox in the snow')
  await waitForChangedFill(frame!, () => keyboard.press('Control+Enter'))
  expect((await fills(frame!)).map(({ image }) => image?.name)).toEqual(['A fox in the snow'])
})

test('a photo is edited by each of the other providers', async () => {
  const { page } = editor
  const [id] = await createAndSelectLayers(editor, [
    {
      type: 'ROUNDED_RECTANGLE',
      size: { x: 360, y: 240 },
      transform: translation(0, 0),
      fillPaints: [await storeTestPhoto(editor)],
    },
  ])
  // One agent saves its image in the working folder, the other in a subfolder of the agent's own folder. Both take some
  // time
  const plans = {
    'gemini-images': null,
    'gemini-cli': { save: 'nanobanana-output/dusk.png', color: [20, 90, 200] },
    antigravity: { save: 'steps/1/dusk.png', color: [130, 20, 160] },
  } as const
  for (const [providerId, plan] of Object.entries(plans)) {
    if (plan) {
      writeFileSync(join(agents, 'picture.png'), singleColorPng(300, 200, plan.color))
      writeFileSync(join(agents, 'plan.json'), JSON.stringify({ wait: 500, save: plan.save }))
    }
    await page.evaluate(async (chosen) => {
      type Call = (given: object) => Promise<unknown>
      const { ai } = window.quorix as unknown as { ai: { setImageKey: Call; setSettings: Call } }
      await ai.setImageKey({ provider: 'gemini', key: 'g-test' })
      await ai.setSettings({ patch: { image: { providerId: chosen } } })
    }, providerId)
    const before = (await fills(id!)).length
    await clickImageTool('edit-image')
    await page.fill('.image-prompt textarea', 'At dusk')
    await waitForChangedFill(id!, () => page.click('.image-prompt [data-variant="primary"]'))
    expect((await fills(id!)).length).toBe(before + 1)
    const own = plan?.color ?? colorOfResponse(service.asked.length)
    await waitUntil(`the picture of ${providerId}`, async () =>
      (await readColorsAt(page, [30, 30], [330, 210])).every((seen) =>
        seen.every((value, i) => Math.abs(value - own[i]!) < 12),
      ),
    )
    if (!plan) continue
    const given = JSON.parse(readFileSync(join(agents, 'given.json'), 'utf8'))
    expect([given.files.includes('image.png'), given.args.join(' ').includes('At dusk')]).toEqual([
      true,
      true,
    ])
  }
})

test('without credits or with AI off no request is sent, and a layer deleted meanwhile is reported', async () => {
  const { page } = editor
  const set = (patch: object) =>
    page.evaluate((given) => {
      const { ai } = window.quorix as unknown as { ai: { setSettings(given: object): Promise<unknown> } }
      return ai.setSettings({ patch: given })
    }, patch)
  const paint = await storeTestPhoto(editor)
  const layer = { type: 'ROUNDED_RECTANGLE' as const, size: { x: 180, y: 120 }, fillPaints: [paint] }
  const [id] = await createAndSelectLayers(editor, [{ ...layer, transform: translation(0, 0) }])
  const send = async () => {
    await page.fill('.image-prompt textarea', 'At dusk')
    await page.click('.image-prompt [data-variant="primary"]')
  }
  const asked = service.asked.length
  await clickImageTool('edit-image')
  for (const [patch, sentence] of [
    [{ enabled: false }, 'AI is turned off in Settings › AI.'],
    [{ enabled: true, stopAtLimit: true, monthlyCredits: 0 }, "You don't have any AI credits this month."],
  ] as const) {
    await set(patch)
    await send()
    await page.waitForSelector(`text=${sentence}`)
  }
  expect([service.asked.length, (await fills(id!)).length]).toEqual([asked, 1])
  // the credits that were used this month are shown without asking for them
  await page.getByRole('meter').waitFor()
  await app.window.keyboard.press('Escape')
  await set({ stopAtLimit: false, monthlyCredits: 1000, image: { providerId: 'openai-images' } })
  await page.click('.image-prompt header button')

  await select(id!)
  await clickImageTool('edit-image')
  let go = () => {}
  service.before = new Promise<void>((done) => {
    go = done
  })
  await send()
  await waitUntil('the request', async () => service.asked.length > asked)
  // while the request is running, an animated overlay covers the photo, but only on the photo's page
  const veil = page.locator('[data-image-tool-sweep]')
  await veil.waitFor()
  const home = await page.evaluate(() => window.__quorixEditor!.store.page)
  await page.getByRole('button', { name: 'Add new page' }).click()
  await veil.waitFor({ state: 'detached' })
  await page.evaluate((ref) => window.__quorixEditor!.engine.setCurrentPage(ref), home)
  await veil.waitFor()
  await editor.waitUntilSaved()
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(id!), phase: 'REMOVED' })
  await waitUntil('the layer to go', async () => (await readLayer(page, id!)) === null)
  go()
  await page.waitForSelector("text=This layer isn't there any more.")
  await page.waitForSelector('.image-prompt', { state: 'detached' })
})

test('vectorising a logo gives one shape per colour: Escape cancels it, Enter makes one undo step', async () => {
  const { page } = editor
  const paint = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(200, 200)
    const context = canvas.getContext('2d')!
    for (const [i, color] of ['#1040d0', '#ffd000', '#e02020'].entries()) {
      context.fillStyle = color
      context.fillRect(20 + i * 40, 20 + i * 40, 100, 100)
    }
    const file = new File([await canvas.convertToBlob()], 'Logo.png')
    const [image] = (await window.__quorixEditor!.images.importFiles([file])).images
    const hash = image!.hash.match(/../g)!.map((pair) => Number.parseInt(pair, 16))
    return { type: 'IMAGE', image: { hash }, originalImageWidth: 200, originalImageHeight: 200 }
  })
  const [id] = await createAndSelectLayers(editor, [
    {
      type: 'ROUNDED_RECTANGLE',
      name: 'Logo',
      size: { x: 200, y: 200 },
      transform: translation(0, 0),
      fillPaints: [paint as never],
    },
  ])
  const before = Object.keys(await editor.readDocument()).length
  const label = () => page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)
  const step = await label()
  for (const key of ['Control+z', 'Escape', 'Enter']) {
    await select(id!)
    await clickImageTool('vectorize')
    await page.waitForSelector('.image-bar [role="slider"]')
    await app.window.keyboard.press(key)
    await page.waitForSelector('.image-bar [role="slider"]', { state: 'detached' })
    const count = Object.keys(await editor.readDocument()).length - before
    // the count includes the frame and its shapes
    expect([key, count, await label()]).toEqual(key === 'Enter' ? [key, 4, 'Vectorize'] : [key, 0, step])
  }
})

test('extending a photo frame keeps its children in place, also in auto layout', async () => {
  const { page } = editor
  const fillPaints = [await storeTestPhoto(editor)]
  const [photoFrame, headline] = await createAndSelectLayers(editor, [
    {
      type: 'FRAME',
      transform: translation(0, 0),
      fillPaints,
      stackMode: 'VERTICAL',
      stackPrimarySizing: 'RESIZE_TO_FIT',
      stackCounterSizing: 'RESIZE_TO_FIT',
      stackHorizontalPadding: 80,
      stackVerticalPadding: 60,
    },
    {
      type: 'ROUNDED_RECTANGLE',
      size: { x: 80, y: 40 },
      parentIndex: { guid: '9:1', position: '!' },
    },
  ])
  const boxes = () =>
    page.evaluate(
      (ids) => ids.map((id) => window.__quorixEditor!.engine.pageBox([id])),
      [photoFrame!, headline!],
    )
  expect(await boxes()).toEqual([
    { x: 0, y: 0, width: 240, height: 160 },
    { x: 80, y: 60, width: 80, height: 40 },
  ])
  await select(photoFrame!)
  await clickImageTool('expand-image')
  const handle = (await (await page.waitForSelector('[data-expand-handle="w"]')).boundingBox())!
  const { mouse, keyboard } = app.window
  await mouse.move(handle.x + 5, handle.y + 5)
  await mouse.down()
  await mouse.move(handle.x - 55, handle.y + 5, { steps: 4 })
  await mouse.up()
  await waitForChangedFill(photoFrame!, () => keyboard.press('Enter'))
  expect(await boxes()).toEqual([
    { x: -60, y: 0, width: 300, height: 160 },
    { x: 80, y: 60, width: 80, height: 40 },
  ])
})
