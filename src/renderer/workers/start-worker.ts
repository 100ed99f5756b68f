/**
 * Starts a worker and passes `startData` to it in its URL. A message would arrive much later, because the page's thread
 * is busy loading code.
 */
export const startWorker = (script: string, name: string, startData: unknown): Worker =>
  new Worker(`/_shell/${script}.js#${encodeURIComponent(JSON.stringify(startData))}`, { name })

/** Returns the data that `startWorker` has passed to this worker. */
export const readStartData = (): unknown => JSON.parse(decodeURIComponent(location.hash.slice(1)))
