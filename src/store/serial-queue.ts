/**
 * Runs tasks one at a time, in the order in which they were added. A task must never wait for another task of the same
 * queue, since neither would end.
 */
export class SerialQueue {
  #tail: Promise<void> = Promise.resolve()
  #pending = 0

  get busy(): boolean {
    return this.#pending > 0
  }

  run<T>(task: () => T | Promise<T>): Promise<T> {
    this.#pending++
    const result = this.#tail.then(task)
    const done = () => {
      this.#pending--
    }
    this.#tail = result.then(done, done)
    return result
  }

  /** Resolves when everything queued so far has finished. */
  idle(): Promise<void> {
    return this.#tail
  }
}

/** Separate queues for separate keys, such as file keys. Tasks with different keys run at the same time. */
export class SerialQueues {
  readonly #queues = new Map<string, SerialQueue>()

  getOrCreateQueue(key: string): SerialQueue {
    const queue = this.#queues.get(key) ?? new SerialQueue()
    this.#queues.set(key, queue)
    return queue
  }
}
