import { COUNTS } from '../../src/shared/cloud/limits.ts'
import { CLOSE, PROTOCOL_VERSION } from '../../src/shared/cloud/room.ts'
import { hasNoSnapshot, latestSnapshotSeqOf } from '../files/snapshots.ts'
import type { Service } from '../service.ts'
import { iceServersFor } from './audio-call-servers.ts'
import { type Hello, PROTOCOL_ERROR_CODE } from './file-sockets.ts'
import { disconnectOutdatedClient, type MissedChangesSender } from './missed-changes.ts'
import type { Room } from './room.ts'
import type { Session } from './room-session.ts'
import { hasAllChangesSince, readFrameFingerprint } from './stored-changes.ts'

/**
 * Admits a client to a room (a file's live session) and sends it the changes that it has missed. After that, the client
 * knows which of the changes that it made are stored. It can send the remaining changes again without storing anything
 * twice.
 */
export async function admitClient(
  service: Service,
  session: Session,
  missedChangesSender: MissedChangesSender,
  reserveSessionId: () => Promise<number>,
  recheckRights: (sessions: Session[]) => Promise<void>,
): Promise<void> {
  const { room, hello } = session
  // If the client has disconnected while its rights were checked, stop here, so that it doesn't replace a newer
  // connection.
  if (session.ended) return
  if (hello.v !== PROTOCOL_VERSION) return rejectClient(session, 'client-too-old')
  if (hello.schema && !(await isSchemaStored(service, hello.schema))) {
    // Without the schema, other clients couldn't decode this client's changes.
    session.say({ t: 'error', code: 'unknown-schema', message: 'The service hasn’t got that schema' })
    return room.disconnect(session, PROTOCOL_ERROR_CODE)
  }
  replaceOlderConnection(room, hello, session)
  // Wait until all received changes are stored, including those from an older connection of this client.
  await room.waitUntilStored()

  const { since } = hello
  const last = await readFrameFingerprint(service, room.key, since)
  // A client can know a change that this room doesn't know yet, because merging a branch stores its change directly in
  // the database. So a client that is ahead has unknown changes only if its last change isn't in the database.
  if (!(await hasAllChangesSince(service.db, room.key, since, room.head)))
    return disconnectOutdatedClient(session, since > room.head && !last)
  const snapshotSeq = await latestSnapshotSeqOf(service.db, room.key)
  const lacksAll = room.head === 0 && snapshotSeq === 0 && (await hasNoSnapshot(service.db, room.key))
  const id = await reserveSessionId()
  if (session.ended) return
  if (room.closed) return room.disconnect(session, CLOSE.moving)
  if (room.sessions.size >= COUNTS.sessions) {
    const other = findReplaceableClient(session)
    if (!other) return rejectClient(session, 'too-many-connections')
    rejectClient(other, 'too-many-connections')
  }

  const { prototypeOnly } = session.judged
  const peers = prototypeOnly ? [] : [...room.sessions].map(({ peerInfo }) => peerInfo)
  room.addSession(session, id)
  session.say({
    t: 'welcome',
    sessionID: id,
    role: session.role,
    ...(session.limited && { limited: 'editors' }),
    ...(prototypeOnly && { prototypeOnly }),
    canExport: session.judged.canExport,
    label: session.judged.label,
    ...(session.cursorHidden && { cursorHidden: true }),
    peers,
    last,
    snapshotSeq,
    ...(lacksAll && { isEmpty: true }),
    schema: hello.schema,
    ...(session.judged.policy && { policy: session.judged.policy }),
    // Guests can only view files, so only users with an account get the servers for audio calls.
    ...(service.settings.ice.length > 0 &&
      !prototypeOnly &&
      !session.sitter.guest && { ice: iceServersFor(service, session.sitter.userId) }),
  })
  // The client's rights may have changed while it was being admitted, so check them again. From now on, the client is
  // notified of such changes.
  await recheckRights([session])

  session.at = since
  while (!session.ended && session.at < room.head) await missedChangesSender.sendNextPage(session)
  if (session.ended) return
  // The client has received all changes up to this moment. From now on, it gets each new change as soon as it is
  // stored.
  room.startLiveUpdates(session)
  session.say({ t: 'ready' })
}

async function isSchemaStored({ db }: Service, schema: string): Promise<boolean> {
  return (await db.all('SELECT 1 AS one FROM schemas WHERE sha1 = $1', [schema])).length > 0
}

/**
 * Closes an older connection of the same local copy. Otherwise, changes that are still arriving there could be stored
 * after the client was told which changes are stored. The client would then send them again.
 */
function replaceOlderConnection(room: Room, { copy }: Hello, session: Session) {
  if (!copy) return
  const older = room.copies.get(copy)
  if (older) room.disconnect(older, CLOSE.replaced)
  room.copies.set(copy, session)
}

/**
 * Returns a client that can be disconnected so that the new client can join a full room. Guests are disconnected before
 * users with an account, and viewers before editors. Otherwise, a guest could block a team's file by opening it many
 * times.
 */
function findReplaceableClient(session: Session): Session | undefined {
  const rank = ({ sitter, role }: Session) =>
    sitter.guest ? 0 : role === 'viewer' ? 1 : role === 'editor' ? 2 : 3
  return [...session.room.sessions].reverse().find((other) => rank(other) < rank(session))
}

function rejectClient(session: Session, reason: 'client-too-old' | 'too-many-connections') {
  session.say({ t: 'mp-signal', name: reason, ...(reason === 'client-too-old' && { v: PROTOCOL_VERSION }) })
  session.room.disconnect(session, CLOSE.full)
}
