/*
 * Turns calls from pages into calls on the parts of `cloud`, which hold the links, local copies,
 * uploads and drafts. Many arguments arrive as `unknown` and are checked, converted or given a
 * default before they are passed on. Sharing first waits for an upload of the file that is in
 * progress, and opening a file can leave an intent that a later call collects once. The second
 * factory does the same for the drafts and their cache. Neither factory keeps state of its own:
 * what lasts between calls lives in `cloud`.
 */
import { messageImageHashes } from '../../../shared/document/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { type DraftsRepository, type MultiplayerRepository, StoreError } from '../../../shared/store/index.ts'
import type { Cloud } from '../cloud.ts'
import { updateLocation } from '../copies/file-location.ts'
import { downloadAllDrafts } from '../drafts/download-all.ts'
import { checkLinkAccess, checkPassword, sanitizeLinkPatch, sanitizeOpenIntent } from './check-arguments.ts'

type Fields = Record<string, unknown>

/**
 * Creates the part of the store's interface with which pages share files. The arguments come from pages, so each is
 * checked.
 */
export function createMultiplayerRepository(cloud: Cloud, pageConnection?: object): MultiplayerRepository {
  // These objects are read once, when the repository is created, so replacing one of them on
  // `cloud` later would have no effect here. `cloud.renderers` and `place.ws` are read at each
  // call instead.
  const { links, copies, access, labels, uploads, tracker, calls, drafts, intents, place } = cloud

  // Reads the state only after `whenComplete`. `share` and `unlockFile` return `links.state`
  // directly, without this wait.
  const state = async (fileKey: string) => {
    await copies.whenComplete(fileKey)
    return links.state(fileKey)
  }

  return {
    // A string `server` and `token` sign in. Without them, the call signs out, unless `isDeleted`
    // is true: then only the files of that account are released, and another account's session
    // goes on.
    async setSession(session: unknown) {
      const { server, token, userId, isGuest, isDeleted } = (session ?? {}) as Fields
      const person = typeof userId === 'string' ? { userId } : {}
      if (typeof server !== 'string' || typeof token !== 'string') {
        // No session at all passes null as the second argument. An object without a usable token
        // passes its `userId`, or undefined if it has none, so `cloud.setSession` can tell these
        // cases apart.
        if (isDeleted !== true) return cloud.setSession(null, session == null ? null : person.userId)
        if (person.userId) {
          // If 'a' was deleted while 'b' is signed in, b's session stays and just a's files are
          // released. If 'a' is signed in, the sign-out is finished before the release starts.
          if (links.userId === person.userId) await cloud.setSession(null, null)
          await drafts.releaseFilesOfDeletedAccount(person.userId)
        }
        return { signedIn: links.signedIn }
      }
      return cloud.setSession({ server, token, ...person, ...(isGuest === true && { isGuest }) })
    },
    async owners() {
      const { ws } = place
      return ws.ownersOf([...ws.files.values()].filter(({ fileKey }) => !ws.hasLostAccess(fileKey)))
    },
    status: async () => ({ signedIn: links.signedIn }),
    fileState: state,
    async share(fileKey: string, content: unknown) {
      const { snapshot, headSeq } = (content ?? {}) as Fields
      // Head seq 0 is accepted, while 1.5 or the string '3' is refused before anything is awaited
      // or uploaded.
      if (!(snapshot instanceof Uint8Array) || !Number.isInteger(headSeq))
        throw new StoreError('invalid', "share needs the file's snapshot and head seq")
      // a new draft is uploaded automatically; once that is done, the file needn't be uploaded again
      await uploads.whenSettled(fileKey)
      if (links.record(fileKey)) return links.state(fileKey)
      const editorType = place.ws.files.get(fileKey)?.editorType
      // The snapshot is decoded just to collect the hashes of its images. The upload gets the
      // page's own bytes, packed. This comes before the upload, so if decoding throws, no file is
      // created at the service.
      const images = [...messageImageHashes(decodeMessage(snapshot))]
      // The content is packed when `uploads.share` asks for it. `seq` is the number that came with
      // this snapshot, so the page must pass two values that belong together.
      await uploads.share(
        fileKey,
        async () => ({ bytes: place.pack(snapshot), seq: headSeq as number, images }),
        (key, name) => links.client.call('POST /files', { body: { key, name, editorType } }),
      )
      return links.state(fileKey)
    },
    async listRemote() {
      const { files } = await links.client.call('GET /me/shared', {})
      // the service doesn't list files that are in the trash, so `trashedAt` is null for all of these
      void labels.applyListedLabels(files.map(({ key, name }) => ({ key, name, trashedAt: null })))
      // The labels aren't awaited, so the page can get the list before they are applied.
      return files
    },
    async openShared(key: unknown, password: unknown, intent: unknown, options: unknown) {
      const { early, fresh } = (options ?? {}) as Fields
      // For a listed draft, the password and the options play no part, because `copies.open` is
      // skipped. The key used from here on is the one that `drafts` or `copies` returns, which
      // needn't equal the argument.
      const listed = drafts.keyOfListedDraft(String(key))
      if (listed !== null) await drafts.ensureDownloaded(listed)
      const fileKey =
        listed ??
        (await copies.open(String(key), {
          password: checkPassword(password) ?? undefined,
          early: early === true,
          fresh: fresh === true,
        }))
      const { ws } = place
      // The check and the restore run in one task of the queue, and the page gets the file's key
      // only after that task is done.
      await ws.queue.run(async () => {
        // A file without a link record counts as not owned, since its role is undefined. An
        // owner's own file stays in the trash.
        const meta = ws.files.get(fileKey)
        // For another user's file, only the local copy was moved to the trash. Opening the file restores it.
        if (meta && ws.isInTrash(meta) && links.record(fileKey)?.role !== 'owner')
          await ws.restore({ files: [fileKey] })
      })
      // If nothing is left of the intent after this, an intent stored by an earlier call stays in
      // place.
      const shown = sanitizeOpenIntent(intent)
      if (shown) intents.set(fileKey, shown)
      return { fileKey }
    },
    // Hands out an intent once: a second call returns null. There is no `await` between reading
    // and deleting, so two calls can't get the same one.
    async takeOpenIntent(fileKey: string) {
      const intent = intents.get(fileKey) ?? null
      intents.delete(fileKey)
      return intent
    },
    async unlockFile(fileKey: string, password: unknown) {
      await access.unlockAndReconnect(fileKey, String(password))
      return links.state(fileKey)
    },
    // Resolves to undefined instead of the result of `changeLink`, but a failure still rejects. A
    // null from `checkPassword` is passed on here, whereas `openShared` turns it into undefined.
    setLinkPassword: async (fileKey: string, password: unknown) =>
      void (await calls.changeLink(fileKey, { linkPassword: checkPassword(password) })),
    async transferOwnership(fileKey: string, email: unknown) {
      const members = await calls.transferOwnership(fileKey, String(email))
      // the file isn't one of the user's drafts any more, so update the list of drafts
      void drafts.sync()
      return members
    },
    // Without a connection for the file, the message is dropped and the call still succeeds. The
    // same goes for `presence`.
    signal: async (fileKey: string, to: unknown, data: unknown) =>
      links.connectionOf(fileKey)?.sendIfConnected({ t: 'signal', to: Number(to), data }),
    presence: async (fileKey: string, data: unknown) =>
      links.connectionOf(fileKey)?.sendIfConnected({ t: 'presence', data }),
    members: (fileKey: string) => calls.loadMembers(fileKey),
    people: (fileKey: string) => calls.loadPeopleWithAccess(fileKey),
    // The location is updated before the page gets the info, so a failed update rejects this call
    // too.
    async fileInfo(fileKey: string) {
      const info = await calls.info(fileKey)
      await updateLocation(place.ws, fileKey, info)
      return info
    },
    // Only the value true allows copying; 1 or 'true' turns it off.
    setViewersCanCopy: (fileKey: string, isAllowed: unknown) =>
      calls.changeLink(fileKey, { viewersCanCopy: isAllowed === true }),
    requestEdit: (fileKey: string) => calls.requestEdit(fileKey),
    requests: (fileKey: string) => calls.loadEditRequests(fileKey),
    answerRequest: (fileKey: string, userId: unknown, approve: unknown) =>
      calls.answerEditRequest(fileKey, String(userId), approve === true),
    setLinkAccess: (fileKey: string, linkAccess: unknown) =>
      calls.changeLink(fileKey, { linkAccess: checkLinkAccess(linkAccess) }),
    updateLink: async (fileKey: string, patch: unknown) =>
      calls.changeLink(fileKey, sanitizeLinkPatch(patch)),
    // Any role other than 'viewer', undefined included, is sent as 'editor'.
    invite: (fileKey: string, email: unknown, role: unknown) =>
      calls.invite(fileKey, String(email), role === 'viewer' ? role : 'editor'),
    removeMember: (fileKey: string, email: unknown) => calls.removeMember(fileKey, String(email)),
    exclusions: (fileKey: string) => calls.teamPeople(fileKey),
    exclude: (fileKey: string, user: unknown) => calls.setExcluded(fileKey, String(user), true),
    include: (fileKey: string, user: unknown) => calls.setExcluded(fileKey, String(user), false),
    fileReport: (fileKey: string) => calls.report(fileKey),
    fileActivity: (fileKey: string, query: unknown) => calls.activity(fileKey, (query ?? {}) as Fields),
    uploads: async () => tracker.list(),
    retryUpload: async (id: unknown) => tracker.retry(String(id)),
    cancelUpload: async (id: unknown) => tracker.cancel(String(id)),
    // All calls through this repository pass the same `pageConnection`, so telling pages apart
    // needs a repository for each.
    restRender: async (fileKey: string, on: unknown, options: unknown, token: unknown) =>
      cloud.renderers.setEditorAvailable(fileKey, on, options, token, pageConnection),
    restAnswer: (fileKey: string, id: unknown, answer: unknown) =>
      cloud.renderers.sendResponse(fileKey, String(id), answer),
  }
}

/** Creates the part of the store's interface that concerns the user's drafts in the cloud. */
export const createDraftsRepository = (cloud: Cloud): DraftsRepository => {
  const { drafts } = cloud
  return {
    status: async () => drafts.status,
    async refresh() {
      // if this fails because the device is offline, the returned status says so
      await drafts.refresh().catch(() => {})
      // The sync isn't awaited, so the returned status doesn't tell how it ended.
      void drafts.sync()
      return drafts.status
    },
    cacheInfo: () => drafts.cache.getUsage(),
    setCacheLimit: (bytes: unknown) => drafts.setCacheLimit(Number(bytes)),
    clearCache: () => drafts.clearCache(),
    bringAll: () => downloadAllDrafts(cloud),
  }
}
