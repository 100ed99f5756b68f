/** The script of the worker thread that `convertPdfInWorker` starts for each PDF. */
import { parentPort, workerData } from 'node:worker_threads'
import { createLimitedInflate } from './inflate.ts'
import { firstPageToSvg } from './pdf/page.ts'

parentPort?.postMessage(firstPageToSvg(workerData as Uint8Array, createLimitedInflate()))
