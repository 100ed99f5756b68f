/*
 * Answers an identity provider's requests about one organisation's users and groups. Both kinds of
 * resource share one set of handlers, which call the functions in `RESOURCES` through
 * `runInTransaction`. That function checks the token, applies the rate limit, opens the
 * transaction and, once it has committed, sends the notices which the operation collected in
 * `after`. Notices to the whole organisation go out at once or through a timer for each
 * organisation, depending on the change. Errors from any of these steps end in one handler, which
 * turns them into SCIM errors.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { recheckRights } from '../access/rights-changes.ts'
import { closeEndedSockets } from '../accounts/sessions.ts'
import { findAndTouchOrgToken, type OrgToken } from '../orgs/org-tokens.ts'
import { notifyOrgAndRecheckRights, notifyPeople, readOrgAsAdmin } from '../orgs/orgs.ts'
import { notFound, toRefusal } from '../refusal.ts'
import type { ScimContext } from '../scim/scim-context.ts'
import { deleteScimGroup, listScimGroups, readScimGroup, saveScimGroup } from '../scim/scim-groups.ts'
import {
  applyPatch,
  createListResponse,
  createScimFilter,
  parsePatchOperations,
  parseScimResource,
  RESOURCE_TYPES,
  SCHEMAS,
  ScimError,
  type ScimFields,
  SERVICE_PROVIDER_CONFIG,
  userNameOfFilter,
} from '../scim/scim-protocol.ts'
import { deleteScimUser, listAndLinkScimUsers, readScimUser, saveScimUser } from '../scim/scim-users.ts'
import type { Service } from '../service.ts'
import { INTERNAL_ERROR_MESSAGE, logInternalError } from './checked-routes.ts'
import { createMinuteRateLimiter } from './rate-limits.ts'

const SCIM_CONTENT_TYPE = 'application/scim+json'

/**
 * Delay before an organisation is notified that its members have changed, in ms. Identity providers send thousands of
 * changes in a row, which then cause only a few notifications.
 */
const NOTIFY_DELAY_MS = 1000

/**
 * The keys become part of the URL, and the route loop calls both rows alike, so the functions in a
 * column must accept the same arguments.
 */
const RESOURCES = {
  Users: { all: listAndLinkScimUsers, one: readScimUser, save: saveScimUser, drop: deleteScimUser },
  Groups: { all: listScimGroups, one: readScimGroup, save: saveScimGroup, drop: deleteScimGroup },
}

/**
 * Registers the routes on which an organisation's identity provider adds, changes and removes people and groups. They
 * follow SCIM 2.0, which defines its own format for errors.
 */
export function registerScimRoutes(app: FastifyInstance, service: Service) {
  const count = createMinuteRateLimiter()
  // Holds a timer for each organisation with a notice still to come. An entry lives from the first
  // change until its timer fires.
  const telling = new Map<string, NodeJS.Timeout>()
  app.addHook('onClose', async () => {
    for (const timer of telling.values()) clearTimeout(timer)
  })
  function notifyOrgLater(orgId: string) {
    // Later changes don't postpone the notice: changes at 0, 300 and 900 ms lead to one notice at
    // 1000 ms, and a change at 1100 ms starts a new timer.
    if (telling.has(orgId)) return
    const tell = () => {
      // Removed before the notice is sent, so a change made during the sending starts a new timer
      // and isn't missed.
      telling.delete(orgId)
      // Nobody awaits a timer's work, so a failure is caught here; otherwise it would be an
      // unhandled rejection.
      notifyOrgAndRecheckRights(service, orgId, { what: 'org' }).catch((error) =>
        service.settings.printLine(`A notice was lost: ${error.stack}`),
      )
    }
    telling.set(orgId, setTimeout(tell, NOTIFY_DELAY_MS))
  }

  // Fastify keeps the parser and error handler set on `scope` to the routes inside it, so the rest
  // of the app keeps its own.
  app.register(async (scope) => {
    scope.addContentTypeParser(SCIM_CONTENT_TYPE, { parseAs: 'string' }, (_, text, done) => {
      try {
        done(null, JSON.parse(text as string))
      } catch {
        done(new ScimError(400, 'That isn’t JSON', 'invalidSyntax'))
      }
    })
    // A `ScimError` is sent as it is, and a refusal keeps its status and message. Anything else is
    // logged and answered with 500 and a general message, so its details stay in the log.
    scope.setErrorHandler((error: Error, request, reply) => {
      const refusal = error instanceof ScimError ? null : toRefusal(error)
      if (!refusal && !(error instanceof ScimError)) logInternalError(service, request, error)
      const said =
        error instanceof ScimError
          ? error
          : new ScimError(refusal?.status ?? 500, refusal?.message ?? INTERNAL_ERROR_MESSAGE)
      if (refusal?.detail.retryAfter) reply.header('retry-after', refusal.detail.retryAfter)
      return reply.code(said.status).type(SCIM_CONTENT_TYPE).send(said.body)
    })

    async function requireScimToken(request: FastifyRequest): Promise<OrgToken> {
      const secret = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '')?.[1]
      const token = secret ? await findAndTouchOrgToken(service, secret) : null
      // A missing token, an unknown one and one of another tenant all get the same 401.
      if (!token || token.tenant !== (request.params as { tenant: string }).tenant)
        throw new ScimError(401, 'This token doesn’t work. An admin of the organization can make a new one.')
      return token
    }

    /** Runs an operation in one transaction. Notifies the affected people after the commit. */
    async function runInTransaction<T>(
      request: FastifyRequest,
      run: (work: ScimContext) => Promise<T>,
    ): Promise<T> {
      const { id, orgId, tenant } = await requireScimToken(request)
      if (service.faults.limits) await count('api', id)
      const from = { client: request.headers['user-agent'] ?? '', ip: clientIpOfRequest(service, request) }
      const base = `${service.origin}/scim/v2/${tenant}`
      // Declared outside the transaction because it is read after the commit. `run` fills the
      // lists through its context.
      let after: ScimContext['after'] = { sessions: [], gone: [], changed: [] }
      const answer = await service.db.tx(async (t) => {
        // After a conflict, the transaction is repeated and must start with empty lists.
        after = { sessions: [], gone: [], changed: [] }
        const org = await readOrgAsAdmin(t, orgId)
        if (!org) throw notFound()
        return run({ service, t, org, tenant: tenant!, from, base, after })
      })
      if (request.method === 'GET') return answer
      // Reached only after the commit: if the transaction fails, `tx` throws and nobody is told of
      // a change that didn't happen.
      closeEndedSockets(service, after.sessions)
      notifyPeople(service, after.gone, { what: 'orgs' })
      for (const id of after.changed) recheckRights(service, `user:${id}`)
      // Changed groups and removed users affect the rights of others, so all users in the organisation are notified
      // immediately.
      if (after.gone.length > 0 || request.routeOptions.url?.includes('/Groups'))
        await notifyOrgAndRecheckRights(service, orgId, { what: 'org' })
      else notifyOrgLater(orgId)
      return answer
    }

    type Sent = { tenant: string; id: string }
    const send = (reply: FastifyReply, answer: ScimFields, status = 200) =>
      reply.code(status).type(SCIM_CONTENT_TYPE).send(answer)

    for (const [name, { all, one, save, drop }] of Object.entries(RESOURCES)) {
      const path = `/scim/v2/:tenant/${name}`
      scope.get(path, async (request, reply) => {
        const query = request.query as { filter?: string; startIndex?: string; count?: string }
        const matches = query.filter ? createScimFilter(query.filter) : () => true
        const userName = query.filter && userNameOfFilter(query.filter)
        // The user name from the filter is only passed along to `all`. The complete filter still
        // runs on the result, before `createListResponse` gets the paging values, so pages are cut
        // from matches alone.
        const found = await runInTransaction(request, (at) => all(at, userName))
        return send(reply, createListResponse(found.filter(matches), query))
      })
      scope.post(path, async (request, reply) => {
        // Parsed before the transaction, so a repeated transaction doesn't parse the body again.
        const fields = parseScimResource(request.body)
        const made = await runInTransaction(request, (at) => save(at, fields))
        reply.header('location', (made.meta as { location: string }).location)
        return send(reply, made, 201)
      })
      scope.get(`${path}/:id`, async (request, reply) =>
        send(reply, await runInTransaction(request, (at) => one(at, (request.params as Sent).id))),
      )
      // Uses the same `save` as POST; the id as third argument tells it which resource is meant.
      scope.put(`${path}/:id`, async (request, reply) => {
        const fields = parseScimResource(request.body)
        return send(
          reply,
          await runInTransaction(request, (at) => save(at, fields, (request.params as Sent).id)),
        )
      })
      scope.patch(`${path}/:id`, async (request, reply) => {
        const { id } = request.params as Sent
        const operations = parsePatchOperations(request.body)
        return send(
          reply,
          await runInTransaction(request, async (at) => {
            // Reading, patching and saving share one transaction, so a repeat applies the
            // operations to freshly read fields. `schemas` and `meta` are left out of what is
            // patched and saved.
            const { schemas: _, meta: __, ...before } = await one(at, id)
            return save(at, applyPatch(before, operations), id)
          }),
        )
      })
      scope.delete(`${path}/:id`, async (request, reply) => {
        await runInTransaction(request, (at) => drop(at, (request.params as Sent).id))
        return reply.code(204).send()
      })
    }

    const about = {
      ServiceProviderConfig: SERVICE_PROVIDER_CONFIG,
      ResourceTypes: RESOURCE_TYPES,
      Schemas: SCHEMAS,
    }
    for (const [name, answer] of Object.entries(about))
      scope.get(`/scim/v2/:tenant/${name}`, async (request, reply) => {
        // These answers are constants, so they need a valid token but no transaction.
        await requireScimToken(request)
        return send(reply, Array.isArray(answer) ? createListResponse(answer, {}) : answer)
      })
  })
}

/**
 * Prefers the origin that `passing` knows for the raw request, and otherwise takes the address
 * Fastify reports.
 */
const clientIpOfRequest = (service: Service, request: FastifyRequest) =>
  service.passing.originOf(request.raw)?.ip ?? request.ip
