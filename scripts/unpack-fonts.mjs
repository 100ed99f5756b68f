/**
 * Unpacks the application's fonts to TrueType files, which text layout, drawing and PDF export can read. Run this
 * script again after updating `inter-ui`.
 */
import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import woff2 from 'wawoff2'

const source = dirname(createRequire(import.meta.url).resolve('inter-ui/package.json'))
const target = join(dirname(fileURLToPath(import.meta.url)), '../engine/text/faces')

await mkdir(target, { recursive: true })
for (const name of ['InterVariable', 'InterVariable-Italic']) {
  const face = await woff2.decompress(await readFile(join(source, 'variable', `${name}.woff2`)))
  await writeFile(join(target, `${name}.ttf`), face)
}
await copyFile(join(source, 'LICENSE.txt'), join(target, 'LICENSE-Inter.txt'))
