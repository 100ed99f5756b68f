/** Waits until the work is done or has failed, but no longer than this many milliseconds. */
export const waitAtMost = (work: Promise<unknown>, timeoutMs: number): Promise<unknown> =>
  Promise.race([work.catch(() => {}), new Promise<void>((done) => setTimeout(done, timeoutMs))])
