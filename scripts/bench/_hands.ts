// The editor of the real application with a large document, and the script time that each input costs.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CDPSession, Frame } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { type EditorHands, openEditor } from '../../e2e/editor.ts'
import { LocalStore } from '../../src/store/root.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'

export interface Measured {
  name: string
  ms: number
  /** Without the time that the page waited for a core, which a busy machine adds. */
  cpuMs: number
  /** When it began and ended, in µs on the browser's clock. */
  from: number
  to: number
}

export interface Bench {
  app: Awaited<ReturnType<typeof startApplication>>
  editor: EditorHands
  /** An empty file in a tab behind. */
  other: EditorHands
  /** Every input so far. */
  steps: Measured[]
  /** Script in ms from an input to the frame that shows what it did. */
  step(name: string, input: () => Promise<unknown>): Promise<number>
  stop(): Promise<void>
}

/** The layers list may follow one frame after the canvas. */
const FRAMES = 3

const frames = (page: Frame) =>
  page.evaluate(async (count) => {
    for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame)
  }, FRAMES)

export async function openLarge(layers: number): Promise<Bench> {
  await buildAll()
  const userData = mkdtempSync(join(tmpdir(), 'mirelo-hands-'))
  const store = await LocalStore.open({ workspaceDir: join(userData, 'workspace'), userDataDir: userData })
  const { fileKey } = await store.api({}).workspace.createFile({ name: 'Large' })
  await store.documents.files.create(fileKey, generateDocument({ layers }))
  await store.shutdown()
  const app = await startApplication({ userData })
  const other = await openEditor(app, 'Parts')
  const editor = await openEditor(app, 'Large', fileKey)
  const { page } = editor
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  // the first pictures, thumbnails and snapshots are another bench's
  await new Promise((done) => setTimeout(done, 12_000))
  const cdp = await app.window.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  const cpu = await app.window.context().newCDPSession(page)
  await cpu.send('Performance.enable', { timeDomain: 'threadTicks' })
  const metrics = () => Promise.all([metricsOf(cdp), metricsOf(cpu)])
  const steps: Measured[] = []
  return {
    app,
    editor,
    other,
    steps,
    async step(name, input) {
      await frames(page)
      const [before, cpuBefore] = await metrics()
      await input()
      await frames(page)
      const [after, cpuAfter] = await metrics()
      const ms = after.scriptMs - before.scriptMs
      steps.push({ name, ms, cpuMs: cpuAfter.scriptMs - cpuBefore.scriptMs, from: before.now, to: after.now })
      return ms
    },
    async stop() {
      await app.end()
      // the browser's last processes may still write
      await new Promise((done) => setTimeout(done, 500))
      rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 200 })
    },
  }
}

async function metricsOf(cdp: CDPSession) {
  const { metrics } = await cdp.send('Performance.getMetrics')
  const seconds = (wanted: string) => metrics.find(({ name }) => name === wanted)?.value ?? 0
  return { scriptMs: seconds('ScriptDuration') * 1000, now: seconds('Timestamp') * 1e6 }
}

export const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0
