import type { FastifyReply } from 'fastify'
import { Refusal } from '../refusal.ts'
import { Shares } from '../shares.ts'

/** Bytes of bodies that may wait in memory at once. */
const MOST = 512 * 1024 * 1024
/** ms that a call waits for its place, and between two looks. */
const PATIENCE = 120_000
const LOOK = 100

/** Lets a body come in once there is room for it, until its call is answered. */
export function bodiesInMemory() {
  const room = new Shares(MOST)
  return async (who: string, size: number, reply: FastifyReply) => {
    const end = performance.now() + PATIENCE
    while (!reply.raw.closed && performance.now() < end) {
      const free = room.take(who, size)
      if (free) return reply.raw.once('close', free)
      await new Promise((done) => setTimeout(done, LOOK))
    }
    throw new Refusal('busy', 'The server is busy. Try again in a moment.')
  }
}
