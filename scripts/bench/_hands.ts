// The editor of the real application with a large document, and the script time that each input costs.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { type EditorHands, openEditor } from '../../e2e/editor.ts'
import { LocalStore } from '../../src/store/root.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'
import { clockOf, traceFrames } from './_frames.ts'

/** The script that ran from an input until canvas, panels and lists all showed what it did. */
export interface Measured {
  name: string
  ms: number
  /** Without the time that the page waited for a core, which a busy machine adds. */
  cpuMs: number
  /** Of the longest of those frames. */
  frameMs: number
  frameCpuMs: number
}

export interface Bench {
  /** Its folder of data. */
  userData: string
  app: Awaited<ReturnType<typeof startApplication>>
  editor: EditorHands
  /** An empty file in a tab behind. */
  other: EditorHands
  /** One input of the work that is measured. */
  step(name: string, input: () => Promise<unknown>): Promise<void>
  /** What every step of some work cost. */
  measure(work: () => Promise<unknown>): Promise<Measured[]>
  stop(): Promise<void>
}

/** At least; panels and the layers list may follow the canvas later, and all of that counts. */
const FRAMES = 3

/** Resolves when all of them show the last input. */
export const shown = (page: Frame) =>
  page.evaluate(async (count) => {
    for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame)
    await window.__quorixEditor!.frameQueue.done()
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
  const stretches: { name: string; from: number; to: number }[] = []
  return {
    userData,
    app,
    editor,
    other,
    async step(name, input) {
      await shown(page)
      const from = await clockOf(cdp)
      await input()
      await shown(page)
      stretches.push({ name, from, to: await clockOf(cdp) })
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
      // the browser's last processes may still write
      await new Promise((done) => setTimeout(done, 500))
      rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 200 })
    },
  }
}

export const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0
