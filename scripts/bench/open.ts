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
const SPARE_READY_MS = 8000
const STARTED_MS = 3000
/** Layout, fonts and indexes follow the sharp picture. */
const RESTING_MS = 3000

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

async function open(fileKey: string, env: Record<string, string>): Promise<Opening> {
  const app = await startApplication({ userData, env })
  try {
    const home = await app.frame('files')
    await sleep(env.QUORIX_DISABLE_SPARE ? STARTED_MS : SPARE_READY_MS)
    const clicked = await home.evaluate((key) => {
      const now = performance.timeOrigin + performance.now()
      void (window.quorix as HomeBridge).nav.openFile(key)
      return now
    }, fileKey)
    const { page } = await editorOf(app, fileKey)
    const edit = await firstEdit(page)
    const sharp = await whenSharp(page)
    await sleep(RESTING_MS)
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

/** Selects a layer of the last screen, which nothing has drawn yet, and moves it. */
const firstEdit = (page: Frame) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const start = performance.now()
    const screen = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!.at(-2)!
    engine.setSelection(engine.readNode(screen, { fields: [], childIds: true })!.childIds!.slice(0, 1))
    if (engine.command('NUDGE', { dx: 1, dy: 0 }) !== 0) throw new Error('The editor took no edit')
    return performance.now() - start
  })

const whenSharp = async (page: Frame) => {
  const found = await page.waitForFunction(
    () => !window.__quorixEditor!.engine.stats().unfinished && performance.now(),
  )
  return (await found.jsonValue()) as number
}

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
    adopted.push(await open(files[i * 2] as string, {}))
    cold.push(await open(files[i * 2 + 1] as string, { QUORIX_DISABLE_SPARE: '1' }))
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
