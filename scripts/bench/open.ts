// From the click on a file of 50,000 layers to its first picture and to a ready editor, in the real application.
// Each figure is a multiple of the time that JSON.parse takes for the same document in the same page.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { editorOf } from '../../e2e/editor.ts'
import type { OpenMark } from '../../src/renderer/editor/route/marks.ts'
import type { HomeBridge } from '../../src/shared/bridge.ts'
import { LocalStore } from '../../src/store/root.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'

const RUNS = Number(process.env.RUNS ?? 3)
const LAYERS = 50_000
/** After this the application keeps an editor page ready. */
const SPARE_READY_MS = 7000
const STARTED_MS = 3000
/** The driver leaves before the click and comes back after the opening; with DRIVEN=1 it stays. */
const LEAVING_MS = 700
const UNWATCHED_MS = 3000
/** Layout, fonts and indexes follow the sharp picture. */
const RESTING_MS = 3000
/** A test run follows the pages' consoles, for which a new page parses its scripts twice; LOGS=1 keeps that. */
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

/** Times in ms since the click. */
interface Opening extends Record<OpenMark, number> {
  /** No part of the view shows stand-ins any more. */
  sharp: number
  /** How long an edit takes that is made as soon as the editor is ready. */
  edit: number
  /** The longest piece of work in which the page answered nobody, until it has come to rest. */
  task: number
  parse: number
}

declare global {
  interface Window {
    afterReady?: Promise<{ edit: number; sharp: number }>
  }
}

async function open(fileKey: string, spare: boolean): Promise<Opening> {
  // or the tabs of the runs before would open and paint beside this one
  rmSync(join(userData, 'session.json'), { force: true })
  const app = await startApplication({ userData, env: spare ? {} : COLD })
  try {
    const home = await app.frame('files')
    await sleep(spare ? SPARE_READY_MS : STARTED_MS)
    if (spare) await editWhenReady(await app.frame('editor'))
    await home.evaluate(
      ([key, wait]) => {
        setTimeout(() => {
          performance.mark('click')
          void (window.quorix as HomeBridge).nav.openFile({ fileKey: key })
        }, wait)
      },
      [fileKey, LEAVING_MS] as const,
    )
    // the driver would stop each new page to look at it, and have every byte that a page receives copied to itself
    if (!process.env.DRIVEN) await app.browser.close()
    await sleep(LEAVING_MS + UNWATCHED_MS)
    if (!process.env.DRIVEN) await app.reconnect()
    const clicked = await (await app.frame('files')).evaluate(
      () => performance.timeOrigin + performance.getEntriesByName('click')[0].startTime,
    )
    const { page } = await editorOf(app, fileKey)
    const { edit = 0, sharp = 0 } = (await page.evaluate(() => window.afterReady)) ?? {}
    if (spare) await sleep(RESTING_MS)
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

/** Has a spare page move a layer that nothing has drawn yet, as soon as it can, and watch its picture from then on. */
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
const ratio = (runs: Opening[], figure: Exclude<keyof Opening, 'parse'>) =>
  median(runs.map((run) => run[figure] / run.parse)).toFixed(2)

/** The time from each mark to the next. */
function printSplit(name: string, runs: Opening[]) {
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
    adopted.push(await open(files[i * 2] as string, true))
    cold.push(await open(files[i * 2 + 1] as string, false))
  }
  if (process.env.VERBOSE) console.error({ adopted, cold })
  console.log(`open.first ${ratio(adopted, 'firstFrame')} parses`)
  console.log(`open.ready ${ratio(adopted, 'ready')} parses`)
  console.log(`open.cold ${ratio(cold, 'ready')} parses`)
  console.log(`open.task ${ratio(adopted, 'task')} parses`)
  console.log(`open.edit ${ratio(adopted, 'edit')} parses`)
  console.log(`open.sharp ${ratio(adopted, 'sharp')} parses`)
  printSplit('open.spare', adopted)
  printSplit('open.cold', cold)
  console.log(`open.parse ${median(adopted.map((run) => run.parse)).toFixed(0)} ms`)
} finally {
  // the browser may still be writing its last files
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
