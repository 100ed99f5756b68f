import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startApplication } from '../../e2e/application.ts'
import { writeWorkspace } from '../../e2e/generated-workspace.ts'
import { buildAll } from '../build.mjs'

const ROUNDS = 12
/** The pages of the file browser to switch between. "search" searches for a text that most file names contain. */
const PLACES = ['Drafts', 'All folders', 'Starred', 'Recents', 'Acme', 'search']

/**
 * Measures switching between pages of the file browser, in the real application with 3,000 files in 200 folders.
 * Returns the script time from a click until the list is visible, in ms, for the slowest page.
 */
export async function measureNavigation(): Promise<number> {
  await buildAll()
  const userData = mkdtempSync(join(tmpdir(), 'mirelo-places-'))
  writeWorkspace(userData, { files: 3000, folders: 200 })
  const app = await startApplication({ userData })
  try {
    const home = await app.frame('files')
    await home.waitForSelector('[data-collection-item]')
    const cdp = await app.window.context().newCDPSession(home)
    await cdp.send('Performance.enable')
    const script = async () => {
      const { metrics } = await cdp.send('Performance.getMetrics')
      return (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? 0) * 1000
    }
    const times = new Map<string, number[]>(PLACES.map((place) => [place, []]))
    for (let round = 0; round < ROUNDS; round++)
      for (const [place, measured] of times) {
        const before = await script()
        await home.evaluate(async (name) => {
          const old = document.querySelector('.home-title')?.textContent
          if (name === 'search') {
            const field = document.querySelector('.home-search input') as HTMLInputElement
            Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, 'e')
            field.dispatchEvent(new Event('input', { bubbles: true }))
          } else {
            const entries = [
              ...document.querySelectorAll<HTMLElement>('.home-sidebar [data-ds="SidebarItem"]'),
            ]
            entries.find((entry) => entry.textContent === name)?.click()
          }
          while (document.querySelector('.home-title')?.textContent === old)
            await new Promise(requestAnimationFrame)
          await new Promise(requestAnimationFrame)
        }, place)
        measured.push((await script()) - before)
      }
    // leave out the first rounds, in which the browser still compiles code
    const medians = [...times.values()].map((measured) => measured.slice(3).sort((a, b) => a - b)[4] ?? 0)
    return Math.max(...medians)
  } finally {
    await app.end()
    rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
}
