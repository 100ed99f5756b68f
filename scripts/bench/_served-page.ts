/*
 * Bundles a browser script with Vite into a new temporary folder, adds an HTML page and data
 * files, and serves the folder. The caller must call `stop` when it is done, which ends the server
 * before it deletes the folder.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { packagePatches } from '../package-patches.ts'
import { serve } from '../serve.mjs'
import { root } from '../setup.mjs'

/** Builds a page from a script in this folder, and serves it together with the given files. */
export async function buildAndServePage(script: string, files: Record<string, Uint8Array>) {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-bench-'))
  await build({
    root: join(root, 'scripts/bench'),
    configFile: false,
    plugins: packagePatches,
    logLevel: 'error',
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'es2023',
      assetsInlineLimit: 0,
      rollupOptions: {
        input: join(root, 'scripts/bench', script),
        output: { entryFileNames: 'page.js' },
        preserveEntrySignatures: false,
      },
    },
  })
  // Written after the build, which empties its output folder. The script's name is the fixed one
  // from the output options.
  await writeFile(
    join(folder, 'index.html'),
    '<!doctype html><body><script type="module" src="page.js"></script>',
  )
  // The names become paths next to the page, so its script can fetch them by relative address.
  for (const [name, bytes] of Object.entries(files)) await writeFile(join(folder, name), bytes)
  const server = await serve(folder)
  return {
    address: server.address,
    async stop() {
      await server.stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
