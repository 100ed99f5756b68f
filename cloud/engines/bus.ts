/**
 * rights: a scope of access/revs.ts whose rights changed. session-ended: a session's id, whose sockets close.
 * notice: what a room tells some of its people; see access/notices.ts. inbox: what somebody's bell hears. wrote: a
 * room's key to whose frames a merge added one. networks: the networks that organisations keep
 * for themselves changed. dev: "cut", which cuts all sockets.
 */
export type Topic = 'rights' | 'wrote' | 'session-ended' | 'notice' | 'inbox' | 'networks' | 'dev'

/** Notices between the processes of the service. Nothing is kept: who must not miss one reads `revs`. */
export interface Bus {
  tell(topic: Topic, text: string): void
  on(topic: Topic, hear: (text: string) => void): () => void
}

/** All in this process. */
export function memoryBus(): Bus {
  const topics = new Map<Topic, Set<(text: string) => void>>()
  return {
    tell(topic, text) {
      // later, as it would be between processes: nobody may count on being heard at once
      for (const hear of topics.get(topic) ?? []) queueMicrotask(() => hear(text))
    },
    on(topic, hear) {
      const heard = topics.get(topic) ?? new Set()
      topics.set(topic, heard.add(hear))
      return () => heard.delete(hear)
    },
  }
}
