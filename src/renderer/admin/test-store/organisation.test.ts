/*
 * Runs the organisation's operations against a generated in-memory store and checks their rules.
 * Each test starts with a fresh store and a fixed clock, which it may move forward to let time
 * pass. Changes go through the asynchronous store, while results are often read from the live
 * state behind it. A rejected call is checked by its error code and message, and often also by
 * what it left unchanged.
 */
import { beforeEach, expect, test } from 'vitest'
import type { StoreErrorCode } from '../../../shared/store/errors.ts'
import { createTestStore } from './index.ts'

const DAY = 86_400_000
const ORG = 'org-studio'
/**
 * Read by the store through a closure, so assigning to it changes the time for the next operation.
 */
let clock = 0
let made: ReturnType<typeof createTestStore>
/**
 * Can be called again within a test to get a store with other options. These are spread last, so
 * they override the larger plan and the automatic DNS records.
 */
const start = (options = {}) => {
  clock = Date.UTC(2026, 0, 20)
  made = createTestStore({ now: () => clock, governancePlus: true, autoDns: true, ...options })
  // Empties the log in place, so that tests see only the events they cause and not the seeded
  // ones.
  made.state.activity.length = 0
}
beforeEach(() => start())

/**
 * A function, because `made` is replaced by each `start`. Operations taken from an earlier store
 * keep working on the old one.
 */
const store = () => made.store
/**
 * The log has its newest entry first. Reversing the mapped copy gives the order in which things
 * happened and leaves the log itself alone.
 */
const events = () => made.state.activity.map(({ action }) => action.type).reverse()
/**
 * The result has to be awaited, or a failed expectation is missed. A message given as a string may
 * match anywhere in the error text.
 */
const refused = (write: Promise<unknown>, code: StoreErrorCode, message: string | RegExp) =>
  expect(write).rejects.toMatchObject({ code, message: expect.stringMatching(message) })
/**
 * Finds the live record, so it shows later changes, and gives undefined once the person is
 * removed.
 */
const person = (id: string) => made.state.people.find((one) => one.id === id)

test('people are added by email address, either all of them or none', async () => {
  const { admin } = store()
  const add = (...emails: string[]) => admin.addPeople(ORG, { emails, role: 'guest' })
  const before = made.state.people.length
  // The first address is fine, so adding people one at a time would have left it behind. The
  // unchanged count below shows that it doesn't.
  await refused(add('new@x.test', 'no dot@here'), 'invalid', /^"no dot@here" isn't an email address$/)
  // Addresses are compared without regard to case.
  await refused(add('new@x.test', 'DENIZ.AYDIN@studio.test'), 'conflict', 'already in the organization')
  expect(made.state.people).toHaveLength(before)
  await admin.updateSettings(ORG, { guestExpiryDays: 30 })
  // Both spellings become the same address once spaces and case are evened out, so a single
  // invitation results.
  const added = await add(' New@X.test', 'new@x.test')
  expect(added).toMatchObject([
    { email: 'new@x.test', pending: true, seat: 'view', guestExpiresAt: clock + 30 * DAY },
  ])
})

test('a seat is free again once its guest’s access has ended', async () => {
  const { admin, governance } = store()
  // Adds up the seats of every type, so the test doesn't depend on which type the guest has.
  const seats = async () => Object.values((await admin.dashboard(ORG)).seats).reduce((sum, n) => sum + n, 0)
  const before = await seats()
  // An accepted guest is needed here, so those still pending are skipped.
  const guest = made.state.people.find(({ role, pending }) => role === 'guest' && !pending)
  await governance.setGuestExpiration(ORG, [guest?.id ?? ''], clock + DAY)
  expect(await seats()).toBe(before)
  // Nothing but the clock changes between the two counts: the expired guest drops out when the
  // dashboard is worked out.
  clock += 2 * DAY
  expect(await seats()).toBe(before - 1)
})

test('an organisation always keeps an admin who has accepted the invitation', async () => {
  const { admin } = store()
  // Leaves u1 as the last admin who has accepted.
  await admin.updatePeople(ORG, { userIds: ['u4'], role: 'member' })
  await admin.addPeople(ORG, { emails: ['later@x.test'], role: 'admin' })
  // an invited admin doesn't count, because they may never accept
  const last = admin.updatePeople(ORG, { userIds: ['u2', 'u1'], role: 'guest' })
  await refused(last, 'invalid', 'needs at least one admin')
  // u2 comes first in the list and would be a guest by now if the change had been applied person
  // by person.
  expect(person('u2')?.role).toBe('member')
  // u1 is the signed-in user. Their presence in the list stops the whole removal, so u2 stays as
  // well.
  await refused(admin.removePeople(ORG, ['u2', 'u1']), 'invalid', "can't remove yourself")
  expect(person('u2')).toBeDefined()
})

test('drafts of removed members stay in the organisation', async () => {
  const { admin } = store()
  await admin.removePeople(ORG, ['u2', 'u11', 'u17'])
  const left = await admin.unassignedDrafts(ORG)
  // Three people were removed, but only u2 had drafts to leave behind.
  expect(left.map(({ owner }) => owner.id)).toEqual(['u2'])
  const key = left[0]?.files[0]?.key ?? ''
  await admin.moveUnassigned(ORG, { fileKeys: [key], to: { teamId: 't1' } })
  // The moved file was the only one left, so its owner disappears from the list too.
  expect(await admin.unassignedDrafts(ORG)).toEqual([])
  expect(made.state.activity[0]).toMatchObject({
    action: { type: 'fig_file_move' },
    context: { team_id: 't1' },
  })
})

test('a request can be approved or denied only once', async () => {
  const { admin } = store()
  await admin.answerSeatRequest(ORG, 'sr1', true)
  expect(person('u6')?.seat).toBe('full')
  // Even the opposite answer is refused once the request is closed.
  await refused(admin.answerSeatRequest(ORG, 'sr1', false), 'conflict', 'already answered')
  // The person is invited directly first, so approving the request afterwards must not add them a
  // second time.
  await admin.addPeople(ORG, { emails: ['kai@harbor.test'], role: 'guest' })
  const count = made.state.people.length
  await admin.answerGuestRequest(ORG, 'gr3', true)
  expect(made.state.people).toHaveLength(count)
  // The answered request has left the list, and the other two are still open.
  expect((await admin.guestRequests(ORG)).map(({ id }) => id)).toEqual(['gr1', 'gr2'])
})

test('if one part of a change is rejected, the workspace stays as it was', async () => {
  const { admin } = store()
  // Both fields are valid in themselves. They are sent with one invalid field each time, to show
  // that nothing is applied in part.
  const patch = { name: 'Other', hidden: true }
  await refused(
    admin.updateWorkspace('ws-eng', { ...patch, adminIds: [] }),
    'invalid',
    'at least one workspace admin',
  )
  // 31 days are 744 hours, so 745 is the first value over the limit.
  const never = { ...patch, sharing: { linkExpiryMaxHours: 745 } }
  await refused(admin.updateWorkspace('ws-eng', never), 'invalid', '1 hour to 31 days')
  expect(made.state.workspaces.find(({ id }) => id === 'ws-eng')).toMatchObject({
    name: 'Engineering',
    hidden: false,
  })
  // Rejected changes leave no trace in the log either.
  expect(events()).toEqual([])
  // A valid change to the same workspace still goes through and is logged once.
  await admin.updateWorkspace('ws-eng', { sharing: { fileExporting: 'guests_blocked' } })
  expect(events()).toEqual(['workspace_file_export_controls_setting_change'])
})

test('spreadsheets don’t run exported names that look like formulas', async () => {
  const { admin } = store()
  // Written straight into the state, so the name reaches the export exactly as given.
  Object.assign(person('u2') ?? {}, { name: '=HYPERLINK("http://x.test","Maya")' })
  const text = await admin.exportCsv(ORG, 'people', { text: 'hyperlink' })
  expect(text.split('\r\n')[1]).toMatch(/^"'=HYPERLINK\(""http:\/\/x\.test"",""Maya""\)",maya\./)
  // The cast gets a wrong name past the type check, so the check at run time is what gets tested.
  await refused(admin.exportCsv(ORG, 'secrets' as 'people'), 'invalid', "can't export secrets")
})

test('related settings that are changed together are logged as one event', async () => {
  const { admin } = store()
  await admin.updateSettings(ORG, {
    pluginApproval: 'all',
    pluginRequests: false,
    seatApproval: { dev: 'automatic' },
  })
  // Matching against an array also compares its length, so this proves there is exactly one event.
  expect(made.state.activity).toMatchObject([
    {
      action: {
        type: 'plugin_approvelist_disable',
        details: { settings: ['pluginApproval', 'pluginRequests'] },
      },
    },
  ])
  // The patch named only `dev`. The other two seat types keep their values, so nested settings are
  // merged and not replaced.
  expect(made.state.settings.seatApproval).toEqual({ full: 'admin', dev: 'automatic', collab: 'automatic' })
  // From here `store()` must be called again, because `admin` still belongs to the first store.
  start({ governancePlus: false })
  await refused(
    store().admin.updateSettings(ORG, { fileExporting: 'guests_blocked' }),
    'forbidden',
    /^Requires/,
  )
  // One hour below the minimum of the smaller plan.
  await refused(store().admin.updateSettings(ORG, { idleSessionTimeoutHours: 11 }), 'invalid', '12 hours')
})

/**
 * Just enough metadata for the connection to be read, with the binding left open so that a test
 * can choose an unsupported one.
 */
const XML = (binding: string) =>
  `<EntityDescriptor entityID="https://idp.test/a"><X509Certificate/>
   <SingleSignOnService Location="https://idp.test/sso" Binding="urn:oasis:names:tc:SAML:2.0:bindings:${binding}"/>`

test('SAML can be required only after a successful test log-in', async () => {
  const { identity, admin } = store()
  const save = (metadataXml: string) => identity.saveIdp(ORG, { provider: 'okta', metadataXml })
  // Metadata that offers only the POST binding is refused, because log-in needs the redirect one.
  await refused(save(XML('HTTP-POST')), 'invalid', 'HTTP-Redirect')
  // The rest of the metadata is acceptable, so the document type alone causes the refusal.
  await refused(save(`<!doctype x>${XML('HTTP-Redirect')}`), 'invalid', 'DOCTYPE')
  const idp = await save(XML('HTTP-Redirect'))
  expect(idp).toMatchObject({ tenantId: expect.stringMatching(/^\d{18}$/), ssoUrl: 'https://idp.test/sso' })
  // Saving the connection isn't enough. The same call succeeds below once `testSso` has marked the
  // provider as tested.
  await refused(admin.updateSettings(ORG, { authMethod: 'saml' }), 'invalid', 'Test SAML SSO first')
  await made.testSso(idp.tenantId)
  await admin.updateSettings(ORG, { authMethod: 'saml' })
  // While SAML is required, deleting its provider would leave members without a way to log in.
  await refused(identity.deleteIdp(ORG), 'conflict', 'Change the authentication method first')
  // a changed connection has to be tested again
  expect((await save(XML('HTTP-Redirect'))).testedAt).toBeNull()
})

test('domain capture needs verified domains, and adds their accounts as members', async () => {
  const { identity, admin } = store()
  // A pasted web address is reduced to its domain before it is compared with the existing ones.
  await refused(identity.addDomain(ORG, 'HTTPS://STUDIO.TEST/'), 'conflict', 'already added')
  await identity.addDomain(ORG, 'new.test')
  // The automatic DNS record exists by now, but the domain counts as unverified until
  // `verifyDomain` has succeeded.
  await refused(admin.updateSettings(ORG, { domainCapture: true }), 'conflict', 'Verify every domain')
  // Replaces the automatic record, so the lookup finds something that doesn't match. The error
  // reports what was found.
  made.state.identity.dns['new.test'] = ['other']
  await expect(identity.verifyDomain(ORG, 'new.test')).rejects.toMatchObject({
    detail: { code: 'domain_unverified', found: ['other'] },
  })
  // With the unverified domain gone, every remaining one is verified and capture is allowed.
  await identity.removeDomain(ORG, 'new.test')
  await admin.updateSettings(ORG, { domainCapture: true })
  // x1 and x2 began as accounts outside the organisation. Capture finds them by their address at
  // studio.test.
  expect([person('x1')?.role, person('x2')?.seat]).toEqual(['member', 'view'])
  // The signed-in admin's own address is at this domain.
  await refused(identity.removeDomain(ORG, 'studio.test'), 'conflict', 'your own email')
})

test('when the first identity provider is removed, the second replaces it and keeps its token', async () => {
  const { governance, identity } = store()
  // Passing null instead of a tenant id adds another provider.
  const add = (host: string) =>
    governance.saveIdp(ORG, null, { provider: 'okta', metadataUrl: `https://${host}/metadata` })
  const first = await add('a.test')
  const second = await add('b.test')
  const { info } = await governance.generateIdpScimToken(ORG, second.tenantId)
  // Maps the domain to the provider that is about to be removed, so that the cleanup can be
  // checked at the end.
  await governance.mapDomain(ORG, 'studio.test', first.tenantId)
  await governance.removeIdp(ORG, first.tenantId)
  const overview = await identity.overview(ORG)
  expect(overview.idp?.tenantId).toBe(second.tenantId)
  // The token was created for the second provider, and must still be the same one after the move
  // into first place.
  expect(overview.scim?.token?.id).toBe(info.id)
  expect(made.state.governance.domainIdp).toEqual({})
})

test('a network range can be enforced only after a day of testing', async () => {
  const { governance } = store()
  // A /8 covers too many addresses. The limit named in the error is /16.
  await refused(governance.addNetworkRange(ORG, '10.0.0.0/8'), 'invalid', '/16')
  const { id } = await governance.addNetworkRange(ORG, '10.1.2.3/16')
  const addedAt = clock
  const enforce = () => governance.setNetworkRange(ORG, id, 'enforced')
  // One hour short of a full day.
  clock += 23 * 3_600_000
  // The error says when enforcing becomes possible, counted from when the range was added.
  await expect(enforce()).rejects.toMatchObject({ detail: { enforceableAt: addedAt + DAY } })
  // Exactly one day is enough, so the limit itself is included.
  clock = addedAt + DAY
  await enforce()
  await governance.removeNetworkRange(ORG, id)
  // Adding, enforcing and removing the range give two events of this type in all.
  expect(events().filter((type) => type === 'ip_restriction_change')).toHaveLength(2)
})

test('turning off the larger plan rounds the timeout, and fails if key management is on', async () => {
  const { governance, admin } = store()
  // Half hours are possible only with the larger plan, so the value has to change when the plan is
  // turned off.
  await admin.updateSettings(ORG, { idleSessionTimeoutHours: 30.5 })
  await governance.setGovernancePlus(ORG, false)
  expect(made.state.settings.idleSessionTimeoutHours).toBe(31)
  // Refused even though the list is off and empty: the plan is checked whatever the content.
  await refused(governance.setIpAllowlist(ORG, { enabled: false, ranges: [] }), 'forbidden', /^Requires/)
  await governance.setGovernancePlus(ORG, true)
  await governance.enableEkm(ORG, { source: 'managed' })
  // Encryption with managed keys depends on the plan, so the plan can't be dropped while it is on.
  await refused(governance.setGovernancePlus(ORG, false), 'conflict', "can't be turned off")
})

test('the developer log can be filtered and read page by page', async () => {
  const { governance } = store()
  // The limit of 100 exceeds the 80 generated entries, so a count is never cut off by paging.
  const count = async (query: object) =>
    (await governance.developerLogs(ORG, { limit: 100, ...query })).items.length
  // The seeded entries lie about nine hours apart: 0, 9 and 18 hours ago fall within the day, and
  // the next is 27 hours old.
  expect(await count({ date_range: 'LAST_24H' })).toBe(3)
  // Entry 18 is 162 hours and 4 minutes old and entry 19 more than 171 hours, so 19 entries fit
  // into 168 hours.
  expect(await count({ date_range: 'LAST_7D' })).toBe(19)
  // Every fourth entry has a plan token, which makes 20 of 80. Four of those (4, 24, 44 and 64)
  // are MCP calls with a personal token instead, so 16 remain.
  expect(await count({ token_type: 'PLAN_ACCESS_TOKEN' })).toBe(16)
  // Plan tokens have no user, so no email filter can match them.
  expect(await count({ token_type: 'plan_access_token', user_email: 'd' })).toBe(0)
  // The 80 entries split into a page of 50 and one of 30, and the cursor of the first leads to the
  // second.
  const page = await governance.developerLogs(ORG, { limit: 50 })
  const rest = await governance.developerLogs(ORG, { limit: 50, cursor: page.cursor ?? '' })
  expect([page.has_more, rest.has_more, rest.items.length]).toEqual([true, false, 30])
})

test('everybody can open a library that is on by default for everybody', async () => {
  const { orgLibraries } = store()
  // The library key comes last with a default, so most calls only give a scope and a change.
  const update = (scope: { type: 'org' | 'workspace'; id: string }, change: object, key = 'lib_mobile') =>
    orgLibraries.updateSettings(ORG, key, { scope, ...change })
  const whole = { type: 'org', id: ORG } as const
  const design = { type: 'workspace', id: 'ws-design' } as const
  // Turning the library on by default for the whole organisation also widens its own scope, which
  // is why two events are logged, the access change first.
  expect((await update(whole, { defaults: { design: true } })).scope).toBe('org')
  expect(events()).toEqual(['fig_file_link_access_change', 'org_library_setting_change'])
  const mode = (collectionKey: string, modeId: string | null) => ({
    defaultModes: [{ collectionKey, modeId }],
  })
  // A default mode makes sense only when there is a choice, so a collection without a second mode
  // is refused.
  await refused(update(design, mode('c-space', '2:10'), 'lib_core01'), 'invalid', 'two or more modes')
  // A null mode clears the workspace's default for that collection, and no empty entry stays
  // behind.
  const info = await update(design, mode('c-colors', null), 'lib_core01')
  expect(info.settings.find(({ scope }) => scope.type === 'workspace')?.defaultModes).toEqual([])
})

test('responses are copies, so later changes don’t affect them', async () => {
  const { admin } = store()
  const before = await admin.settings(ORG)
  await admin.updateSettings(ORG, { cursorChat: false })
  // Without the copy, `before` would be the live settings object and would show false here.
  expect(before.cursorChat).toBe(true)
})
