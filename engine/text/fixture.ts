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

/** A face that no stand-in resembles: the slanted built-in one, a fifth larger in its em. */
export async function rareFace(): Promise<Uint8Array> {
  const bytes = await readFile(new URL('./faces/InterVariable-Italic.ttf', import.meta.url))
  const unitsPerEm = bytes.readUInt32BE(bytes.indexOf('head') + 8) + 18
  bytes.writeUInt16BE(Math.round(bytes.readUInt16BE(unitsPerEm) / 1.2), unitsPerEm)
  return new Uint8Array(bytes)
}
