import { rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { findCommandLinesUsing, startApplication, waitUntil } from './application.ts'
import { openEditor } from './editor.ts'
import { generateFiles } from './generated-files.ts'
import { INSPECTOR_ENV, measureHeaps } from './heap-size.ts'

/** Waits until `count` hasn't changed for 8 s, and returns its value. */
async function waitForStableCount(count: () => number): Promise<number> {
  let [last, since] = [count(), Date.now()]
  await waitUntil('an end of the changes', async () => {
    await sleep(200)
    const now = count()
    if (now !== last) [last, since] = [now, Date.now()]
    return Date.now() - since > 8000
  })
  return last
}

test('opening and closing fifty files leaves no processes behind and frees their memory', async () => {
  const { userData, files } = await generateFiles(50, 200)
  const app = await startApplication({ userData, env: INSPECTOR_ENV })
  onTestFinished(async () => {
    await app.end()
    rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  })
  const spareEditor = () => app.frame('editor')
  await spareEditor()
  // after the spare editor page, the application also starts a process for the next one
  const processes = await waitForStableCount(() => findCommandLinesUsing(userData).length)
  const before = await measureHeaps(app)

  for (const fileKey of files) {
    await openEditor(app, 'File', fileKey)
    await app.command('file.close-tab')
    await waitUntil('the closed tab', async () => (await app.state()).windows[0].state.tabs.length === 0)
  }

  await spareEditor()
  await waitUntil('as many processes as before', () => findCommandLinesUsing(userData).length <= processes)
  const after = await measureHeaps(app)
  expect(after.main / before.main).toBeLessThan(1.1)
  expect(after.store / before.store).toBeLessThan(1.1)
}, 400_000)
