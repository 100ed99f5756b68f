/*
 * Serves the hand-off data of a file and tells people about changes to it. Links and code mappings
 * share one path: the stored records of a layer are read, a shared function computes the new list
 * from them, the difference is saved in a transaction, and then the file's open clients are
 * notified. Status reports store nothing here; they become notifications for people recorded in
 * status_readers, which two other routes fill. Changes to prototype members also mark the file's
 * rights as changed within the transaction and recheck them after it.
 */
import { addOrReplaceMapping, removeMapping, sortMappings } from '../../src/shared/dev/hand-off/mappings.ts'
import { type StatusReport, validateStatusReport } from '../../src/shared/dev/hand-off/reports.ts'
import {
  addResource,
  editResource,
  filterAndSortResources,
  removeResource,
} from '../../src/shared/dev/hand-off/resources.ts'
import { validateNodeId, validateNodeIds } from '../../src/shared/dev/hand-off/validate.ts'
import { type FileRow, requireAccessBeyondLink } from '../access/access.ts'
import { membersOf } from '../access/members.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { notifyHandOffChanged } from '../access/room-notices.ts'
import { mentionablePeople } from '../access/team-people.ts'
import { consumeDailyQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { userByEmail } from '../accounts/users.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { firstRow } from '../engines/db.ts'
import { handOffRecordsOf, saveRecordChanges } from '../hand-off/records.ts'
import { requireInvitationAllowed } from '../orgs/team-members.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'
import { sendInvitationEmail } from './emails.ts'
import { fileInvitationEmail } from './file-members.ts'

/**
 * Registers the routes for the hand-off to developers: links on layers, components' code, notifications about the
 * status of designs, and invitations to prototypes.
 */
export const registerHandOff: RouteGroup = (serve, service) => {
  const { db } = service
  // Supplies what the shared functions can't get themselves: the author, the time and a source of
  // new IDs.
  const authorOf = ({ user }: Caller) => ({
    userId: user.id,
    now: service.now(),
    newId: () => randomCharacters(20),
  })

  serve('GET /files/:key/dev-resources', async ({ params: { key }, query: { nodeIds } }) => {
    // Commas can separate the IDs because nested layer IDs join their own parts with semicolons.
    // Without the parameter, undefined is passed on instead of a list.
    const ids = validateNodeIds(nodeIds?.split(','))
    return { devResources: filterAndSortResources(await handOffRecordsOf(db, key, 'link'), ids) }
  })

  serve('POST /files/:key/dev-resources', async ({ params: { key }, body, caller }) => {
    const before = await handOffRecordsOf(db, key, 'link', validateNodeId(body.nodeId))
    const { list, added } = addResource(before, key, body, authorOf(caller))
    // Both lists cover the same single layer, as `list` was computed from `before`. Keep their
    // scope equal when changing the query above.
    await db.tx((t) => saveRecordChanges(t, key, 'link', before, list))
    // Sent after the commit, so that clients who reload find the new link. If saving throws, no
    // notice goes out.
    notifyHandOffChanged(service, key, 'dev-resources')
    return { devResource: added }
  })

  /** Returns all links of the layer to which the link with this ID belongs. */
  const linksOfSameLayer = async (key: string, id: string) => {
    // The address of the route has the link's ID but not its layer, so the layer is looked up
    // first. The condition on file_key keeps the ID of a link in another file from matching.
    const row = await firstRow(
      db.all<{ node_id: string }>(
        "SELECT node_id FROM hand_off WHERE file_key = $1 AND kind = 'link' AND id = $2",
        [key, id],
      ),
    )
    // For an unknown ID the list is empty, and the shared function that receives it decides how to
    // answer.
    return row ? handOffRecordsOf(db, key, 'link', row.node_id) : []
  }

  serve('PATCH /files/:key/dev-resources/:id', async ({ params: { key, id }, body, caller }) => {
    const before = await linksOfSameLayer(key, id)
    const { list, edited } = editResource(before, id, body, authorOf(caller))
    await db.tx((t) => saveRecordChanges(t, key, 'link', before, list))
    notifyHandOffChanged(service, key, 'dev-resources')
    return { devResource: edited }
  })

  serve('DELETE /files/:key/dev-resources/:id', async ({ params: { key, id } }) => {
    const before = await linksOfSameLayer(key, id)
    const list = removeResource(before, id)
    await db.tx((t) => saveRecordChanges(t, key, 'link', before, list))
    notifyHandOffChanged(service, key, 'dev-resources')
    return {}
  })

  serve('GET /files/:key/code-connect', async ({ params: { key } }) => ({
    mappings: sortMappings(await handOffRecordsOf(db, key, 'code')),
  }))

  serve('PUT /files/:key/code-connect', async ({ params: { key }, body, caller }) => {
    // Loading one layer is enough, because a mapping is identified by its layer and label: a
    // second one labelled React on 1:2 replaces the first.
    const before = await handOffRecordsOf(db, key, 'code', validateNodeId(body.nodeId))
    const { list, mapping } = addOrReplaceMapping(before, key, body, authorOf(caller))
    await db.tx((t) => saveRecordChanges(t, key, 'code', before, list))
    notifyHandOffChanged(service, key, 'code-connect')
    return { mapping }
  })

  serve('DELETE /files/:key/code-connect/:node', async ({ params: { key, node }, query: { label } }) => {
    const before = await handOffRecordsOf(db, key, 'code', validateNodeId(node))
    const list = removeMapping(before, node, label)
    await db.tx((t) => saveRecordChanges(t, key, 'code', before, list))
    notifyHandOffChanged(service, key, 'code-connect')
    return {}
  })

  serve('POST /files/:key/dev-status', async ({ access, body, caller }) => {
    // The report is validated before anything is sent, so a contradictory one, such as "ready"
    // with the status NONE, reaches nobody.
    await notifyOfDesignStatus(service, access.file, validateStatusReport(body), caller.user.id)
    return {}
  })

  serve('POST /files/:key/dev-status/viewed', async ({ params: { key }, caller }) => {
    // Updates the time alone and leaves notify as it was, so viewing the file again doesn't turn
    // notifications back on for somebody who turned them off.
    await db.all(
      `INSERT INTO status_readers (file_key, user_id, viewed_at) VALUES ($1, $2, $3)
       ON CONFLICT (file_key, user_id) DO UPDATE SET viewed_at = excluded.viewed_at`,
      [key, caller.user.id, service.now()],
    )
    return {}
  })

  serve('PUT /files/:key/dev-status/notify', async ({ params: { key }, body: { notify }, caller }) => {
    // Works without an earlier view: the new row then has no viewed_at. A stored 0 or 1 is an
    // explicit choice, while null means that the person never chose.
    await db.all(
      `INSERT INTO status_readers (file_key, user_id, notify) VALUES ($1, $2, $3)
       ON CONFLICT (file_key, user_id) DO UPDATE SET notify = excluded.notify`,
      [key, caller.user.id, notify ? 1 : 0],
    )
    return {}
  })

  serve('GET /files/:key/prototype-members', async ({ params: { key } }) => ({
    members: await db.all(
      `SELECT COALESCE(u.email, p.email) AS email, COALESCE(u.name, '') AS name FROM prototype_members p
       LEFT JOIN users u ON u.id = p.user_id WHERE p.file_key = $1 ORDER BY p.created_at, p.email`,
      [key],
    ),
  }))

  serve('PUT /files/:key/prototype-members', async ({ access, params: { key }, body, caller, languages }) => {
    const { file } = access
    // Addresses are stored in lower case and the queries compare them exactly, so this must happen
    // before each lookup and the insert.
    const email = body.email.toLowerCase()
    // An invitation gives access of one's own, so callers who got in through a link must not be
    // able to invite themselves.
    if (email === caller.user.email.toLowerCase()) requireAccessBeyondLink(access)
    // Don't invite members of the file, because they can open its prototype anyway. People who have the file only
    // through their team can be invited, because they may lose that access.
    const members = await membersOf(db, file.main_key ?? key)
    if (members.some((member) => member.email.toLowerCase() === email)) return {}
    const known = await db.all('SELECT email FROM prototype_members WHERE file_key = $1 AND email = $2', [
      key,
      email,
    ])
    // Inviting somebody again succeeds without effect: no quota is used and no second email is
    // sent.
    if (known.length > 0) return {}
    // Comes before the quota, so that a refused invitation doesn't use up one of the day's.
    await requireInvitationAllowed(db, file, caller.user.id, email)
    await consumeDailyQuota(service, caller.user.id, 'invitations_per_day')
    const userId = await db.tx(async (t) => {
      const user = await userByEmail(t, email)
      // An account with an unconfirmed address isn't linked, since its owner hasn't shown that the
      // address is theirs. The row then holds the address alone.
      const userId = user?.confirmed_at ? user.id : null
      await t.all(
        'INSERT INTO prototype_members (file_key, email, user_id, created_at) VALUES ($1, $2, $3, $4)',
        [key, email, userId, service.now()],
      )
      // Part of the transaction, so the new member and the mark are stored together or not at all.
      // The recheck follows after the commit, when other connections can see the row.
      await markRightsChanged(t, `file:${key}`)
      return userId
    })
    recheckRights(service, `file:${key}`)
    if (userId)
      await sendNotifications(service, [
        { userId, kind: 'invite', actorId: caller.user.id, fileKey: key, role: 'viewer' },
      ])
    const isTold = await sendInvitationEmail(service, email, languages, () =>
      fileInvitationEmail(service, file, caller.user, userId),
    )
    // The invitation stays stored even if no email could be sent. The flag lets the inviter tell
    // the person.
    return isTold ? {} : { noLetter: true }
  })

  serve('DELETE /files/:key/prototype-members/:email', async ({ access, params: { key, email } }) => {
    // Applies to every removal, including one's own, so access through a link alone isn't enough
    // here.
    requireAccessBeyondLink(access)
    await db.tx(async (t) => {
      // Removing an address that isn't a member deletes nothing and still succeeds.
      await t.all('DELETE FROM prototype_members WHERE file_key = $1 AND email = $2', [
        key,
        email.toLowerCase(),
      ])
      await markRightsChanged(t, `file:${key}`)
    })
    recheckRights(service, `file:${key}`)
    return {}
  })
}

const NOTIFICATION_KINDS = {
  ready: 'dev_ready',
  completed: 'dev_completed',
  changed_done: 'dev_changed',
} as const

/**
 * Notifies users who have viewed the file in Dev Mode of a design's new status, unless they turned these notifications
 * off.
 */
async function notifyOfDesignStatus(service: Service, file: FileRow, report: StatusReport, actorId: string) {
  const { kind, nodeId, nodeName, changeMessage } = report
  // Removed designs notify nobody, and NOTIFICATION_KINDS has no entry for them, so this must come
  // before the lookup below.
  if (kind === 'removed') return
  const { key } = file
  // Recipients must be in both lists. Nothing here deletes a reader's row, so it can outlast the
  // person's connection to the file. In the query, notify = 1 is enough by itself, 0 excludes the
  // person, and null counts if they have viewed the file.
  const [members, readers] = await Promise.all([
    mentionablePeople(service.db, file),
    service.db.all<{ user_id: string }>(
      `SELECT user_id FROM status_readers
       WHERE file_key = $1 AND (notify = 1 OR (notify IS NULL AND viewed_at IS NOT NULL))`,
      [key],
    ),
  ])
  const reads = new Set(readers.map(({ user_id }) => user_id))
  // The message goes on a second line, as in "Card", line break, "Taller".
  const text = changeMessage ? `${nodeName}\n${changeMessage}` : nodeName
  // Skips members without an account and the person who made the change. `about` tells designs
  // apart within the shared thread: reporting Card twice and Menu twice gives one notification
  // with the count 2.
  await sendNotifications(
    service,
    members.flatMap(({ userId }) =>
      userId && userId !== actorId && reads.has(userId)
        ? // Several designs of a file within a day share one notification.
          [
            {
              userId,
              kind: NOTIFICATION_KINDS[kind],
              actorId,
              fileKey: key,
              threadId: 'designs',
              text,
              about: nodeId,
            },
          ]
        : [],
    ),
  )
}
