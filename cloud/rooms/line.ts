/**
 * Runs calls of one room one after the other. Changes that the room read before a call are stored before it runs,
 * and what the room says about a call leaves after its commit.
 */
export interface RoomLine {
  run<T>(key: string, work: () => Promise<T>): Promise<T>
}

export function roomLine(): RoomLine {
  const last = new Map<string, Promise<unknown>>()
  return {
    run(key, work) {
      const turn = (last.get(key) ?? Promise.resolve()).then(work)
      const done = turn
        .catch(() => {})
        .then(() => {
          if (last.get(key) === done) last.delete(key)
        })
      last.set(key, done)
      return turn
    },
  }
}
