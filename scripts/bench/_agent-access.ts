// Measures how agents access the web and files: how long it takes to convert a web page with 350 elements to layers,
// and for how long a search through 30,000 files blocks the main process.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { searchFiles } from '../../src/main/agents/reach/folders/search-files.ts'
import { PageProxy } from '../../src/main/agents/reach/web/page-proxy.ts'
import { HeadlessBrowser } from '../../src/main/platform/unseen/browser.ts'
import { convertCaptureToLayers } from '../../src/shared/agents/capture/index.ts'
import { functionsOf } from '../in-page.mjs'
import { median } from './_large-editor.ts'

/**
 * Seven elements: section, img, div, h3, p, b and a. The picture has no source, so it adds no
 * request to the loading.
 */
const CARD = `<section style="display:flex;gap:8px;padding:16px;border:1px solid #ccc"><img alt=""><div><h3>Name</h3>
<p>Some <b>words</b> about it</p><a href="/">More</a></div></section>`

export async function measureWebCapture(): Promise<void> {
  // serve a page with 50 cards, each of which has seven elements
  const server = createServer((_, answer) =>
    answer.setHeader('content-type', 'text/html').end(`<!doctype html><main>${CARD.repeat(50)}</main>`),
  )
  // Port 0 lets the system pick a free port, which is only known once the server listens. The host
  // name below depends on it.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const host = `localhost:${(server.address() as AddressInfo).port}`
  const proxy = new PageProxy({ allowedHosts: [host], ownPorts: () => [] })
  const browser = new HeadlessBrowser()
  // The walker is imported from its source text through a data URL. Encoding keeps characters such
  // as # and % from breaking that URL.
  const code = await functionsOf('src/main/agents/reach/web/walker/in-page.ts')
  const { walkPage }: typeof import('../../src/main/agents/reach/web/walker/in-page.ts') = await import(
    `data:text/javascript,${encodeURIComponent(code)}`
  )
  const look = { width: 1440, height: 900, colorScheme: 'light', proxy: await proxy.start() } as const
  const page = await browser.open({ ...look, onRequest() {}, onBytesReceived() {} })
  try {
    const took: number[] = []
    for (let time = 0; time < 9; time++) {
      // Every round starts from a freshly loaded page. Loading happens before the clock starts, so
      // only walking the page and converting the result are timed.
      await page.load(`http://${host}/`, 10_000)
      const start = performance.now()
      const walked = await page.run(walkPage, 'html', 6000)
      const { layers } = await convertCaptureToLayers(walked!.tree!, { name: 'Bench', mostPictures: 0 })
      took.push(performance.now() - start)
      // A conversion that loses much of the page would look fast, so it fails here instead of
      // printing a time.
      if (layers < 250) throw new Error(`${layers} layers`)
    }
    console.log(`agents.capture ${median(took).toFixed(0)} ms`)
  } finally {
    await page.close()
    await browser.stop()
    proxy.close()
    server.close()
  }
}

export async function measureFileSearchBlocking(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-search-'))
  try {
    // A line has 32 bytes, so 60 repeats make a file of 1,920 bytes and 32,000 repeats one of
    // about 1 MB.
    const text = 'Some words in a line of a file.\n'
    for (let part = 0; part < 30; part++) {
      mkdirSync(join(folder, `${part}`))
      for (let file = 0; file < 1000; file++)
        // most files are small, and one in each folder is very large
        writeFileSync(join(folder, `${part}/${file}.txt`), text.repeat(file === 7 ? 32_000 : 60))
    }
    // Started only after the files exist, because writing them synchronously blocks the event loop
    // too and would be counted.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    // The word occurs in none of the files, so there is no hit that could end the search early.
    const answer = await searchFiles(
      { query: 'nowhere' },
      { folders: [folder], closed: [] },
      new AbortController().signal,
    )
    delay.disable()
    // Any other answer means that the search didn't run as intended, so its delay isn't printed.
    if (!JSON.stringify(answer).includes('(none)')) throw new Error(JSON.stringify(answer).slice(0, 300))
    // The histogram counts in nanoseconds, so 12,500,000 prints as 12.5 ms. The maximum is the
    // longest single delay, not the sum of all.
    console.log(`agents.search ${(delay.max / 1e6).toFixed(1)} ms`)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
