import { COUNTS } from '../../src/shared/cloud/limits.ts'
import { CLOSE, PROTOCOL_VERSION } from '../../src/shared/cloud/room.ts'
import { isEmpty, snapshotSeqOf } from '../files/snapshots.ts'
import type { Service } from '../service.ts'
import { BAD, type Hello } from './door.ts'
import { markOf, reachesBack } from './frames.ts'
import { iceFor } from './ice.ts'
import { endTooOld, type Replay } from './replay.ts'
import type { Room } from './room.ts'
import type { Session } from './session.ts'

/**
 * Lets a session in. When it is ready, each change of its copy either came back to it or never was in the room, and
 * never will be: so nothing that it sends anew is there already.
 */
export async function join(
  service: Service,
  session: Session,
  replay: Replay,
  nextId: () => Promise<number>,
  judgeAnew: (sessions: Session[]) => Promise<void>,
): Promise<void> {
  const { room, hello } = session
  // hung up while it was judged: it replaces nobody
  if (session.ended) return
  if (hello.v !== PROTOCOL_VERSION) return turnAway(session, 'client-too-old')
  if (hello.schema && !(await isKept(service, hello.schema))) {
    // nobody could read what it writes
    session.say({ t: 'error', code: 'unknown-schema', message: 'The service hasn’t got that schema' })
    return room.end(session, BAD)
  }
  replaceOlder(room, hello, session)
  // also what was read from an older socket that is gone by now
  await room.settled()

  const { since } = hello
  const last = await markOf(service, room.key, since)
  // a merged branch stores frames of which the room hears a moment later
  if (!(await reachesBack(service.db, room.key, since, room.head)))
    return endTooOld(session, since > room.head && !last)
  const snapshotSeq = await snapshotSeqOf(service.db, room.key)
  const lacksAll = room.head === 0 && snapshotSeq === 0 && (await isEmpty(service.db, room.key))
  const id = await nextId()
  if (session.ended) return
  if (room.closed) return room.end(session, CLOSE.moving)
  if (room.sessions.size >= COUNTS.sessions) {
    const other = lessUrgent(session)
    if (!other) return turnAway(session, 'too-many-connections')
    turnAway(other, 'too-many-connections')
  }

  const { prototypeOnly } = session.judged
  const peers = prototypeOnly ? [] : [...room.sessions].map(({ peer }) => peer)
  room.seat(session, id)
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
    // guests read: a relay works for people with an account
    ...(service.settings.ice.length > 0 &&
      !prototypeOnly &&
      !session.sitter.guest && { ice: iceFor(service, session.sitter.userId) }),
  })
  // notices reach it from now on, so this finds what changed since it was judged
  await judgeAnew([session])

  session.at = since
  while (!session.ended && session.at < room.head) await replay.sendPage(session)
  if (session.ended) return
  // in the turn in which it reached the head: the next frame comes as it is stored
  room.goLive(session)
  session.say({ t: 'ready' })
}

async function isKept({ db }: Service, schema: string): Promise<boolean> {
  return (await db.all('SELECT 1 AS one FROM schemas WHERE sha1 = $1', [schema])).length > 0
}

/** A copy has one session. What an older one still sends would come in behind what the new one knows. */
function replaceOlder(room: Room, { copy }: Hello, session: Session) {
  if (!copy) return
  const older = room.copies.get(copy)
  if (older) room.end(older, CLOSE.replaced)
  room.copies.set(copy, session)
}

/** Guests make way for people, and who only looks for who edits: nobody keeps a team out by opening its file often. */
function lessUrgent(session: Session): Session | undefined {
  const rank = ({ sitter, role }: Session) =>
    sitter.guest ? 0 : role === 'viewer' ? 1 : role === 'editor' ? 2 : 3
  return [...session.room.sessions].reverse().find((other) => rank(other) < rank(session))
}

function turnAway(session: Session, name: 'client-too-old' | 'too-many-connections') {
  session.say({ t: 'mp-signal', name, ...(name === 'client-too-old' && { v: PROTOCOL_VERSION }) })
  session.room.end(session, CLOSE.full)
}
