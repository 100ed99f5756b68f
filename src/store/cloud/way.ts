/** The way of one call to the service, and of what comes back. */
export class Way {
  #end = new AbortController()

  /** `patience`: ms for the beginning of an answer. Without one it fails as with a broken network. */
  async send(
    fetchThrough: typeof fetch,
    address: URL,
    request: RequestInit,
    patience?: number,
  ): Promise<Response> {
    const end = new AbortController()
    this.#end = end
    const signal = request.signal ? AbortSignal.any([request.signal, end.signal]) : end.signal
    const late = patience === undefined ? undefined : setTimeout(() => this.break(), patience)
    try {
      return await fetchThrough(address, { ...request, signal })
    } finally {
      clearTimeout(late)
    }
  }

  break(): void {
    this.#end.abort(new TypeError('The connection is dead'))
  }
}
