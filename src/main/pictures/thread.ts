/** The script of the worker thread in which `ImageProcessor` processes images. */
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { parentPort } from 'node:worker_threads'
import type { CanvasKit } from 'canvaskit-wasm'
import type { ImageRequest } from './image-request.ts'
import { resizeAndEncodeImage } from './process-image.ts'

const require = createRequire(import.meta.url)
const script = require.resolve('canvaskit-wasm/bin/full/canvaskit.js')
const kit: Promise<CanvasKit> = require(script)({
  locateFile: (file: string) => join(dirname(script), file),
})

parentPort?.on('message', async ({ id, ...work }: ImageRequest & { id: number }) => {
  const made = await kit.then((kit) => resizeAndEncodeImage(kit, work)).catch(() => null)
  parentPort?.postMessage({ id, picture: made })
})
