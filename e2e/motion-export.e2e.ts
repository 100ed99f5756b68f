import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import { findBrowser } from '../scripts/setup.mjs'
import { createAnimatedScene, createToneWav, SCENE } from './animated-scene.ts'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { createPanelControls } from './panel.ts'

let app: Application
afterEach(() => app?.stop())

const TIMES = [0, 1.1, 2.3, 3.7, 4.9]
const [WIDTH, HEIGHT] = [480, 270]

interface Probed {
  streams: Record<string, string | number>[]
  format: { duration: string }
}
const probe = (path: string): Probed =>
  JSON.parse(
    execFileSync(
      'ffprobe',
      ['-v', 'error', '-count_frames', '-show_streams', '-show_format', '-of', 'json', path],
      { encoding: 'utf8' },
    ),
  )

/** Waits until the file exists. Rendering takes long on a busy machine. */
const waitForFile = (path: string) => expect.poll(() => existsSync(path), { timeout: 120_000 }).toBe(true)

/** Plays the exported SVG and Lottie files in a browser, and returns a screenshot of each at every time of `TIMES`. */
async function screenshotsOfPlayback(
  svg: string,
  lottie: string,
): Promise<Record<'svg' | 'lottie', string[]>> {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  const page = await browser.newPage({ viewport: { width: WIDTH, height: HEIGHT } })
  const player = createRequire(import.meta.url).resolve('lottie-web/build/player/lottie.js')
  const shots = async (seek: string) => {
    const all: string[] = []
    for (const time of TIMES) {
      await page.evaluate(`(${seek})(${time * 1000})`)
      await page.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))')
      all.push((await page.screenshot()).toString('base64'))
    }
    return all
  }
  await page.setContent(`<body style="margin:0">${svg}</body>`)
  const pause =
    '(ms) => { for (const one of document.getAnimations()) { one.pause(); one.currentTime = ms } }'
  const moving = await shots(pause)
  await page.setContent('<body style="margin:0"></body>')
  await page.addScriptTag({ path: player })
  await page.evaluate(
    `window.shown = lottie.loadAnimation({ container: document.body, loop: false, autoplay: false, animationData: ${lottie} })`,
  )
  const drawn = await shots('(ms) => window.shown.goToAndStop(ms, false)')
  await browser.close()
  return { svg: moving, lottie: drawn }
}

test('a timeline is exported in every format with its sound, and looks the same in each', async () => {
  needs('ffprobe', 'unzip')
  app = await startApplication()
  const { page } = await openEditor(app, 'Moving')
  await page.waitForSelector('.design-panel')
  const hands = createPanelControls(page, app.window)
  await createAnimatedScene(hands, page)
  await page.locator('.ds-toolbar [aria-label="Motion"]').click()
  await page.waitForSelector('.timeline')

  // drop a sound file of three seconds onto the canvas
  await page.evaluate((tone) => {
    const bytes = Uint8Array.from(atob(tone), (letter) => letter.charCodeAt(0))
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([bytes], 'Tone.wav', { type: 'audio/wav' }))
    const { canvas } = window.__quorixEditor!
    const { left, top, width, height } = canvas!.getBoundingClientRect()
    const at = { clientX: left + width / 2, clientY: top + height / 3 }
    canvas!.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true, ...at }))
  }, createToneWav(3).toString('base64'))
  await page.getByText('Tone', { exact: true }).first().waitFor()

  const format = page.getByRole('combobox', { name: 'Animation format', exact: true })
  const go = page.getByRole('button', { name: 'Export Scene', exact: true }).first()
  const started = page.getByText('Exporting the animation…')
  const save = async (label: string, extension: string) => {
    const path = join(app.userData, `Scene.${extension}`)
    await app.setChosenFiles([path])
    await format.click()
    await page.getByRole('option', { name: label, exact: true }).click()
    await hands.select([SCENE])
    await go.click()
    await waitForFile(path)
    await started.waitFor({ state: 'detached' })
    return path
  }

  const [picture, sound] = probe(await save('MP4', 'mp4')).streams
  expect(picture).toMatchObject({ codec_name: 'h264', width: WIDTH, height: HEIGHT, nb_read_frames: '150' })
  expect(Number(picture!.duration)).toBeCloseTo(5, 2)
  expect(sound!.codec_type).toBe('audio')
  expect(Number(sound!.duration)).toBeCloseTo(5, 1)
  const film = probe(await save('WebM', 'webm'))
  expect(film.streams.map((one) => one.codec_type)).toEqual(['video', 'audio'])
  expect(film.streams[0]).toMatchObject({ width: WIDTH, height: HEIGHT, nb_read_frames: '150' })
  const gif = probe(await save('GIF', 'gif'))
  expect(gif.streams[0]).toMatchObject({ width: WIDTH, height: HEIGHT, nb_read_frames: '150' })
  expect(Number(gif.format.duration)).toBeCloseTo(5, 2)

  const read = (path: string) => readFileSync(path, 'utf8')
  const lottie = read(await save('Lottie', 'json'))
  const pictures = await screenshotsOfPlayback(read(await save('SVG', 'svg')), lottie)
  const archive = await save('dotLottie', 'lottie')
  expect(execFileSync('unzip', ['-p', archive, 'animations/Scene.json'], { encoding: 'utf8' })).toContain(
    '"comp_0"',
  )
  for (const [kind, shots] of Object.entries(pictures)) {
    const differing = await page.evaluate(
      async ([root, times, all]) => {
        const { engine } = window.__quorixEditor!
        const shares: number[] = []
        for (const [i, time] of times.entries()) {
          const { width, height, pixels } = engine.motionRenderFrame(root, time * 1_000_000, 1)!
          const image = Object.assign(new Image(), { src: `data:image/png;base64,${all[i]}` })
          await image.decode()
          const context = new OffscreenCanvas(width, height).getContext('2d')!
          context.drawImage(image, 0, 0)
          const { data } = context.getImageData(0, 0, width, height)
          let other = 0
          for (let at = 0; at < data.length; at += 4) {
            const miss = [0, 1, 2].reduce((sum, k) => sum + Math.abs(data[at + k]! - pixels[at + k]!), 0)
            if (miss > 60) other++
          }
          shares.push(other / (width * height))
        }
        return shares
      },
      [SCENE, TIMES, shots] as const,
    )
    // allow for different antialiasing at edges
    for (const share of differing) expect(share, kind).toBeLessThan(0.008)
  }
})

test('an export can be cancelled, ignores later edits, prevents a second export, and reports missing media', async () => {
  needs('ffmpeg')
  app = await startApplication()
  const editor = await openEditor(app, 'Moving')
  const { page } = editor
  await page.waitForSelector('.design-panel')
  const hands = createPanelControls(page, app.window)
  await createAnimatedScene(hands, page)
  await page.locator('.ds-toolbar [aria-label="Motion"]').click()
  const go = page.getByRole('button', { name: 'Export Scene', exact: true }).first()
  const started = page.getByText('Exporting the animation…')

  const film = join(app.userData, 'film.mp4')
  await app.setChosenFiles([film])
  await go.click()
  await started.waitFor()
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()
  await started.waitFor({ state: 'detached' })
  expect(existsSync(film)).toBe(false)

  // Add three sounds: one at the start, one after three seconds and a damaged one. Also add an image whose file is
  // missing
  await page.evaluate(
    async ([root, tone]) => {
      const { engine, source } = window.__quorixEditor!
      const bytes = Uint8Array.from(atob(tone), (letter) => letter.charCodeAt(0))
      const [good, broken] = await Promise.all(
        [bytes, new Uint8Array(64)].map((each) => source.images!.put(each, 'audio/wav')),
      )
      const add = (name: string, mediaHash: string, seconds: number) =>
        engine.runMotionCommand('MOTION_ADD_AUDIO', {
          root,
          name,
          mediaHash,
          offsetUs: seconds * 1_000_000,
          durationUs: 1_000_000,
        })
      add('Start', good!, 0)
      add('Broken', broken!, 1)
      add('Later', good!, 3)
      const image = { hash: Array.from({ length: 20 }, () => 9), name: 'photo.png' }
      engine.setProps(['9:3'], { fillPaints: [{ type: 'IMAGE', image, imageScaleMode: 'FILL' }] } as never)
    },
    [SCENE, createToneWav(1).toString('base64')] as const,
  )
  await go.click()
  await started.waitFor()
  await page.evaluate((root) => {
    const { engine } = window.__quorixEditor!
    const color = { r: 0, g: 0, b: 0, a: 1 }
    engine.setProps([root], { fillPaints: [{ type: 'SOLID', color, opacity: 1, visible: true }] } as never)
  }, SCENE)
  for (const mode of ['Design', 'Motion']) await page.locator(`.ds-toolbar [aria-label="${mode}"]`).click()
  await hands.select([SCENE])
  await go.click()
  await page.getByText('An animation is already being exported').waitFor()
  // the toasts replace each other within a second, so wait for all of them at once
  const told = ['Saved film.mp4', 'Broken can’t be played', /An image couldn't be loaded and is missing/]
  await Promise.all(told.map((text) => page.getByText(text).waitFor()))
  await waitForFile(film)
  // the background of the last frame is still light, since edits during the export don't affect it
  const pixel = execFileSync('ffmpeg', [
    ...['-v', 'error', '-sseof', '-0.1', '-i', film, '-frames:v', '1'],
    ...['-vf', 'crop=2:2:4:4', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
  ])
  expect(pixel[0]).toBeGreaterThan(230)

  const sound = execFileSync('ffmpeg', [
    ...['-v', 'error', '-i', film, '-vn', '-ac', '1', '-ar', '1000', '-f', 's16le', '-'],
  ])
  const isHeard = (seconds: number) => {
    const samples = Array.from({ length: 400 }, (_, i) => sound.readInt16LE(2 * (seconds * 1000 + 300 + i)))
    return Math.max(...samples.map(Math.abs)) > 1000
  }
  expect([0, 1, 2, 3, 4].map(isHeard)).toEqual([true, false, false, true, false])
})
