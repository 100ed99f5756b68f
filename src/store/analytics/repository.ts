/*
 * Turns requests from pages into calls to the cloud service, and passes recorded events to the
 * local queue. Ids, types and ranges are checked before a request is made, since pages may pass
 * values of any kind. The methods are all async, so a failed check rejects the returned promise
 * instead of throwing at the caller.
 */
import { isAssetType, RANGES, type Range } from '../../shared/library-usage/usage.ts'
import type { AnalyticsRepository, FiguresQuery } from '../../shared/store/index.ts'
import type { CloudClient } from '../cloud/client.ts'
import { invalidInputError } from '../workspace/rules.ts'
import type { LibraryUsageQueue } from './queue.ts'

/**
 * Slashes and dots don't match, so a checked value stays a single path segment and can't become
 * `..`.
 */
const SEGMENT = /^[\w-]{1,64}$/
const MAX_SEARCH_LENGTH = 256

/** Checks an id that becomes part of a URL. `what` names the id in the error message. */
function checkUrlSegment(value: unknown, what: string): string {
  if (typeof value !== 'string' || !SEGMENT.test(value)) throw invalidInputError(`bad ${what}`)
  return value
}

function parseTypeAndRange({ type, range }: Partial<FiguresQuery> = {}) {
  if (!isAssetType(type)) throw invalidInputError('bad type')
  // The range may be a number or its text, because it is converted for this check and sent as text
  // either way.
  if (!RANGES.includes(Number(range) as Range)) throw invalidInputError('bad range')
  return { type, range: String(range) }
}

/** Creates the interface through which pages use the analytics of libraries. */
export function createAnalyticsRepository(
  client: Pick<CloudClient, 'call' | 'bytes'>,
  queue: Pick<LibraryUsageQueue, 'record'>,
): AnalyticsRepository {
  const library = (key: unknown) => ({ key: checkUrlSegment(key, 'library key') })
  return {
    // Resolves as soon as the queue has the events in memory. Saving and sending happen later, and
    // invalid events are dropped without an error.
    async record(events) {
      queue.record(events)
    },
    async orgOverview(orgId, { workspaceId, text } = {}) {
      // Trims before cutting, so that leading spaces don't use up the limit. Text of spaces alone
      // becomes empty and is left out of the query.
      const search = typeof text === 'string' ? text.trim().slice(0, MAX_SEARCH_LENGTH) : ''
      return client.call('GET /orgs/:org/libraries/analytics', {
        params: { org: checkUrlSegment(orgId, 'org id') },
        query: {
          ...(workspaceId && { workspace: checkUrlSegment(workspaceId, 'workspace id') }),
          ...(search && { text: search }),
        },
      })
    },
    overview: async (key) => client.call('GET /libraries/:key/analytics/overview', { params: library(key) }),
    async actions(key, query) {
      const { compareWith } = query ?? {}
      return client.call('GET /libraries/:key/analytics/actions', {
        params: library(key),
        query: {
          ...parseTypeAndRange(query),
          ...(compareWith && { compare: checkUrlSegment(compareWith, 'library key') }),
        },
      })
    },
    usage: async (key, asset) =>
      client.call('GET /libraries/:key/analytics/usage/:asset', {
        params: { ...library(key), asset: checkUrlSegment(asset, 'asset key') },
      }),
    async modes(key, collection) {
      const { modes } = await client.call('GET /libraries/:key/analytics/modes', {
        params: library(key),
        query: collection ? { collection: checkUrlSegment(collection, 'collection key') } : {},
      })
      // Callers get an empty list if the response has no modes.
      return modes ?? []
    },
    async csv(key, query) {
      const { bytes } = await client.bytes('GET /libraries/:key/analytics/csv', {
        params: library(key),
        query: parseTypeAndRange(query),
      })
      return new TextDecoder().decode(bytes)
    },
  }
}
