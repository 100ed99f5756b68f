import type { RoomPeer, RoomRole } from '../../../shared/cloud/room.ts'
import { intlLocale, t } from '../../../shared/i18n/index.ts'
import { type PresenceData, parsePresence } from './presence-data.ts'

/** Another person who has the file open. */
export interface PresencePerson {
  /** Session number in the room, the file's live session at the service. It changes whenever the person reconnects. */
  id: number
  /** Identifies the person and the application they use. It stays the same when they reconnect. */
  who: string
  userId: string
  name: string
  anonymous: boolean
  role: RoomRole
  color: string
  presence: PresenceData | null
}

/**
 * Removes outdated sessions. After a brief disconnection the same client can have two sessions, of which only the newer
 * one counts.
 */
export function removeOutdatedSessions(peers: readonly RoomPeer[]): RoomPeer[] {
  const newest = new Map<string, number>()
  for (const peer of peers)
    if (peer.client)
      newest.set(personKeyOf(peer), Math.max(peer.sessionID, newest.get(personKeyOf(peer)) ?? 0))
  return peers.filter((peer) => !peer.client || newest.get(personKeyOf(peer)) === peer.sessionID)
}

const personKeyOf = ({ userId, client, sessionID }: RoomPeer) =>
  client ? `${userId} ${client}` : `#${sessionID}`

/** Colours for people whose session has no valid colour. */
const FALLBACK_COLORS = ['#e5484d', '#0c8ce9', '#14a44d', '#8e4ec6', '#f76b15', '#0d9488']
const colorOf = ({ color, sessionID }: RoomPeer) =>
  /^#[0-9a-f]{6}$/i.test(color) ? color : FALLBACK_COLORS[Math.abs(sessionID) % FALLBACK_COLORS.length]!

export const toPresencePerson = (peer: RoomPeer): PresencePerson => ({
  id: peer.sessionID,
  who: personKeyOf(peer),
  userId: peer.userId,
  name: peer.name || t('Anonymous'),
  anonymous: !peer.name,
  role: peer.role,
  color: colorOf(peer),
  presence: parsePresence(peer.presence),
})

/** The people who come first in the row of avatars. All numbers are session numbers. */
export interface AvatarOrder {
  presenter?: number | null
  followed?: number | null
  speaker?: number | null
  isCreator?(person: PresencePerson): boolean
}

/**
 * Sorts people for the row of avatars: the presenter, the followed person, the file's creator and the speaker come
 * first, then all others by name, and anonymous people last.
 */
export function sortAvatars(people: readonly PresencePerson[], order: AvatarOrder): PresencePerson[] {
  const rank = (person: PresencePerson) => {
    if (person.anonymous) return 6
    if (person.id === order.presenter) return 1
    if (person.id === order.followed) return 2
    if (order.isCreator?.(person)) return 3
    return person.id === order.speaker ? 4 : 5
  }
  const { compare } = new Intl.Collator(intlLocale(), { sensitivity: 'accent' })
  return [...people].sort((a, b) => rank(a) - rank(b) || compare(a.name, b.name) || a.id - b.id)
}
