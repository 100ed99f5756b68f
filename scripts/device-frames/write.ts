/** Writes the images of all devices and their manifest to a folder: `npx tsx scripts/device-frames/write.ts FOLDER`. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { devicePictures, manifestOf, svgOf } from './draw.ts'

const folder = process.argv[2]
if (!folder) throw new Error('Name the folder for the pictures')
mkdirSync(folder, { recursive: true })
const pictures = devicePictures()
for (const picture of pictures) writeFileSync(join(folder, picture.file), svgOf(picture))
writeFileSync(join(folder, 'manifest.json'), `${JSON.stringify(manifestOf(pictures), null, 2)}\n`)
