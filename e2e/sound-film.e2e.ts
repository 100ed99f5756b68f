import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { bundleScript } from './sound.ts'
import type { SoundEditor } from './sound-editor-page.ts'

declare const soundEditor: SoundEditor

let app: Application
afterEach(() => app?.stop())

const SCENE = '9:1'
const SECONDS = 5
const RATE = 48_000
const FRAME = 1 / 30

const inside = (guid: string, position: string, name: string, fields: Record<string, unknown> = {}) =>
  createLayerRecord(guid, position, 20, 60, { parentIndex: { guid: SCENE, position }, name, ...fields })
const LAYERS = [
  createLayerRecord(SCENE, 'a', 0, 0, { type: 'FRAME', name: 'Scene', size: { x: 480, y: 270 } }),
  inside('9:2', 'a', 'Card'),
  inside('9:3', 'b', 'Badge'),
  inside('9:4', 'c', 'Draft', { visible: false }),
  inside('9:5', 'd', 'Title', {
    type: 'TEXT',
    fontSize: 28,
    textData: { characters: 'Hello' },
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
    textElementDelayBehaviour: { enabled: true, delayMs: 100, grouping: 'CHARACTER' },
  }),
]
const KEYS: [node: string, field: string, ...keys: [seconds: number, value: unknown, easing: string][]][] = [
  ['9:2', 'TRANSLATION_X', [0.6, 0, 'LINEAR'], [1.6, 320, 'EASE_IN_AND_OUT']],
  ['9:3', 'SCALE_XY', [3.5, { x: 0, y: 0 }, 'LINEAR'], [3.8, { x: 1, y: 1 }, 'EASE_OUT']],
  ['9:5', 'OPACITY', [2.2, 0, 'LINEAR'], [2.4, 1, 'LINEAR']],
  ['9:4', 'TRANSLATION_X', [2.2, 0, 'LINEAR'], [2.6, 320, 'EASE_IN_AND_OUT']],
]

function soundOf(film: string): Float32Array {
  const bytes = execFileSync(
    'ffmpeg',
    ['-v', 'error', '-i', film, '-ac', '1', '-ar', `${RATE}`, '-f', 'f32le', '-'],
    { maxBuffer: 1e8 },
  )
  return new Float32Array(new Uint8Array(bytes).buffer)
}

const WIDTH = Math.round(0.02 * RATE)
/** Returns the volume in the 20 ms around a moment. */
function volumeAt(samples: Float32Array, seconds: number): number {
  const start = Math.round(seconds * RATE) - WIDTH / 2
  return Math.sqrt(samples.subarray(start, start + WIDTH).reduce((sum, x) => sum + x * x, 0) / WIDTH)
}

/** Returns the loudest moment within 0.3 s of the given one. */
function loudestMomentNear(samples: Float32Array, seconds: number): number {
  const moments = Array.from({ length: 601 }, (_, k) => seconds + (k - 300) / 1000)
  return moments.reduce((a, b) => (volumeAt(samples, b) > volumeAt(samples, a) ? b : a))
}

test('sounds for animations are at the right times in the video, and a loop has no audible seam', async () => {
  needs('ffmpeg')
  app = await startApplication()
  const { page } = await openEditor(app, 'Sounding')
  await page.waitForSelector('.design-panel')
  const hands = createPanelControls(page, app.window)
  await hands.make(LAYERS, [SCENE])
  await page.evaluate(
    ([all, design, durationUs]) => {
      const { engine } = window.__quorixEditor!
      for (const [node, field, ...keys] of all)
        for (const [seconds, value, easing] of keys)
          engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
            nodes: [node],
            field,
            timeUs: seconds * 1_000_000,
            value,
            easing,
          })
      engine.runMotionCommand('MOTION_SET_TIMELINE', { root: design, durationUs })
    },
    [KEYS, SCENE, SECONDS * 1_000_000] as const,
  )
  await page.locator('.ds-toolbar [aria-label="Motion"]').click()
  await page.waitForSelector('.timeline')
  await page.evaluate(await bundleScript('e2e/sound-editor-page.ts'))

  const film = async (name: string) => {
    const path = join(app.userData, `${name}.mp4`)
    await app.setChosenFiles([path])
    await hands.select([SCENE])
    await page.getByRole('button', { name: 'Export Scene', exact: true }).first().click()
    await expect.poll(() => existsSync(path), { timeout: 120_000 }).toBe(true)
    await page.getByText('Exporting the animation…').waitFor({ state: 'detached' })
    return soundOf(path)
  }
  const clips = () =>
    page.evaluate((design) => window.__quorixEditor!.engine.motionTimeline(design)!.audio, SCENE)

  const { cues } = await page.evaluate((design) => soundEditor.score(design), SCENE)
  // a hidden layer gets no sound
  expect(cues.map(({ sound, why }) => [sound, why])).toEqual([
    ['whoosh', 'Card moves (320 px, ease in and out)'],
    ['typing', 'Title by character'],
    ['riser', 'builds into the climax (Badge pops)'],
    ['impact', 'Badge pops'],
  ])
  expect(cues[1]!.times).toEqual([2.2, 2.3, 2.4, 2.5, 2.6])
  await page.evaluate(([design, all]) => soundEditor.placeCues(design, all), [SCENE, cues] as const)
  expect(await clips()).toHaveLength(4)
  const heard = await film('Cues')
  for (const { t, sound, times } of cues)
    if (!times) expect(Math.abs(loudestMomentNear(heard, t) - t), sound).toBeLessThan(FRAME)
  await hands.undo()
  expect(await clips()).toEqual([])

  const half = SECONDS / 2
  await page.evaluate(
    ([design, duration]) => soundEditor.placeLoop(design, { preset: 'music.calm', duration }, 2),
    [SCENE, half] as const,
  )
  // play the video twice in a row, as a loop does
  const once = (await film('Loop')).subarray(0, SECONDS * RATE)
  const music = new Float32Array([...once, ...once])
  const levels = Array.from({ length: 90 }, (_, k) => volumeAt(music, 0.1 + k / 10)).sort((a, b) => a - b)
  const bendAt = (i: number) => Math.abs(music[i + 1]! - 2 * music[i]! + music[i - 1]!)
  const sharpest = (from: number, to: number) => {
    let most = 0
    for (let i = Math.round(from * RATE); i < to * RATE; i++) most = Math.max(most, bendAt(i))
    return most
  }
  for (const seam of [half, SECONDS]) expect(volumeAt(music, seam)).toBeGreaterThan(levels[45]! / 2)
  // the ends of the video are compared less strictly, because its audio format can change them
  expect(sharpest(half - 0.002, half + 0.002)).toBeLessThan(sharpest(0.1, half - 0.1))
})
