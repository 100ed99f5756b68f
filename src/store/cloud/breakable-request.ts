/**
 * A request to the service that can be aborted as if the network were broken, even while the response is being read.
 */
export class BreakableRequest {
  #end = new AbortController()

  /** Sends a request. If no response begins within `patience` ms, it fails as if the network were broken. */
  async send(
    fetchThrough: typeof fetch,
    address: URL,
    request: RequestInit,
    patience?: number,
  ): Promise<Response> {
    const end = new AbortController()
    this.#end = end
    const signal = request.signal ? AbortSignal.any([request.signal, end.signal]) : end.signal
    const late = patience === undefined ? undefined : setTimeout(() => this.abort(), patience)
    try {
      return await fetchThrough(address, { ...request, signal })
    } finally {
      clearTimeout(late)
    }
  }

  /** Aborts the request. The caller gets the same error as when the network is broken. */
  abort(): void {
    this.#end.abort(new TypeError('The connection is dead'))
  }
}
