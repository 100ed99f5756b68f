import { chmod, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import type { FileMeta, FileSpace, OrgEvent, StoreRepositories } from '../../shared/store/index.ts'
import { atomicWrite, ensureDir, readJsonOrNull } from '../disk/atomic.ts'
import { encodeSnapshot } from '../disk/snapshot-file.ts'
import type { NotificationsService } from '../notifications/service.ts'
import { adminRepository } from '../orgs/admin.ts'
import { gateEvents, type Refusal } from '../orgs/gates.ts'
import { governanceRepository, identityRepository } from '../orgs/governance.ts'
import type { OrgCloud, OrgHost } from '../orgs/host.ts'
import { cleanOrgPlace, importIntoOrg } from '../orgs/new-files.ts'
import { orgsRepository } from '../orgs/orgs.ts'
import { projectsRepository } from '../orgs/projects.ts'
import { OrgService } from '../orgs/service.ts'
import { teamsRepository } from '../orgs/teams.ts'
import type { LocalStore } from '../root.ts'
import { twoFactorRepository } from './calls/two-factor.ts'
import type { Time } from './link-host.ts'
import type { CloudLinks } from './links.ts'
import type { Content, Uploads } from './transfers/uploads.ts'

interface OrgParts {
  store: LocalStore
  links: CloudLinks
  uploads: Uploads
  notifications: NotificationsService
  content(fileKey: string): Promise<Content>
  time: Time
}

/** What may stand in a path. */
const PLAIN = /^[A-Za-z0-9_-]{1,64}$/

/** Organisations over a workspace on disk. */
export function orgsOnDisk({ store, links, uploads, notifications, content, time }: OrgParts) {
  const { ws, hosts, log, documents } = store
  const { dirs } = documents.store.parts
  const personal = hosts.personal()
  const folder = join(dirs.root, 'orgs')
  const fileOf = (uid: string, orgId: string) => {
    if (!PLAIN.test(uid) || !PLAIN.test(orgId)) throw new Error(`no file for ${uid} in ${orgId}`)
    return join(folder, uid, `${orgId}.json`)
  }

  const cloud: OrgCloud = {
    client: links.client,
    get userId() {
      return links.signedIn && !links.isGuest ? links.userId : null
    },
    async copies() {
      const records = await links.records()
      const own = records.filter(([fileKey, record]) => links.isOwn(record) && ws.files.has(fileKey))
      return new Map(own.map(([fileKey, { key }]) => [key, fileKey]))
    },
    copyOf: (key) => links.copyOf(key),
    async settledRoomKey(fileKey) {
      await uploads.settled(fileKey)
      return links.record(fileKey)?.key ?? null
    },
    newRoomKey: (base) => links.newRoomKey(base),
    async share(fileKey, key, register, given) {
      const sent = async () =>
        given
          ? {
              bytes: encodeSnapshot(given.snapshot),
              seq: given.headSeq,
              images: [...messageImageHashes(decodeMessage(given.snapshot))],
            }
          : content(fileKey)
      return uploads.share(fileKey, sent, register, key)
    },
  }
  const host: OrgHost = {
    async cachedOrgIds(uid) {
      const names = await readdir(join(folder, uid))
      return names.flatMap((name) => (name.endsWith('.json') ? name.slice(0, -'.json'.length) : []))
    },
    loadCache: (uid, orgId) => readJsonOrNull(fileOf(uid, orgId)),
    async saveCache(uid, orgId, cache) {
      const path = fileOf(uid, orgId)
      if (!cache) return rm(path, { force: true })
      await ensureDir(join(folder, uid))
      // it names colleagues: other accounts of this computer needn't read it
      await chmod(folder, 0o700)
      await atomicWrite(dirs.tmp, path, JSON.stringify(cache))
    },
    now: () => time.now(),
    log,
    getMeta: (fileKey) => ws.files.get(fileKey) ?? null,
    setFileSpace: async (fileKey, space) => void (await ws.queue.run(() => ws.setFileSpace(fileKey, space))),
    createOrgFile: (input) => hosts.createOrgFile(input),
    async deleteUntouched(fileKey) {
      if (personal.isOpen(fileKey) || (await personal.headSeq(fileKey)) > 0)
        await ws.queue.run(() => ws.setFileSpace(fileKey, null))
      else await store.operations.deleteItems({ files: [fileKey], folders: [] })
    },
  }

  const service = new OrgService(cloud, host)
  const tell = (d: OrgEvent) => store.serviceEvents.emit({ topic: 'org', d })
  service.onEvent(tell)
  const offs = [
    notifications.onOrg((notice) => void service.notice(notice).catch(() => {})),
    notifications.onReconnect(() => service.reconnected()),
  ]
  const hear = (what: string, orgId: string | null) =>
    service.notice({ what, ...(orgId !== null && { orgId }) })
  const gates = gateEvents({ now: () => time.now(), refresh: (orgId) => hear('org', orgId), tell })
  const hooks = {
    changed: (orgId: string | null) => hear(orgId === null ? 'orgs' : 'org', orgId),
    retry(orgId: string | null) {
      gates.met(orgId)
      // of some copies nobody here knows whose organisation refused them
      links.retryBlocked(
        (fileKey) => orgId === null || (ws.files.get(fileKey)?.space?.orgId ?? orgId) === orgId,
      )
    },
  }
  const twoFactor = twoFactorRepository(links.client)
  const repositories: Pick<
    StoreRepositories,
    'orgs' | 'teams' | 'projects' | 'admin' | 'identity' | 'governance'
  > = {
    orgs: orgsRepository(service),
    teams: teamsRepository(service),
    projects: projectsRepository(service),
    admin: adminRepository(service),
    identity: identityRepository(cloud, hooks),
    governance: {
      ...governanceRepository(cloud, hooks),
      ...twoFactor,
      async enableTwoFactor(code) {
        const answer = await twoFactor.enableTwoFactor(code)
        void hooks.changed(null).catch(() => {})
        hooks.retry(null)
        return answer
      },
      async disableTwoFactor(code) {
        await twoFactor.disableTwoFactor(code)
        void hooks.changed(null).catch(() => {})
      },
    },
  }

  return {
    ...repositories,
    sessionChanged: () => service.sessionChanged(),
    /** Where a file of the cloud lies, as far as anybody looked. */
    placeOf: (key: string) => service.placeOf(key),
    refused(refusal: Omit<Refusal, 'orgId'>) {
      const space = refusal.fileKey && ws.files.get(refusal.fileKey)?.space
      const named = (refusal.gate as { orgId?: unknown } | null | undefined)?.orgId
      const orgId = (space && space.orgId) || (typeof named === 'string' ? named : null)
      void gates.refused({ ...refusal, orgId: refusal.code === 'network_restricted' ? null : orgId })
    },
    /** Null for a place among this computer's own folders. */
    importFig(bytes: Uint8Array, name: string, place: unknown): Promise<FileMeta> | null {
      const cleaned = cleanOrgPlace(place)
      return (
        cleaned &&
        importIntoOrg(service, cleaned, (space: FileSpace) =>
          store.operations.importFigBytes(bytes, name, null, space),
        )
      )
    },
    close(): Promise<void> {
      for (const off of offs) off()
      return service.saved()
    },
  }
}
