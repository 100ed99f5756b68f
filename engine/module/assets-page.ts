import init from 'canvaskit-wasm/bin/full/canvaskit.js'
import kitWasm from 'canvaskit-wasm/bin/full/canvaskit.wasm?url'
import shaper from 'harfbuzzjs/dist/harfbuzz.wasm?url'
import { pageFile } from '../../src/shared/ahead.ts'
import upright from '../text/faces/InterVariable.ttf?url'
import italic from '../text/faces/InterVariable-Italic.ttf?url'
import type { ModuleAssets } from './assets.ts'

/** In a page the bundler knows where the module's files lie. */
export async function load(): Promise<ModuleAssets> {
  const [kit, harfbuzz, ...faces] = await Promise.all([
    // the build teaches the library's loader to take its module compiled
    pageFile(kitWasm).then((compiled) => init({ compiled } as object)),
    pageFile(shaper),
    pageFile(upright) as Promise<Uint8Array>,
    pageFile(italic) as Promise<Uint8Array>,
  ])
  return { kit, harfbuzz, faces }
}
