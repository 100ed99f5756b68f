// Measures the start of the application, from the command until the file browser is visible. For comparison, the same
// browser opens an empty page.
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium } from 'playwright-core'
import { buildAll } from '../build.mjs'
import { needBrowser, root } from '../setup.mjs'

const RUNS = Number(process.env.RUNS ?? 5)
/** Time limit for a start, in ms. Two starts at the same time on one processor take 36 s each. */
const PATIENCE = 120_000

await buildAll()
const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []

/**
 * Returns when the page showed its largest text or image, in ms since 1970, or null if it has none yet. The first paint
 * would be too early, because it may only show a loading indicator, or icons without their text.
 */
const whenPainted = () =>
  new Promise<number | null>((done) => {
    const shown = new PerformanceObserver((list) =>
      done(performance.timeOrigin + list.getEntries().at(-1)!.startTime),
    )
    shown.observe({ type: 'largest-contentful-paint', buffered: true })
    setTimeout(done, 100, null)
  })

/** Describes the open pages for an error message, and saves a screenshot of each. */
async function captureOpenPages(driver: Browser): Promise<string> {
  const pages = driver.contexts().flatMap((context) => context.pages())
  const lines = pages.map(async (page, i) => {
    const picture = join(tmpdir(), `mirelo-not-painted-${process.pid}-${i}.png`)
    const kept = await page.screenshot({ path: picture, timeout: 5000 }).then(
      () => picture,
      () => 'no picture',
    )
    return `${kept}: ${page
      .frames()
      .map((frame) => frame.url())
      .join(' ')}`
  })
  return (await Promise.all(lines)).join('\n') || 'no page'
}

/** Starts a program. Returns the time until it shows the page whose URL contains `urlPart`, in ms. */
async function measureTimeUntilPainted(
  profileFolder: string,
  urlPart: string,
  launch: () => ChildProcess,
): Promise<number> {
  const portFile = join(profileFolder, 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const begun = Date.now()
  const child = launch()
  const gone = new Promise((done) => child.once('exit', done))
  const patience = begun + PATIENCE
  try {
    while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) {
      if (Date.now() > patience) throw new Error('The browser did not start')
      await sleep(10)
    }
    // connect the test driver only after everything is visible, so that it doesn't slow down the start
    await sleep(2500)
    const driver = await chromium.connectOverCDP(
      `http://127.0.0.1:${readFileSync(portFile, 'utf8').split('\n')[0]}`,
    )
    try {
      for (;;) {
        const frames = driver
          .contexts()
          .flatMap((context) => context.pages().flatMap((page) => page.frames()))
        const time = await frames.find((frame) => frame.url().includes(urlPart))?.evaluate(whenPainted)
        if (time) return time - begun
        if (Date.now() > patience)
          throw new Error(`Nothing was painted by ${urlPart}\n${await captureOpenPages(driver)}`)
        await sleep(50)
      }
    } finally {
      await driver.close()
    }
  } finally {
    child.kill('SIGTERM')
    await gone
  }
}

const folders: string[] = []
const fresh = () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-start-'))
  folders.push(folder)
  return folder
}

// Start the application as users do, not in test mode. In test mode, it would log the pages' consoles, for which each
// page parses its scripts twice. This script therefore starts the browser with a debugging port, so that the test
// driver can connect to it directly. The empty page is opened in the same way.
const browser = join(fresh(), 'browser')
writeFileSync(browser, `#!/bin/sh\nexec '${needBrowser()}' "$@" --remote-debugging-port=0\n`, { mode: 0o755 })

function measureApplicationStart(userData: string) {
  return measureTimeUntilPainted(join(userData, 'browser'), '?files', () =>
    spawn(process.execPath, [join(root, 'scripts/start.mjs')], {
      stdio: 'ignore',
      env: {
        ...process.env,
        MIRELO_BROWSER: browser,
        MIRELO_HEADLESS: '1',
        // a display has to be set, although nothing is drawn on it
        DISPLAY: process.env.DISPLAY || ':0',
        QUORIX_USER_DATA: userData,
      },
    }),
  )
}

function measureEmptyPageStart(profileFolder: string) {
  const flags = [`--user-data-dir=${profileFolder}`, '--headless=new', '--no-first-run']
  const page = 'data:text/html,<title>empty</title>.'
  return measureTimeUntilPainted(profileFolder, 'empty', () =>
    spawn(browser, [...flags, ...asRoot, `--app=${page}`], { stdio: 'ignore' }),
  )
}

const median = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!

try {
  const kept = fresh()
  const keptProfile = fresh()
  const times = {
    cold: [] as number[],
    warm: [] as number[],
    coldEmpty: [] as number[],
    warmEmpty: [] as number[],
  }
  // start both once without measuring, because the first start creates files that later starts use
  await measureApplicationStart(kept)
  await measureEmptyPageStart(keptProfile)
  for (let run = 0; run < RUNS; run++) {
    times.cold.push(await measureApplicationStart(fresh()))
    times.coldEmpty.push(await measureEmptyPageStart(fresh()))
    times.warm.push(await measureApplicationStart(kept))
    times.warmEmpty.push(await measureEmptyPageStart(keptProfile))
  }
  const [cold, warm, coldEmpty, warmEmpty] = Object.values(times).map(median) as [
    number,
    number,
    number,
    number,
  ]
  console.log(`start.cold ${(cold / coldEmpty).toFixed(2)} ratio`)
  console.log(`start.warm ${(warm / warmEmpty).toFixed(2)} ratio`)
  console.log(`start.cold.time ${Math.round(cold)} ms`)
  console.log(`start.warm.time ${Math.round(warm)} ms`)
  console.log(`start.empty-page ${Math.round(warmEmpty)} ms`)
} finally {
  for (const folder of folders)
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
}
