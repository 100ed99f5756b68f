/**
 * Starts a worker of a view's first script with what it must know in its address: a message would reach it only
 * when the page's own thread has a moment, and that is loading the page's code.
 */
export const startWorker = (script: string, name: string, facts: unknown): Worker =>
  new Worker(`/_shell/${script}.js#${encodeURIComponent(JSON.stringify(facts))}`, { name })

/** What the worker was started with. */
export const startFacts = (): unknown => JSON.parse(decodeURIComponent(location.hash.slice(1)))
