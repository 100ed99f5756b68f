/** Runs tasks one at a time in the order they came. A task must not wait for another on its own queue. */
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

/** A queue for each key. */
export class SerialQueues {
  readonly #queues = new Map<string, SerialQueue>()

  of(key: string): SerialQueue {
    const queue = this.#queues.get(key) ?? new SerialQueue()
    this.#queues.set(key, queue)
    return queue
  }
}
