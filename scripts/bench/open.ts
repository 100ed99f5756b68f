// Measures opening a file with 50,000 layers in the real application: the time from the click to the first image, and
// until the editor is ready. The results are multiples of the time in which `JSON.parse` reads the same document in the
// same page.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { waitForEditorOf } from '../../e2e/editor.ts'
import type { OpeningStep } from '../../src/renderer/editor/route/opening-steps.ts'
import type { HomeBridge } from '../../src/shared/bridge.ts'
import { LocalStore } from '../../src/store/root.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'

const RUNS = Number(process.env.RUNS ?? 3)
const LAYERS = 50_000
/** Time after which the application has prepared an empty editor page for the next file, in ms. */
const SPARE_READY_MS = 7000
const STARTED_MS = 3000
/**
 * How long to wait before the file is clicked, in ms. The test driver disconnects in this time, because it would slow
 * down the opening. With DRIVEN=1 it stays connected.
 */
const LEAVING_MS = 700
const UNWATCHED_MS = 3000
/** Time to wait for layout, fonts and indexes, which are finished after the image is sharp. In ms. */
const RESTING_MS = 3000
/**
 * Environment variables for a start without a prepared editor page. They also turn off the log of the pages' consoles,
 * which test runs have by default: for this log, each new page would parse its scripts twice. LOGS=1 keeps it.
 */
const COLD = { QUORIX_DISABLE_SPARE: '1', MIRELO_PAGE_LOGS: process.env.LOGS ?? '0' }

await buildAll()
const userData = mkdtempSync(join(tmpdir(), 'mirelo-open-'))

const store = await LocalStore.open({ workspaceDir: join(userData, 'workspace'), userDataDir: userData })
const { workspace } = store.api({})
const files: string[] = []
for (let i = 0; i < RUNS * 2; i++) {
  const { fileKey } = await workspace.createFile({ name: `Large ${i}` })
  await store.documents.files.create(fileKey, generateDocument({ layers: LAYERS }))
  files.push(fileKey)
}
await store.shutdown()

/** Results of opening a file, in ms. Most are times since the click. */
interface Opening extends Record<OpeningStep, number> {
  /** Time at which the whole view is shown in full quality. */
  sharp: number
  /** Duration of an edit that is made as soon as the editor is ready. */
  edit: number
  /** The longest time for which the page was blocked. */
  task: number
  /** Time in which `JSON.parse` reads the same document. */
  parse: number
}

declare global {
  interface Window {
    afterReady?: Promise<{ edit: number; sharp: number }>
  }
}

async function measureFileOpening(fileKey: string, hasSpareEditor: boolean): Promise<Opening> {
  // delete the last session, or its tabs would be opened and painted at the same time
  rmSync(join(userData, 'session.json'), { force: true })
  const app = await startApplication({ userData, env: hasSpareEditor ? {} : COLD })
  try {
    const home = await app.frame('files')
    await sleep(hasSpareEditor ? SPARE_READY_MS : STARTED_MS)
    if (hasSpareEditor) await editWhenReady(await app.frame('editor'))
    await home.evaluate(
      ([key, wait]) => {
        setTimeout(() => {
          performance.mark('click')
          void (window.quorix as HomeBridge).nav.openFile({ fileKey: key })
        }, wait)
      },
      [fileKey, LEAVING_MS] as const,
    )
    // disconnect the test driver: it pauses each new page, and copies every byte that a page receives
    if (!process.env.DRIVEN) await app.browser.close()
    await sleep(LEAVING_MS + UNWATCHED_MS)
    if (!process.env.DRIVEN) await app.reconnect()
    const clicked = await (await app.frame('files')).evaluate(
      () => performance.timeOrigin + performance.getEntriesByName('click')[0].startTime,
    )
    const { page } = await waitForEditorOf(app, fileKey)
    const { edit = 0, sharp = 0 } = (await page.evaluate(() => window.afterReady)) ?? {}
    if (hasSpareEditor) await sleep(RESTING_MS)
    const marks = await page.evaluate(() => window.__quorixOpen!)
    const since = (mark = 0) => marks.timeOrigin + mark - clicked
    return {
      attached: since(marks.attached),
      sourceOpened: since(marks.sourceOpened),
      firstFrame: since(marks.firstFrame),
      ready: since(marks.ready),
      sharp: since(sharp),
      edit,
      task: await longestTask(page, clicked),
      parse: await parseTime(page),
    }
  } finally {
    await app.end()
  }
}

/**
 * Prepares an editor page to measure itself. As soon as a file is open in it, the page edits a layer, and then waits
 * until the image is sharp.
 */
const editWhenReady = (page: Frame) =>
  page.evaluate(() => {
    window.afterReady = (async () => {
      while (!window.__quorixEditor) await new Promise((done) => setTimeout(done, 20))
      const { engine, store } = window.__quorixEditor
      const start = performance.now()
      const screen = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!.at(-2)!
      engine.setSelection(engine.readNode(screen, { fields: [], childIds: true })!.childIds!.slice(0, 1))
      if (engine.command('NUDGE', { dx: 1, dy: 0 }) !== 0) throw new Error('The editor took no edit')
      const edit = performance.now() - start
      while (engine.stats().unfinished) await new Promise((done) => setTimeout(done, 20))
      return { edit, sharp: performance.now() }
    })()
  })

const longestTask = (page: Frame, since: number) =>
  page.evaluate(
    (start) =>
      new Promise<number>((done) => {
        const observer = new PerformanceObserver((list) => {
          const after = list.getEntries().filter((task) => performance.timeOrigin + task.startTime >= start)
          done(Math.max(0, ...after.map((task) => task.duration)))
        })
        observer.observe({ type: 'longtask', buffered: true })
        setTimeout(() => done(0), 500)
      }),
    since,
  )

const parseTime = (page: Frame) =>
  page.evaluate(async () => {
    const text = JSON.stringify(await window.__quorixEditor!.source.load())
    const times = Array.from({ length: 5 }, () => {
      const start = performance.now()
      JSON.parse(text)
      return performance.now() - start
    })
    return Math.min(...times)
  })

const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] as number
const parseMultiple = (runs: Opening[], figure: Exclude<keyof Opening, 'parse'>) =>
  median(runs.map((run) => run[figure] / run.parse)).toFixed(2)

/** Prints how long each step of opening a file took. */
function printPhaseTimes(name: string, runs: Opening[]) {
  const marks = ['attached', 'sourceOpened', 'firstFrame', 'ready'] as const
  for (const [i, mark] of marks.entries()) {
    const spans = runs.map((run) => run[mark] - (i > 0 ? run[marks[i - 1]] : 0))
    console.log(`${name}.to.${mark} ${median(spans).toFixed(0)} ms`)
  }
}

try {
  const adopted: Opening[] = []
  const cold: Opening[] = []
  for (let i = 0; i < RUNS; i++) {
    adopted.push(await measureFileOpening(files[i * 2] as string, true))
    cold.push(await measureFileOpening(files[i * 2 + 1] as string, false))
  }
  if (process.env.VERBOSE) console.error({ adopted, cold })
  console.log(`open.first ${parseMultiple(adopted, 'firstFrame')} parses`)
  console.log(`open.ready ${parseMultiple(adopted, 'ready')} parses`)
  console.log(`open.cold ${parseMultiple(cold, 'ready')} parses`)
  console.log(`open.task ${parseMultiple(adopted, 'task')} parses`)
  console.log(`open.edit ${parseMultiple(adopted, 'edit')} parses`)
  console.log(`open.sharp ${parseMultiple(adopted, 'sharp')} parses`)
  printPhaseTimes('open.spare', adopted)
  printPhaseTimes('open.cold', cold)
  console.log(`open.parse ${median(adopted.map((run) => run.parse)).toFixed(0)} ms`)
} finally {
  // try several times, because the browser may still be writing its last files
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
