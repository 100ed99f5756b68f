/**
 * Writes the images of all devices and their manifest to a folder:
 * `npx tsx scripts/device-frames/write-images.ts FOLDER`.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createManifest, drawDeviceImages, toSvg } from './draw.ts'

const folder = process.argv[2]
if (!folder) throw new Error('Name the folder for the pictures')
mkdirSync(folder, { recursive: true })
const pictures = drawDeviceImages()
for (const picture of pictures) writeFileSync(join(folder, picture.file), toSvg(picture))
writeFileSync(join(folder, 'manifest.json'), `${JSON.stringify(createManifest(pictures), null, 2)}\n`)
