import { createHmac } from 'node:crypto'
import type { Service } from '../service.ts'

const WEEK = 7 * 24 * 60 * 60

/** As browsers take it. */
export interface IceEntry {
  urls: string
  username?: string
  credential?: string
}

/**
 * The servers for somebody's audio calls. Relays carry whole calls, so they ask for a password: it is made for this
 * person, by the rule that relays know as a shared or static secret. It ends after a week: people leave files open
 * for days.
 */
export function iceFor({ settings, now }: Service, userId: string): IceEntry[] {
  return settings.ice.map(({ address, secret }) => {
    if (secret === null) return { urls: address }
    const username = `${Math.floor(now() / 1000) + WEEK}:${userId}`
    return {
      urls: address,
      username,
      credential: createHmac('sha1', secret).update(username).digest('base64'),
    }
  })
}
