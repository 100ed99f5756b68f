/** Waits until a promise has resolved or rejected, but at most `timeoutMs` milliseconds. Never rejects. */
export const waitAtMost = (work: Promise<unknown>, timeoutMs: number): Promise<unknown> =>
  Promise.race([work.catch(() => {}), new Promise<void>((done) => setTimeout(done, timeoutMs))])
