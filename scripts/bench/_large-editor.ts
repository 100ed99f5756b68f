// Opens a large document in the real application, and measures the script time that each user input costs.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { type EditorControls, openEditor } from '../../e2e/editor.ts'
import { LocalStore } from '../../src/store/root.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'
import { traceFrames, traceTime } from './_trace-frames.ts'

/** The script time from an input until the canvas, the panels and the lists all show its result. */
export interface StepCost {
  name: string
  ms: number
  /** CPU time in ms. In contrast to `ms`, it doesn't include waiting for a core on a busy machine. */
  cpuMs: number
  /** Script time of the longest frame, in ms. */
  frameMs: number
  frameCpuMs: number
}

export interface EditorBench {
  /** The application's data folder. */
  userData: string
  app: Awaited<ReturnType<typeof startApplication>>
  editor: EditorControls
  /** The editor of an empty file, in a background tab. */
  other: EditorControls
  /** Performs one input and measures it. Must be called during `measure`. */
  step(name: string, input: () => Promise<unknown>): Promise<void>
  /** Runs `work`, and returns the cost of each `step` in it. */
  measure(work: () => Promise<unknown>): Promise<StepCost[]>
  stop(): Promise<void>
}

/**
 * Minimum number of frames to wait after an input. Panels and the layers list may change later than the canvas, and are
 * measured too.
 */
const FRAMES = 3

/** Resolves when the canvas, the panels and the lists show the result of the last input. */
export const waitUntilRendered = (page: Frame) =>
  page.evaluate(async (count) => {
    for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame)
    await window.__quorixEditor!.frameQueue.whenDone()
  }, FRAMES)

export async function startLargeDocumentBench(layerCount: number): Promise<EditorBench> {
  await buildAll()
  const userData = mkdtempSync(join(tmpdir(), 'mirelo-hands-'))
  const store = await LocalStore.open({ workspaceDir: join(userData, 'workspace'), userDataDir: userData })
  const { fileKey } = await store.api({}).workspace.createFile({ name: 'Large' })
  await store.documents.files.create(fileKey, generateDocument({ layers: layerCount }))
  await store.shutdown()
  const app = await startApplication({ userData })
  const other = await openEditor(app, 'Parts')
  const editor = await openEditor(app, 'Large', fileKey)
  const { page } = editor
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  // wait until the page has created its first images, thumbnails and snapshots, which other benchmarks measure
  await new Promise((done) => setTimeout(done, 12_000))
  const cdp = await app.window.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  const stretches: { name: string; from: number; to: number }[] = []
  return {
    userData,
    app,
    editor,
    other,
    async step(name, input) {
      await waitUntilRendered(page)
      const from = await traceTime(cdp)
      await input()
      await waitUntilRendered(page)
      stretches.push({ name, from, to: await traceTime(cdp) })
    },
    async measure(work) {
      const framesOf = await traceFrames(app.browser, page, work)
      return stretches.splice(0).map(({ name, from, to }) => {
        const all = framesOf(from, to)
        return {
          name,
          ms: all.reduce((sum, { ms }) => sum + ms, 0),
          cpuMs: all.reduce((sum, { cpuMs }) => sum + cpuMs, 0),
          frameMs: Math.max(...all.map(({ ms }) => ms)),
          frameCpuMs: Math.max(...all.map(({ cpuMs }) => cpuMs)),
        }
      })
    },
    async stop() {
      await app.end()
      // wait, because the browser's last processes may still be writing to the folder
      await new Promise((done) => setTimeout(done, 500))
      rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 200 })
    },
  }
}

export const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0
