/*
 * Sends one request per account or page route to a test service as six kinds of user and compares
 * the statuses with a table, then checks what a file's link page and embed page reveal. One
 * service, started before the tests, is shared by both of them. The table is built while the
 * module loads, before that service exists, so its requests are functions that run only when their
 * route's turn comes. The table's order matters too, because the requests act on the same accounts
 * one after another.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { accountRoutes } from '../../src/shared/cloud/account-routes.ts'
import type { pageRoutes } from '../../src/shared/cloud/page-routes.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { type Person, startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/**
 * The request is a function because `cloud` is still unset when the table is built. It may be
 * async, as for the pages that first need a file. The second part holds six statuses separated by
 * spaces, in the order of users given at the table.
 */
type Row<R extends RouteName> = [sent: () => TestRequest<R> | Promise<TestRequest<R>>, everybody: string]

const query = { port: '4321', state: 's', challenge: 'c'.repeat(43) }
/**
 * Gives the same form as a handwritten row, so `everybody(404)` is '404 404 404 404 404 404'.
 */
const everybody = (status: number) => Array(6).fill(status).join(' ')
/**
 * Call this only inside a request function, because `cloud.people` can't be read before
 * `beforeAll` has run.
 */
const id = (who: Person) => cloud.people[who].id
const nothing = () => ({})

/**
 * All routes about accounts, and all pages. Each has a request and the expected status for the owner, editor, viewer,
 * stranger, guest and suspended user. The type requires an entry for every new route.
 */
const rows: { [R in keyof typeof accountRoutes | keyof typeof pageRoutes]: Row<R> } = {
  'GET /auth/login': [() => ({ query }), everybody(200)],
  'POST /auth/password': [() => ({ query, body: { email: 'a@example.com', password: 'x' } }), everybody(403)],
  'POST /auth/sign-up': [
    () => ({ query, body: { email: 'owner@example.com', password: 'long enough', name: 'A' } }),
    everybody(403),
  ],
  'POST /auth/second': [() => ({ query, body: { pending: 'x', code: '123456' } }), everybody(400)],
  'POST /auth/forgot': [() => ({ query, body: { email: 'nobody@example.com' } }), everybody(200)],
  'GET /auth/reset': [() => ({ query: { code: 'x' } }), everybody(400)],
  'POST /auth/reset': [() => ({ body: { code: 'x', password: 'long enough' } }), everybody(400)],
  'GET /auth/confirm': [() => ({ query: { code: 'x' } }), everybody(400)],
  'POST /auth/confirm': [() => ({ body: { code: 'x', password: 'long enough' } }), everybody(400)],
  'POST /auth/sso': [() => ({ query, body: { email: 'ada@nowhere.test' } }), everybody(403)],
  'GET /saml/:tenant': [() => ({ params: { tenant: '1' } }), everybody(404)],
  'GET /saml/:tenant/start': [() => ({ params: { tenant: '1' } }), everybody(404)],
  'POST /saml/:tenant/consume': [
    () => ({ params: { tenant: '1' }, body: { SAMLResponse: 'PHhtbC8+' } }),
    everybody(404),
  ],
  'GET /auth/oidc': [() => ({ query: { state: 'x', code: 'x' } }), everybody(400)],
  'POST /auth/token': [() => ({ body: { code: 'x', verifier: 'x' } }), everybody(400)],
  'POST /auth/guest': [nothing, everybody(200)],
  'POST /accounts/deleted': [() => ({ body: { ids: [id('owner')] } }), everybody(200)],

  'POST /devices': [() => ({ body: { installationId: 'a-computer-of-mine' } }), '200 200 200 200 401 403'],
  'GET /me': [nothing, '200 200 200 200 200 403'],
  'DELETE /me': [() => ({ body: { confirm: 'else@example.com' } }), '400 400 400 400 401 403'],
  'GET /me/profile': [nothing, '200 200 200 200 401 403'],
  'PATCH /me/profile': [() => ({ body: { role: 'Design' } }), '200 200 200 200 401 403'],
  'GET /me/sessions': [nothing, '200 200 200 200 401 403'],
  'DELETE /me/sessions/:id': [() => ({ params: { id: 'somebodys' } }), '404 404 404 404 401 403'],
  'POST /me/sessions/active': [nothing, '200 200 200 200 401 403'],
  'GET /me/tokens': [nothing, '200 200 200 200 401 403'],
  'POST /me/tokens': [
    () => ({ body: { description: 'For charts', scopes: ['files:read'], expiresInDays: 7 } }),
    '200 200 200 200 401 403',
  ],
  'DELETE /me/tokens/:id': [() => ({ params: { id: 'somebodys' } }), '404 404 404 404 401 403'],
  'GET /me/two-factor': [nothing, '200 200 200 200 401 403'],
  'POST /me/two-factor/setup': [nothing, '200 200 200 200 401 403'],
  'POST /me/two-factor/enable': [() => ({ body: { code: 'not one' } }), '400 400 400 400 401 403'],
  'POST /me/two-factor/recovery-codes': [() => ({ body: { code: '123456' } }), '400 400 400 400 401 403'],
  'DELETE /me/two-factor': [() => ({ body: { code: '123456' } }), '400 400 400 400 401 403'],
  'GET /me/usage': [nothing, '200 200 200 200 401 403'],
  'GET /operator/accounts': [nothing, '403 403 403 403 401 403'],
  'GET /operator/settings': [nothing, '403 403 403 403 401 403'],
  'PATCH /operator/settings': [() => ({ body: { signupMode: 'open' } }), '403 403 403 403 401 403'],
  'GET /operator/spend-guard': [nothing, '403 403 403 403 401 403'],
  'PATCH /operator/spend-guard': [
    () => ({ body: { metric: 'server_storage_bytes', limit: null } }),
    '403 403 403 403 401 403',
  ],
  'POST /operator/spend-guard/check': [nothing, '403 403 403 403 401 403'],
  'POST /operator/accounts/:id/quota': [
    () => ({ params: { id: id('owner') }, body: { kind: 'previews', limit: 1 } }),
    '403 403 403 403 401 403',
  ],
  'POST /operator/accounts/:id/suspend': [() => ({ params: { id: id('owner') } }), '403 403 403 403 401 403'],
  'POST /operator/accounts/:id/unsuspend': [
    () => ({ params: { id: id('suspended') } }),
    '403 403 403 403 401 403',
  ],

  'GET /': [nothing, everybody(200)],
  'GET /health': [nothing, everybody(200)],
  'GET /f/:key': [async () => ({ params: { key: await cloud.addFile() } }), everybody(200)],
  'GET /embed/:key': [async () => ({ params: { key: await cloud.addFile() } }), everybody(404)],

  // Must be the last request, because it ends the sessions of all test users.
  'DELETE /me/sessions/current': [nothing, '200 200 200 200 200 403'],
}

it('gives each kind of user access to their own account routes only', async () => {
  // Builds the request once per route and sends that same request for all six users, so a route
  // that needs a file gets one file, not six. The cast ties the row to its own route, which
  // TypeScript can't infer from the lookup.
  const ask = async <R extends keyof typeof rows>(route: R) => {
    const sent = await (rows[route] as Row<R>)[0]()
    return (await cloud.statusForEveryUser(route, sent)).join(' ')
  }
  // The routes run one at a time, in the order in which the table lists them, because
  // `Object.keys` keeps the insertion order of such keys. This is what puts the request that ends
  // the sessions last. The route is passed to `expect` as the message, so a failure names it.
  for (const route of Object.keys(rows) as (keyof typeof rows)[])
    expect(await ask(route), route).toBe(rows[route][1])
})

it('shows a file’s name on its link page only if the link gives access, and embeds only viewable files', async () => {
  // Adds a file with the given columns, loads both pages without a login, and sums up each as its
  // status, followed by ' named' if the file's name is in the page.
  const ask = async (columns: Record<string, string | number>) => {
    // The angle brackets make the name a test of escaping as well, since only the form with &lt;
    // and &gt; counts as named further down.
    const key = await cloud.addFile({ name: 'Secret <plan>', ...columns })
    const [link, embed] = [
      await cloud.call(null, 'GET /f/:key', { params: { key }, query: { 'node-id': '1-2', m: 'x"y' } }),
      await cloud.call(null, 'GET /embed/:key', { params: { key } }),
    ]
    // The pattern covers the whole quoted address, from the opening to the closing quote. The
    // query's `node-id` must therefore be passed on, while `m`, with its quote character, must not
    // appear in it. The part after 127 is flexible because the server's address is only known at
    // run time.
    if (link.status === 200)
      expect(link.text).toMatch(
        new RegExp(`"quorix://open\\?key=${key}&amp;server=http%3A%2F%2F127[\\w.%]+&amp;node-id=1-2"`),
      )
    // Both headers are checked before the statuses are compared, so they are required on the 404
    // and 410 answers too. No other site may frame the link page, but any site may frame the embed
    // page.
    expect(link.headers.get('content-security-policy')).toContain("frame-ancestors 'none'")
    expect(embed.headers.get('content-security-policy')).toContain('frame-ancestors *')
    return [link, embed].map(
      ({ status, text }) => `${status}${text.includes('Secret &lt;plan&gt;') ? ' named' : ''}`,
    )
  }
  expect(await ask({ link_access: 'viewer' })).toEqual(['200 named', '200 named'])
  // Without link access, the link page still answers 200 but leaves out the name. The embed page
  // answers 404.
  expect(await ask({})).toEqual(['200', '404'])
  // A password cancels what `link_access` alone would give: the name disappears and the embed page
  // is refused.
  expect(await ask({ link_access: 'viewer', link_password: 'x' })).toEqual(['200', '404'])
  // Access to the prototype alone is enough for the name, but not for embedding.
  expect(await ask({ proto_link_access: 'viewer' })).toEqual(['200 named', '404'])
  // A file in the trash keeps its name on the link page, whereas a deleted one answers 410 without
  // it. Neither can be embedded.
  expect(await ask({ link_access: 'viewer', trashed_at: 1 })).toEqual(['200 named', '404'])
  expect(await ask({ link_access: 'viewer', deleted_at: 1 })).toEqual(['410', '404'])
})
