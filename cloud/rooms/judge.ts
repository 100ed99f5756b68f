import type { RoomLabel, RoomPolicy, RoomRole } from '../../src/shared/cloud/room.ts'
import { accessOf } from '../access/access.ts'
import { boundsOf } from '../access/bounds.ts'
import type { RightsScope } from '../access/revs.ts'
import { callerOf } from '../accounts/sessions.ts'
import { type Db, places } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/** Who sits at a socket, and what they showed at the door. */
export interface Sitter {
  key: string
  /** The file whose people these are: a branch's main file. */
  peopleKey: string
  token: string
  pass: string | undefined
  userId: string
  guest: boolean
  /** The session of the sign-in, which can end while the socket is open. */
  signInId: string
  name: string
  ip: string
}

export interface Judgement {
  role: RoomRole
  /** They may play the file's prototype, and see nothing else of it. */
  prototypeOnly: boolean
  canExport: boolean
  /** By a clock that only runs on. */
  at: number
  /** When it ends by itself, by the service's time: with the link, a guest's access or the sign-in. */
  until: number
  /** What the file's organisation lets people do here; null for a file of nobody but its people. */
  policy: RoomPolicy | null
  label: RoomLabel
  /** The counters of rights as they stood before this was judged. */
  revs: ReadonlyMap<RightsScope, number>
}

export const scopesOf = ({ key, peopleKey, userId }: Sitter): RightsScope[] => [
  ...new Set<RightsScope>([`file:${key}`, `file:${peopleKey}`, `user:${userId}`]),
]

/** What a person may do in a room now. Refuses those who may no longer be there. */
export async function judge(service: Service, sitter: Sitter): Promise<Judgement> {
  const at = performance.now()
  // first the counters: what changes meanwhile is seen at the next commit
  const revs = await readRevs(service.db, scopesOf(sitter))
  const { user, guest, session } = await callerOf(service, sitter.token, sitter.ip)
  const { file, rights, locked, mainTrashedAt } = await accessOf(
    service,
    { id: user.id, guest, ip: sitter.ip },
    sitter.key,
    sitter.pass,
  )
  if (locked) throw new Refusal('forbidden', 'This file is password protected')
  const link = rights.via.includes('link') ? file.link_expires_at : null
  const bounds = await boundsOf(service.db, file, user.id)
  const { cursorChat, audio } = bounds?.settings ?? {}
  return {
    role: rights.role,
    prototypeOnly: rights.prototypeOnly,
    canExport: rights.canExport,
    at,
    until: Math.min(session.expiresAt, link ?? session.expiresAt, bounds?.endsAt ?? session.expiresAt),
    policy: cursorChat === undefined || audio === undefined ? null : { cursorChat, audio },
    label: {
      name: file.name,
      trashedAt: file.trashed_at,
      ...(mainTrashedAt !== undefined && { mainTrashedAt }),
      viewersCanCopy: file.viewers_can_copy === 1,
      invited: !rights.via.includes('link'),
    },
    revs,
  }
}

/** Scopes in one question. Its length is a power of two, so that few different statements have to be prepared. */
const MOST_SCOPES = 512

export async function readRevs(db: Db, scopes: readonly RightsScope[]): Promise<Map<RightsScope, number>> {
  const revs = new Map<RightsScope, number>()
  for (let at = 0; at < scopes.length; at += MOST_SCOPES) {
    const part = scopes.slice(at, at + MOST_SCOPES)
    const length = 2 ** Math.ceil(Math.log2(part.length))
    const asked = Array.from({ length }, (_, i) => part[i] ?? part[0])
    const rows = await db.all<{ scope: RightsScope; n: number }>(
      `SELECT scope, n FROM revs WHERE scope IN ${places(length)}`,
      asked,
    )
    for (const { scope, n } of rows) revs.set(scope, n)
  }
  return revs
}
