// Measures generating two minutes of music in a worker while the editor's canvas moves. Prints the total time, the time
// for each frame of the editor, and how much longer the time between two frames is than without music.
import { startApplication } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { createLayerRecord, createPanelControls } from '../../e2e/panel.ts'
import { bundleScript } from '../../e2e/sound.ts'

const FRAME = 1000 / 60
/** Returns the time that 95 % of the frames don't exceed. */
const slowFrameTime = (frames: readonly number[]) =>
  [...frames].sort((a, b) => a - b)[Math.floor(frames.length * 0.95)] ?? 0
const print = (name: string, value: number, unit: string) =>
  console.log(`${name} ${value.toFixed(2)} ${unit}`)

const code = await bundleScript('src/renderer/workers/sound.ts')
const app = await startApplication()
try {
  const { page } = await openEditor(app, 'Music')
  await page.waitForSelector('.design-panel')
  const layers = Array.from({ length: 200 }, (_, i) =>
    createLayerRecord(
      `9:${i + 1}`,
      `a${String(i).padStart(3, '0')}`,
      (i % 20) * 120,
      Math.floor(i / 20) * 70,
    ),
  )
  await createPanelControls(page, app.window).make(layers, [])
  /**
   * Moves the canvas in each frame while `worker` generates music, or for three seconds if it is null. Returns the
   * times of the frames.
   */
  const frames = (worker: string | null) =>
    page.evaluate(async (script) => {
      const { engine } = window.__quorixEditor!
      const start = performance.now()
      let done = false
      if (script === null) setTimeout(() => (done = true), 3000)
      else {
        const made = new Worker(URL.createObjectURL(new Blob([script])))
        made.onmessage = ({ data }) => {
          done = true
          made.terminate()
          if (!data.sound) throw new Error(data.error)
        }
        made.postMessage({ id: 1, recipe: { preset: 'music.uplifting', duration: 120 } })
      }
      const work: number[] = []
      const apart: number[] = []
      const camera = engine.getCamera()
      let last = await new Promise(requestAnimationFrame)
      while (!done) {
        const before = performance.now()
        engine.setCamera({ ...camera, x: camera.x + (work.length % 100) })
        engine.frameNow()
        work.push(performance.now() - before)
        const now = await new Promise(requestAnimationFrame)
        apart.push(now - last)
        last = now
      }
      return { work, apart, ms: performance.now() - start }
    }, worker)
  const rest = await frames(null)
  const music = await frames(code)
  print('sound.music-2min', music.ms / 1000, 's')
  print('sound.frame', slowFrameTime(music.work) / FRAME, 'x')
  print('sound.frames-apart', slowFrameTime(music.apart) / slowFrameTime(rest.apart), 'x')
} finally {
  await app.stop()
}
