import type { RoomLabel, RoomPolicy, RoomRole } from '../../src/shared/cloud/room.ts'
import { accessOf } from '../access/access.ts'
import { orgAccessPolicyFor } from '../access/org-limits.ts'
import type { RightsScope } from '../access/rights-changes.ts'
import { authenticate } from '../accounts/sessions.ts'
import { type Db, placeholders } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/** The user of a connection to a file, with the data by which the client has identified itself */
export interface RoomUser {
  key: string
  /** Key of the file whose members have access. For a branch, this is its main file. */
  peopleKey: string
  token: string
  pass: string | undefined
  userId: string
  guest: boolean
  /** ID of the user's session, which can end while the connection is open */
  signInId: string
  name: string
  ip: string
}

export interface RoomRights {
  role: RoomRole
  /** Whether the user may only play the file's prototype */
  prototypeOnly: boolean
  canExport: boolean
  /** When the rights were checked, as `performance.now()` */
  at: number
  /** When the rights expire, in the service's time, because the link, the guest's access or the session ends */
  until: number
  /**
   * Which ways of collaborating the file's organisation allows, such as audio calls; null if no organisation owns the
   * file
   */
  policy: RoomPolicy | null
  label: RoomLabel
  /**
   * Counters that increase when rights change, as they were just before this check. If one of them is higher now, the
   * rights must be checked again.
   */
  revs: ReadonlyMap<RightsScope, number>
}

export const rightsScopesOf = ({ key, peopleKey, userId }: RoomUser): RightsScope[] => [
  ...new Set<RightsScope>([`file:${key}`, `file:${peopleKey}`, `user:${userId}`]),
]

/** Determines what a user may do with an open file at this moment. Throws if they no longer have access. */
export async function readRoomRights(service: Service, roomUser: RoomUser): Promise<RoomRights> {
  const at = performance.now()
  // Read the counters first. If rights change during this check, the next commit notices it.
  const revs = await readRightsRevisions(service.db, rightsScopesOf(roomUser))
  const { user, guest, session } = await authenticate(service, roomUser.token, roomUser.ip)
  const { file, rights, locked, mainTrashedAt } = await accessOf(
    service,
    { id: user.id, guest, ip: roomUser.ip },
    roomUser.key,
    roomUser.pass,
  )
  if (locked) throw new Refusal('forbidden', 'This file is password protected')
  const link = rights.via.includes('link') ? file.link_expires_at : null
  const bounds = await orgAccessPolicyFor(service.db, file, user.id)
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

/**
 * Maximum number of counters per query. Queries are padded to a power of two, so that the database has to prepare only
 * a few different statements.
 */
const MAX_SCOPES_IN_QUERY = 512

export async function readRightsRevisions(
  db: Db,
  scopes: readonly RightsScope[],
): Promise<Map<RightsScope, number>> {
  const revs = new Map<RightsScope, number>()
  for (let at = 0; at < scopes.length; at += MAX_SCOPES_IN_QUERY) {
    const part = scopes.slice(at, at + MAX_SCOPES_IN_QUERY)
    const length = 2 ** Math.ceil(Math.log2(part.length))
    const asked = Array.from({ length }, (_, i) => part[i] ?? part[0])
    const rows = await db.all<{ scope: RightsScope; n: number }>(
      `SELECT scope, n FROM revs WHERE scope IN ${placeholders(length)}`,
      asked,
    )
    for (const { scope, n } of rows) revs.set(scope, n)
  }
  return revs
}
