/**
 * Runs calls of one room one after the other. Changes that the room read before a call are stored before it runs,
 * and what the room says about a call leaves after its commit.
 */
export interface RoomLine {
  /** Not from within another call of the same room: it would wait for itself. */
  run<T>(key: string, work: () => Promise<T>): Promise<T>
  /** Given once by the rooms: resolves when all that they read for this one until now is stored. */
  storeFirst(store: (key: string) => Promise<void>): void
}

export function roomLine(): RoomLine {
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
    storeFirst(given) {
      store = given
    },
  }
}
