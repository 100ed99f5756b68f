/*
 * Builds the object through which the cloud code reaches a store on disk, mostly by handing calls
 * on to the store's documents, blobs, hosts and operations. Control also goes the other way:
 * several setters put the cloud's callbacks into the store, which calls them later. Creating the
 * object already changes the store, as it registers functions that name blobs still needed outside
 * the documents. The caches for organisations, libraries and plugins check account ids and names
 * before they build a path from them.
 */
import { chmod, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  atomicWrite,
  createDurableFolder,
  readJsonOrNull,
  readJsonWithBackup,
  writeJsonAtomic,
  writeJsonWithBackup,
} from '../disk/atomic-files.ts'
import { encodeSnapshot, parseSnapshotFile } from '../disk/snapshot-file.ts'
import { DiskLibraryCache } from '../libraries/library-files.ts'
import { findMissedEntries } from '../live/merge.ts'
import type { LocalStore } from '../root.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { CloudHost, Journals } from './cloud-host.ts'
import { addEditSessions } from './copies/edit-sessions.ts'
import type { CloudState } from './links.ts'

/** Gives the cloud's features access to a workspace folder on disk. */
export function createDiskHost(store: LocalStore): CloudHost {
  const { ws, documents, blobs, hosts, operations, log, serviceEvents, services } = store
  const { dirs } = documents.store.parts
  const saved = join(dirs.root, 'multiplayer.json')
  const linkOf = (fileKey: string) => join(dirs.files, fileKey, 'link.json')
  const previews = join(dirs.root, 'previews.json')
  const files = documents.store
  const libraries = createLibraryCaches(dirs)
  // Images of cached libraries count as used too. The function looks at the folders anew with each
  // call, so libraries that are cached later are included.
  operations.otherBlobRefs.push(libraries.blobRefs)
  // If this file is damaged, read its backup. Otherwise it would be unknown which shared files the local ones belong
  // to, and which changes the service still lacks.
  const loadState = async () => (await readJsonWithBackup(saved))?.value ?? null
  // Images that still have to be uploaded may exist only here. They must not be deleted, even if the current document
  // doesn't use them.
  operations.otherBlobRefs.push(async () => {
    // Reads the saved state with each call, so it knows what was owed at the last save. Errors
    // aren't caught here: an empty list would say that nothing is owed.
    const links = Object.values(((await loadState()) as Partial<CloudState> | null)?.links ?? {})
    return links.flatMap((link) => link?.owed ?? [])
  })
  return {
    ws,
    log,
    serviceEvents,
    services,
    personal: hosts.createPersonalDraftsHost(),
    fetch: hosts.fetch,
    streams: true,
    journals: {
      changes: files.journaledChanges,
      // An accessor and not a copied value: both sides have to see the same current value, even
      // after either replaces it.
      get sentUpTo() {
        return files.lastSentSeqOf
      },
      set sentUpTo(sentUpTo) {
        files.lastSentSeqOf = sentUpTo
      },
      get isSessionCountCurrent() {
        return files.areNextSessionsUnused
      },
      set isSessionCountCurrent(isSessionCountCurrent) {
        files.areNextSessionsUnused = isSessionCountCurrent
      },
      // There is one place for this callback, so a second assignment replaces the first.
      set whenShort(whenShort: (fileKey: string, lastSeq: number) => void) {
        files.onJournalTooShort = whenShort
      },
      // Binds `head` and `actor`, so the cloud needn't know them. The frames are read only if
      // `late` calls its second argument. With `seen` 12 and `seq` 15 the read gets 12; without
      // `seen` it gets 15.
      set correctionsForLateChange(late: Journals['correctionsForLateChange']) {
        files.correctionsForLateChange = (change, head, actor) =>
          late(
            change,
            async () =>
              findMissedEntries(change, await files.readFrames(actor, head, change.seen ?? change.seq)),
            (without) => documents.snapshots.messagesWithout(actor, head, without),
          )
      },
      changesAfter: (fileKey, after) => files.changesAfter(fileKey, after),
      hasOwnChangesAfter: (fileKey, after) => files.hasOwnChangesAfter(fileKey, after),
      flush: (fileKey) => files.flush(fileKey),
      // `make` works with the same head that the journal hands out for this append, so what it
      // leaves out is worked out against the state that the merge goes onto.
      merge: (fileKey, make) =>
        documents.journal.appendMerged(fileKey, (head, actor) =>
          make((without) => documents.snapshots.messagesWithout(actor, head, without)),
        ),
      editSessionsOf: (fileKey) => files.lastBatches(fileKey),
      sessionNumbersOf: (fileKey) => files.countSessionNumbers(fileKey),
      saveSessionNumbers: (fileKey, block) => files.saveSessionBlock(fileKey, block),
    },
    blobs: {
      has: (ids) => blobs.has(ids),
      put: (bytes) => blobs.put(bytes),
      get: (id) => blobs.get(id),
      // A blob without an entry gives null, while a size of 0 stays 0.
      sizes: async (ids) => (await blobs.stat(ids)).map((stat) => stat?.size ?? null),
      get whenMissing() {
        return blobs.downloadMissing
      },
      set whenMissing(bring) {
        blobs.downloadMissing = bring
      },
    },
    newFiles(drafts) {
      operations.newFiles = drafts
    },
    place: store.place,
    loadState,
    // Has to stay the counterpart of `loadState`, which relies on the backup that this write
    // keeps.
    saveState: (state) => writeJsonWithBackup(dirs.tmp, saved, state),
    fileLinks: {
      read: (fileKey) => readJsonOrNull(linkOf(fileKey)),
      write: (fileKey, link) => writeJsonAtomic(dirs.tmp, linkOf(fileKey), link),
      remove: (fileKey) => rm(linkOf(fileKey), { force: true }),
    },
    deviceOrdinal: () => documents.files.deviceOrdinal,
    setDeviceOrdinal: (ordinal) => store.setDeviceOrdinal(ordinal),
    // The sequence number, the images and the path come from one compaction and so describe the
    // same state. Edit sessions are added only to the bytes that are handed out; nothing is
    // written back to the snapshot here.
    async content(fileKey) {
      // the service stores documents in the same format as the snapshots on disk
      const { path, seq, blobRefs, lastBatchSeq } = await documents.snapshots.compactToSnapshot(fileKey)
      return { bytes: addEditSessions(await readFile(path), lastBatchSeq), seq, images: blobRefs }
    },
    imagesOf: (fileKey) => documents.extras.blobRefs(fileKey),
    headTable: async (fileKey) => (await documents.snapshots.readCurrentTable(fileKey)).table,
    hasDocument: (fileKey) => documents.extras.hasDocument(fileKey),
    // Any failure to read counts as no thumbnail, not just a missing file. The copy makes a plain
    // Uint8Array of Node's Buffer.
    thumbnail: (fileKey) =>
      readFile(join(dirs.files, fileKey, 'thumbnail.png')).then(
        (png) => new Uint8Array(png),
        () => null,
      ),
    createSharedFile: (file) => hosts.createSharedFile(file),
    fill: (fileKey, snapshot, message) => hosts.saveCloudDocument(fileKey, snapshot, message),
    createDraft: (input) => hosts.createDraft(input),
    importFig: (bytes, name, space) => operations.importFigBytes(bytes, name, null, space),
    // A change reads, alters and writes the whole file. Without the queue two changes could read
    // the same state, and the later write would drop the earlier change. The queue belongs to the
    // returned object, so only changes made through the same one wait for each other.
    recordStorage(name) {
      const path = join(dirs.root, `${name}.json`)
      const queue = new SerialQueue()
      return {
        read: () => readJsonOrNull(path),
        change: (change) =>
          queue.run(async () => writeJsonAtomic(dirs.tmp, path, change(await readJsonOrNull(path)))),
      }
    },
    aiReports: store.ai.reports,
    orgCaches: createOrgCaches(dirs),
    localLibraries: store.libraries,
    libraryCache: libraries.of,
    pluginTexts: createPluginStorage(dirs),
    previews: {
      load: () => readJsonOrNull(previews),
      save: (records) => writeJsonAtomic(dirs.tmp, previews, records),
      html: {
        // Found relative to this module, whatever the working directory is.
        template: () => readFile(new URL('./preview/index.html', import.meta.url), 'utf8'),
        // the target may be on another volume than the usual temporary folder, so write the temporary file next to it
        write: (path, bytes) => atomicWrite(join(path, '..'), path, bytes),
      },
      // `refs` joins the others in the list, while `of` replaces what was set before.
      keep(refs, of) {
        operations.otherBlobRefs.push(refs)
        operations.previewsOf = of
      },
    },
    pack: encodeSnapshot,
    unpack: (bytes) => parseSnapshotFile(bytes).message(),
  }
}

/** Ids that are safe as file names. */
const SAFE_FILE_NAME = /^[A-Za-z0-9_-]{1,64}$/

/**
 * Keeps one file for each organisation in a folder for each account, such as `orgs/u1/o1.json`.
 */
function createOrgCaches(dirs: { root: string; tmp: string }): CloudHost['orgCaches'] {
  const folder = join(dirs.root, 'orgs')
  const fileOf = (uid: string, orgId: string) => {
    // The ids become parts of a path. One such as `../x` would lead out of the folder; it throws,
    // as dots and slashes don't match.
    if (!SAFE_FILE_NAME.test(uid) || !SAFE_FILE_NAME.test(orgId))
      throw new Error(`no file for ${uid} in ${orgId}`)
    return join(folder, uid, `${orgId}.json`)
  }
  return {
    async cachedOrgIds(uid) {
      const names = await readdir(join(folder, uid))
      // Makes `o1` of `o1.json` and passes over the `libraries` folder, which lies beside these
      // files.
      return names.flatMap((name) => (name.endsWith('.json') ? name.slice(0, -'.json'.length) : []))
    },
    loadCache: (uid, orgId) => readJsonOrNull(fileOf(uid, orgId)),
    async saveCache(uid, orgId, cache) {
      const path = fileOf(uid, orgId)
      // No cache means that the file has to go; `force` makes it no error if there is none.
      if (!cache) return rm(path, { force: true })
      await createDurableFolder(join(folder, uid))
      // the file contains names of colleagues, so other users of this device must not read it
      await chmod(folder, 0o700)
      // Comes last, when the folder is closed to others, so the names don't lie open even for a
      // moment. The mode of `orgs` covers the folders of all accounts in it.
      await atomicWrite(dirs.tmp, path, JSON.stringify(cache))
    },
  }
}

/** Creates the caches for libraries of organisations, in one folder for each account. */
function createLibraryCaches(dirs: { root: string; tmp: string }) {
  const folder = join(dirs.root, 'orgs')
  const of = (uid: string) => {
    // Throws for what can't be a folder's name, which is why `blobRefs` filters the names before
    // it calls this.
    if (!SAFE_FILE_NAME.test(uid)) throw new Error(`no folder for ${uid}`)
    return new DiskLibraryCache(join(folder, uid, 'libraries'), dirs.tmp)
  }
  return {
    of,
    async blobRefs() {
      // Without the folder there are no accounts to ask. A stray entry such as `.cache` has to be
      // left out, or `of` would throw and the whole answer would fail.
      const people = (await readdir(folder).catch(() => [])).filter((name) => SAFE_FILE_NAME.test(name))
      const refs = await Promise.all(people.map((uid) => of(uid).blobRefs()))
      return refs.flatMap((each) => [...each])
    },
  }
}

function createPluginStorage(dirs: { root: string; tmp: string }): CloudHost['pluginTexts'] {
  const root = join(dirs.root, 'plugins')
  const fileOf = (uid: string, path: readonly string[]) => {
    // The account id is checked like the rest. `data.json` and `my-plugin` pass; `..`, `a/b`,
    // `notes.txt` and an empty name throw.
    const names = [uid, ...path]
    // the names come from the service or a plugin's manifest, so they must not lead out of the folder
    if (!names.every((name) => /^[\w-]{1,80}(\.json)?$/.test(name)))
      throw new Error(`no file for ${names.join('/')}`)
    return join(root, ...names)
  }
  return {
    read: (uid, path) =>
      readFile(fileOf(uid, path), 'utf8').catch((error) => {
        // Only a missing file reads as null. Other errors go on to the caller, who would otherwise
        // take an unreadable text for one that was never written.
        if (error.code === 'ENOENT') return null
        throw error
      }),
    async write(uid, path, text) {
      const file = fileOf(uid, path)
      // Creates the folders first, since `chmod` needs `root` to exist, and closes `root` before
      // the text is written into it.
      await createDurableFolder(dirname(file))
      await chmod(root, 0o700)
      await atomicWrite(dirs.tmp, file, text)
    },
  }
}
