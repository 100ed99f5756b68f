/**
 * The topics of messages between processes. Their text is:
 * - rights: the scope whose access rights have changed, see access/rights-changes.ts
 * - wrote: the key of a room to which a merge has added a change
 * - session-ended: the ID of a session whose WebSockets must be closed
 * - notice: a notification for users who have a file open, see access/room-notices.ts
 * - inbox: a message to all connections of one user
 * - networks: empty; the IP ranges that organisations reserve have changed
 * - dev: "cut", which closes all WebSockets.
 */
export type Topic = 'rights' | 'wrote' | 'session-ended' | 'notice' | 'inbox' | 'networks' | 'dev'

/**
 * Sends messages between the processes of the service. They aren't stored and can get lost. Code that must not miss a
 * change of rights reads the table `revs`.
 */
export interface MessageBus {
  publish(topic: Topic, text: string): void
  on(topic: Topic, hear: (text: string) => void): () => void
}

/** Creates a bus for a service that consists of only one process. */
export function createMemoryBus(): MessageBus {
  const topics = new Map<Topic, Set<(text: string) => void>>()
  return {
    publish(topic, text) {
      // Deliver messages later, as between processes, so that no code relies on immediate delivery.
      for (const hear of topics.get(topic) ?? []) queueMicrotask(() => hear(text))
    },
    on(topic, hear) {
      const heard = topics.get(topic) ?? new Set()
      topics.set(topic, heard.add(hear))
      return () => heard.delete(hear)
    },
  }
}
