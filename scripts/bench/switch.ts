// Measures switching between two open files with 50,000 layers: the script time of the page that comes to the front.
import { rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { startApplication } from '../../e2e/application.ts'
import { type EditorControls, openEditor } from '../../e2e/editor.ts'
import { generateFiles } from '../../e2e/generated-files.ts'
import { buildAll } from '../build.mjs'

const SWITCHES = 8
const LIMIT_MS = 100
/** A page is idle if it has run almost no script for this time, in ms. */
const REST_MS = 1000
/** Maximum script time of an idle page in that time, in ms. */
const RESTING_SCRIPT_MS = 5

await buildAll()
const { userData, files } = await generateFiles(2, 50_000)
const app = await startApplication({ userData })

/**
 * Switches to a file. Returns the script time of its page until it is idle, in ms. This includes work that the page has
 * postponed.
 */
async function measureSwitchTo({ page, fileKey }: EditorControls): Promise<number> {
  const session = await app.window.context().newCDPSession(page)
  await session.send('Performance.enable')
  const spent = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  }
  const start = await spent()
  await openEditor(app, 'File', fileKey)
  for (let before = start; ; ) {
    await sleep(REST_MS)
    const now = await spent()
    if (now - before < RESTING_SCRIPT_MS) return session.detach().then(() => now - start)
    before = now
  }
}

try {
  const editors: EditorControls[] = []
  for (const fileKey of files) {
    const editor = await openEditor(app, 'File', fileKey)
    // switch once without measuring, because the page paints all its layers the first time
    await measureSwitchTo(editor)
    editors.push(editor)
  }
  const times: number[] = []
  for (let i = 0; i < SWITCHES; i++) times.push(await measureSwitchTo(editors[i % 2]!))
  if (process.env.VERBOSE) console.error(times)
  console.log(`switch.worst ${(Math.max(...times) / LIMIT_MS).toFixed(2)} of ${LIMIT_MS} ms`)
} finally {
  await app.end()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
