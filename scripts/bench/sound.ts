// Two minutes of music made in a worker: how long they take, and the page's frames meanwhile beside 16 ms and beside
// the same page at rest.
import { startSoundPage } from '../../e2e/sound.ts'
import type { SoundPage } from '../../e2e/sound-page.ts'

declare const soundPage: SoundPage

const FRAME = 1000 / 60
/** The frame that 95 of 100 don't exceed. */
const slow = (frames: readonly number[]) =>
  [...frames].sort((a, b) => a - b)[Math.floor(frames.length * 0.95)] ?? 0
const print = (name: string, value: number, unit: string) =>
  console.log(`${name} ${value.toFixed(2)} ${unit}`)

const { page, stop } = await startSoundPage()
try {
  const rest = await page.evaluate(() => soundPage.framesAtRest(3000))
  const music = await page.evaluate(() =>
    soundPage.framesWhileMaking({ preset: 'music.uplifting', duration: 120 }),
  )
  print('sound.music-2min', music.ms / 1000, 's')
  print('sound.frame', slow(music.frames) / FRAME, 'x')
  print('sound.frame-at-rest', slow(rest.frames) / FRAME, 'x')
} finally {
  await stop()
}
