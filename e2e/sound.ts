import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { build, type Rollup } from 'vite'
import { packagePatches } from '../scripts/package-patches.ts'
import { serve } from '../scripts/serve.mjs'
import { findBrowser, root } from '../scripts/setup.mjs'

/** Opens a page that generates sounds as the application's pages do. */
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

/** Bundles a file with its imports into one script, which can be added to an open page. */
export async function bundleScript(entry: string): Promise<string> {
  const built = (await build({
    root,
    configFile: false,
    define: { 'process.env.NODE_ENV': '"production"' },
    plugins: packagePatches,
    logLevel: 'error',
    build: { write: false, target: 'es2023', lib: { entry, formats: ['iife'], name: 'added' } },
  })) as Rollup.RollupOutput[]
  return built[0]!.output[0].code
}
