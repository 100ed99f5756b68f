import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { startText, type Texts } from './texts.ts'

/** Starts text in Node.js with the built-in faces bound as Inter, for tests and benches. */
export async function startTextInNode(): Promise<Texts> {
  const wasm = createRequire(import.meta.url).resolve('harfbuzzjs/dist/harfbuzz.wasm')
  const faces = ['InterVariable.ttf', 'InterVariable-Italic.ttf']
  const bytes = await Promise.all(
    faces.map(async (name) => new Uint8Array(await readFile(new URL(`./faces/${name}`, import.meta.url)))),
  )
  const texts = await startText(await readFile(wasm), bytes)
  for (const style of ['Regular', 'Medium', 'Semi Bold', 'Bold']) texts.fonts.bind('Inter', style, 0)
  texts.fonts.bind('Inter', 'Italic', 1)
  return texts
}
