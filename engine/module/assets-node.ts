/*
 * Resolves the two libraries from the installed packages and reads the fonts relative to this
 * module, all in parallel.
 */
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { ModuleAssets } from './assets.ts'

/** Loads the engine's libraries and fonts from the installed packages. For Node.js. */
export async function load(): Promise<ModuleAssets> {
  // ES modules have no `require` of their own. This one finds package files and also loads the
  // drawing library's script.
  const require = createRequire(import.meta.url)
  const script = require.resolve('canvaskit-wasm/bin/full/canvaskit.js')
  const face = async (name: string) =>
    new Uint8Array(await readFile(new URL(`../text/faces/${name}`, import.meta.url)))
  // The results keep the order of the list, so `faces` is the upright font, then the italic one.
  const [kit, harfbuzz, ...faces] = await Promise.all([
    require(script)({ locateFile: (file: string) => join(dirname(script), file) }),
    readFile(require.resolve('harfbuzzjs/dist/harfbuzz.wasm')),
    face('InterVariable.ttf'),
    face('InterVariable-Italic.ttf'),
  ])
  return { kit, harfbuzz, faces }
}
