/*
 * Fetches the libraries and fonts in parallel from the URLs that the bundler gives them. If one of
 * them fails, the whole load fails.
 */
import init from 'canvaskit-wasm/bin/full/canvaskit.js'
import kitWasm from 'canvaskit-wasm/bin/full/canvaskit.wasm?url'
import shaper from 'harfbuzzjs/dist/harfbuzz.wasm?url'
import upright from '../text/faces/InterVariable.ttf?url'
import italic from '../text/faces/InterVariable-Italic.ttf?url'
import type { ModuleAssets } from './assets.ts'

/** In a page the bundler knows where the module's files lie. */
export async function load(): Promise<ModuleAssets> {
  const bytes = async (address: string) => {
    const answer = await fetch(address)
    // `fetch` also resolves for answers such as 404, whose body would otherwise be passed on as a
    // font or library.
    if (!answer.ok) throw new Error(`engine: ${address} is missing (${answer.status})`)
    return new Uint8Array(await answer.arrayBuffer())
  }
  const [kit, harfbuzz, ...faces] = await Promise.all([
    init({ locateFile: () => kitWasm }),
    bytes(shaper),
    bytes(upright),
    bytes(italic),
  ])
  return { kit, harfbuzz, faces }
}
