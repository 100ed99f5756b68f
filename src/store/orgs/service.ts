import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import { deepEqual } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { isStoreError, type OrgEvent, type OrgSummary, StoreError } from '../../shared/store/index.ts'
import type { OrgNotice } from '../notifications/service.ts'
import { SerialQueue } from '../serial-queue.ts'
import { AccountOrgCaches } from './account.ts'
import {
  createEmptyCache,
  keepAsOutdated,
  type OrgCache,
  parseSavedCache,
  withOutdatedEntries,
} from './cache.ts'
import { type CachedRequest, createCachedRequests, type OrgReads, requireField } from './cached-requests.ts'
import type { OrgCloud, OrgHost } from './host.ts'

/** How long a response counts as up to date, in ms. */
const FRESH_MS = 15_000
const ORG_LIST = '|orgs'

export interface OrgSession {
  account: AccountOrgCaches
  reads: OrgReads
}

/**
 * Manages data about the signed-in user's organisations. Cached data is returned immediately, also while offline, and
 * is loaded again in the background. If it has changed, an event follows.
 */
export class OrgService {
  readonly #events = new Emitter<OrgEvent>()
  readonly #saving = new Map<string, { line: SerialQueue; waits: Promise<void> | null }>()
  #session: OrgSession | null = null

  constructor(
    readonly cloud: OrgCloud,
    readonly host: OrgHost,
  ) {}

  readonly onEvent = (listener: (event: OrgEvent) => void) => this.#events.on(listener)

  emit(event: OrgEvent): void {
    this.#events.emit(event)
  }

  /** Called when a user has signed in or out. Data that was loaded for another user is never returned again. */
  handleSessionChange(): void {
    if (this.#session?.account.uid !== this.cloud.userId) this.#session = null
    else this.#session?.account.freshAt.clear()
    this.emit({ type: 'orgs.changed' })
  }

  /** Called when notifications may have been missed. Cached data then no longer counts as up to date. */
  handleMissedNotices(): void {
    this.#session?.account.freshAt.clear()
    void this.handleNotice({ what: 'orgs' }).catch(() => {})
  }

  /** Returns the signed-in user's session, or null. */
  #currentSession(): OrgSession | null {
    const uid = this.cloud.userId
    if (uid === null) return null
    if (this.#session?.account.uid !== uid) {
      const account = new AccountOrgCaches(uid)
      this.#session = { account, reads: createCachedRequests(this.cloud, account) }
    }
    return this.#session
  }

  requireSession(): OrgSession {
    const session = this.#currentSession()
    if (!session) throw new StoreError('offline', t('Log in to see your organizations'))
    return session
  }

  /** Returns the signed-in user's session, once cached data is loaded from disk. Throws if no user is signed in. */
  async loadSession(): Promise<OrgSession> {
    const session = this.requireSession()
    await this.#load(session.account)
    this.requireCurrentSession(session)
    return session
  }

  requireCurrentSession(session: OrgSession): void {
    if (session !== this.#currentSession()) throw new StoreError('stale', 'the account changed meanwhile')
  }

  #load(account: AccountOrgCaches): Promise<void> {
    account.loaded ??= (async () => {
      const { host } = this
      const { uid } = account
      for (const orgId of await host.cachedOrgIds(uid).catch(() => [])) {
        const cache = parseSavedCache(await host.loadCache(uid, orgId).catch(() => null), orgId, uid)
        if (!cache) continue
        account.caches.set(orgId, cache)
        account.rememberIdsFrom(cache)
      }
    })()
    return account.loaded
  }

  /**
   * Returns cached data, even if it is old, and updates it in the background. Waits for the service only if nothing is
   * cached.
   */
  async read<T>(selectRequest: (reads: OrgReads, account: AccountOrgCaches) => CachedRequest<T>): Promise<T> {
    const session = await this.loadSession()
    const { account, reads } = session
    const read = selectRequest(reads, account)
    const cache = read.orgId === null ? undefined : account.caches.get(read.orgId)
    const kept = cache && read.get(cache)
    const answered = (whole: T) => structuredClone(read.part ? read.part(whole) : whole)
    if (kept !== undefined) {
      const freshAt = account.freshAt.get(cacheKeyOf(read)) ?? Number.NEGATIVE_INFINITY
      if (freshAt + FRESH_MS < this.host.now()) void this.refresh(session, read)
      return answered(kept)
    }
    const key = cacheKeyOf(read)
    let answer = account.loading.get(key) as Promise<T> | undefined
    if (!answer) {
      const writes = account.changeCount(read.orgId)
      answer = read.fetch().then(async (got) => {
        await this.#store(account, read, got, writes)
        return got
      })
      account.loading.set(key, answer)
      const done = () => {
        if (account.loading.get(key) === answer) account.loading.delete(key)
      }
      answer.then(done, done)
    }
    const older = cache && read.get(withOutdatedEntries(cache))
    const got = answered(
      older === undefined ? await answer : await this.#responseOrOutdated(session, read, answer, older),
    )
    this.requireCurrentSession(session)
    return got
  }

  /**
   * Waits for the service's response, but returns outdated data if the service is offline or takes too long. If the
   * response arrives later, an event reports it.
   */
  async #responseOrOutdated<T>(
    { account }: OrgSession,
    read: CachedRequest<T>,
    answer: Promise<T>,
    older: T,
  ): Promise<T> {
    let isLate = false
    const late = this.host.afterMaxWait().then(() => {
      isLate = true
      return older
    })
    const coming = answer.then(
      (got) => {
        if (isLate && read.event && this.#session?.account === account) this.emit(read.event)
        return got
      },
      (error) => {
        if (isStoreError(error) && error.code === 'offline') return older
        const cache = read.orgId === null ? undefined : account.caches.get(read.orgId)
        if (cache) delete cache.older
        if (isLate) return older
        throw error
      },
    )
    return Promise.race([coming, late])
  }

  /**
   * Caches a response, unless the organisation was changed since the request. Returns whether the response differs from
   * the cached one.
   */
  async #store<T>(
    account: AccountOrgCaches,
    read: CachedRequest<T>,
    answer: T,
    writes: number,
  ): Promise<boolean> {
    if (account.changeCount(read.orgId) !== writes) return false
    const orgId = read.orgId ?? read.place?.(answer) ?? null
    if (orgId === null) return false
    const now = this.host.now()
    for (const entry of [read.entry, ...(read.parts?.(answer) ?? [])])
      account.freshAt.set(`${orgId}|${entry}`, now)
    const cache = account.getOrCreateCache(orgId)
    const before = read.get(cache)
    read.set(cache, structuredClone(answer))
    if (cache.older) keepAsOutdated(cache, withOutdatedEntries(cache))
    const isNews = before === undefined || !deepEqual(before, read.get(cache))
    if (isNews) void this.saveCache(account, orgId)
    // update local copies first, so that pages find them in their new folders when they are notified
    await this.updateLocalCopies(read.files?.(answer) ?? [])
    return isNews
  }

  /**
   * Loads data from the service again and notifies pages if it has changed. Errors are handled here, so the returned
   * promise never rejects.
   */
  refresh<T>({ account }: OrgSession, read: CachedRequest<T>, isSilent = false): Promise<void> {
    const key = cacheKeyOf(read)
    const running = account.refreshing.get(key)
    if (running) return running
    const writes = account.changeCount(read.orgId)
    const tell = () => {
      if (read.event && !isSilent && this.#session?.account === account) this.emit(read.event)
    }
    const refreshing = read
      .fetch()
      .then(async (answer) => {
        if (await this.#store(account, read, answer, writes)) tell()
      })
      .catch((error) => {
        const code = isStoreError(error) ? error.code : null
        const { orgId } = read
        if (code === 'offline' && orgId) {
          if (this.#session?.account === account) this.emit({ type: 'cache.stale', orgId, offline: true })
        } else if ((code === 'not-found' || code === 'forbidden') && orgId) {
          const cache = account.caches.get(orgId)
          if (!cache || account.changeCount(orgId) !== writes) return
          read.set(cache, undefined)
          delete cache.older
          void this.saveCache(account, orgId)
          tell()
        } else this.host.log('warn', `org: refreshing ${key} failed`, error)
      })
      .finally(() => {
        if (account.refreshing.get(key) === refreshing) account.refreshing.delete(key)
      })
    account.refreshing.set(key, refreshing)
    return refreshing
  }

  /**
   * Marks an organisation's cached data as outdated after a change. `change` updates those parts of the cache whose new
   * state is already known.
   */
  markChanged(
    account: AccountOrgCaches,
    orgId: string | null,
    change: (cache: OrgCache) => void = () => {},
  ): void {
    if (orgId === null) return
    account.markOrgOutdated(orgId)
    const cache = account.caches.get(orgId)
    if (!cache) return
    // copy the cached lists first, because `change` modifies them
    const before = withOutdatedEntries(cache)
    cache.allFiles = null
    change(cache)
    keepAsOutdated(cache, before)
    void this.saveCache(account, orgId)
  }

  /** Saves an organisation's cached data to disk. Does nothing if it was deleted in the meantime. */
  saveCache(account: AccountOrgCaches, orgId: string): Promise<void> {
    const { host } = this
    const { uid } = account
    const name = `${uid}/${orgId}`
    const saving = this.#saving.get(name) ?? { line: new SerialQueue(), waits: null }
    this.#saving.set(name, saving)
    // a save that is still waiting will include the latest changes, so one is enough
    saving.waits ??= saving.line
      .run(async () => {
        saving.waits = null
        const cache = account.caches.get(orgId)
        if (!cache) return
        cache.savedAt = host.now()
        await host.saveCache(uid, orgId, cache)
      })
      .catch((error) => host.log('warn', `org ${orgId}: saving the cache failed`, error))
    return saving.waits
  }

  /** Resolves when all cached data is saved. */
  async whenSaved(): Promise<void> {
    await Promise.all([...this.#saving.values()].map(({ line }) => line.idle()))
  }

  /** Deletes the cached data of an organisation that the user no longer belongs to. */
  deleteCache(account: AccountOrgCaches, orgId: string): Promise<void> {
    account.markOrgOutdated(orgId)
    account.caches.delete(orgId)
    const saving = this.#saving.get(`${account.uid}/${orgId}`)
    const drop = () => this.host.saveCache(account.uid, orgId, null)
    return (saving ? saving.line.run(drop) : drop()).catch((error) =>
      this.host.log('warn', `org ${orgId}: forgetting the cache failed`, error),
    )
  }

  async list(): Promise<OrgSummary[]> {
    if (!this.#currentSession()) return []
    const session = await this.loadSession()
    const { account } = session
    const kept = [...account.caches.values()].flatMap(({ summary }) => summary ?? [])
    if (kept.length > 0) {
      const freshAt = account.freshAt.get(ORG_LIST) ?? Number.NEGATIVE_INFINITY
      if (freshAt + FRESH_MS < this.host.now()) void this.refreshOrgList(session)
      return structuredClone(kept).sort(byName)
    }
    try {
      const orgs = await this.#requestOrgList(account)
      this.requireCurrentSession(session)
      return structuredClone(orgs)
    } catch (error) {
      if (isStoreError(error) && error.code === 'offline') return []
      throw error
    }
  }

  async #requestOrgList(account: AccountOrgCaches): Promise<OrgSummary[]> {
    const writes = account.changeCount(null)
    const orgs = requireField((await this.cloud.client.call('GET /orgs', {})).orgs)
    if (account.changeCount(null) === writes) this.#storeOrgList(account, orgs)
    return orgs
  }

  refreshOrgList({ account }: OrgSession, isSilent = false): Promise<void> {
    const running = account.refreshing.get(ORG_LIST)
    if (running) return running
    const writes = account.changeCount(null)
    const isCurrent = () => this.#session?.account === account
    const refreshing = this.cloud.client
      .call('GET /orgs', {})
      .then(({ orgs }) => {
        if (account.changeCount(null) !== writes) return
        if (this.#storeOrgList(account, requireField(orgs)) && !isSilent && isCurrent())
          this.emit({ type: 'orgs.changed' })
      })
      .catch((error) => {
        if (isStoreError(error) && error.code === 'offline' && isCurrent())
          for (const [orgId, { summary }] of account.caches)
            if (summary) this.emit({ type: 'cache.stale', orgId, offline: true })
      })
      .finally(() => account.refreshing.delete(ORG_LIST))
    account.refreshing.set(ORG_LIST, refreshing)
    return refreshing
  }

  #storeOrgList(account: AccountOrgCaches, orgs: readonly OrgSummary[]): boolean {
    account.freshAt.set(ORG_LIST, this.host.now())
    let isNews = false
    for (const org of orgs) {
      const cache = account.getOrCreateCache(org.id)
      if (cache.summary && deepEqual(cache.summary, org)) continue
      isNews = true
      cache.summary = { ...org }
      void this.saveCache(account, org.id)
    }
    const listed = new Set(orgs.map(({ id }) => id))
    for (const orgId of [...account.caches.keys()]) {
      if (listed.has(orgId)) continue
      isNews = true
      void this.deleteCache(account, orgId)
    }
    return isNews
  }

  /** Returns the organisation that a team belongs to. Searches all of the user's organisations if necessary. */
  async findOrgOfTeam(teamId: string): Promise<string> {
    const { account } = await this.loadSession()
    const known = account.orgOfTeam(teamId)
    if (known) return known
    for (const { id } of await this.list())
      for (const filter of ['mine', 'browse'] as const) {
        // errors aren't caught here, because being offline must not look like "no such team"
        const teams = await this.read((reads) => reads.teams(id, filter))
        if (teams.some((team) => team.id === teamId)) return id
      }
    throw new StoreError('not-found', t('No such team'))
  }

  async teamOfProject(projectId: string): Promise<string> {
    const { account } = await this.loadSession()
    return account.teamOfProject(projectId) ?? (await this.read((reads) => reads.folder(projectId))).teamId
  }

  /**
   * Adds the keys of local copies to a list of files from the service. If a file was renamed on this device and the
   * service doesn't have the new name yet, replaces the name too.
   */
  async withLocalCopies<F extends { key: string }>(
    files: readonly F[],
  ): Promise<(F & { fileKey: string | null })[]> {
    const copies = await this.cloud.copies()
    return files.map((file) => {
      const fileKey = copies.get(file.key) ?? null
      const name = fileKey && this.cloud.unsentName(fileKey)
      return { ...file, fileKey, ...(name && { name }) }
    })
  }

  /**
   * Updates the names and folders of local copies after files were renamed or moved elsewhere. `files` must come
   * directly from the service, not from the cache.
   */
  async updateLocalCopies(files: readonly OrgFile[]): Promise<void> {
    if (files.length === 0) return
    await this.cloud.updateFileNames(files)
    const copies = await this.cloud.copies()
    for (const { key, orgId, teamId, projectId } of files) {
      const fileKey = copies.get(key)
      if (fileKey === undefined) continue
      const space = { orgId, key, teamId, projectId }
      if (deepEqual(this.host.getMeta(fileKey)?.space, space)) continue
      await this.host
        .setFileSpace(fileKey, space)
        .catch((error) => this.host.log('warn', `org: updating ${fileKey}'s place failed`, error))
    }
  }

  /**
   * Handles a notification that another user or device has changed something. The changed data is loaded before pages
   * are notified.
   */
  async handleNotice({ what, ...fields }: Pick<OrgNotice, 'what'> & Partial<OrgNotice>): Promise<void> {
    if (!this.#currentSession()) return
    const session = await this.loadSession()
    const { account, reads } = session
    const [orgId, teamId, parentId, projectId] = [
      fields.orgId,
      fields.teamId,
      fields.parentId,
      fields.projectId,
    ].map((id) => (typeof id === 'string' ? id : null)) as [
      string | null,
      string | null,
      string | null,
      string | null,
    ]
    const cache = orgId ? account.caches.get(orgId) : undefined
    const renew = <T>(read: CachedRequest<T>) => {
      // don't wait for a running request, because it may return the state from before the change
      account.refreshing.delete(cacheKeyOf(read))
      return this.refresh(session, read, true)
    }

    switch (String(what).replace(/\.(changed|updated)$/, '')) {
      case 'orgs':
        account.refreshing.delete(ORG_LIST)
        await this.refreshOrgList(session, true)
        this.emit({ type: 'orgs.changed' })
        return
      case 'org':
        if (!orgId) return
        if (cache) Object.assign(cache, { people: null, groups: null })
        await renew(reads.info(orgId))
        this.emit({ type: 'org.updated', orgId })
        return
      case 'teams':
        if (!orgId) return
        delete cache?.teams.browse
        await renew(reads.teams(orgId, 'mine'))
        this.emit({ type: 'teams.changed', orgId })
        return
      case 'team': {
        if (!teamId) return
        const org = orgId ?? account.orgOfTeam(teamId)
        this.markChanged(account, org)
        this.emit({ type: 'team.updated', teamId })
        if (org) this.emit({ type: 'teams.changed', orgId: org })
        return
      }
      case 'projects': {
        if (!teamId) return
        const org = orgId ?? account.orgOfTeam(teamId)
        this.markChanged(account, org)
        if (org) {
          account.rememberTeams([{ id: teamId }], org)
          await renew(reads.folders(teamId, parentId))
        }
        this.emit({ type: 'projects.changed', teamId, parentId })
        return
      }
      case 'files':
        if (!orgId) return
        account.markEntryOutdated(cacheKeyOf(reads.allFiles(orgId)))
        await renew(projectId ? reads.files(orgId, projectId) : reads.drafts(orgId))
        this.emit({ type: 'files.changed', orgId, projectId })
        return
    }
    if (!orgId) return this.emit({ type: 'orgs.changed' })
    this.markChanged(account, orgId, (cache) => {
      const { uid, savedAt, summary } = cache
      Object.assign(cache, { ...createEmptyCache(orgId, uid), savedAt, summary })
    })
    this.emit({ type: 'org.updated', orgId })
    this.emit({ type: 'teams.changed', orgId })
  }
}

const cacheKeyOf = ({ orgId, entry }: Pick<CachedRequest<unknown>, 'orgId' | 'entry'>) =>
  `${orgId ?? ''}|${entry}`
const byName = (a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name)
