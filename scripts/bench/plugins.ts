// Measures plugins in a file with 50,000 layers: their start, reading properties, and searching.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startApplication, waitUntil } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { generateFiles } from '../../e2e/generated-files.ts'
import { createDevelopmentPluginId } from '../../src/shared/plugins/plugin-manifest.ts'
import { buildAll } from '../build.mjs'
import { median } from './_large-editor.ts'

const TIMES = 9

/**
 * Source code of the plugins. Each plugin logs the word "figure", its name and the measured time in ms. A plugin can't
 * measure how long it takes to start, so `Start` logs the current time instead.
 */
const PLUGINS = {
  Start: "console.log('figure start', Date.now()); vuzir.closePlugin()",
  Reads: `
const layers = vuzir.currentPage.findAll().slice(0, 1000)
const start = Date.now()
for (const layer of layers) {
  layer.x; layer.y; layer.width; layer.height; layer.rotation
  layer.opacity; layer.visible; layer.locked; layer.fills; layer.strokes
}
console.log('figure reads', Date.now() - start)
vuzir.closePlugin()`,
  Search: `
const start = Date.now()
const texts = vuzir.currentPage.findAllWithCriteria({ types: ['TEXT'] })
const middle = Date.now()
const named = vuzir.currentPage.findAll((layer) => layer.name === 'Nobody')
console.log('figure search', Math.max(middle - start, Date.now() - middle))
if (texts.length === 0 || named.length > 0) throw new Error('Found something else')
vuzir.closePlugin()`,
}

await buildAll()
const { userData, files } = await generateFiles(1, 50_000)
const made = Object.entries(PLUGINS).map(([name, code], addedAt) => {
  const folder = join(userData, 'made', name)
  mkdirSync(folder, { recursive: true })
  const path = join(folder, 'manifest.json')
  const manifest = { name, id: name, api: '1.0.0', main: 'code.js', documentAccess: 'dynamic-page' }
  writeFileSync(path, JSON.stringify({ ...manifest, editorType: ['vuzir'] }))
  writeFileSync(join(folder, 'code.js'), code)
  return { path, id: createDevelopmentPluginId(path), name, addedAt }
})
mkdirSync(join(userData, 'plugins'))
writeFileSync(join(userData, 'plugins/development.json'), JSON.stringify(made))

const app = await startApplication({ userData })
try {
  const { page } = await openEditor(app, 'File', files[0])
  const figures: number[] = []
  app.window.on('console', (message) => {
    const found = /figure \w+ (\d+)/.exec(message.text())
    if (found) figures.push(Number(found[1]))
  })
  /**
   * Runs a plugin from the menu of actions, and returns its result in ms. For `Start`, this is the time since the
   * click.
   */
  const run = async (name: string) => {
    await page.locator('[data-tool="actions"]').click()
    await page.getByLabel('Search actions').fill(name)
    await page.evaluate(() =>
      addEventListener('click', () => Object.assign(window, { clickedAt: Date.now() }), {
        capture: true,
        once: true,
      }),
    )
    const before = figures.length
    await page.getByRole('option', { name, exact: true }).first().click()
    await waitUntil('its figure', () => figures.length > before)
    const clickedAt = await page.evaluate(() => (window as unknown as { clickedAt: number }).clickedAt)
    return figures.at(-1)! - (name === 'Start' ? clickedAt : 0)
  }
  for (const name of Object.keys(PLUGINS)) {
    const times: number[] = []
    for (let i = 0; i < TIMES; i++) times.push(await run(name))
    if (process.env.VERBOSE) console.error(name, times)
    console.log(`plugins.${name.toLowerCase()} ${median(times)} ms`)
  }
} finally {
  await app.end()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
