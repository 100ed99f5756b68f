import type { CanvasKit } from 'canvaskit-wasm'
import init from 'canvaskit-wasm/bin/full/canvaskit.js'
import kitWasm from 'canvaskit-wasm/bin/full/canvaskit.wasm?url'
import shaper from 'harfbuzzjs/dist/harfbuzz.wasm?url'
import { pageFile } from '../../src/shared/ahead.ts'
import upright from '../text/faces/InterVariable.ttf?url'
import italic from '../text/faces/InterVariable-Italic.ttf?url'
import type { ModuleAssets } from './assets.ts'

/** The drawing library alone. */
export async function loadKit(): Promise<CanvasKit> {
  const compiled = await pageFile(kitWasm)
  // the build teaches the library's loader to take its module compiled
  return init({ compiled } as object)
}

/** In a page the bundler knows where the module's files lie. */
export async function load(): Promise<ModuleAssets> {
  const [kit, harfbuzz, ...faces] = await Promise.all([
    loadKit(),
    pageFile(shaper),
    pageFile(upright) as Promise<Uint8Array>,
    pageFile(italic) as Promise<Uint8Array>,
  ])
  return { kit, harfbuzz, faces }
}
