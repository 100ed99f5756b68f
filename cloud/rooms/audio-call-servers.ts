import { createHmac } from 'node:crypto'
import type { Service } from '../service.ts'

const WEEK_SECONDS = 7 * 24 * 60 * 60

/** A server for audio calls, in the format that browsers expect */
export interface IceEntry {
  urls: string
  username?: string
  credential?: string
}

/**
 * Returns the servers for a user's audio calls. Relay servers transfer whole calls, so they require a password. The
 * service derives it from the relay's secret and the user's ID. It is valid for a week, because users leave files open
 * for days.
 */
export function iceServersFor({ settings, now }: Service, userId: string): IceEntry[] {
  return settings.ice.map(({ address, secret }) => {
    if (secret === null) return { urls: address }
    const username = `${Math.floor(now() / 1000) + WEEK_SECONDS}:${userId}`
    return {
      urls: address,
      username,
      credential: createHmac('sha1', secret).update(username).digest('base64'),
    }
  })
}
