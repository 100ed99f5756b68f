/**
 * Runs the requests about a file one after another. Before each request, stores all changes that the file's room has
 * received.
 */
export interface RoomRequestQueue {
  /**
   * Runs a request when it is its turn. Don't call this within another request to the same room, because it would wait
   * for itself forever.
   */
  run<T>(key: string, work: () => Promise<T>): Promise<T>
  /**
   * Sets the function that waits until all changes received by a room are stored. `startRoomServer` calls this once.
   */
  setBeforeRequest(store: (key: string) => Promise<void>): void
}

export function createRoomRequestQueue(): RoomRequestQueue {
  const last = new Map<string, Promise<unknown>>()
  let store: (key: string) => Promise<void> = async () => {}
  return {
    run(key, work) {
      const turn = (last.get(key) ?? Promise.resolve()).then(() => store(key)).then(work)
      const done = turn
        .catch(() => {})
        .then(() => {
          if (last.get(key) === done) last.delete(key)
        })
      last.set(key, done)
      return turn
    },
    setBeforeRequest(given) {
      store = given
    },
  }
}
