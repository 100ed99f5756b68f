import type { RoomPeer, RoomRole } from '../../../shared/cloud/room.ts'
import { intlLocale, t } from '../../../shared/i18n/index.ts'
import { type PresenceData, readPresence } from './data.ts'

/** Somebody else in the file. */
export interface PresencePerson {
  /** The session; another one after each connection. */
  id: number
  /** The person in that program: stays the same when the connection comes back. */
  who: string
  userId: string
  name: string
  anonymous: boolean
  role: RoomRole
  color: string
  presence: PresenceData | null
}

/** A person whose connection broke for a moment, of one program, has two sessions: the newer one counts. */
export function dedupePeers(peers: readonly RoomPeer[]): RoomPeer[] {
  const newest = new Map<string, number>()
  for (const peer of peers)
    if (peer.client) newest.set(whoOf(peer), Math.max(peer.sessionID, newest.get(whoOf(peer)) ?? 0))
  return peers.filter((peer) => !peer.client || newest.get(whoOf(peer)) === peer.sessionID)
}

const whoOf = ({ userId, client, sessionID }: RoomPeer) => (client ? `${userId} ${client}` : `#${sessionID}`)

/** For a session that its room gave no colour. */
const COLORS = ['#e5484d', '#0c8ce9', '#14a44d', '#8e4ec6', '#f76b15', '#0d9488']
const colorOf = ({ color, sessionID }: RoomPeer) =>
  /^#[0-9a-f]{6}$/i.test(color) ? color : COLORS[Math.abs(sessionID) % COLORS.length]!

export const personOf = (peer: RoomPeer): PresencePerson => ({
  id: peer.sessionID,
  who: whoOf(peer),
  userId: peer.userId,
  name: peer.name || t('Anonymous'),
  anonymous: !peer.name,
  role: peer.role,
  color: colorOf(peer),
  presence: readPresence(peer.presence),
})

/** Which faces come first: sessions. */
export interface FaceOrder {
  presenter?: number | null
  followed?: number | null
  speaker?: number | null
  isCreator?(person: PresencePerson): boolean
}

export function sortFaces(people: readonly PresencePerson[], order: FaceOrder): PresencePerson[] {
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
