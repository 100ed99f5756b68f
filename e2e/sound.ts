import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { serve } from '../scripts/serve.mjs'
import { findBrowser, root } from '../scripts/setup.mjs'

/** Opens a page that makes sounds as the application's pages do. */
export async function startSoundPage(): Promise<{ page: Page; stop(): Promise<void> }> {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-sound-'))
  await build({
    root: join(root, 'e2e'),
    configFile: false,
    logLevel: 'error',
    worker: { format: 'es' },
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'es2023',
      rollupOptions: { input: join(root, 'e2e/sound-page.ts'), output: { entryFileNames: 'page.js' } },
    },
  })
  await writeFile(
    join(folder, 'index.html'),
    '<!doctype html><body><script type="module" src="page.js"></script>',
  )
  const server = await serve(folder)
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  const page = await browser.newPage()
  await page.goto(server.address)
  await page.waitForFunction('window.soundPage')
  return {
    page,
    async stop() {
      await browser.close()
      await server.stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
