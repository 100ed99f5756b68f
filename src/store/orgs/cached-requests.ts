/*
 * Describes, for each kind of organisation data, how to request it and which parts of an
 * `OrgCache` hold it. Calling a function of `reads` sends nothing; it returns a description whose
 * `fetch`, `get` and `set` the caller runs. `fetch` never writes to the cache, but often records
 * in `account` which team or organisation an id belongs to, and descriptions made later take their
 * `orgId` and event from there. The two page requests fill several entries with one response, and
 * are put together from the single requests if the service doesn't offer the page route.
 */
import type { OrgFile, OrgInfo, OrgTeam } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type FileRange,
  isStoreError,
  type OrgEvent,
  type OrgMember,
  type OrgProject,
  type OrgSummary,
  type ProjectPage,
  StoreError,
  type TeamPage,
  type TeamRequest,
} from '../../shared/store/index.ts'
import type { AccountOrgCaches } from './account.ts'
import { DRAFTS_KEY, folderListKey, type OrgCache } from './cache.ts'
import type { OrgCloud } from './host.ts'

/**
 * Describes a response of the service that is cached: how to request it, where it is stored, and which event reports a
 * change.
 */
export interface CachedRequest<T> {
  /**
   * Name of the entry within its organisation, such as `team:` followed by the team's id. `parts`
   * of the page requests repeats these names, so a change to one has to be made in both places.
   */
  entry: string
  /**
   * Id of the organisation that the response belongs to. Null if this isn't known before the request. `place` then
   * finds the id in the response.
   */
  orgId: string | null
  /**
   * Returns undefined if the entry, or a piece of it, is missing. An empty list is a stored answer
   * and is returned as such.
   */
  get(cache: OrgCache): T | undefined
  /** Selects the part of the response that the caller wants. */
  part?(answer: T): T
  /** Stores the response in the cache, or deletes the entry if `answer` is undefined. */
  set(cache: OrgCache, answer: T | undefined): void
  /**
   * Rejects if the request fails or a required field is missing, so that an incomplete answer
   * isn't taken for a valid one.
   */
  fetch(): Promise<T>
  /**
   * Null if the ids that the event has to name aren't known when the description is created.
   */
  event: OrgEvent | null
  place?(answer: T): string | null
  /** Names other cache entries that the response also updates. */
  parts?(answer: T): string[]
  /** Returns the files in the response, so that their local copies can be updated. */
  files?(answer: T): readonly OrgFile[]
}

/**
 * Returns a required field of a response, and throws if it is missing. A missing list must not look like an empty one.
 */
export function requireField<T>(value: T | null | undefined): T {
  // Only null and undefined count as missing. An empty list, an empty text, zero and false are
  // valid values and are returned.
  if (value == null)
    throw new StoreError('unavailable', t('The server gave an answer that this version doesn’t understand'))
  return value
}

/** Sets an entry of a map, or deletes it if the value is undefined. */
function setOrDelete<T>(map: Record<string, T>, key: string, value: T | undefined): void {
  // The key has to go, not just its value: `keepAsOutdated` tests with `in`, so a key left behind
  // with the value undefined wouldn't count as lost, and its previous value wouldn't be kept for
  // use while offline.
  if (value === undefined) delete map[key]
  else map[key] = value
}

export const summaryOf = ({ id, name, role, iconUrl }: OrgInfo): OrgSummary => ({ id, name, role, iconUrl })

/**
 * Makes new records for the cache and leaves those of the response alone, so the caller can still
 * use their `fileKey`.
 */
const withoutCopies = (files: readonly OrgFile[]): OrgFile[] =>
  files.map((file) => ({ ...file, fileKey: null }))

/** Whether the service doesn't know a route, because it is older than this application. */
const isUnknownRoute = (error: unknown): boolean =>
  isStoreError(error) && (error.detail as { code?: string } | undefined)?.code === 'no_route'

/**
 * Used when a page is put together from single requests, where a list that the user may not see
 * shouldn't make the whole page fail.
 */
const emptyWhenRefused = <T>(read: Promise<T[]>): Promise<T[]> =>
  read.catch((error) => {
    // other errors, such as being offline, mean that the list is unknown, not that it is empty
    if (isStoreError(error) && (error.code === 'forbidden' || error.code === 'not-found')) return []
    throw error
  })

/** Defines how each kind of data about organisations is requested and cached. */
export function createCachedRequests({ client }: Pick<OrgCloud, 'client'>, account: AccountOrgCaches) {
  // Without a parent the parameter is left out, which asks for the top folders of the team. If the
  // team's organisation isn't known yet, only the link from each folder to its team is recorded.
  const folders = async (team: string, parent?: string | null) => {
    const query = parent ? { parent } : {}
    const { projects } = await client.call('GET /teams/:team/projects', { params: { team }, query })
    account.rememberFolders(requireField(projects), account.orgOfTeam(team))
    return projects
  }
  const filesOf = async (project: string) =>
    requireField((await client.call('GET /projects/:project/files', { params: { project } })).files)
  const membersOf = async (project: string) =>
    requireField((await client.call('GET /projects/:project/members', { params: { project } })).members)

  // Each call looks up `orgId` in `account` at that moment. A description created before the
  // organisation was known keeps its null, even if `fetch` records the organisation later; `place`
  // covers that case.
  const reads = {
    info: (org: string): CachedRequest<OrgInfo> => ({
      entry: 'info',
      orgId: org,
      get: (cache) => cache.info ?? undefined,
      // Deleting the info keeps the summary, so the organisation's name and role remain available
      // while the details are loaded again.
      set(cache, info) {
        cache.info = info ?? null
        if (info) cache.summary = summaryOf(info)
      },
      fetch: async () => requireField((await client.call('GET /orgs/:org', { params: { org } })).org),
      event: { type: 'org.updated', orgId: org },
    }),

    teams: (org: string, filter: 'mine' | 'browse'): CachedRequest<OrgTeam[]> => ({
      entry: `teams:${filter}`,
      orgId: org,
      get: ({ teams }) => teams[filter],
      set: ({ teams }, list) => setOrDelete(teams, filter, list),
      async fetch() {
        const { teams } = await client.call('GET /orgs/:org/teams', { params: { org }, query: { filter } })
        // Recorded before returning, so that requests that start from one of these team ids can
        // find the organisation.
        account.rememberTeams(requireField(teams), org)
        return teams
      },
      event: { type: 'teams.changed', orgId: org },
    }),

    team: (team: string): CachedRequest<OrgTeam> => ({
      entry: `team:${team}`,
      orgId: account.orgOfTeam(team),
      get: (cache) => cache.team[team],
      set: (cache, record) => setOrDelete(cache.team, team, record),
      fetch: async () => requireField((await client.call('GET /teams/:team', { params: { team } })).team),
      event: { type: 'team.updated', teamId: team },
      // The team's record names its organisation itself, so this also works for a team that
      // `account` has never seen.
      place: ({ orgId }) => orgId,
    }),

    folders: (team: string, parent: string | null): CachedRequest<OrgProject[]> => ({
      entry: `projects:${folderListKey(team, parent)}`,
      orgId: account.orgOfTeam(team),
      get: ({ projects }) => projects[folderListKey(team, parent)],
      set: ({ projects }, list) => setOrDelete(projects, folderListKey(team, parent), list),
      fetch: () => folders(team, parent),
      event: { type: 'projects.changed', teamId: team, parentId: parent },
    }),

    folder: (project: string): CachedRequest<OrgProject> => ({
      entry: `project:${project}`,
      orgId: account.orgOfProject(project),
      get: (cache) => cache.project[project],
      set: (cache, record) => setOrDelete(cache.project, project, record),
      async fetch() {
        const answer = await client.call('GET /projects/:project', { params: { project } })
        // The answer gives the folder's team but not its organisation, so only that link is
        // recorded. `place` below therefore finds an organisation only if the team is already
        // known, and returns null otherwise.
        account.rememberFolders([requireField(answer.project)])
        return answer.project
      },
      event: folderEvent(project, null),
      place: ({ teamId }) => account.orgOfTeam(teamId),
    }),

    files: (org: string | null, project: string): CachedRequest<OrgFile[]> => ({
      entry: `files:${project}`,
      orgId: org,
      get: ({ files }) => files[project],
      // Undefined passes through the `&&` and deletes the entry. An empty array is truthy, so a
      // folder without files is stored as an empty list and not requested again as missing.
      set: ({ files }, list) => setOrDelete(files, project, list && withoutCopies(list)),
      fetch: () => filesOf(project),
      event: org ? { type: 'files.changed', orgId: org, projectId: project } : null,
      // The organisation is read from the first file. An empty folder names none, so the result is
      // null.
      place: ([first]) => first?.orgId ?? null,
      files: (list) => list,
    }),

    drafts: (org: string): CachedRequest<OrgFile[]> => ({
      entry: 'drafts',
      orgId: org,
      get: ({ files }) => files[DRAFTS_KEY],
      // Drafts share the `files` map with the folders, under a key that no folder id can equal.
      set: ({ files }, list) => setOrDelete(files, DRAFTS_KEY, list && withoutCopies(list)),
      fetch: async () =>
        requireField((await client.call('GET /orgs/:org/drafts', { params: { org } })).files),
      event: { type: 'files.changed', orgId: org, projectId: null },
      files: (list) => list,
    }),

    // The range isn't part of the entry's name: the complete list is requested and cached, and
    // `part` cuts out what the caller wants. With `from` 200 and `count` 100 it returns the items
    // 200 to 299, or fewer if the list ends earlier.
    allFiles: (org: string, part?: FileRange): CachedRequest<OrgFile[]> => ({
      entry: 'allfiles',
      orgId: org,
      get: (cache) => cache.allFiles ?? undefined,
      set(cache, list) {
        // Null and not undefined marks the missing list here, since `allFiles` is a single field
        // and not a map; `get` converts it back.
        cache.allFiles = list ? withoutCopies(list) : null
      },
      part: part && ((list) => list.slice(part.from, part.from + part.count)),
      fetch: async () => requireField((await client.call('GET /orgs/:org/files', { params: { org } })).files),
      event: { type: 'files.changed', orgId: org, projectId: null },
      files: (list) => list,
    }),

    members: (team: string): CachedRequest<OrgMember[]> => ({
      entry: `members:${team}`,
      orgId: account.orgOfTeam(team),
      get: ({ teamMembers }) => teamMembers[team],
      set: ({ teamMembers }, list) => setOrDelete(teamMembers, team, list),
      fetch: async () =>
        requireField((await client.call('GET /teams/:team/members', { params: { team } })).members),
      event: { type: 'team.updated', teamId: team },
    }),

    requests: (team: string): CachedRequest<TeamRequest[]> => ({
      entry: `requests:${team}`,
      orgId: account.orgOfTeam(team),
      get: ({ requests }) => requests[team],
      set: ({ requests }, list) => setOrDelete(requests, team, list),
      fetch: async () =>
        requireField((await client.call('GET /teams/:team/requests', { params: { team } })).requests),
      event: { type: 'team.updated', teamId: team },
    }),

    folderMembers: (project: string): CachedRequest<OrgMember[]> => ({
      entry: `pmembers:${project}`,
      orgId: account.orgOfProject(project),
      get: ({ projectMembers }) => projectMembers[project],
      set: ({ projectMembers }, list) => setOrDelete(projectMembers, project, list),
      fetch: () => membersOf(project),
      event: folderEvent(project, project),
    }),

    /** A team with its folders, members and requests to join, in one request. */
    teamPage: (team: string): CachedRequest<TeamPage> => {
      // For a team "t1" this key is "t1/", the same one that `folders` uses for the top level, so
      // both share one stored list.
      const list = folderListKey(team, null)
      return {
        entry: `teampage:${team}`,
        orgId: account.orgOfTeam(team),
        // The page has no storage of its own and is assembled from four entries. If one of them
        // was discarded, the result is undefined and the page has to be requested again. Empty
        // lists are truthy, so a team without folders or requests still counts as complete.
        get(cache) {
          const [record, top] = [cache.team[team], cache.projects[list]]
          const [members, requests] = [cache.teamMembers[team], cache.requests[team]]
          return record && top && members && requests && { team: record, folders: top, members, requests }
        },
        set(cache, page) {
          setOrDelete(cache.team, team, page?.team)
          setOrDelete(cache.projects, list, page?.folders)
          setOrDelete(cache.teamMembers, team, page?.members)
          setOrDelete(cache.requests, team, page?.requests)
        },
        async fetch() {
          // Lists that the answer leaves out become empty. If the team itself is missing, the
          // result is undefined and the single requests below are used.
          const page = await client.call('GET /teams/:team/page', { params: { team } }).then(
            ({ team, folders = [], members = [], requests = [] }) =>
              team && { team, folders, members, requests },
            (error) => {
              // An unknown route ends in undefined, which leads to the single requests. Other
              // errors, such as being offline, are passed on, since more requests wouldn't help.
              if (!isUnknownRoute(error)) throw error
            },
          )
          const whole = page ?? (await teamPageByParts(team))
          account.rememberTeams([whole.team], whole.team.orgId)
          account.rememberFolders(whole.folders, whole.team.orgId)
          return whole
        },
        event: { type: 'team.updated', teamId: team },
        place: (page) => page.team.orgId,
        // These are the names of the entries that `set` has just filled. They must match it:
        // naming an entry that wasn't stored would make old data look newly loaded.
        parts: () => [`team:${team}`, `projects:${list}`, `members:${team}`, `requests:${team}`],
      }
    },

    /** A folder with its subfolders, files and members, in one request. */
    folderPage: (project: string): CachedRequest<ProjectPage> => {
      // Subfolders are stored under the team and the parent folder, "t1/p1" for folder "p1" of
      // team "t1". The team is only known from a record of the folder, so the key can't be
      // computed in advance.
      const listOf = (teamId: string) => folderListKey(teamId, project)
      const orgId = account.orgOfProject(project)
      return {
        entry: `projectpage:${project}`,
        orgId,
        // The team is optional here: if it isn't cached, the page is returned with null for it.
        // The other four pieces are required.
        get(cache) {
          const record = cache.project[project]
          const inside = record && cache.projects[listOf(record.teamId)]
          const [files, members] = [cache.files[project], cache.projectMembers[project]]
          if (!record || !inside || !files || !members) return undefined
          return { project: record, team: cache.team[record.teamId] ?? null, folders: inside, files, members }
        },
        set(cache, page) {
          // Has to be read before the next line. When the page is deleted, the cached folder is
          // the only source of the team id here, and without that id the list of subfolders would
          // stay behind.
          const teamId = page?.project.teamId ?? cache.project[project]?.teamId
          setOrDelete(cache.project, project, page?.project)
          if (teamId) setOrDelete(cache.projects, listOf(teamId), page?.folders)
          setOrDelete(cache.files, project, page && withoutCopies(page.files))
          setOrDelete(cache.projectMembers, project, page?.members)
          // The team is stored if the page brings one, but not deleted with the page, since the
          // team's own entry and other folders use the same record.
          if (page?.team) cache.team[page.team.id] = page.team
        },
        async fetch() {
          const page = await client.call('GET /projects/:project/page', { params: { project } }).then(
            ({ project, team = null, folders = [], files = [], members = [] }) =>
              project && { project, team, folders, files, members },
            (error) => {
              if (!isUnknownRoute(error)) throw error
            },
          )
          const whole = page ?? (await folderPageByParts(project))
          // Takes the organisation from the team in the answer, then from what is known about the
          // folder's team, then from what was known when the request was created. If all three are
          // missing, only the links from folders to teams are recorded.
          const org = whole.team?.orgId ?? account.orgOfTeam(whole.project.teamId) ?? orgId
          account.rememberFolders([whole.project, ...whole.folders], org)
          return whole
        },
        event:
          folderEvent(project, project) ??
          (orgId ? { type: 'files.changed', orgId, projectId: project } : null),
        // Relies on `fetch`, which has recorded the team's organisation by then if it could be
        // found, so call it only with an answer that came from there.
        place: (page) => account.orgOfTeam(page.project.teamId),
        // The team's entry is listed only if the answer contained a team, because `set` stores it
        // only then.
        parts: ({ project: { teamId }, team }) => [
          `project:${project}`,
          `projects:${listOf(teamId)}`,
          `files:${project}`,
          `pmembers:${project}`,
          ...(team ? [`team:${team.id}`] : []),
        ],
        files: (page) => page.files,
      }
    },
  }

  // Returns null while the folder's team is unknown, since the event has to name it. `reads` may
  // refer to this constant although it is declared later: its functions run only after
  // `createCachedRequests` has returned.
  const folderEvent = (project: string, parentId: string | null): OrgEvent | null => {
    const teamId = account.teamOfProject(project)
    return teamId ? { type: 'projects.changed', teamId, parentId } : null
  }

  // The team is requested first because its `me` field decides whether the requests to join are
  // asked for. Users who are neither admin nor owner get an empty list without a request. If the
  // team can't be loaded, the whole page fails.
  async function teamPageByParts(id: string): Promise<TeamPage> {
    const team = await reads.team(id).fetch()
    const [top, members, requests] = await Promise.all([
      emptyWhenRefused(folders(id)),
      emptyWhenRefused(reads.members(id).fetch()),
      team.me?.admin || team.me?.owner ? emptyWhenRefused(reads.requests(id).fetch()) : [],
    ])
    return { team, folders: top, members, requests }
  }

  // The folder comes first, since its team id is needed for the team and the subfolders. The
  // pieces then differ in how they fail: any error with the team gives null, refused subfolders or
  // members become empty lists, and an error with the files makes the page fail, so that a folder
  // the user can't read doesn't look empty.
  async function folderPageByParts(id: string): Promise<ProjectPage> {
    const project = await reads.folder(id).fetch()
    const [team, inside, files, members] = await Promise.all([
      reads
        .team(project.teamId)
        .fetch()
        .catch(() => null),
      emptyWhenRefused(folders(project.teamId, id)),
      filesOf(id),
      emptyWhenRefused(membersOf(id)),
    ])
    return { project, team, folders: inside, files, members }
  }

  return reads
}
export type OrgReads = ReturnType<typeof createCachedRequests>
