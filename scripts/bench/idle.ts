// Measures the idle cost of a shared file that is open but not being edited: how many frames its page requests, and how
// often the application's threads wake up, per minute. Goals: no frames and 3,000 wake-ups while two colleagues are
// inactive, and only the frames for the blinking caret while a text is open.
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { openEditor, switchToTab } from '../../e2e/editor.ts'
import { generateFiles } from '../../e2e/generated-files.ts'
import { buildAll } from '../build.mjs'
import { runWithSimulatedUsers, sendPointer } from './_simulated-people.ts'

const MEASURED_MS = 20_000
/** How long to wait before measuring, in ms. In this time, the page finishes earlier work. */
const SETTLED_MS = 20_000
/** Time to wait until new files are indexed for search, in ms. Indexing starts after half a minute without input. */
const INDEXED_MS = 80_000
/**
 * How often a simulated colleague sends the position of their pointer, in ms. The application sends it equally often.
 */
const SEND_MS = 50

/**
 * Returns how often the threads of a process and of its child processes have woken up so far. The system only counts
 * how often a thread stopped to wait, but that is the same number.
 */
function countWakeUps(rootPid: number): number {
  const parents = new Map<number, number>()
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue
    const stat = readIfPresent(`/proc/${name}/stat`)
    parents.set(Number(name), Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1]))
  }
  const isOurs = (pid: number): boolean => pid === rootPid || (pid > 1 && isOurs(parents.get(pid) ?? 0))
  let all = 0
  for (const pid of [...parents.keys()].filter(isOurs))
    for (const thread of threadIds(pid))
      all += Number(
        /^voluntary_ctxt_switches:\s*(\d+)/m.exec(readIfPresent(`/proc/${pid}/task/${thread}/status`))?.[1] ??
          0,
      )
  return all
}

/** Reads a file about a process. Returns an empty string if the process has ended in the meantime. */
function readIfPresent(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
function threadIds(pid: number): string[] {
  try {
    return readdirSync(`/proc/${pid}/task`)
  } catch {
    return []
  }
}

/** Starts to count the frames that the page requests. The returned function returns their number so far. */
async function startCountingFrames(page: Frame): Promise<() => Promise<number>> {
  await page.evaluate(() => {
    const ask = window.requestAnimationFrame
    const seen = { frames: 0 }
    Object.assign(window, { seen })
    window.requestAnimationFrame = (run) => {
      seen.frames++
      return ask.call(window, run)
    }
  })
  return () => page.evaluate(() => (window as unknown as { seen: { frames: number } }).seen.frames)
}

await buildAll()
const { userData, files } = await generateFiles(4, 200)
await runWithSimulatedUsers(userData, async (app, invite) => {
  for (const [i, file] of files.slice(1).entries()) await openEditor(app, `File ${i + 2}`, file)
  const editor = await openEditor(app, 'File 1', files[0])
  const { page } = editor
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  const framesOf = await startCountingFrames(page)
  const measure = async (name: string) => {
    const [frames, wakes] = [await framesOf(), countWakeUps(app.process.pid!)]
    await sleep(MEASURED_MS)
    const aMinute = (count: number) => Math.round((count * 60_000) / MEASURED_MS)
    console.log(`idle.${name}.frames ${aMinute((await framesOf()) - frames)} frames`)
    console.log(`idle.${name}.wakeups ${aMinute(countWakeUps(app.process.pid!) - wakes)} wakeups`)
  }
  const sockets = await invite(editor, 2)
  for (const [i, socket] of sockets.entries()) sendPointer(socket, 300 + i * 100, 300)
  await page.locator('.people-face').nth(1).waitFor()
  await sleep(INDEXED_MS)
  await measure('together')

  let turn = 0
  const moving = setInterval(() => {
    turn++
    sendPointer(sockets[0]!, 600 + Math.cos(turn / 10) * 200, 400 + Math.sin(turn / 10) * 200)
  }, SEND_MS)
  await measure('moving')
  clearInterval(moving)
  for (const socket of sockets.splice(0)) socket.terminate()

  await switchToTab(app, 'File 1', editor)
  await app.window.keyboard.press('t')
  await editor.click(700, 700)
  await page.locator('[data-canvas-text]:focus').waitFor()
  await sleep(SETTLED_MS)
  await measure('typing')
})
