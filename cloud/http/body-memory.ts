import type { FastifyReply } from 'fastify'
import { Refusal } from '../refusal.ts'
import { SharedCapacity } from '../shared-capacity.ts'

/** Maximum size of all request bodies in memory together, in bytes */
const MAX_BODY_BYTES_IN_MEMORY = 512 * 1024 * 1024
/** How long a request waits for free memory, in ms */
const MAX_WAIT_MS = 120_000
/** How often a waiting request checks for free memory, in ms */
const CHECK_INTERVAL_MS = 100

/**
 * Returns a function that waits until there is enough memory for a request's body. The memory is reserved until the
 * response was sent.
 */
export function createBodyMemoryLimiter() {
  const room = new SharedCapacity(MAX_BODY_BYTES_IN_MEMORY)
  return async (who: string, size: number, reply: FastifyReply) => {
    const end = performance.now() + MAX_WAIT_MS
    while (!reply.raw.closed && performance.now() < end) {
      const free = room.reserve(who, size)
      if (free) return reply.raw.once('close', free)
      await new Promise((done) => setTimeout(done, CHECK_INTERVAL_MS))
    }
    throw new Refusal('busy', 'The server is busy. Try again in a moment.')
  }
}
