import { Worker } from 'node:worker_threads'
import type { PdfDrawing } from './pdf/page.ts'

/** A page that takes longer is no clipboard artwork, or was made to hang us. */
const MOST_MS = 10_000
const MEMORY = { maxOldGenerationSizeMb: 512, maxYoungGenerationSizeMb: 32 }

/** Draws a PDF on a thread of its own, whose program is `entry`: what it costs, no window feels. */
export function convertPdf(entry: string, pdf: Uint8Array, mostMs = MOST_MS): Promise<PdfDrawing | null> {
  return new Promise<PdfDrawing | null>((resolve, reject) => {
    const worker = new Worker(entry, { workerData: pdf, resourceLimits: MEMORY })
    const timer = setTimeout(() => end(() => reject(new Error('it takes too long'))), mostMs)
    const end = (tell: () => void) => {
      clearTimeout(timer)
      tell()
      void worker.terminate()
    }
    worker.once('message', (drawing) => end(() => resolve(drawing)))
    worker.once('error', (error) => end(() => reject(error)))
    worker.once('exit', () => end(() => reject(new Error('its thread ended'))))
  })
}
