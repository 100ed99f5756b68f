// Measures AI features without the time of the model: renaming 500 layers, and creating a first draft with 24 blocks.
// Goal: at most 100 ms each.
import { chromium } from 'playwright-core'
import { median } from './_large-editor.ts'
import { buildAndServePage } from './_served-page.ts'

const server = await buildAndServePage('_ai-page.ts', {})
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  const page = await browser.newPage()
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  await page.waitForFunction('window.measure')
  const taken: Record<string, number[]> = await page.evaluate('window.measure()')
  for (const [name, times] of Object.entries(taken)) console.log(`ai.${name} ${median(times).toFixed(1)} ms`)
} finally {
  await browser.close()
  await server.stop()
}
