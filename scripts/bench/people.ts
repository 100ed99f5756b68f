// Measures a shared file: the script time for each frame while 50 people move their pointers, and the panel with 1,000
// comments. Goals: 2 ms for each frame, 100 ms until the panel is visible, and 16 ms for each frame while it scrolls.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { pressKeysThatClose, waitUntil } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { generateFiles } from '../../e2e/generated-files.ts'
import { buildAll } from '../build.mjs'
import { median, waitUntilRendered } from './_large-editor.ts'
import { runWithSimulatedUsers, sendPointer } from './_simulated-people.ts'
import { traceFrames, traceTime } from './_trace-frames.ts'

const PEOPLE = 50
const THREADS = 1000
const MOVING_MS = 5000
/** How often a simulated person sends the position of their pointer, in ms. The application sends it equally often. */
const SEND_MS = 50

await buildAll()
const { userData, files } = await generateFiles(2, 2000)
// use two files, and share only the one without comments. Otherwise, uploading a thousand comments would be measured
// too
const [fileKey, crowdKey] = files as [string, string]
const you = { id: 'local', name: 'You', email: null, picture: null }
const comments = Array.from({ length: THREADS }, (_, i) => {
  const id = `c_${String(i).padStart(16, '0')}`
  return {
    id,
    threadId: id,
    parentId: null,
    user: you,
    message: `What about ${i}? It could be wider.`,
    mentions: [],
    createdAt: 1_700_000_000_000 + i * 60_000,
    editedAt: null,
    reactions: [],
    number: i + 1,
    resolvedAt: null,
    anchor: { pageId: '0:1', x: (i % 40) * 60, y: Math.floor(i / 40) * 60, nodeId: null, offset: null },
  }
})
writeFileSync(
  join(userData, 'workspace/files', fileKey, 'comments.json'),
  JSON.stringify({ v: 1, comments, reads: {} }),
)

await runWithSimulatedUsers(userData, async (app, invite) => {
  const editor = await openEditor(app, 'File 1', fileKey)
  const { page } = editor
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  await page.locator('.comment-pin').first().waitFor()
  await sleep(5000)
  /** Returns a function that runs `work` and measures the CPU time of each frame that the page draws while it runs. */
  const framesIn = async (page: Frame) => {
    const cdp = await app.window.context().newCDPSession(page)
    await cdp.send('Performance.enable')
    return async (work: () => Promise<unknown>) => {
      let [from, to] = [0, 0]
      const times = await traceFrames(app.browser, page, async () => {
        await waitUntilRendered(page)
        from = await traceTime(cdp)
        await work()
        await waitUntilRendered(page)
        to = await traceTime(cdp)
      })
      // use CPU time, which doesn't include waiting for a core on a busy machine
      return times(from, to).map(({ cpuMs }) => cpuMs)
    }
  }
  const framesOf = await framesIn(page)
  const say = (name: string, value: number) => console.log(`people.${name} ${value.toFixed(2)} ms`)

  const opening = await framesOf(async () => {
    await app.window.keyboard.press('c')
    await page.locator('.comments-row').first().waitFor()
  })
  say(
    'panel',
    opening.reduce((sum, ms) => sum + ms, 0),
  )
  const list = (await page.locator('.comments-list').boundingBox())!
  await app.window.mouse.move(list.x + 50, list.y + 200)
  const scrolling = await framesOf(async () => {
    for (let i = 0; i < 60; i++) await app.window.mouse.wheel(0, 400)
  })
  say('scroll', median(scrolling))
  say('scroll.worst', Math.max(...scrolling))
  await app.window.keyboard.press('v')

  pressKeysThatClose(app.window, 'Control+w')
  await waitUntil('the closed tab', async () => (await app.state()).windows[0].state.tabs.length === 0)
  const shared = await openEditor(app, 'File 2', crowdKey)
  await shared.page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  const sockets = await invite(shared, PEOPLE - 1)
  let turn = 0
  const moving = setInterval(() => {
    turn++
    sockets.forEach((socket, i) => {
      const angle = turn / 10 + i
      sendPointer(socket, 600 + i * 8 + Math.cos(angle) * 200, 400 + Math.sin(angle) * 200)
    })
  }, SEND_MS)
  // wait until the simulated people are visible. They only are after they have sent their positions
  await shared.page.locator('.people-more').waitFor()
  await sleep(2000)
  if (process.env.MIRELO_SHOTS)
    await app.window.screenshot({ path: join(process.env.MIRELO_SHOTS, 'crowd.png') })
  const crowd = await (await framesIn(shared.page))(() => sleep(MOVING_MS))
  say('moving', median(crowd))
  say('moving.mean', crowd.reduce((sum, ms) => sum + ms, 0) / crowd.length)
  if (process.env.VERBOSE) console.error(crowd.length, 'frames')
  clearInterval(moving)
})
