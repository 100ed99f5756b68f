import type { CanvasKit } from 'canvaskit-wasm'
import init from 'canvaskit-wasm/bin/full/canvaskit.js'
import kitWasm from 'canvaskit-wasm/bin/full/canvaskit.wasm?url'
import shaper from 'harfbuzzjs/dist/harfbuzz.wasm?url'
import { fetchFileOnce } from '../../src/shared/prefetched-files.ts'
import upright from '../text/faces/InterVariable.ttf?url'
import italic from '../text/faces/InterVariable-Italic.ttf?url'
import type { ModuleAssets } from './assets.ts'

/** Loads only the drawing library, without the text shaper and the fonts. */
export async function loadCanvasKit(): Promise<CanvasKit> {
  const compiled = await fetchFileOnce(kitWasm)
  // The build patches the library's loader to accept an already compiled WebAssembly module.
  return init({ compiled } as object)
}

/** Loads the engine's libraries and fonts by the URLs that the bundler gives them. For browsers. */
export async function load(): Promise<ModuleAssets> {
  const [kit, harfbuzz, ...faces] = await Promise.all([
    loadCanvasKit(),
    fetchFileOnce(shaper),
    fetchFileOnce(upright) as Promise<Uint8Array>,
    fetchFileOnce(italic) as Promise<Uint8Array>,
  ])
  return { kit, harfbuzz, faces }
}
