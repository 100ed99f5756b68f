import { rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { processesOf, startApplication, until } from './application.ts'
import { openEditor } from './editor.ts'
import { generatedFiles } from './generated-files.ts'
import { heaps, INSPECTED } from './heap.ts'

/** Waits until `count` hasn't changed for 8 s, and returns its value. */
async function waitForStableCount(count: () => number): Promise<number> {
  let [last, since] = [count(), Date.now()]
  await until('an end of the changes', async () => {
    await sleep(200)
    const now = count()
    if (now !== last) [last, since] = [now, Date.now()]
    return Date.now() - since > 8000
  })
  return last
}

test('opening and closing fifty files leaves no processes behind and frees their memory', async () => {
  const { userData, files } = await generatedFiles(50, 200)
  const app = await startApplication({ userData, env: INSPECTED })
  onTestFinished(async () => {
    await app.end()
    rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  })
  const spareEditor = () => app.frame('editor')
  await spareEditor()
  // after the spare editor page, the application also starts a process for the next one
  const processes = await waitForStableCount(() => processesOf(userData).length)
  const before = await heaps(app)

  for (const fileKey of files) {
    await openEditor(app, 'File', fileKey)
    await app.command('file.close-tab')
    await until('the closed tab', async () => (await app.state()).windows[0].state.tabs.length === 0)
  }

  await spareEditor()
  await until('as many processes as before', () => processesOf(userData).length <= processes)
  const after = await heaps(app)
  expect(after.main / before.main).toBeLessThan(1.1)
  expect(after.store / before.store).toBeLessThan(1.1)
}, 400_000)
