/*
 * Connects the HTTP routes under `/orgs/:org/admin` to the shared organisation rules and to the
 * work around those rules, such as database queries, DNS lookups, emails and file storage. A plain
 * route goes through `serveRule`, which checks the role, lets an optional loader fetch outside
 * data and hands over to `runRules`. `runRules` runs the rule in a transaction and sends a
 * notification after a write. Routes with further side effects use `serve` and call `runRules`
 * themselves. Outside data is fetched before the transaction and enters the state through an `add`
 * function, so slow requests do not hold the transaction open.
 */
import type { OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import type { OrgContext } from '../../src/shared/cloud/orgs/org-context.ts'
import type { ActivityQuery, OrgPerson, PeopleQuery, TeamQuery } from '../../src/shared/cloud/orgs/records.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { setBlockedAccountCounts } from '../access/reserved-networks.ts'
import { markRightsOfMembersChanged, recheckRights } from '../access/rights-changes.ts'
import { consumeDailyQuota } from '../accounts/quotas.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import type { Db } from '../engines/db.ts'
import { readLatestLogEvents } from '../orgs/activity-log.ts'
import {
  createOrgEncryptionKey,
  encryptStoredChanges,
  readFileStorageStatus,
  relocateNextFile,
  updateNewObjectLocation,
} from '../orgs/data-location.ts'
import { findTakenDomain } from '../orgs/domains.ts'
import { readStatePart } from '../orgs/org-state.ts'
import { storeTokenAndDeleteRevoked } from '../orgs/org-tokens.ts'
import { notifyOrgAndRecheckRights, notifyPeople, requireOrg } from '../orgs/orgs.ts'
import { readApiRequestLog } from '../orgs/program-and-ai-logs.ts'
import { readOrgPeople, runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import {
  deleteUnassignedDrafts,
  listUnassignedDraftsByOwner,
  moveUnassignedDrafts,
} from '../orgs/unassigned-drafts.ts'
import { Refusal } from '../refusal.ts'
import { loadConnectionExtension, reloadConnectionExtension } from '../saml/provider-metadata.ts'
import { answerSeatRequest } from './admin-requests.ts'
import type { CheckedRequest, RouteGroup } from './checked-routes.ts'
import { answerGuestRequest } from './guest-invitations.ts'
import { notifyInvitedMembers } from './org-invitations.ts'
import { sendOrgInvitationEmail } from './orgs.ts'

/**
 * Registers the routes of an organisation's admin console. Most run the shared rules of `src/shared/cloud/orgs` on the
 * stored organisation.
 */
export const registerAdministration: RouteGroup = (serve, service) => {
  const { db, networks } = service
  // The part of a request that `runRules` passes on. It is picked from one route, but the handlers
  // of the other routes can pass their calls too, because only `params.org` is required of the
  // path parameters.
  type AdminCall = Pick<
    CheckedRequest<'GET /orgs/:org/admin/dashboard'>,
    'caller' | 'client' | 'ip' | 'languages'
  > & {
    params: { org: string }
  }

  type Need = 'admin' | 'member'

  /**
   * Applies one of the shared rules to the stored organisation on behalf of a user, and stores the changes. After a
   * write, all users in the organisation are notified. Some rules need data from outside the organisation: `add` puts
   * this data into the state that the rules read.
   */
  async function runRules<T>(
    call: AdminCall,
    isWrite: boolean,
    run: (rules: OrganisationRules) => T,
    add?: (orgContext: OrgContext) => void,
    /** Stores further data in the same transaction. */
    store?: (t: Db, answer: T) => Promise<unknown>,
    requiredRole: Need = 'admin',
  ): Promise<T> {
    // The role check, the rule and `store` share one transaction, so an error in `store` also
    // undoes the changes that the rule made.
    const answer = await db.tx(async (t) => {
      const org = await requireOrg(t, call.caller, call.params.org, requiredRole)
      const answer = await runOrgRulesAndStore(service, t, org, call, run, add)
      await store?.(t, answer)
      return answer
    })
    // Sent after the transaction has ended, so that applications that reload now read the new
    // state. `isWrite` controls only this notification: `runOrgRulesAndStore` also runs for reads
    // and is not told the difference.
    if (isWrite) await notifyOrgAndRecheckRights(service, call.params.org, { what: 'org' })
    return answer
  }
  /** Registers a route that runs one of the shared rules and responds with its result. */
  const serveRule = <R extends RouteName>(
    name: R,
    run: (rules: OrganisationRules, call: CheckedRequest<R>, org: string) => unknown,
    /**
     * Loads the data that only this rule needs, before the transaction starts. Returns a function that puts it into the
     * state that the rule reads.
     */
    load?: (org: string, call: CheckedRequest<R>) => Promise<(orgContext: OrgContext) => void>,
    need: Need = 'admin',
  ) =>
    serve(name, (async (call: CheckedRequest<R>) => {
      // TypeScript cannot see that a generic route has an `:org` parameter, hence the cast. A
      // route name without `:org` would compile here, but `params.org` would be undefined at run
      // time.
      const admin = call as unknown as AdminCall
      // Checks the role before `load`, which may run queries or network requests that a caller
      // without the role must not trigger. `runRules` checks again inside its transaction, because
      // the role may change in between.
      await requireOrg(db, admin.caller, admin.params.org, need)
      const add = await load?.(admin.params.org, call)
      // The route name starts with the HTTP method, which decides whether this is a write: `GET
      // /orgs/:org/admin/teams` sends no notification, while `DELETE
      // /orgs/:org/admin/domains/:name` does.
      const answer = await runRules(
        admin,
        !name.startsWith('GET'),
        (rules) => run(rules, call, admin.params.org),
        add,
        undefined,
        need,
      )
      // Rules that return nothing, such as some deletions, are answered with an empty object.
      return answer ?? {}
    }) as never)
  /**
   * Registers a route that all members may call. The rule itself checks which workspaces or billing groups the member
   * manages.
   */
  const serveRuleForMembers = <R extends RouteName>(name: R, run: Parameters<typeof serveRule<R>>[1]) =>
    serveRule(name, run, undefined, 'member')

  serveRule('GET /orgs/:org/admin/dashboard', ({ admin }, _, org) => admin.dashboard(org))
  // Any non-empty `format` selects the CSV export, with the same filters as the list.
  serveRuleForMembers('GET /orgs/:org/admin/people', ({ admin }, { query }, org) => {
    const wanted = parsePeopleQuery(query)
    return query.format ? admin.exportCsv(org, 'people', wanted) : admin.people(org, wanted)
  })
  serve('POST /orgs/:org/admin/people', async (call) => {
    const { body, caller, languages, params } = call
    const count = (more: number) => consumeDailyQuota(service, caller.user.id, 'invitations_per_day', more)
    // Takes the quota before the rule runs, so that a user over the daily limit adds nobody. It
    // counts the addresses in the request, not the people that the rule returns: a request with
    // three addresses uses three.
    await count(body.emails.length)
    const emails = await runRules(call, true, ({ admin }) =>
      admin.addPeople(params.org, body).map(({ email }) => email),
    ).catch(async (reason) => {
      // Gives the quota back by counting a negative number, for example -3 after 3, and then
      // passes on the original error. Errors in the later steps, such as sending emails, do not
      // give it back, because the people have been added by then.
      await count(-body.emails.length)
      throw reason
    })
    await notifyOrgAndRecheckRights(service, params.org, { what: 'orgs' })
    const org = await requireOrg(db, caller, params.org)
    // The rule returns only email addresses. The people are read again after the transaction, so
    // the response shows them as they are stored.
    const people = (await readOrgPeople(db, org.id)).filter(({ email }) => emails.includes(email))
    await notifyInvitedMembers(service, call, org.id, emails)
    const invite = async (person: OrgPerson) => {
      const { email, pending } = person
      // An email that was not sent does not undo the invitation. The person is still returned,
      // with `noLetter: true`, so the console can show it. The emails go out in parallel, and the
      // response waits for all of them.
      const isTold = await sendOrgInvitationEmail(service, org, caller.user, email, languages, {
        asks: pending,
      })
      return isTold ? person : { ...person, noLetter: true }
    }
    return { people: await Promise.all(people.map(invite)) }
  })
  serve('PATCH /orgs/:org/admin/people', async (call) => {
    const { org } = call.params
    const changed = await runRules(call, true, ({ admin }) =>
      admin.updatePeople(org, call.body).map(({ email }) => email),
    )
    await notifyInvitedMembers(service, call, org)
    // Roles and seats may have changed, so the members' applications reload their organisations.
    await notifyOrgAndRecheckRights(service, org, { what: 'orgs' })
    // Applications reload teams only on a `teams` notification, so a change that names a workspace
    // needs this one besides `org` and `orgs`.
    if (call.body.workspaceId) await notifyOrgAndRecheckRights(service, org, { what: 'teams' })
    return { people: (await readOrgPeople(db, org)).filter(({ email }) => changed.includes(email)) }
  })
  serve('POST /orgs/:org/admin/people/remove', async (call) => {
    const { caller, params, body } = call
    const { name: text } = await requireOrg(db, caller, params.org, 'admin')
    // Must be read before the removal, because afterwards these people are no longer in the list.
    // Pending people are left out, so they get no message about leaving an organisation that they
    // had not joined.
    const members = new Set(
      (await readOrgPeople(db, params.org)).flatMap(({ id, pending }) => (pending ? [] : id)),
    )
    await runRules(call, true, ({ admin }) => admin.removePeople(params.org, body.userIds))
    // The removed people no longer belong to the organisation, so the notification to the whole
    // organisation would miss them. They are notified directly by their ids.
    notifyPeople(service, body.userIds, { what: 'orgs' })
    await notifyOrgAndRecheckRights(service, params.org, { what: 'orgs' })
    const actorId = caller.user.id
    // Only former full members get the message, and not the caller. If the request removes Ann,
    // who has joined, Bob, who is pending, and the caller, only Ann is told. Ids that were never
    // in the organisation drop out here too.
    const removed = body.userIds.filter((id) => members.has(id) && id !== actorId)
    await sendNotifications(
      service,
      removed.map((userId) => ({ userId, kind: 'org_removed', actorId, text })),
    )
    return {}
  })

  serveRule('GET /orgs/:org/admin/seat-requests', ({ admin }, { query }, org) => ({
    requests: admin.seatRequests(org, query.state),
  }))
  serve('POST /orgs/:org/admin/seat-requests/:id', async (call) => ({
    request: await answerSeatRequest(service, call, call.params.org, call.params.id, call.body.approve),
  }))
  serveRule('GET /orgs/:org/admin/guest-requests', ({ admin }, _, org) => ({
    requests: admin.guestRequests(org),
  }))
  serve('POST /orgs/:org/admin/guest-requests/:id', async (call) => ({
    request: await answerGuestRequest(service, call, call.params.org, call.params.id, call.body.approve),
  }))
  serveRuleForMembers('GET /orgs/:org/admin/teams', ({ admin }, { query }, org) => {
    const wanted: TeamQuery = {
      ...pickTexts(query, 'text', 'workspaceId'),
      includeHidden: isTrueText(query.includeHidden),
      includeDeleted: isTrueText(query.includeDeleted),
    }
    return query.format ? admin.exportCsv(org, 'teams', wanted) : { teams: admin.teams(org, wanted) }
  })
  serveRule(
    'GET /orgs/:org/admin/activity',
    ({ admin }, { query }, org) => {
      const wanted = parseActivityQuery(query)
      return query.format ? admin.exportCsv(org, 'activity', wanted) : admin.activity(org, wanted)
    },
    async (org) => {
      // The list and the CSV export both read `org.activity`, so the latest events of the log are
      // put there before the rule runs.
      const events = await readLatestLogEvents(db, org)
      return (orgContext) => {
        orgContext.org.activity = events
      }
    },
  )

  serveRuleForMembers('GET /orgs/:org/admin/workspaces', ({ admin }, _, org) => ({
    workspaces: admin.workspaces(org),
  }))
  serveRule('POST /orgs/:org/admin/workspaces', ({ admin }, { body }, org) => ({
    workspace: admin.createWorkspace(org, body),
  }))
  serve('PATCH /orgs/:org/admin/workspaces/:id', async (call) => {
    const { params, body } = call
    const change = ({ admin }: OrganisationRules) => admin.updateWorkspace(params.id, body)
    // The two `undefined` values skip `add` and `store`. As with `serveRuleForMembers`, the role
    // `member` lets in people who are not admins, so `updateWorkspace` has to decide whether the
    // caller manages this workspace.
    const workspace = await runRules(call, true, change, undefined, undefined, 'member')
    // Members who were added to a workspace have also joined its default teams, so their applications reload the teams.
    if (body.members) await notifyOrgAndRecheckRights(service, params.org, { what: 'teams' })
    return { workspace }
  })
  serveRule('DELETE /orgs/:org/admin/workspaces/:id', ({ admin }, { params }) =>
    admin.deleteWorkspace(params.id),
  )
  serveRuleForMembers('GET /orgs/:org/admin/billing-groups', ({ admin }, _, org) => ({
    billingGroups: admin.billingGroups(org),
  }))
  serveRule('POST /orgs/:org/admin/billing-groups', ({ admin }, { body }, org) => ({
    billingGroup: admin.createBillingGroup(org, body),
  }))
  serveRuleForMembers('PATCH /orgs/:org/admin/billing-groups/:id', ({ admin }, { params, body }) => ({
    billingGroup: admin.updateBillingGroup(params.id, body),
  }))
  serveRule('DELETE /orgs/:org/admin/billing-groups/:id', ({ admin }, { params }) =>
    admin.deleteBillingGroup(params.id),
  )

  serveRule('GET /orgs/:org/admin/settings', ({ admin }, _, org) => ({ settings: admin.settings(org) }))
  serve('PATCH /orgs/:org/admin/settings', async (call) => {
    const { org } = call.params
    // `runRules` checks the role as well, but only after the next steps. Without this line, a
    // caller who is not an admin could get the refusal about Google and trigger the account query.
    await requireOrg(db, call.caller, org, 'admin')
    // The shared rules see only the organisation, not how the service is set up, so this check
    // belongs here. Storing `google` without a provider would require a log-in method that nobody
    // can use.
    if (call.body.authMethod === 'google' && service.provider === null)
      throw new Refusal('invalid', 'This service has no log-in with Google', { field: 'authMethod' })
    const add = await loadOutsideAccounts(org)
    const settings = await runRules(call, true, ({ admin }) => admin.updateSettings(org, call.body), add)
    // Runs after the new setting is stored, so that the rights are checked against the new value.
    // Each scope that `markRightsOfMembersChanged` returns is then rechecked by itself. Other
    // settings skip this work.
    if (call.body.externalContent)
      for (const scope of await markRightsOfMembersChanged(db, org)) recheckRights(service, scope)
    return { settings }
  })

  const loadUnassigned = async (org: string, { caller }: Pick<AdminCall, 'caller'>) => {
    const unassigned = await listUnassignedDraftsByOwner(service, caller, org)
    return (orgContext: OrgContext) => {
      orgContext.org.unassigned = unassigned
    }
  }
  serveRule(
    'GET /orgs/:org/admin/unassigned',
    ({ admin }, _, org) => ({ unassigned: admin.unassignedDrafts(org) }),
    loadUnassigned,
  )
  /**
   * Finds the drafts of removed people that a request selects: those of one owner, or single files. Also returns `add`,
   * which puts the drafts of all removed people into the state that the rules read.
   */
  async function selectUnassignedDrafts(
    call: AdminCall,
    { ownerId, fileKeys = [] }: { ownerId?: string; fileKeys?: string[] },
  ) {
    await requireOrg(db, call.caller, call.params.org, 'admin')
    const unassigned = await listUnassignedDraftsByOwner(service, call.caller, call.params.org)
    // A file is selected if either condition holds. Suppose Ann owns f1 and f2, and Bob owns f3:
    // `ownerId` of Ann selects f1 and f2, and `fileKeys` with f3 adds f3. If neither is given, the
    // result is empty. Keys that are not among the unassigned drafts are ignored here.
    const files = unassigned.flatMap(({ owner, files }) =>
      files.filter(({ key }) => owner.id === ownerId || fileKeys.includes(key)),
    )
    const add = (orgContext: OrgContext) => {
      orgContext.org.unassigned = unassigned
    }
    return { files, add }
  }
  serve('POST /orgs/:org/admin/unassigned/move', async (call) => {
    const { params, body, caller } = call
    const { files, add } = await selectUnassignedDrafts(call, body)
    // The files are moved before the rule records it, so a failed move leaves the organisation's
    // state unchanged. The rule still finds the drafts, because `add` supplies the list that was
    // read before the move.
    await moveUnassignedDrafts(service, caller, params.org, files, body.to)
    await runRules(call, true, ({ admin }) => admin.moveUnassigned(params.org, body), add)
    await notifyOrgAndRecheckRights(service, params.org, { what: 'teams' })
    return {}
  })
  serve('POST /orgs/:org/admin/unassigned/delete', async (call) => {
    const { params, body } = call
    const { files, add } = await selectUnassignedDrafts(call, body)
    // Uses the same order as the move: the files go first, and the rule then works on the list
    // from before the deletion.
    await deleteUnassignedDrafts(service, files)
    await runRules(call, true, ({ admin }) => admin.deleteUnassigned(params.org, body.fileKeys), add)
    return {}
  })

  serveRule('GET /orgs/:org/admin/plan-tokens', ({ admin }, _, org) => ({ tokens: admin.planTokens(org) }))
  /** Creates an access token and stores it in the same transaction as the organisation's list of tokens. */
  const createToken = <T extends { token: string; info: { id: string } }>(
    call: AdminCall,
    run: (rules: OrganisationRules) => T,
  ) =>
    runRules(call, true, run, undefined, (t, token) => storeTokenAndDeleteRevoked(t, call.params.org, token))
  // The response is the whole result of the rule, including `token` itself, while
  // `storeTokenAndDeleteRevoked` receives the same object inside the transaction.
  serve('POST /orgs/:org/admin/plan-tokens', (call) =>
    createToken(call, ({ admin }) => admin.createPlanToken(call.params.org, call.body)),
  )
  serveRule('DELETE /orgs/:org/admin/plan-tokens/:id', ({ admin }, { params }, org) =>
    admin.revokePlanToken(org, params.id),
  )

  // Whether log-in with Google exists depends on the service, not on the organisation, so it is
  // added to the result of the rule here.
  serveRule('GET /orgs/:org/admin/identity', ({ identity }, _, org) => ({
    ...identity.overview(org),
    google: service.provider !== null,
  }))
  serveRule(
    'PUT /orgs/:org/admin/identity/saml',
    ({ identity }, { body }, org) => ({ idp: identity.saveIdp(org, body as never) }),
    (_, { body }) => loadConnectionExtension(service, body),
  )
  serveRule('DELETE /orgs/:org/admin/identity/saml', ({ identity }, _, org) => identity.deleteIdp(org))
  // The request brings no new connection settings, so the loader works from the stored
  // organisation. The route for a single `:tenant` further down also passes the tenant, to pick
  // one of several connections.
  serveRule(
    'POST /orgs/:org/admin/identity/saml/refresh',
    ({ identity }, _, org) => ({ idp: identity.refreshIdpMetadata(org) }),
    (org) => reloadConnectionExtension(service, org),
  )
  serve('POST /orgs/:org/admin/identity/scim-token', (call) =>
    createToken(call, ({ identity }) => identity.generateScimToken(call.params.org)),
  )
  serveRule('DELETE /orgs/:org/admin/identity/scim-token', ({ identity }, _, org) =>
    identity.revokeScimToken(org),
  )
  serveRule('GET /orgs/:org/admin/identity/idps', ({ governance }, _, org) => ({
    idps: governance.idps(org),
  }))
  // `null` takes the place of a tenant because the path names no existing connection. The `PUT`
  // route below passes the tenant from its path to the same rule.
  serveRule(
    'POST /orgs/:org/admin/identity/idps',
    ({ governance }, { body }, org) => ({ idp: governance.saveIdp(org, null, body as never) }),
    (_, { body }) => loadConnectionExtension(service, body),
  )
  serveRule(
    'PUT /orgs/:org/admin/identity/idps/:tenant',
    ({ governance }, { params, body }, org) => ({
      idp: governance.saveIdp(org, params.tenant, body as never),
    }),
    (_, { body }) => loadConnectionExtension(service, body),
  )
  serveRule('DELETE /orgs/:org/admin/identity/idps/:tenant', ({ governance }, { params }, org) =>
    governance.removeIdp(org, params.tenant),
  )
  serveRule(
    'POST /orgs/:org/admin/identity/idps/:tenant/refresh',
    ({ governance }, { params }, org) => ({ idp: governance.refreshIdp(org, params.tenant) }),
    (org, { params }) => reloadConnectionExtension(service, org, params.tenant),
  )
  serve('POST /orgs/:org/admin/identity/idps/:tenant/scim-token', (call) =>
    createToken(call, ({ governance }) =>
      governance.generateIdpScimToken(call.params.org, call.params.tenant),
    ),
  )
  serveRule('DELETE /orgs/:org/admin/identity/idps/:tenant/scim-token', ({ governance }, { params }, org) =>
    governance.revokeIdpScimToken(org, params.tenant),
  )

  serveRule(
    'POST /orgs/:org/admin/domains',
    ({ identity }, { body }, org) => ({ domain: identity.addDomain(org, body.domain) }),
    async (org, { body }) => {
      // The rule sees only this organisation's state, so it cannot know by itself whether the
      // domain is taken elsewhere. The answer is looked up first and handed over as `taken`.
      const taken = await findTakenDomain(db, org, body.domain)
      return (orgContext) => {
        orgContext.org.identity.taken = taken
      }
    },
  )
  serveRule(
    'POST /orgs/:org/admin/domains/:name/verify',
    ({ identity }, { params }, org) => ({ domain: identity.verifyDomain(org, params.name) }),
    async (org, { params: { name } }) => {
      // Looked up again although adding the domain did so too, because the situation may have
      // changed between adding and verifying.
      const taken = await findTakenDomain(db, org, name)
      // Query DNS only for domains that the organisation has added.
      const { domains } = await readStatePart(db, org, 'identity')
      // The name in the path must equal the stored domain exactly. Otherwise the rule gets an
      // empty list of records.
      const isAdded = domains.some(({ domain }) => domain === name)
      const records = isAdded ? await service.outside.readTxtRecords(name) : []
      // The domain is not verified yet, so `loadOutsideAccounts` would leave it out. Passing it as
      // the additional domain makes its accounts available to the rule that verifies it.
      const addOutside = await loadOutsideAccounts(org, undefined, name)
      return (orgContext) => {
        addOutside(orgContext)
        // `dns` holds the records of this one domain under its name. `Object.assign` changes only
        // the two given fields, so the `outside` accounts set just before remain.
        Object.assign(orgContext.org.identity, { taken, dns: { [name]: records } })
      }
    },
  )
  serveRule('DELETE /orgs/:org/admin/domains/:name', ({ identity }, { params }, org) =>
    identity.removeDomain(org, params.name),
  )
  // `loadOutsideAccounts` is passed directly as the loader and therefore receives the request as
  // its second argument. That is why it has the unused `_call` parameter in front of
  // `additionalDomain`.
  serveRule(
    'GET /orgs/:org/admin/domains/:name/accounts',
    ({ identity }, { params }, org) => ({ people: identity.domainAccounts(org, params.name) }),
    loadOutsideAccounts,
  )
  serveRule('PUT /orgs/:org/admin/domains/:name/idp', ({ governance }, { params, body }, org) => {
    const domain = governance.mapDomain(org, params.name, body.tenantId)
    // JSON leaves out undefined fields, so a domain without a connection is reported with an
    // explicit `null`.
    return { domain, tenantId: domain.tenantId ?? null }
  })
  // Serves both the data region and the key management: `objects` goes to the identity part of the
  // state, `files` to the governance part. The returned function holds a snapshot, so callers have
  // to load again to see later changes.
  const loadStoredObjects = async (org: string) => {
    const { objects, files } = await readFileStorageStatus(db, org)
    return (orgContext: OrgContext) => {
      Object.assign(orgContext.org.identity, {
        objects,
        regionAvailable: service.settings.objectsEu !== null,
      })
      orgContext.org.governance.files = files
    }
  }
  serveRule(
    'GET /orgs/:org/admin/data-region',
    ({ identity }, _, org) => identity.dataRegion(org),
    loadStoredObjects,
  )
  serve('PUT /orgs/:org/admin/data-region', async (call) => {
    const { org } = call.params
    // The arguments of `runRules` are evaluated before its own role check, so without this line
    // the storage status would be read for any caller.
    await requireOrg(db, call.caller, org, 'admin')
    const set = ({ identity }: OrganisationRules) => identity.setDataRegion(org, call.body.region)
    // The place for new objects changes in the same transaction as the region setting, so the two
    // cannot disagree if one step fails.
    await runRules(call, true, set, await loadStoredObjects(org), (t) => updateNewObjectLocation(t, org))
    // Read the list of stored objects again. Objects that were in the new region before count as moved.
    return runRules(call, false, ({ identity }) => identity.dataRegion(org), await loadStoredObjects(org))
  })
  serve('POST /orgs/:org/admin/data-region/move', async (call) => {
    const { org } = call.params
    await requireOrg(db, call.caller, org, 'admin')
    const { objects } = await readFileStorageStatus(db, org)
    const { region } = await readStatePart(db, org, 'identity')
    const away = objects.filter((object) => object.region !== region)
    // Puts all files before all libraries and keeps the order within each kind. With library L1,
    // file F1 and file F2 outside the region, the order is F1, F2, L1.
    const inTurn = (['file', 'library'] as const).flatMap((kind) => away.filter((one) => one.kind === kind))
    // Loaded before the copying starts, so the rule still sees the next object in its old region
    // and can record the move.
    const add = await loadStoredObjects(org)
    // Copy the data first, so that the rule records only completed moves. Files with lost data are skipped.
    const lost = await relocateNextFile(service, org, inTurn, ({ kind }) => [kind])
    // Compares the kind as well as the key, so a lost file does not hide a library with the same
    // key.
    const isLost = (object: (typeof away)[number]) =>
      [...lost].some(({ key, kind }) => key === object.key && kind === object.kind)
    const status = await runRules(
      call,
      true,
      ({ identity }) => identity.moveNext(org),
      (orgContext) => {
        add(orgContext)
        // Takes the lost objects out of the state that the rule reads. If F1 is lost and F2 was
        // copied, `moveNext` must not see F1, or it could record F1 as moved instead of F2.
        const { identity } = orgContext.org
        identity.objects = identity.objects.filter((object) => !isLost(object))
      },
    )
    return { ...status, lost: lost.size }
  })

  serve('GET /orgs/:org/admin/governance', async (call) => {
    const { org } = call.params
    const overview = await runRules(call, false, ({ governance }) => governance.overview(org))
    // The counts are filled in after the rule. The result of this call is not used, so they reach
    // the response through the range objects passed in. The routes below rely on the same
    // behaviour.
    await setBlockedAccountCounts(service, org, overview.networkRanges)
    return overview
  })
  serve('PUT /orgs/:org/admin/governance', async (call) => {
    const { params, body } = call
    const overview = await runRules(call, true, ({ governance }) =>
      governance.setGovernancePlus(params.org, body.governancePlus),
    )
    // Comes after the transaction, so that the reload finds the stored change. It is not awaited,
    // so the response does not wait for it.
    networks.reloadEverywhere()
    await setBlockedAccountCounts(service, params.org, overview.networkRanges)
    return overview
  })
  serveRule('PUT /orgs/:org/admin/ip-allowlist', ({ governance }, { body }, org) =>
    governance.setIpAllowlist(org, body),
  )
  serve('POST /orgs/:org/admin/network-ranges', async (call) => {
    const { params, body } = call
    const range = await runRules(call, true, ({ governance }) =>
      governance.addNetworkRange(params.org, body.cidr),
    )
    await setBlockedAccountCounts(service, params.org, [range])
    return { range }
  })
  serve('PATCH /orgs/:org/admin/network-ranges/:id', async (call) => {
    const { params, body } = call
    const range = await runRules(call, true, ({ governance }) =>
      governance.setNetworkRange(params.org, params.id, body.state),
    )
    networks.reloadEverywhere()
    await setBlockedAccountCounts(service, params.org, [range])
    return { range }
  })
  serve('DELETE /orgs/:org/admin/network-ranges/:id', async (call) => {
    const { params } = call
    await runRules(call, true, ({ governance }) => governance.removeNetworkRange(params.org, params.id))
    networks.reloadEverywhere()
    return {}
  })
  serveRule('GET /orgs/:org/admin/policies', ({ governance }, _, org) => ({
    policies: governance.policies(org),
  }))
  serveRule('POST /orgs/:org/admin/policies', ({ governance }, { body }, org) => ({
    policy: governance.createPolicy(org, body),
  }))
  serveRule('PATCH /orgs/:org/admin/policies/:id', ({ governance }, { params, body }, org) => ({
    policy: governance.setPolicyEnabled(org, params.id, body.enabled),
  }))
  serveRule('PUT /orgs/:org/admin/guests/expiration', ({ governance }, { body }, org) =>
    governance.setGuestExpiration(org, body.userIds, body.expiresAt),
  )
  serveRule(
    'GET /orgs/:org/admin/key-management',
    ({ governance }, _, org) => governance.ekm(org),
    loadStoredObjects,
  )
  serve('PUT /orgs/:org/admin/key-management', async (call) => {
    const { org } = call.params
    await requireOrg(db, call.caller, org, 'admin')
    const enable = ({ governance }: OrganisationRules) => governance.enableEkm(org, call.body)
    // The encryption key is created in the same transaction that turns on key management. If
    // creating it fails, the setting is not stored either, so the organisation never has the
    // feature on without its key.
    return runRules(call, true, enable, await loadStoredObjects(org), (t) =>
      createOrgEncryptionKey(service, t, org),
    )
  })
  serve('POST /orgs/:org/admin/key-management/encrypt-next', async (call) => {
    const { org } = call.params
    await requireOrg(db, call.caller, org, 'admin')
    const { ekm } = await readStatePart(db, org, 'governance')
    // While key management is off, the list is empty, so nothing is copied or encrypted. The rule
    // still runs and decides on the answer.
    const open = ekm.enabled
      ? (await readFileStorageStatus(db, org)).files.filter(({ encrypted }) => !encrypted)
      : []
    const add = await loadStoredObjects(org)
    // Handles both the `file` and the `library` object of a file together, unlike the move to
    // another region, which takes one kind at a time.
    const lost = await relocateNextFile(service, org, open, () => ['file', 'library'])
    // The lost files come first in `open`, followed by the one that was copied. With two lost
    // files, `slice(0, 3)` covers both and the copied one; with none lost, it covers just the
    // first file. If every file was lost, `slice` stops at the end of the list.
    for (const { key } of open.slice(0, lost.size + 1)) await encryptStoredChanges(service, org, key)
    const keys = new Set([...lost].map(({ key }) => key))
    const state = await runRules(
      call,
      true,
      ({ governance }) => governance.encryptNext(org),
      (orgContext) => {
        add(orgContext)
        // As in the region move, lost files are hidden from the rule so that `encryptNext` does
        // not record one of them as encrypted. The key alone identifies an entry here, because the
        // list has one kind only.
        const { governance } = orgContext.org
        governance.files = governance.files.filter(({ key }) => !keys.has(key))
      },
    )
    return { ...state, lost: lost.size }
  })
  // Query values are text, so `limit` is converted after the spread and replaces the original:
  // `50` as text becomes the number 50. A missing or empty limit becomes `undefined`, which leaves
  // the choice to the rule.
  serveRule(
    'GET /orgs/:org/admin/developer-logs',
    ({ governance }, { query }, org) => ({
      meta: governance.developerLogs(org, { ...query, limit: query.limit ? Number(query.limit) : undefined }),
    }),
    async (org) => {
      const calls = await readApiRequestLog(db, org)
      return (orgContext) => {
        orgContext.org.governance.developerLogs = calls
      }
    },
  )

  /**
   * Finds accounts outside the organisation whose email addresses are at one of its verified domains. Returns a
   * function that puts these accounts into the state that the rules read.
   */
  async function loadOutsideAccounts(org: string, _call?: unknown, additionalDomain?: string) {
    // Unverified domains do not count, because the organisation has not yet shown that they are
    // its own. The additional domain is an exception, but it too must already be in the
    // organisation's list.
    const { domains } = await readStatePart(db, org, 'identity')
    const ours = new Set(
      domains.flatMap(({ domain, verified }) => (verified || domain === additionalDomain ? domain : [])),
    )
    const rows: { id: string; email: string; name: string; picture: string }[] = []
    for (const domain of ours)
      rows.push(
        ...(await db.all<(typeof rows)[number]>(
          `SELECT id, lower(email) AS email, name, picture FROM users
           WHERE confirmed_at IS NOT NULL AND lower(email) LIKE $1`,
          [`%@${domain}`],
        )),
      )
    return (orgContext: OrgContext) => {
      // Members are filtered out when the rule runs, not when the accounts are queried, so someone
      // who joined in between is no longer listed as outside. The comparison is exact, and the
      // addresses in `rows` are in lower case.
      const inside = new Set(orgContext.org.people.map(({ email }) => email))
      orgContext.org.identity.outside = rows
        .filter(({ email }) => !inside.has(email))
        .map(({ name, picture, ...row }) => ({
          ...row,
          name: name || null,
          picture: picture || null,
          role: 'member',
        }))
    }
  }
}

type Texts = Partial<Record<string, string>>
/**
 * Only these two spellings count as true. `TRUE`, `yes`, `0` and a missing parameter all give
 * false.
 */
const isTrueText = (text: string | undefined) => text === '1' || text === 'true'
/**
 * Leaves out missing and empty parameters: `?text=&workspaceId=w1` gives only `workspaceId`. The
 * rules then see no filter instead of a filter for empty text.
 */
const pickTexts = <Name extends string>(query: Texts, ...names: Name[]) =>
  Object.fromEntries(names.flatMap((name) => (query[name] ? [[name, query[name]]] : []))) as {
    [N in Name]?: string
  }
/**
 * Tests the text and not the number, so `0` is kept as the number 0. Text that is not a number
 * becomes `NaN`; it is not dropped.
 */
const pickNumbers = <Name extends string>(query: Texts, ...names: Name[]) =>
  Object.fromEntries(names.flatMap((name) => (query[name] ? [[name, Number(query[name])]] : []))) as {
    [N in Name]?: number
  }

const parsePeopleQuery = (query: Texts): PeopleQuery =>
  ({
    ...pickTexts(query, 'text', 'role', 'seat', 'workspaceId', 'billingGroupId'),
    ...pickNumbers(query, 'activeBefore'),
  }) as PeopleQuery
/**
 * `events` is a list separated by commas: `a,b` becomes two entries, without trimming spaces. If
 * it is missing or empty, the spread adds nothing and the field is absent.
 */
const parseActivityQuery = (query: Texts): ActivityQuery =>
  ({
    ...pickTexts(query, 'email', 'teamId', 'order', 'cursor'),
    ...pickNumbers(query, 'startTime', 'endTime', 'limit'),
    ...(query.events && { events: query.events.split(',') }),
  }) as ActivityQuery
