/*
 * Builds the object through which callers read and change the signed-in user's organisations, with
 * their people, groups, drafts and files. Lists that are kept on the device go through
 * `service.read`, which answers from the account's cache and refreshes it in the background, while
 * trash lists and searches ask the service on each call. A change first goes to the service; only
 * when that succeeds do `changed`, `left` or `groupsChanged` adjust the cache and emit the events
 * that make pages reload. Ids come from callers unchecked, so they are turned into strings before
 * use.
 */
import type { OrgGroup, OrgInfo } from '../../shared/cloud/orgs/records.ts'
import { ASKED_SEATS } from '../../shared/cloud/orgs/records.ts'
import type { FileRange, OrgPeople, OrgSearch, OrgsRepository } from '../../shared/store/index.ts'
import { invalidInputError } from '../workspace/rules.ts'
import type { AccountOrgCaches } from './account.ts'
import { type CachedRequest, requireField, summaryOf } from './cached-requests.ts'
import { checkOrgName, isText, toStringList } from './check-arguments.ts'
import { checkIcon, loadIconAsDataUrl } from './icons.ts'
import { createOrgFile, withNewLocalFiles } from './new-files.ts'
import type { OrgService } from './service.ts'

/**
 * Accepts an integer `from` of at least 0 and an integer `count` of at least 1: `{ from: 0, count:
 * 50 }` passes, while null and `{ from: 0, count: 0 }` don't. `files` treats a rejected range as a
 * request for the whole list.
 */
const isFilesPart = (value: unknown): value is FileRange => {
  const { from, count } = (value ?? {}) as Partial<FileRange>
  return Number.isInteger(from) && from! >= 0 && Number.isInteger(count) && count! > 0
}

/** Creates the interface for the user's organisations, with their members, groups and drafts. */
export function createOrgsRepository(service: OrgService): OrgsRepository {
  const { cloud } = service
  const { client } = cloud

  /** Caches an organisation's new record, which the service returned after a change, and notifies pages. */
  async function changed(info: OrgInfo): Promise<OrgInfo> {
    const { account } = await service.loadSession()
    // Must come before the new record is stored, because it keeps a copy of the entries from
    // before the change as outdated data.
    service.markChanged(account, info.id)
    // `markChanged` skips an organisation without a cache, such as one that was just created, so
    // the cache is created here.
    const cache = account.getOrCreateCache(info.id)
    // The clone keeps later changes to the returned `info` out of the cache. `summary` has to be
    // set too, because `service.list` builds its cached answer from the summaries alone.
    Object.assign(cache, { info: structuredClone(info), summary: summaryOf(info) })
    // Uses the `orgId|entry` form of key that `service.read` looks up, for example `o1|info`.
    // Within the next 15 seconds a read of that entry then doesn't ask the service again.
    account.freshAt.set(`${info.id}|info`, service.host.now())
    // A failed save is only logged, so it can't make a change fail that the service has already
    // accepted.
    await service.saveCache(account, info.id)
    service.emit({ type: 'orgs.changed' })
    service.emit({ type: 'org.updated', orgId: info.id })
    return info
  }

  // Drops the cache from memory at once. The removal from disk waits in the same queue as saves,
  // so a save that is still running can't bring the data back.
  async function left(orgId: string): Promise<void> {
    const { account } = await service.loadSession()
    await service.deleteCache(account, orgId)
    service.emit({ type: 'orgs.changed' })
  }

  // Returns a selector for `service.read`, which supplies the account whose cache is used.
  const groupsOf =
    (org: string) =>
    (_: unknown, account: AccountOrgCaches): CachedRequest<OrgGroup[]> => ({
      entry: 'groups',
      orgId: org,
      // `read` takes only undefined to mean that nothing is cached. Without the conversion, the
      // null of an emptied entry would be returned as the answer.
      get: (cache) => cache.groups ?? undefined,
      // `groups` is undefined when a refresh finds that the organisation is gone or forbidden; the
      // entry is then emptied.
      set(cache, groups) {
        cache.groups = groups ?? null
      },
      async fetch() {
        const { groups } = await client.call('GET /orgs/:org/groups', { params: { org } })
        // Remembers which organisation the groups belong to, since `updateGroup`,
        // `setGroupMembers` and `deleteGroup` receive only a group's id.
        account.rememberGroups(requireField(groups), org)
        return groups
      },
      event: { type: 'org.updated', orgId: org },
    })

  // Serves both the cached full list and filtered requests. Lists that the answer lacks become
  // empty arrays.
  async function peopleOf(account: AccountOrgCaches, org: string, query = {}): Promise<OrgPeople> {
    const { people = [], groups = [] } = await client.call('GET /orgs/:org/people', {
      params: { org },
      query,
    })
    account.rememberGroups(groups as OrgGroup[], org)
    return { people, groups: groups as OrgGroup[] }
  }

  /** Discards the cached lists of groups after a change, so that they are loaded again. */
  async function groupsChanged<T>(orgId: string | null, answer: T): Promise<T> {
    const { account } = await service.loadSession()
    // `people` is emptied as well, because that answer contains the groups too. The old lists stay
    // available as outdated data, so `read` can still fall back on them while offline.
    service.markChanged(account, orgId, (cache) => Object.assign(cache, { groups: null, people: null }))
    // With null, `markChanged` has done nothing either, so an unknown organisation leaves the
    // cache as it is and the caller still gets its answer.
    if (orgId) service.emit({ type: 'org.updated', orgId })
    return answer
  }
  const orgOfGroup = async (groupId: string) => (await service.loadSession()).account.orgOfGroup(groupId)

  return {
    list: () => service.list(),
    get: (org) => service.read((reads) => reads.info(String(org))),

    async create(input) {
      const name = checkOrgName(input?.name, 'organization')
      // Only the literal `true` counts. Other truthy values, such as 1 or 'yes', leave the field
      // out of the request.
      const importSharedFiles = input.importSharedFiles === true
      const { org } = await client.call('POST /orgs', {
        body: { name, ...(importSharedFiles && { importSharedFiles }) },
      })
      return changed(requireField(org))
    },
    async update(org, patch) {
      const name = checkOrgName(patch?.name, 'organization')
      const answer = await client.call('PATCH /orgs/:org', { params: { org: String(org) }, body: { name } })
      return changed(requireField(answer.org))
    },
    async setIcon(org, image) {
      // Empty, oversized or unrecognised images are rejected here, before anything is uploaded.
      const bytes = checkIcon(image)
      const answer = await client.call('PUT /orgs/:org/icon', {
        params: { org: String(org) },
        bytes,
      })
      return changed(requireField(answer.org))
    },
    async removeIcon(org) {
      const answer = await client.call('DELETE /orgs/:org/icon', { params: { org: String(org) } })
      return changed(requireField(answer.org))
    },
    async iconData(path) {
      // `requireSession` throws when nobody is signed in. Passing null instead lets data URLs
      // through and gives null for other paths.
      const account = cloud.userId === null ? null : service.requireSession().account
      return loadIconAsDataUrl(cloud, account, path)
    },
    async leave(org) {
      await client.call('DELETE /orgs/:org/me', { params: { org: String(org) } })
      // Reached only if the service accepted the request, so a failed attempt to leave keeps the
      // cached data.
      await left(String(org))
    },
    async remove(org, confirmName) {
      const body = { confirmName: String(confirmName ?? '') }
      await client.call('DELETE /orgs/:org', { params: { org: String(org) }, body })
      await left(String(org))
    },

    async people(given, options) {
      const org = String(given)
      const { text, limit } = options ?? {}
      // Holds only usable filters: text ' ann ' with limit 20 gives `{ text: 'ann', limit: '20'
      // }`, while blank text or a limit of 0 or 2.5 adds nothing.
      const query = {
        ...(isText(text) && text.trim() && { text: text.trim() }),
        ...(Number.isInteger(limit) && limit! > 0 && { limit: String(limit) }),
      }
      // Filtered answers bypass the cache. It has a single `people` entry for each organisation,
      // and a partial list stored there would pass for the full one.
      if (Object.keys(query).length > 0) return peopleOf((await service.loadSession()).account, org, query)
      return service.read((_, account) => ({
        entry: 'people',
        orgId: org,
        get: (cache) => cache.people ?? undefined,
        set(cache, people) {
          cache.people = people ?? null
        },
        // Uses the account that `read` passed in, so the groups are remembered for the user who
        // asked, even if another one signs in before the answer arrives.
        fetch: () => peopleOf(account, org),
        event: { type: 'org.updated', orgId: org },
      }))
    },

    async drafts(org) {
      const files = await service.withLocalCopies(await service.read((reads) => reads.drafts(String(org))))
      // A null `projectId` stands for the drafts. Files that the service hasn't listed yet come
      // first, and matching keys prevent duplicates.
      return withNewLocalFiles(service, { orgId: String(org), projectId: null }, files)
    },
    async trashedDrafts(org) {
      // Throws before the request if nobody is signed in. The trash isn't cached, so being offline
      // is an error here.
      service.requireSession()
      const { files } = await client.call('GET /orgs/:org/drafts', {
        params: { org: String(org) },
        query: { trashed: '1' },
      })
      return service.withLocalCopies(requireField(files))
    },
    async trashed(org) {
      service.requireSession()
      const trash = await client.call('GET /orgs/:org/trash', { params: { org: String(org) } })
      return {
        projects: requireField(trash.projects),
        files: await service.withLocalCopies(requireField(trash.files)),
      }
    },
    async createDraft(given, input) {
      return createOrgFile(service, input ?? {}, { orgId: String(given), teamId: null, projectId: null })
    },
    async files(given, part) {
      const org = String(given)
      // Loads the cache from disk first; otherwise the check for `allFiles` below could miss a
      // saved list.
      const session = await service.loadSession()
      const wanted = isFilesPart(part) ? part : undefined
      // The service needs seconds to list thousands of files. Pages show only a few at first, so request these
      // separately.
      const cache = session.account.caches.get(org)
      // Only the first part takes this shortcut, and only while no full list is cached: `{ from:
      // 0, count: 30 }` asks for 30 files, but `{ from: 30, count: 30 }` goes to the read below.
      if (wanted?.from === 0 && !cache?.allFiles) {
        const query = { limit: String(wanted.count) }
        // A failure becomes null, so the call falls through to the normal read instead of failing.
        const asked = client.call('GET /orgs/:org/files', { params: { org }, query }).catch(() => null)
        // If an outdated full list exists, the wait is limited, because the read below can return
        // that list. Without one there is nothing to show sooner, so it waits for the answer.
        const first = await (cache?.older?.allFiles
          ? Promise.race([asked, service.host.afterMaxWait()])
          : asked)
        // The user may have changed during the wait, and one account's files must not be returned
        // to another.
        service.requireCurrentSession(session)
        // The short list isn't cached, so it is never mistaken for the full one.
        if (first?.files) return service.withLocalCopies(first.files)
      }
      return service.withLocalCopies(await service.read((reads) => reads.allFiles(org, wanted)))
    },
    async search(org, text): Promise<OrgSearch> {
      service.requireSession()
      const found = await client.call('GET /orgs/:org/search', {
        params: { org: String(org) },
        query: { text: isText(text) ? text : '' },
      })
      return { ...found, files: await service.withLocalCopies(found.files ?? []) }
    },

    async requestSeat(given, seat, note) {
      const org = String(given)
      if (!ASKED_SEATS.includes(seat)) throw invalidInputError(`bad seat ${seat}`)
      // A note of only spaces becomes '' and is left out of the request.
      const text = isText(note) ? note.trim() : ''
      const { request } = await client.call('POST /orgs/:org/seat-requests', {
        params: { org },
        body: { seat, ...(text && { note: text }) },
      })
      // An immediate approval can change the organisation's record. The answer contains only the
      // request, so `info` is emptied here and loaded again on the next read.
      if (request?.state === 'approved') {
        const { account } = await service.loadSession()
        service.markChanged(account, org, (cache) => {
          cache.info = null
        })
        service.emit({ type: 'orgs.changed' })
        service.emit({ type: 'org.updated', orgId: org })
      }
      return request
    },

    groups: (org) => service.read(groupsOf(String(org))),
    async createGroup(given, input) {
      const org = String(given)
      const { description, userIds } = input ?? {}
      const { group } = await client.call('POST /orgs/:org/groups', {
        params: { org },
        body: {
          name: checkOrgName(input?.name, 'group'),
          ...(isText(description) && { description }),
          ...(Array.isArray(userIds) && { userIds: toStringList(userIds) }),
        },
      })
      const { account } = await service.loadSession()
      account.rememberGroups([group], org)
      return groupsChanged(org, group)
    },
    async updateGroup(given, patch) {
      const group = String(given)
      // An undefined name is left out, so a patch can change the description alone.
      const { name, description } = patch ?? {}
      const answer = await client.call('PATCH /groups/:group', {
        params: { group },
        body: {
          ...(name !== undefined && { name: checkOrgName(name, 'group') }),
          ...(isText(description) && { description }),
        },
      })
      return groupsChanged(await orgOfGroup(group), answer.group)
    },
    async setGroupMembers(given, change) {
      const group = String(given)
      const answer = await client.call('POST /groups/:group/members', {
        params: { group },
        body: { add: toStringList(change?.add), remove: toStringList(change?.remove) },
      })
      return groupsChanged(await orgOfGroup(group), answer.group)
    },
    async deleteGroup(given) {
      const group = String(given)
      await client.call('DELETE /groups/:group', { params: { group } })
      await groupsChanged(await orgOfGroup(group), undefined)
    },
  }
}
