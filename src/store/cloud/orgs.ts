/*
 * Connects the organisation services to the cloud links, the local workspace and the uploads. Two
 * adapters, `cloud` and `host`, give the organisation service its access to the session, the local
 * copies and the drafts, and the repositories are built on top of them. Notices flow from the
 * notifications service into the organisation and plugin services, whose events go out through
 * `place.serviceEvents`. Notices and settings changes can also make the links retry files that
 * were closed to the user. The caller has to call `close` at the end, which stops the notices and
 * waits for saving.
 */
import { messageImageHashes } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import type {
  FileMeta,
  FileSpace,
  OrgEvent,
  PluginsEvent,
  StoreRepositories,
} from '../../shared/store/index.ts'
import type { NotificationsService } from '../notifications/service.ts'
import { createAccessBlockReporter, type Refusal } from '../orgs/access-refusals.ts'
import { createAdminRepository } from '../orgs/admin.ts'
import { createGovernanceRepository, createIdentityRepository } from '../orgs/governance.ts'
import type { OrgCloud, OrgHost } from '../orgs/host.ts'
import { createListEntry, importIntoOrg, parseImportFolder } from '../orgs/new-files.ts'
import { createOrgsRepository } from '../orgs/orgs.ts'
import { createProjectsRepository } from '../orgs/projects.ts'
import { OrgService } from '../orgs/service.ts'
import { createTeamsRepository } from '../orgs/teams.ts'
import { updateFileLists } from '../orgs/update-file-lists.ts'
import { OrgPlugins } from '../plugins/organisation.ts'
import { createOrgPluginsRepository } from '../plugins/organisation-repository.ts'
import { createTwoFactorRepository } from './calls/two-factor.ts'
import type { CloudHost } from './cloud-host.ts'
import { draftStateOf, type OrgDestination } from './drafts/draft-state.ts'
import type { FileLabels } from './file-labels.ts'
import type { TimeSource } from './link-host.ts'
import type { CloudLinks } from './links.ts'
import type { Uploads } from './transfers/uploads.ts'

interface OrgParts {
  place: CloudHost
  links: CloudLinks
  labels: FileLabels
  uploads: Uploads
  notifications: NotificationsService
  createdInto(fileKey: string): Promise<void>
  time: TimeSource
  /** How long lists wait for the service before they show cached data, in ms. */
  patience: number
}

/** Creates the services for the organisations of the signed-in user. */
export function createOrgServices({
  place,
  links,
  labels,
  uploads,
  notifications,
  createdInto,
  time,
  patience,
}: OrgParts) {
  const { ws, personal, log } = place

  const cloud: OrgCloud = {
    client: links.client,
    // A getter, so that each read reflects the current session. It gives null for guests as well
    // as for signed-out users, so callers need no separate check for guests.
    get userId() {
      return links.signedIn && !links.isGuest ? links.userId : null
    },
    // Maps cloud keys to local file keys. Records without a workspace file, and files that have a
    // replacement, are left out. If two files share a key, the later record wins.
    async copies() {
      const records = await links.records()
      const own = records.filter(
        ([fileKey, record]) =>
          links.belongsToUser(record) && ws.files.has(fileKey) && ws.replacementOf(fileKey) === null,
      )
      return new Map(own.map(([fileKey, { key }]) => [key, fileKey]))
    },
    localCopyOf: (key) => links.localFileKeyOf(key),
    unsentName: (fileKey) => labels.unsentName(fileKey),
    updateFileNames: (files) => labels.applyListedLabels(files),
    // Waits for the upload to settle before it reads the record, since the key could otherwise
    // still be missing or change. Null means that the file has no record even then.
    async keyAfterUpload(fileKey) {
      await uploads.whenSettled(fileKey)
      return links.record(fileKey)?.key ?? null
    },
    newRoomKey: (base) => links.newRoomKey(base),
    placeNewFile: (fileKey) => createdInto(fileKey),
    // Content comes from `given` if there is one, with its own sequence number and the images its
    // snapshot refers to, and otherwise from the local file. It's passed as a function, so nothing
    // is packed or decoded until `uploads.share` asks for it.
    async uploadFile(fileKey, key, register, given) {
      const sent = async () =>
        given
          ? {
              bytes: place.pack(given.snapshot),
              seq: given.headSeq,
              images: [...messageImageHashes(decodeMessage(given.snapshot))],
            }
          : place.content(fileKey)
      return uploads.share(fileKey, sent, register, key)
    },
  }
  const host: OrgHost = {
    ...place.orgCaches,
    now: () => time.now(),
    // Resolves to null once `patience` has passed and never rejects by itself.
    afterMaxWait: () => new Promise((done) => time.after(patience, () => done(null))),
    log,
    getMeta: (fileKey) => ws.files.get(fileKey) ?? null,
    setFileSpace: async (fileKey, space) => void (await ws.queue.run(() => ws.setFileSpace(fileKey, space))),
    // `into` is taken out of the file's own fields and kept in the draft's cloud state instead,
    // together with the current user. `newFilesFor` later finds the draft by these two.
    createOrgFile: ({ into, ...file }) =>
      place.createDraft({
        ...file,
        cloud: { uid: cloud.userId, key: links.newRoomKey('file'), pendingCreate: true, into },
      }),
    newFilesFor: ({ orgId, projectId }) =>
      [...ws.files.values()].filter((meta) => {
        // Files without a draft state get an empty object, so `into` is undefined and the
        // comparison of the organisation fails before `into.projectId` is read. Drafts made under
        // another account don't match `cloud.userId` and stay hidden.
        const { uid, into } = draftStateOf(meta) ?? {}
        const isMeant = into?.orgId === orgId && into.projectId === projectId
        return isMeant && uid === cloud.userId && !ws.isInTrash(meta)
      }),
    // A file that is open or has any recorded change is kept and only loses its place in the
    // organisation. Just an unopened file with a last change number of 0 is deleted.
    async deleteUnlessUsed(fileKey) {
      if (personal.isOpen(fileKey) || (await personal.lastChangeSeq(fileKey)) > 0)
        await ws.queue.run(() => ws.setFileSpace(fileKey, null))
      else await personal.deleteFile(fileKey)
    },
  }

  const service = new OrgService(cloud, host)
  const tell = (d: OrgEvent) => place.serviceEvents.emit({ topic: 'org', d })
  service.onEvent(tell)
  const offs = [
    notifications.onOrg(
      (notice) => void service.handleNotice(notice).catch(() => {}),
      () => service.handleMissedNotices(),
    ),
  ]
  // Passes local changes through the same path as notices from the service. For null, `orgId` is
  // left out altogether instead of being sent as null.
  const hear = (what: string, orgId: string | null) =>
    service.handleNotice({ what, ...(orgId !== null && { orgId }) })
  const gates = createAccessBlockReporter({
    now: () => time.now(),
    refresh: (orgId) => hear('org', orgId),
    tell,
  })
  const hooks = {
    changed: (orgId: string | null) => hear(orgId === null ? 'orgs' : 'org', orgId),
    // With 'a', this retries files in organisation 'a' and files without a known space, but not
    // those in 'b'. With null, it retries every closed file.
    retry(orgId: string | null) {
      gates.met(orgId)
      // for some files it isn't known which organisation refused them, so try these, too
      links.retryClosedFiles((fileKey) => orgId === null || (ws.spaceOf(fileKey)?.orgId ?? orgId) === orgId)
    },
  }
  const pluginsChanged = (d: PluginsEvent) => place.serviceEvents.emit({ topic: 'plugins', d })
  const plugins = new OrgPlugins({
    cloud,
    personal: place.services.plugins,
    texts: place.pluginTexts,
    orgIds: async () => (await service.list()).map(({ id }) => id),
    // `repositories` is declared further down, so this must stay a function that reads it when
    // called. Reading it while `OrgPlugins` is being constructed would throw.
    orgInfo: (orgId) => repositories.orgs.get(orgId),
    // ask the service, since the cached team may be from before it was moved to its workspace
    teamWorkspace: async (team) =>
      (await cloud.client.call('GET /teams/:team', { params: { team } })).team.workspaceId,
    spaceOf: (fileKey) => ws.spaceOf(fileKey),
    tell: pluginsChanged,
    now: () => time.now(),
    log,
  })
  offs.push(
    notifications.onPlugins(
      ({ orgId }) => plugins.handleOrgChange(orgId),
      () => void plugins.reloadAfterInterruption(),
    ),
    // an admin may have removed a rule that kept files closed, or restored their folder
    notifications.onOrg(
      ({ what, orgId }) => {
        // The word boundary lets 'org', 'teams' or 'projects' match, also when followed by a dot,
        // but not 'organisation'. A notice without a string `orgId` retries the files of all
        // organisations.
        if (/^(orgs?|teams?|projects)\b/.test(String(what)))
          hooks.retry(typeof orgId === 'string' ? orgId : null)
      },
      () => hooks.retry(null),
    ),
  )
  const twoFactor = createTwoFactorRepository(links.client)
  const repositories: Pick<
    StoreRepositories,
    'orgs' | 'teams' | 'projects' | 'admin' | 'identity' | 'governance'
  > = {
    orgs: createOrgsRepository(service),
    teams: createTeamsRepository(service),
    projects: createProjectsRepository(service),
    admin: createAdminRepository(service),
    identity: createIdentityRepository(cloud, hooks),
    governance: {
      ...createGovernanceRepository(cloud, hooks),
      ...twoFactor,
      // Comes after the spread of `twoFactor`, since the later member replaces the plain one. A
      // rejected code throws before the refresh and the retry. A failed refresh is ignored,
      // because two-factor sign-in is already on by then.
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
    plugins: createOrgPluginsRepository(plugins),
    sessionChanged: () => service.handleSessionChange(),
    renamed({ space }: FileMeta): void {
      if (space) service.emit({ type: 'files.changed', orgId: space.orgId, projectId: space.projectId })
    },
    /**
     * Called when a file that was created for an organisation's folder has arrived in that folder, or has to stay a
     * draft.
     */
    async placed(fileKey: string, { orgId, projectId }: OrgDestination): Promise<void> {
      // If the file has a space by now, its entry is added to the lists directly. Otherwise only
      // an event says that the folder's files changed.
      const meta = ws.files.get(fileKey)
      if (meta?.space)
        await updateFileLists(service, [], { added: createListEntry(meta, meta.space, cloud.userId) })
      else service.emit({ type: 'files.changed', orgId, projectId })
    },
    /**
     * Returns a location in an organisation as users see it, for example "Acme › Web › Icons". Names that can't be
     * loaded are left out.
     */
    async pathOf({ orgId, teamId, projectId }: OrgDestination): Promise<string> {
      // Turns a failed read into undefined, so that one missing name can't make the whole path
      // fail.
      const nameOf = (read: Promise<unknown>) =>
        read.then(
          (found) => (found as { name?: string } | null)?.name,
          () => undefined,
        )
      // The order of the results is that of the calls, whichever finishes first. Without both a
      // project and a team, the path ends in drafts, as in "Acme › Drafts". If only the team's
      // name can't be loaded, it becomes "Acme › Icons".
      const names = await Promise.all([
        nameOf(repositories.orgs.get(orgId)),
        ...(projectId && teamId
          ? [nameOf(repositories.teams.get(teamId)), nameOf(repositories.projects.get(projectId))]
          : [t('Drafts')]),
      ])
      return names.filter(Boolean).join(' › ')
    },
    refused(refusal: Omit<Refusal, 'orgId'>) {
      const space = refusal.fileKey && ws.spaceOf(refusal.fileKey)
      const named = (refusal.gate as { orgId?: unknown } | null | undefined)?.orgId
      // The space of the refused file takes precedence over the organisation named in the refusal,
      // which counts only if it's a string. A 'network_restricted' refusal is reported without an
      // organisation in either case.
      const orgId = (space && space.orgId) || (typeof named === 'string' ? named : null)
      void gates.refused({ ...refusal, orgId: refusal.code === 'network_restricted' ? null : orgId })
    },
    /** Imports a file into the organisation's folder `given`. Returns null if `given` is a local folder. */
    importFig(bytes: Uint8Array, name: string, given: unknown): Promise<FileMeta> | null {
      // Null is returned at once, not as a promise, so the caller can tell straight away that it
      // has to import the file locally.
      const cleaned = parseImportFolder(given)
      return (
        cleaned && importIntoOrg(service, cleaned, (space: FileSpace) => place.importFig(bytes, name, space))
      )
    },
    // Unsubscribes first, so that no further notice starts work while the service finishes saving.
    close(): Promise<void> {
      for (const off of offs) off()
      return service.whenSaved()
    },
  }
}
