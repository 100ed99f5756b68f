import { randomLettersAndDigits } from '../../shared/cloud/keys.ts'
import { t } from '../../shared/i18n/index.ts'
import { encodeMessage } from '../../shared/schema/index.ts'
import type { OpenIntent } from '../../shared/shared-link.ts'
import type { MultiplayerEvent } from '../../shared/store/index.ts'
import { createAnalyticsService } from '../analytics/service.ts'
import { createPreviewService } from '../previews/service.ts'
import { highestSessionNumber } from '../session-numbers.ts'
import { newFileKey } from '../workspace/rules.ts'
import { createRemoteBranches, OpenedBranches } from './branches.ts'
import { connectCommentsAndNotifications } from './calls/comments-and-notifications.ts'
import { AccessCalls } from './calls/file-calls.ts'
import { RoomVersions } from './calls/room-versions.ts'
import type { CloudClientParts, CloudSession } from './client.ts'
import type { CloudHost } from './cloud-host.ts'
import { Access } from './copies/access.ts'
import { LocalCopies } from './copies/copies.ts'
import { UsedFiles } from './copies/files-in-use.ts'
import { markAndRenameCopy } from './copies/mark-separate-copy.ts'
import { SessionNumbers } from './copies/session-numbers.ts'
import { TemporaryConnections } from './copies/temporary-connections.ts'
import { draftStateOf, isLostOrgCopy } from './drafts/draft-state.ts'
import { PersonalDrafts } from './drafts/drafts.ts'
import { FileLabels } from './file-labels.ts'
import {
  documentWithoutOwnChanges,
  findLastCommonSeq,
  readJournalTail,
  replaceOpenDocument,
} from './journal-queries.ts'
import { SavedLinks } from './kept-links.ts'
import { createOrgLibraries } from './libraries.ts'
import type { LinkHost, TimeSource } from './link-host.ts'
import { CloudLinks } from './links.ts'
import { createOrgServices } from './orgs.ts'
import { RequestEditors } from './renderers.ts'
import { sendUsageData } from './send-usage.ts'
import { SignedInAccount } from './signed-in-account.ts'
import { createTransfers } from './transfers.ts'

export interface CloudEnvironment {
  time: TimeSource
  connect: LinkHost['connect']
  client?: Pick<CloudClientParts, 'fetch' | 'readDelays' | 'sleep'>
  /** How long lists wait for the service before they show cached data, in ms. */
  patience?: number
}

const CACHE_FALLBACK_DELAY = 1000

export type Cloud = ReturnType<typeof createCloud>

/**
 * Creates all features that use the cloud service, for one open workspace. They emit their events through
 * `place.serviceEvents`.
 */
export function createCloud(place: CloudHost, environment: CloudEnvironment) {
  const { ws, journals, blobs, personal, log, sharing } = place
  const { time, patience = CACHE_FALLBACK_DELAY } = environment
  const random = (length: number) => randomLettersAndDigits(length, (bytes) => crypto.getRandomValues(bytes))
  const emitFileEvent = (d: MultiplayerEvent) => place.serviceEvents.emit({ topic: 'multiplayer', d })
  const name = (fileKey: string) => ws.files.get(fileKey)?.name ?? null
  const content = (fileKey: string) => place.content(fileKey)

  /**
   * Runs a task on a file while no other page of the browser runs one. First reloads the file's link to the service,
   * which another page may have changed.
   */
  const alone = <T>(fileKey: string, task: () => Promise<T>): Promise<T> =>
    sharing
      ? sharing.alone(fileKey, async () => {
          await links.reloadLink(fileKey)
          return task()
        })
      : task()

  const transferStarAndRecents = (fileKey: string, replacement: string) =>
    ws.queue
      .run(() => ws.transferStarAndRecents(fileKey, replacement))
      .catch((error) => log('warn', `${replacement}: its star and its entry in Recents aren't saved`, error))

  const kept = new SavedLinks(place, () => links)
  /** Keys of the files that were created since the program started. */
  const created = new Set<string>()
  /** Keys of the files that lists currently show as inaccessible. */
  const closed = new Set<string>()
  const links: CloudLinks = new CloudLinks(
    {
      load: () => kept.load(),
      save: (state) => kept.save(state),
      ...(place.place && { place: place.place }),
      randomText: random,
      setDeviceOrdinal: (ordinal) => place.setDeviceOrdinal(ordinal),
      file: (fileKey) => ({
        readJournalTail: (after) => readJournalTail(journals, fileKey, after),
        hasOwn: (after) => journals.hasOwnChangesAfter(fileKey, after),
        async hasImage(ids, isShown) {
          const here = await blobs.has(ids)
          if (!isShown || !here.includes(true)) return here.includes(true)
          const shown = new Set((await content(fileKey)).images)
          return ids.some((id, i) => here[i] && shown.has(id))
        },
        addToJournal: (make) => journals.merge(fileKey, make),
        finishUpload: () => alone(fileKey, () => uploads.resumeUpload(fileKey)),
        sendImages: (ids) => owed.uploadChangeImages(fileKey, ids),
        fetchImages: (ids) => images.downloadChangeImages(fileKey, ids),
        sendSnapshot: (seq, isAsInRoom) => upkeep.uploadSnapshot(fileKey, seq, isAsInRoom),
        async savepoint(always) {
          const key = links.record(fileKey)?.key
          const query = always ? { always: '1' as const } : {}
          if (key) await links.client.call('POST /files/:key/savepoint', { params: { key }, query })
        },
        checkAccess: () => access.closeIfInaccessible(fileKey),
        renders: () => renderers.rendererFlagsOf(fileKey),
      }),
      ...(sharing && { isMine: (fileKey) => sharing.isMine(fileKey) }),
      filesToConnect: (fileKeys) => used.filesToConnect(fileKeys),
      connect: environment.connect,
      time,
      log,
      changed(fileKey, state, isPresence) {
        emitFileEvent({ fileKey, state, ...(isPresence && { isPresence }) })
        // Update lists when the user has lost or regained access to a file. They hide inaccessible files, or at least
        // their thumbnails.
        if (links.isClosed(fileKey) === closed.has(fileKey)) return
        if (!closed.delete(fileKey)) closed.add(fileKey)
        ws.events.emit({ type: 'prefs.updated' })
      },
      onMessage(fileKey, message) {
        if (message.t === 'image') {
          void images.queueUploadedImage(fileKey, message.sha1)
          void owed.noteUploaded(fileKey, message.sha1)
          return
        }
        if (message.t === 'welcome') {
          void numbers.reserveIfFewLeft(fileKey)
          void images.ask(fileKey)
          void owed.retryMissingUploads(fileKey)
          if (!ws.files.get(fileKey)?.branch) void arrivals.registerBranch(fileKey)
        }
        calls.handleRoomMessage(fileKey, message)
        renderers.heard(fileKey, message)
        if (message.t === 'welcome' || message.t === 'label')
          labels
            .follow(fileKey, message.label)
            .catch((error) => log('warn', `${fileKey}: its new name isn't kept`, error))
        emitFileEvent({ fileKey, state: links.state(fileKey), message })
      },
      onLinkEnd: (fileKey, end) => void copies.handleLinkEnd(fileKey, end),
      // a guest has no drafts in which the local copy could be kept
      closesWithAccess: (fileKey) => links.isGuest || ws.spaceOf(fileKey) !== null,
      isHere: (uid) => ws.isAccessibleOwner(uid),
      async keep(fileKey, record, leave) {
        const { key, role, uid } = record
        if (role !== 'owner') await markAndRenameCopy(ws, fileKey, key)
        await drafts.keepAsDraft(fileKey, uid, leave, record)
      },
      onSessionEnd: (reason) => place.serviceEvents.emit({ topic: 'session', d: { reason } }),
      serviceBack: () => notifications.retryNow(),
      refused: (refusal) => orgs.refused(refusal),
    },
    { fetch: place.fetch, streams: place.streams, ...environment.client },
  )

  const labels = new FileLabels(personal, links)

  const transfers = createTransfers({
    place,
    links,
    pathOf: (space) => orgs.pathOf(space),
    fromLibrary: (sha1, fileKey) => libraries.downloadImage(sha1, fileKey),
    alone,
    left: (fileKey, uid) => drafts.markAsLocalOnly(fileKey, uid),
    time,
    sleep: environment.client?.sleep,
  })
  const { tracker, upkeep, thumbnails, uploads, images, owed } = transfers
  const seat = new SignedInAccount(ws, time, () => transfers.forgetForeign())

  const calls = new AccessCalls(links, time, log)
  const renderers: RequestEditors = new RequestEditors(links, {
    file: (fileKey) => ws.files.get(fileKey),
    randomText: random,
    publish: (fileKey, restJob) => emitFileEvent({ fileKey, state: links.state(fileKey), restJob }),
    flush: (fileKey) => journals.flush(fileKey),
    log,
  })
  const versions = new RoomVersions(links, {
    meta: (fileKey) => ws.getMeta(fileKey),
    headTable: (fileKey) => place.headTable(fileKey),
    follow: (fileKey, document) => images.follow(fileKey, document),
    unpack: (bytes) => place.unpack(bytes),
    async createFile(name, message, { editorType, enabledLibraries }) {
      const file = { fileKey: newFileKey(), name, snapshot: encodeMessage(message), message }
      const { fileKey } = await place.createSharedFile(file)
      return ws.queue.run(() => ws.patchFile(fileKey, { editorType, enabledLibraries }))
    },
    time,
  })
  const access = new Access(links, {
    isDraft: (fileKey) => ws.files.get(fileKey)?.cloud != null,
    async gone(fileKey) {
      const wasMine = links.record(fileKey)?.role === 'owner'
      await drafts.handleDeletedAtService(fileKey)
      if (!wasMine && !links.record(fileKey))
        emitFileEvent({ fileKey, state: links.state(fileKey), isOver: true })
    },
    time,
    log,
  })
  const copies = new LocalCopies(links, access, {
    newFileKey,
    alone,
    create: (file) => place.createSharedFile(file),
    unpack: (bytes) => place.unpack(bytes),
    hasDocument: (fileKey) => place.hasDocument(fileKey),
    fill: (fileKey, snapshot, message) => place.fill(fileKey, snapshot, message),
    replaceOpenDocument: (fileKey, ...into) => replaceOpenDocument(journals, fileKey, ...into),
    headSeq: (fileKey) => personal.lastChangeSeq(fileKey),
    documentWithoutOwnChanges: (fileKey, after) =>
      documentWithoutOwnChanges(journals, fileKey, after).catch(() => null),
    lastCommonEntry: (fileKey, drawn) => findLastCommonSeq(journals, fileKey, drawn),
    ownChangesAfter: (fileKey, after) =>
      readJournalTail(journals, fileKey, after).then(
        ({ own }) => own.map(({ message }) => message),
        () => null,
      ),
    name,
    kept(fileKey) {
      const { name = t('Untitled'), editorType, space, invitedTo, branch } = ws.files.get(fileKey) ?? {}
      return { name, editorType, space, invitedTo, branch }
    },
    isOpen: async (fileKey) => (sharing ? sharing.isTaken(fileKey) : personal.isOpen(fileKey)),
    follow: (fileKey, document) => images.follow(fileKey, document),
    reportProgress: (fileKey, opening) => emitFileEvent({ fileKey, state: links.state(fileKey), opening }),
    async keepOldCopyAsDraft(fileKey, to, link) {
      const { key, uid } = links.record(fileKey)!
      // rename the copy first, because it is registered as a draft under its current name
      await markAndRenameCopy(ws, fileKey, key)
      const cloud = ws.files.get(fileKey)?.cloud
      await drafts.keepAsDraft(fileKey, uid, link)
      if (cloud) await personal.patchMeta(to, { cloud })
    },
    async onReplaced(fileKey, replacedBy, replacedWhy) {
      await transferStarAndRecents(fileKey, replacedBy)
      await branches
        .replaced?.(fileKey, replacedBy)
        .catch((error) => log('warn', `branch ${replacedBy}: its record didn't come`, error))
      emitFileEvent({ fileKey, state: links.state(fileKey), replacedBy, replacedWhy })
    },
    time,
    log,
  })

  const drafts: PersonalDrafts = new PersonalDrafts({
    host: personal,
    links,
    labels,
    uploads,
    copies,
    content,
    alone,
    sharing,
    addUploadMessage: (fileKey, text) => tracker.setErrorText(fileKey, text),
    placed: (fileKey, into) =>
      void orgs.placed(fileKey, into).catch((error) => log('warn', `${fileKey} is in no list yet`, error)),
    time,
    emit: (d) => place.serviceEvents.emit({ topic: 'cloud', d }),
  })

  const numbers = new SessionNumbers(links, {
    numbersOf: (fileKey) => journals.sessionNumbersOf(fileKey),
    takeNumbers: (fileKey, block) => journals.saveSessionNumbers(fileKey, block),
    highestInDocument: async (fileKey, ordinal) =>
      highestSessionNumber(await place.headTable(fileKey), ordinal),
    deviceNumber: () => place.deviceOrdinal(),
    time,
    log,
  })
  const used: UsedFiles = new UsedFiles(links, place, (fileKey) => analytics.closedFile(fileKey))
  const visits = new TemporaryConnections(links, {
    time,
    isWanted: (fileKey) => personal.isOpen(fileKey),
    sharing,
  })

  const branches = createRemoteBranches({
    links,
    visits,
    uploads,
    keyOfListedDraft(fileKey) {
      const place = draftStateOf(ws.files.get(fileKey) ?? {})
      return place?.remote && place.uid === links.userId ? place.key : null
    },
    linkAgain: (fileKey, key, role) =>
      copies.restoreLink(fileKey, {
        key,
        role,
        uid: personal.ownerOf(fileKey) ?? undefined,
        wasShared: true,
      }),
    sendImages: (fileKey, ids) => owed.uploadChangeImages(fileKey, ids),
    content,
    pack: (message) => place.pack(message),
    unpack: (bytes) => place.unpack(bytes),
    reserveLayerIds: (fileKey) => numbers.reserveIfFewLeft(fileKey),
    time,
  })

  const arrivals = new OpenedBranches(links, {
    ensureMainFile: async (key) => drafts.keyOfListedDraft(key) ?? copies.open(key),
    onBranchOpened: async (files) => branches.joined?.(files),
    log,
  })

  const talk = connectCommentsAndNotifications(place, links, calls, environment)
  const { notifications } = talk
  notifications.onOpenRequested((roomKey) => {
    const fileKey = links.localFileKeyOf(roomKey)
    if (fileKey) emitFileEvent({ fileKey, state: links.state(fileKey), restWanted: true })
  })
  notifications.onChange(({ item }) => {
    // a notification about a file may mean that the user has access to it again
    const fileKey = item?.fileKey ? links.localFileKeyOf(item.fileKey) : null
    if (fileKey) links.retryClosedFiles((each) => each === fileKey)
  })
  const orgs = createOrgServices({
    place,
    links,
    labels,
    uploads,
    notifications,
    createdInto: (fileKey) => drafts.registerInOrg(fileKey),
    time,
    patience,
  })
  const libraries = createOrgLibraries({
    place,
    links,
    uploads,
    notifications,
    onImageArrived: (sha1) => images.noteArrived(sha1),
    time,
  })
  const analytics = createAnalyticsService({ place, links, newId: () => random(20), time })
  const { aiReports } = place
  if (aiReports)
    aiReports.server = {
      userId: () => (links.signedIn && !links.isGuest ? links.userId : null),
      send: (rows) =>
        sendUsageData(links.client, () => links.client.call('POST /me/ai-usage', { body: { rows } })),
    }

  const previews =
    place.previews &&
    createPreviewService({
      ...place.previews,
      client: links.client,
      now: Date.now,
      randomText: random,
      fileName: name,
      roomKey: (fileKey) => links.record(fileKey)?.key ?? null,
      blobs,
      async devMode(fileKey) {
        const api = place.services.devMode.createRepository()
        const [devResources, codeConnect] = await Promise.all([
          api.devResources(fileKey),
          api.codeConnect(fileKey),
        ])
        return devResources.length + codeConnect.length > 0 ? { fileKey, devResources, codeConnect } : null
      },
      pack: (message) => place.pack(message),
      log,
    })
  if (previews) place.previews?.keep(previews.blobRefs, previews.repository.list)

  journals.sentUpTo = (fileKey) => kept.lastSentSeq(fileKey)
  ws.events.on((event) => event.type === 'file.created' && created.add(event.file.fileKey))
  journals.isSessionCountCurrent = (fileKey) => created.has(fileKey) || links.wasSynchronised(fileKey)
  journals.whenShort = (fileKey, lastSeq) => links.markJournalShortened(fileKey, lastSeq)
  // Sends local changes to the service. `JournalAppender` in src/store/files/journal-appender.ts emits each new journal
  // entry, and the file's link sends local ones to the file's live session. This runs inside the file's queue, so no
  // change from another user can be added in between.
  journals.changes.on(({ fileKey, seq, kind, message, decoded, sessionID }) => {
    if (kind === 'remote') return
    const link = links.connectionOf(fileKey)
    if (link) link.queueLocalChange(seq, message, decoded, sessionID !== 0)
    // the page made this change before it learned that the user has lost access to the file
    else if (links.hasLostAccess(fileKey))
      void links.handleLostAccess(fileKey).catch((error) => log('error', 'a lost copy', error))
  })
  journals.correctionsForLateChange = async (change, readMissed, readDocumentWithout) =>
    links.connectionOf(change.fileKey)?.correctionsForLateChange(change, readMissed, readDocumentWithout) ??
    []
  blobs.whenMissing = (id) => images.downloadFromAnywhere(id)
  place.newFiles(drafts)
  ws.ownerOfCopy = (fileKey) => links.record(fileKey)?.uid ?? null
  ws.hasLostAccess = (fileKey) =>
    links.hasLostAccess(fileKey) || isLostOrgCopy(ws.files.get(fileKey) ?? {}, links.record(fileKey) !== null)
  ws.replacementOf = (fileKey) => {
    const replacement = links.replacementOf(fileKey)
    return replacement !== null && ws.files.has(replacement) ? replacement : null
  }
  ws.isAccessDenied = (fileKey) => links.isClosed(fileKey)
  ws.isViewOnly = (fileKey) => links.record(fileKey)?.role === 'viewer'

  const offOrgNews = notifications.onOrg(
    ({ what }) => {
      // the files of a deleted organisation return to their owners' drafts
      if (what === 'orgs') void drafts.sync(true)
      if (/^(orgs?|teams?|projects)\b/.test(String(what))) access.scheduleAccessCheck()
      // an open file may have been moved to a folder that the user has access to, so try to connect it again
      else if (what === 'files') links.retryClosedFiles((fileKey) => personal.isOpen(fileKey))
    },
    () => {
      links.noteServiceReachable()
      access.scheduleAccessCheck()
      drafts.syncIfDue()
    },
  )

  return {
    place,
    time,
    seat,
    links,
    numbers,
    used,
    visits,
    tracker,
    uploads,
    images,
    access,
    labels,
    calls,
    renderers,
    copies,
    drafts,
    versions,
    branches,
    thumbnails,
    previews,
    notifications,
    orgs,
    libraries,
    analytics,
    /**
     * What to show first when a shared file opens, for example the comment to which a link leads. Stored by file key
     * until the file's page requests it.
     */
    intents: new Map<string, OpenIntent>(),
    /** Returns the tokens that open password-protected files, so that other tabs of the browser can use them. */
    passes: () => Object.fromEntries(links.client.passes),
    /** Adds tokens for password-protected files that another tab received, and opens files that waited for one. */
    takePasses(passes: Record<string, string>) {
      for (const [key, pass] of Object.entries(passes)) {
        if (links.client.passes.get(key) === pass) continue
        links.client.passes.set(key, pass)
        const fileKey = links.localFileKeyOf(key)
        if (fileKey !== null && links.record(fileKey)?.locked) links.reconnectAfterUnlock(fileKey)
      }
    },
    onPass(listener: () => void) {
      links.client.onPassAdded = listener
    },
    /**
     * Called when a guest has logged in. The guest's tokens for password-protected files are later exchanged for the
     * account's own.
     */
    goOnFromGuest(guest: NonNullable<typeof links.client.formerGuest>) {
      links.client.formerGuest = guest
    },
    /**
     * Moves the stars and entries in Recents of older copies that a restored backup brought back. They go to the newer
     * copies, which lists show instead.
     */
    async transferStarsOfRestoredCopies() {
      for (const [fileKey] of await links.records()) {
        const replacement = ws.replacementOf(fileKey)
        if (replacement !== null) await transferStarAndRecents(fileKey, replacement)
      }
    },
    opened(fileKey: string) {
      used.markOpenedAndConnect(fileKey)
      // the page that created the file may have closed before it registered the file at the service
      if (sharing && !links.record(fileKey)) void drafts.sync()
    },
    /**
     * Signs an account in, or signs out if `session` is null. When signing out, `absent` is the account whose session
     * ended without a logout: its files stay available offline. After a logout, `absent` is null.
     */
    async setSession(session: CloudSession | null, absent?: string | null) {
      const taking = links.setSession(session)
      // set the user before waiting for the network: lists then show the right files at once, and new files belong to
      // the right account
      const isPerson = session !== null && !session.isGuest
      seat.setAccounts(links.userId, isPerson ? null : absent)
      drafts.handleAccountChange()
      const status = await taking
      // the service may have named the session's account only now
      if (session && links.client.session === session)
        seat.setAccounts(links.userId, links.isGuest ? ws.absentAccount : null)
      talk.sessionChanged()
      orgs.sessionChanged()
      if (status.signedIn) transfers.resume()
      if (status.signedIn) aiReports?.scheduleReport()
      if (status.signedIn) previews?.sessionChanged()
      void drafts.sessionChanged()
      return status
    },
    /**
     * Reconnects after the network changed. `isLost` means that existing connections are dead, because the
     * device has switched networks or slept. Otherwise a network has become available.
     */
    networkChanged(isLost = false) {
      if (isLost) links.reconnectAll()
      else links.reconnectOfflineFiles()
      notifications.networkChanged(isLost)
    },
    async close() {
      offOrgNews()
      notifications.close()
      await Promise.all([analytics.close(), aiReports?.close()])
      await orgs.close()
      drafts.close()
      transfers.close()
      await links.close()
      await kept.close()
    },
  }
}
