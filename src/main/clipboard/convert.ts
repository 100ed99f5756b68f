import { Worker } from 'node:worker_threads'
import type { PdfDrawing } from './pdf/page.ts'

/**
 * Time limit for converting a PDF, in ms. Copied artwork takes less, but a malicious file could block the application.
 */
const PDF_TIMEOUT_MS = 10_000
const MEMORY = { maxOldGenerationSizeMb: 512, maxYoungGenerationSizeMb: 32 }

/**
 * Converts the first page of a PDF to SVG in a worker thread, so that a slow or malicious file can't block the windows.
 * `workerScript` is the path of the thread's script.
 */
export function convertPdfInWorker(
  workerScript: string,
  pdf: Uint8Array,
  timeoutMs = PDF_TIMEOUT_MS,
): Promise<PdfDrawing | null> {
  return new Promise<PdfDrawing | null>((resolve, reject) => {
    const worker = new Worker(workerScript, { workerData: pdf, resourceLimits: MEMORY })
    const timer = setTimeout(() => end(() => reject(new Error('it takes too long'))), timeoutMs)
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
