// From the click on a file of 50,000 layers to its first picture and to a ready editor, in the real application.
// Each figure is a multiple of the time that JSON.parse takes for the same document in the same page.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { editorOf } from '../../e2e/editor.ts'
import type { HomeBridge } from '../../src/shared/bridge.ts'
import { LocalStore } from '../../src/store/root.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'

const RUNS = 3
const LAYERS = 50_000
/** After this the application keeps an editor page ready. */
const SPARE_READY_MS = 6000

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

interface Opening {
  firstFrame: number
  ready: number
  /** The longest piece of work in which the page answered nobody. */
  task: number
  parse: number
}

async function open(fileKey: string, env: Record<string, string>): Promise<Opening> {
  const app = await startApplication({ userData, env })
  try {
    const home = await app.frame('files')
    await sleep(SPARE_READY_MS)
    const clicked = await home.evaluate((key) => {
      const now = performance.timeOrigin + performance.now()
      void (window.quorix as HomeBridge).nav.openFile(key)
      return now
    }, fileKey)
    const { page } = await editorOf(app, fileKey)
    await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
    const marks = await page.evaluate(() => window.__quorixOpen!)
    const since = (mark = 0) => marks.timeOrigin + mark - clicked
    return {
      firstFrame: since(marks.firstFrame),
      ready: since(marks.ready),
      task: await longestTask(page, clicked),
      parse: await parseTime(page),
    }
  } finally {
    await app.end()
  }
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
  console.log(`open.parse ${median(adopted.map((run) => run.parse)).toFixed(0)} ms`)
} finally {
  // the browser may still be writing its last files
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
