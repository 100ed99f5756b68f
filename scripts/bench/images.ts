// Measures the image tools in the real application: for how long they block the page, and how soon a changed setting is
// visible while an image is converted to vectors. For comparison, also measures importing the same photo, because no
// tool can be faster than that.
import { type Application, startApplication, waitUntil } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { createFakeInpaintingModel } from '../models/graphs.ts'
import { loadOrDownloadIsnet } from '../models/isnet.ts'
import { startModelServer } from '../models/repository.ts'
import { startMeasuringPauses } from './_pauses.ts'

/**
 * Can be missing. Then the model isn't served or downloaded, and removing the background isn't
 * measured.
 */
const isnet = await loadOrDownloadIsnet()
const repository = await startModelServer({
  lama: { 'inpainting_lama_2025jan.onnx': createFakeInpaintingModel() },
  ...(isnet && { isnet: { 'onnx/model_fp16.onnx': isnet } }),
})

async function measureImagePauses(app: Application) {
  const { page } = await openEditor(app, 'Photos')
  // download the models first, so that this isn't measured
  await page.evaluate(
    async (ids) => {
      const { ai } = window.quorix as unknown as { ai: { modelDownload(given: object): Promise<unknown> } }
      for (const id of ids) await ai.modelDownload({ id })
    },
    ['lama', ...(isnet ? ['isnet'] : [])],
  )

  /** A photo with twelve megapixels. */
  const photo = await page.evaluateHandle(async () => {
    // Draws the photo in the page, with many edges and colors. Nothing is random, so every run
    // measures the same picture.
    const canvas = new OffscreenCanvas(4000, 3000)
    const context = canvas.getContext('2d')!
    const sky = context.createLinearGradient(0, 0, 4000, 3000)
    // The four colors are at 0, 1/3, 2/3 and 1 of the diagonal.
    for (const [i, color] of ['#0a3', '#fc4', '#26c', '#c36'].entries()) sky.addColorStop(i / 3, color)
    context.fillStyle = sky
    context.fillRect(0, 0, 4000, 3000)
    // The factors spread the discs over the picture. For `i` = 5, x is 4885 % 4000 = 885, y is
    // 3065 % 3000 = 65, and the radius is 15.
    for (let i = 0; i < 4000; i++) {
      context.fillStyle = `hsl(${(i * 47) % 360} 60% ${30 + (i % 50)}%)`
      context.beginPath()
      // 7 is more than a full turn of about 6.28 radians, so the circle is closed.
      context.arc((i * 977) % 4000, (i * 613) % 3000, 10 + (i % 70), 0, 7)
      context.fill()
    }
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.92 })
    return new File([blob], 'Photo.jpg', { type: blob.type })
  })
  // Keeps the work of drawing and encoding the photo out of the first measurement.
  await page.waitForTimeout(2000)

  const takingIn = await startMeasuringPauses(page)
  /** Id of the photo's layer. The photo is imported and its layer selected here. */
  const layer = await page.evaluate(async (file) => {
    const { engine, images } = window.__quorixEditor!
    const [image] = (await images.importFiles([file])).images
    const guid = engine.newGuid()
    // Turns each hash from hexadecimal text into a list of bytes: "ff0a" becomes [255, 10].
    const [hash, small] = [image!.hash, image!.thumbnail!.hash].map((hex) =>
      hex.match(/../g)!.map((pair) => Number.parseInt(pair, 16)),
    )
    const paint = {
      type: 'IMAGE',
      image: { hash },
      imageThumbnail: { hash: small },
      imageScaleMode: 'FILL',
      originalImageWidth: 4000,
      originalImageHeight: 3000,
    }
    // Creates the layer directly in the engine. 800 by 600 has the same proportions as the photo.
    const change = {
      guid,
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      parentIndex: { guid: engine.getSelection().pageId, position: '!' },
      size: { x: 800, y: 600 },
      transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
      fillPaints: [paint],
    }
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges: [change] } as never, 'user')
    engine.setSelection([guid])
    const box = engine.pageBox([guid])!
    // `lasso` relies on this position, because it draws around the middle of the frame.
    engine.centerOn(box.x + box.width / 2, box.y + box.height / 2, 0.5)
    // Waits before returning, so that work that follows the import is still part of the measured
    // time.
    await new Promise((done) => setTimeout(done, 3000))
    return guid
  }, photo)
  console.log(`images.pause.peer ${(await takingIn()).toFixed(0)} ms`)

  /**
   * Uses a tool, and waits until the layer's image has changed. Returns the longest time for which the page was
   * blocked, in ms.
   */
  const pause = async (begin: () => Promise<void>) => {
    // Returns the image hashes of the layer as text, so that two states can be compared with `!==`
    // or `===`.
    const fills = () =>
      page.evaluate((guid) => {
        const paints = window.__quorixEditor!.engine.readNode(guid)?.fillPaints ?? []
        return JSON.stringify(paints.map(({ image }) => image?.hash))
      }, layer)
    const before = await fills()
    const longestPause = await startMeasuringPauses(page)
    await begin()
    // wait without a limit, because a model needs half a minute on a busy machine
    while ((await fills()) === before) await page.waitForTimeout(100)
    // The page may still be busy after the hash has changed, for example with painting, so
    // measuring goes on for a moment.
    await page.waitForTimeout(1500)
    const longest = await longestPause()
    // Each tool must start with the same photo. Undoing comes after the result is read, so it
    // isn't included in this tool's pause.
    await page.evaluate(() => window.__quorixEditor!.engine.undo())
    await page.waitForTimeout(500)
    return longest
  }
  const lasso = async () => {
    // The mouse uses coordinates of the window, but the editor is in a frame, so the frame's
    // position has to be added.
    const box = (await (await page.frameElement()).boundingBox())!
    const { mouse } = app.window
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
    await mouse.move(x - 60, y - 40)
    await mouse.down()
    // Draws three sides of a rectangle of 120 by 80 pixels and leaves the fourth open. The
    // intermediate steps send several moves for each side.
    for (const [dx, dy] of [
      [60, -40],
      [60, 40],
      [-60, 40],
    ] as const)
      await mouse.move(x + dx, y + dy, { steps: 5 })
    await mouse.up()
    await app.window.keyboard.press('Enter')
  }
  const click = (tool: string) => page.click(`[data-image-tool="${tool}"]`)
  // The tools run in this order. Each function only starts its tool, and `pause` notices when the
  // result is there.
  const tools: Record<string, () => Promise<void>> = {
    blur: () => click('blur').then(lasso),
    erase: () => click('erase-object').then(lasso),
    ...(isnet && { background: () => click('remove-background') }),
  }
  const pauses: number[] = []
  for (const [name, begin] of Object.entries(tools)) {
    const longest = await pause(begin)
    pauses.push(longest)
    console.log(`images.pause.${name} ${longest.toFixed(0)} ms`)
  }
  // The slowest tool decides. The import isn't in `pauses`, because it is only for comparison.
  console.log(`images.pause ${Math.max(...pauses).toFixed(0)} ms (aim 50)`)

  await click('vectorize')
  await page.waitForSelector('.image-bar [role="slider"]')
  // The number of nodes shows whether the shapes were replaced. Every key press below must
  // therefore lead to a different number, or the wait wouldn't succeed.
  const shown = () => page.evaluate(() => window.__quorixEditor!.engine.stats().nodes as number)
  await page.focus('.image-bar [role="slider"]')
  const times: number[] = []
  // Jumps between the two ends of the slider, so that the setting changes as much as possible.
  for (const key of ['Home', 'End', 'Home']) {
    const before = await shown()
    const start = performance.now()
    await app.window.keyboard.press(key)
    await waitUntil('other shapes', async () => (await shown()) !== before)
    // Includes the time until the polling notices the change.
    times.push(performance.now() - start)
  }
  console.log(`images.trace ${(Math.max(...times) / 1000).toFixed(2)} s (aim 1)`)
}

const app = await startApplication({ env: { MIRELO_MODELS: repository.catalogue } })
try {
  await measureImagePauses(app)
} finally {
  // The application is stopped before the server that it gets its models from.
  await app.stop()
  await repository.close()
}
process.exit(0)
