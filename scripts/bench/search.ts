// Measures how long a search in an index of 50,000 designs takes, and how long other requests to the store have to wait
// during the search. Goals: 150 ms and 20 ms. Then measures for how long a page with 50,000 layers is blocked while it
// is indexed. Goal: 20 ms.
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { CLIP_DIM, type SearchEntry, TEXT_DIM } from '../../src/shared/store/index.ts'
import { LocalStore } from '../../src/store/root.ts'
import { startLargeDocumentBench } from './_large-editor.ts'
import { startMeasuringPauses } from './_pauses.ts'

const FILES = 40
const DESIGNS = 1250
const TIMES = 15

let seed = 1
const random = () => {
  seed = (seed * 16807) % 2147483647
  return seed / 2147483647 - 0.5
}
const vector = (width: number) => Float32Array.from({ length: width }, random)

const folder = mkdtempSync(join(tmpdir(), 'mirelo-bench-'))
const store = await LocalStore.open({ workspaceDir: folder, gcDelayMs: null, log: () => {} })
const { search, workspace } = store.api({})
try {
  for (let i = 0; i < FILES; i++) {
    const { fileKey, name: fileName } = await workspace.createFile({ name: `File ${i}` })
    const entries = Array.from({ length: DESIGNS }, (_, j): SearchEntry => {
      const about = { fileKey, fileName, nodeId: `1:${j}`, kind: 'frame', name: `Screen ${j}` } as const
      const page = { pageId: '0:1', pageName: 'Page 1', version: 'v', text: 'Log in', modifiedAt: j }
      const vectors = { clip: vector(CLIP_DIM), text: vector(TEXT_DIM) }
      return { doc: { ...about, ...page, width: 100, height: 100 }, vectors, thumb: new Uint8Array(1000) }
    })
    await search.upsert(entries)
  }
  const questions: number[] = []
  let longest = 0
  let isAsking = true
  const others = (async () => {
    while (isAsking) {
      const start = performance.now()
      // continue in a new task, like a request that arrives from a page
      await new Promise((done) => setImmediate(done))
      await workspace.getPrefs()
      longest = Math.max(longest, performance.now() - start)
    }
  })()
  for (let i = 0; i < TIMES; i++) {
    const start = performance.now()
    await search.query({
      sort: 'relevance',
      text: 'screen 12',
      limit: 120,
      clip: vector(CLIP_DIM),
      textVec: vector(TEXT_DIM),
    })
    questions.push(performance.now() - start)
  }
  isAsking = false
  await others
  questions.sort((a, b) => a - b)
  console.log(`search.query ${Math.round(questions[TIMES >> 1]!)} ms`)
  console.log(`search.others ${Math.round(longest)} ms`)
} finally {
  await store.shutdown()
  rmSync(folder, { recursive: true, force: true })
}

/**
 * How long to measure the page after the first designs were indexed, in ms. A few hundred more designs are indexed in
 * this time.
 */
const STRETCH_MS = 60_000

/**
 * How long to wait until the page has finished opening, in ms. This includes the browser's memory clean-up half a
 * minute after the start, which would block the page during the measurement.
 */
const OPENING_MS = 18_000

const { userData: data, editor, stop } = await startLargeDocumentBench(50_000)
try {
  await new Promise((done) => setTimeout(done, OPENING_MS))
  const longestPause = await startMeasuringPauses(editor.page)
  const indexes = join(data, 'workspace', 'search')
  const isFound = () => existsSync(indexes) && readdirSync(indexes).some((name) => name.endsWith('.idx'))
  // wait for the first indexed design. Indexing starts after half a minute without input
  while (!isFound()) await new Promise((done) => setTimeout(done, 1000))
  await new Promise((done) => setTimeout(done, STRETCH_MS))
  console.log(`search.pause ${Math.round(await longestPause())} ms`)
} finally {
  await stop()
}
