/** The program of the thread that `convert.ts` starts for one PDF. */
import { parentPort, workerData } from 'node:worker_threads'
import { boundedInflate } from './inflate.ts'
import { pdfToSvg } from './pdf/page.ts'

parentPort?.postMessage(pdfToSvg(workerData as Uint8Array, boundedInflate()))
