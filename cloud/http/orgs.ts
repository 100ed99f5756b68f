/*
 * Handles the life of an organisation, from its creation to its deletion, and writes the emails
 * that invite people to it. The routes that change something first check the caller's role or
 * quota, then write all rows in one transaction, and notify people only after it has ended, so
 * that anybody who reloads finds the new state. Deleting is the widest step: it marks the
 * organisation, removes data that belongs to it and returns its files to their owners. The
 * functions at the end build the invitation's text and the link in it.
 */
import { NEW_SETTINGS } from '../../src/shared/cloud/orgs/settings.ts'
import { t as text } from '../../src/shared/i18n/index.ts'
import { normalizeForSearch } from '../../src/shared/store/browse.ts'
import { markRightsToOrgFilesChanged, recheckRights } from '../access/rights-changes.ts'
import { countOrgsCreatedBy, limitOf, quotaError } from '../accounts/quotas.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { firstRow } from '../engines/db.ts'
import { findUnmetCondition } from '../orgs/access-conditions.ts'
import { addLogEvent } from '../orgs/activity-log.ts'
import { importSharedFiles } from '../orgs/import-shared-files.ts'
import { returnFilesToOwners } from '../orgs/org-files.ts'
import { readStatePart } from '../orgs/org-state.ts'
import {
  notifyOrgAndRecheckRights,
  notifyPeople,
  type Org,
  orgIconUrl,
  readOrgInfo,
  requireOrg,
} from '../orgs/orgs.ts'
import { deletePluginVersions } from '../orgs/published-plugins.ts'
import { readOrgPeople, removePersonFromOrg } from '../orgs/run-org-rules.ts'
import { withCurrentMembers } from '../orgs/user-groups.ts'
import { Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'
import { sendInvitationEmail } from './emails.ts'

/** Registers the routes to create, change, leave and delete organisations, and to list their people. */
export const registerOrgs: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /orgs', async ({ caller }) => {
    // Sorting by lower-case name ignores case, and the id keeps the order stable for equal names.
    const orgs = await db.all<Pick<Org, 'id' | 'name' | 'role' | 'icon'>>(
      `SELECT o.id, o.name, o.icon, p.role FROM orgs o JOIN org_people p ON p.org_id = o.id
       WHERE p.user_id = $1 AND o.deleted_at IS NULL ORDER BY lower(o.name), o.id`,
      [caller.user.id],
    )
    // The stored icon isn't sent. It is replaced by the URL made from it.
    return { orgs: orgs.map(({ icon, ...org }) => ({ ...org, iconUrl: orgIconUrl(org.id, icon) })) }
  })

  serve('POST /orgs', async (call) => {
    const { user } = call.caller
    const id = randomCharacters(20)
    const org = await db.tx(async (t) => {
      const most = await limitOf(service, t, user.id, 'orgs_created')
      // Counted in the same transaction as the insertion. With a limit of 3, the third
      // organisation is still allowed and the fourth is refused.
      if ((await countOrgsCreatedBy(t, user.id)) >= most) throw quotaError('orgs_created', most)
      const now = service.now()
      await t.all(
        'INSERT INTO orgs (id, name, settings, created_by, created_at) VALUES ($1, $2, $3, $4, $5)',
        [id, call.body.name.trim(), JSON.stringify(NEW_SETTINGS), user.id, now],
      )
      // The creator becomes an admin at once. The other routes here find members through this
      // table, so an organisation without this row would be missing even from its creator's list.
      await t.all(
        `INSERT INTO org_people (org_id, email, user_id, role, seat, joined_at)
         VALUES ($1, $2, $3, 'admin', 'full', $4)`,
        [id, user.email.toLowerCase(), user.id, now],
      )
      // Must read through `t`, because the rows just inserted aren't visible outside the
      // transaction yet.
      const org = await requireOrg(t, call.caller, id)
      await addLogEvent(service, t, org, call, 'org_create')
      if (call.body.importSharedFiles) await importSharedFiles(service, t, org, user)
      return org
    })
    // The creator's shared files may have been imported into the organisation. The people who have access to these
    // files are now guests, so notify them too.
    await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
    return { org: await readOrgInfo(db, org, user.id) }
  })

  serve('GET /orgs/:org', async ({ caller, params, ip }) => {
    const { user } = caller
    const org = await readOrgInfo(db, await requireOrg(db, caller, params.org), user.id)
    // An unmet condition doesn't make this request fail. It is returned as `gate`, next to the
    // organisation's details.
    return { org: { ...org, gate: await findUnmetCondition(service, org.id, { id: user.id, ip }) } }
  })

  serve('PATCH /orgs/:org', async (call) => {
    const org = await requireOrg(db, call.caller, call.params.org, 'admin')
    const name = call.body.name.trim()
    await db.tx(async (t) => {
      await t.all('UPDATE orgs SET name = $2 WHERE id = $1', [org.id, name])
      // `org` was read before the update, so the new name is set for the event, while `org.name`
      // still gives the old one for `from`.
      await addLogEvent(service, t, { ...org, name }, call, 'org_rename', undefined, {
        from: org.name,
        to: name,
      })
    })
    await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
    await notifyOrgAndRecheckRights(service, org.id, { what: 'org' })
    return { org: await readOrgInfo(db, { ...org, name }, call.caller.user.id) }
  })

  serve('DELETE /orgs/:org', async ({ caller, params, body }) => {
    const org = await requireOrg(db, caller, params.org, 'admin')
    // Names are trimmed when they are saved, so trimming the typed name is enough. Upper and lower
    // case must match.
    if (body.confirmName.trim() !== org.name)
      throw new Refusal('invalid', 'Type the organization’s name to delete it', { field: 'confirmName' })
    const scopes = await db.tx(async (t) => {
      // The affected rights must be collected while the files still belong to the organisation, so
      // this has to stay before returnFilesToOwners.
      const scopes = await markRightsToOrgFilesChanged(t, org.id)
      // The row is kept and only marked as deleted. The rows in org_people are kept here too, and
      // the query for the people to notify depends on them.
      await t.all('UPDATE orgs SET deleted_at = $2 WHERE id = $1', [org.id, service.now()])
      // Must come before the loop, which deletes the webhooks that this subquery needs to find the
      // deliveries.
      await t.all('DELETE FROM deliveries WHERE webhook_id IN (SELECT id FROM webhooks WHERE org_id = $1)', [
        org.id,
      ])
      // A table name can't be a query parameter, so it comes from this fixed list. Each table
      // added here needs a column `org_id`.
      for (const table of ['fonts', 'dev_log', 'prompts', 'webhooks', 'org_tokens', 'ai_days'])
        await t.all(`DELETE FROM ${table} WHERE org_id = $1`, [org.id])
      await returnFilesToOwners(t, org.id)
      // For an invitation, `thread_id` holds the organisation's id. Notifications that already
      // have a state are kept.
      await t.all(
        "DELETE FROM notifications WHERE kind = 'org_invite' AND thread_id = $1 AND state IS NULL",
        [org.id],
      )
      await deletePluginVersions(t, 'org_id', org.id)
      return scopes
    })
    // Done after the transaction, because a check during it could still see the old rights.
    for (const scope of scopes) recheckRights(service, scope)
    service.networks.reloadEverywhere()
    await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
    // Rows without a user id can't receive a notification, and the person who deletes the
    // organisation doesn't need one.
    const people = await db.all<{ user_id: string }>(
      'SELECT user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL AND user_id <> $2',
      [org.id, caller.user.id],
    )
    await sendNotifications(
      service,
      people.map(({ user_id: userId }) => ({
        userId,
        kind: 'org_deleted',
        actorId: caller.user.id,
        text: org.name,
      })),
    )
    return {}
  })

  serve('DELETE /orgs/:org/me', async (call) => {
    const { id } = call.caller.user
    const org = await requireOrg(db, call.caller, call.params.org)
    await db.tx(async (t) => {
      // Finds the other admin who joined first; the email decides between equal times. If the
      // caller is the only admin there is no heir, so the request is refused and nothing changes.
      // Guests and ordinary members go through the same search, because removePersonFromOrg needs
      // the heir's id for them too.
      const heir = await firstRow(
        t.all<{ user_id: string }>(
          `SELECT user_id FROM org_people WHERE org_id = $1 AND role = 'admin' AND user_id <> $2
           ORDER BY joined_at, email LIMIT 1`,
          [org.id, id],
        ),
      )
      if (!heir) throw new Refusal('invalid', 'An organization needs at least one admin')
      const type = org.role === 'guest' ? 'org_user_delete_external' : 'org_user_delete'
      // Logged before the removal, while the person still belongs to the organisation. The email
      // stands in for a missing name.
      await addLogEvent(service, t, org, call, type, {
        type: 'user',
        id,
        name: call.caller.user.name || org.email,
      })
      await removePersonFromOrg(service, t, org.id, { email: org.email, id }, heir.user_id)
    })
    // The person who left is no longer among the organisation's people, so the notification to the
    // organisation below wouldn't reach them.
    notifyPeople(service, [id], { what: 'orgs' })
    await notifyOrgAndRecheckRights(service, org.id, { what: 'org' })
    return {}
  })

  serve('GET /orgs/:org/people', async ({ caller, params, query }) => {
    const org = await requireOrg(db, caller, params.org, 'member')
    const wanted = normalizeForSearch(query.text?.trim() ?? '')
    // Includes pending people. They are left out of the returned people, but withCurrentMembers
    // gets the full list to work out the groups.
    const all = await readOrgPeople(db, org.id)
    const people = all
      .filter(({ pending }) => !pending)
      .map(({ id, email, name, picture }) => ({ id, email, name: name ?? '', picture: picture ?? '' }))
      .filter(
        ({ email, name }) =>
          normalizeForSearch(email).includes(wanted) || normalizeForSearch(name).includes(wanted),
      )
    const groups = withCurrentMembers(await readStatePart(db, org.id, 'groups'), all).filter(({ name }) =>
      normalizeForSearch(name).includes(wanted),
    )
    // The limit applies to each list separately: a limit of 5 can return 5 people and 5 groups.
    // Without one, the large number makes `slice` return everything.
    const most = Number(query.limit ?? Number.MAX_SAFE_INTEGER)
    return { people: people.slice(0, most), groups: groups.slice(0, most) }
  })
}

/** The team, folder or file to which a person from outside the organisation is invited */
export interface InvitationTarget {
  /**
   * orgUrl uses this value as the name of a URL parameter, so renaming a type also changes the
   * links in emails.
   */
  type: 'team' | 'project' | 'file'
  /**
   * Without an id, the link opens only the organisation.
   */
  id?: string
  name: string
}

/**
 * Returns the URL that opens an organisation in the browser, or one of its teams or folders. The page asks users to
 * join first if necessary.
 */
export function orgUrl({ origin }: Service, orgId: string, target?: InvitationTarget): string {
  // For example, team t1 of organisation o1 gives the query `org=o1&team=t1`, while a file in o1
  // gives only `org=o1`.
  const query = new URLSearchParams({ org: orgId })
  // Never add a file's key to the URL, because anybody who has the key might be able to open the file.
  if (target?.id && target.type !== 'file') query.set(target.type, target.id)
  return `${origin}/?${query}`
}

interface OrgInvitation {
  /** Whether the invited person must accept first, because they are offered more than guest access */
  asks?: boolean
  /** The team, folder or file to which the person is invited; omitted for the organisation itself */
  place?: InvitationTarget
}

/**
 * Sends an email with an invitation to an organisation. The email itself gives no access: the recipient must log in
 * with the confirmed address. Returns false if no email can be sent.
 */
export function sendOrgInvitationEmail(
  service: Service,
  org: Org,
  inviter: { name: string; email: string },
  recipient: string,
  acceptLanguage: string,
  { asks = false, place }: OrgInvitation = {},
): Promise<boolean> {
  // One set of values serves all texts, and each text uses only the placeholders it contains. An
  // inviter without a name is shown by email address.
  const values = {
    name: inviter.name || inviter.email,
    organization: org.name,
    server: service.origin,
    place: place?.name ?? '',
  }
  // The texts are made only when sendInvitationEmail calls this function, which also gets the
  // recipient's accepted languages. With the `web` setting, the email has a link and a hint to log
  // in. Without it, the email names the server to connect to instead, and only then does `asks`
  // add the line about accepting.
  return sendInvitationEmail(service, recipient, acceptLanguage, () => ({
    subject: place
      ? text('{name} invited you to “{place}”', values)
      : text('{name} invited you to {organization}', values),
    lines: [
      place
        ? text('{name} invited you to “{place}” of the organization “{organization}” in Mirelo.', values)
        : text('{name} invited you to the organization “{organization}” in Mirelo.', values),
      ...(service.settings.web
        ? [text('To join, log in with this email address, or create an account with it.')]
        : [
            text('To join, connect Mirelo to {server} and log in with this email address.', values),
            ...(asks ? [text('Then accept the invitation under the bell.')] : []),
          ]),
    ],
    ...(service.settings.web && {
      link: {
        text: place ? text('Open in Mirelo') : text('Join {organization}', values),
        address: orgUrl(service, org.id, place),
      },
    }),
  }))
}
