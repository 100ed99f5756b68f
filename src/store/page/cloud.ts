/*
 * Gives the cloud client what it needs from a browser page: timers, sockets, stored files, images
 * and records. `connectPageCloud` builds a host from the store, creates the cloud with it and then
 * routes events back, such as network changes, links written by other pages and files changing
 * hands between pages. Much of the host only forwards to the store. The rest guards state that
 * several pages share, by locks, by refreshing records before use and by writing only changed
 * links.
 */
import { deflateSync, inflateSync } from 'fflate'
import { encodeOwnCanvas } from '../../shared/container/index.ts'
import { messageImageHashes, newDocumentMessage } from '../../shared/document/index.ts'
import {
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  encodeMessage,
  SCHEMA_BINARY,
} from '../../shared/schema/index.ts'
import { type Cloud, type CloudEnvironment, createCloud } from '../cloud/cloud.ts'
import type { CloudHost, Journals } from '../cloud/cloud-host.ts'
import type { Socket, SocketEvents, TimeSource } from '../cloud/link-host.ts'
import type { LinkRecord } from '../cloud/link-record.ts'
import type { CloudState } from '../cloud/links.ts'
import { withCloudCalls } from '../cloud/store-calls.ts'
import { createMemoryCache } from '../libraries/org/cache.ts'
import { findMissedEntries } from '../live/merge.ts'
import { isFileLocked, runExclusively } from './locks.ts'
import { flushToDisk, KEYS, parseRecord, writeRecord } from './records.ts'
import type { StoreInPage } from './store.ts'

/**
 * `performance.now` is monotonic, so delays measured with it don't jump when the system clock is
 * set. `after` returns a function that cancels the timer.
 */
const time: TimeSource = {
  now: () => performance.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms)
    return () => clearTimeout(timer)
  },
}

function openSocket(address: string, events: SocketEvents): Socket {
  const socket = new WebSocket(address)
  // Without this, binary messages would arrive as a Blob, which can't be wrapped in a Uint8Array
  // directly.
  socket.binaryType = 'arraybuffer'
  socket.onopen = () => events.open()
  socket.onmessage = ({ data }) => events.message(typeof data === 'string' ? data : new Uint8Array(data))
  socket.onclose = ({ code }) => events.close(code)
  return {
    // Data is dropped unless the socket is open, because a WebSocket throws when asked to send
    // while it is still connecting.
    send: (data) =>
      socket.readyState === WebSocket.OPEN && socket.send(data as string | Uint8Array<ArrayBuffer>),
    close: (code, reason) => socket.close(code, reason),
  }
}

const CODECS = {
  inflateRaw: (bytes: Uint8Array) => inflateSync(bytes),
  deflateRaw: (bytes: Uint8Array) => deflateSync(bytes),
}
const packSnapshot = (message: Uint8Array) =>
  encodeOwnCanvas(SCHEMA_BINARY, message, DOCUMENT_FORMAT_VERSION, CODECS)

/**
 * Connects a browser page's store with the cloud service. The home page keeps the list of drafts up to date, and an
 * editor synchronises the file that it shows.
 */
export function connectPageCloud(
  store: StoreInPage,
  role: 'home' | 'editor',
  environment: Partial<CloudEnvironment> = {},
): Cloud {
  // `environment` is spread last, so a caller can replace the clock and the socket.
  const cloud = createCloud(createPageCloudHost(store, role), { time, connect: openSocket, ...environment })
  globalThis.addEventListener?.('online', () => cloud.networkChanged())
  const links = KEYS.link('')
  store.storage.watch((key, value) => {
    if (key.startsWith(links)) cloud.links.storeLinkOfOtherPage(key.slice(links.length), parseRecord(value))
  })
  store.extension = { serve: (api) => withCloudCalls(api, cloud, store.ws) }
  // Called when the synchronisation of a file moves to or from this page. Before taking over, the
  // link is refreshed, since the page that had the file may have written a newer one.
  store.files.onSynchronisationChange = async (fileKey, isOurs) => {
    if (!isOurs) return cloud.links.handOverToPage(fileKey)
    await store.storage.refresh?.(KEYS.link(fileKey))
    await cloud.links.takeOverConnection(fileKey)
  }
  return cloud
}

function createPageCloudHost(store: StoreInPage, role: 'home' | 'editor'): CloudHost {
  const { ws, storage, files, documents, blobs, hosts, log } = store
  const links = createLinkStorage(store)
  const blobPlace: CloudHost['blobs'] = {
    has: (ids) => blobs.has(ids),
    put: (bytes) => blobs.put(bytes),
    get: (id) => blobs.get(id),
    // The sizes keep the order of the ids, with null for each blob that isn't stored.
    sizes: (ids) => Promise.all(ids.map(async (id) => (await blobs.stat(id))?.size ?? null)),
    // An accessor rather than a copied value, so that a download function assigned later reaches
    // `blobs.downloadMissing`, which `PageBlobs.get` calls when a blob isn't found.
    get whenMissing() {
      return blobs.downloadMissing
    },
    set whenMissing(bring) {
      blobs.downloadMissing = bring
    },
  }
  return {
    ws,
    log,
    serviceEvents: store.serviceEvents,
    services: store.services,
    personal: hosts.createPersonalDraftsHost(),
    fetch: (address, request) => fetch(address, request),
    streams: false,
    journals: {
      changes: files.changes,
      get sentUpTo() {
        return files.sentUpTo
      },
      set sentUpTo(sentUpTo) {
        files.sentUpTo = sentUpTo
      },
      get isSessionCountCurrent() {
        return files.isSessionCountCurrent
      },
      set isSessionCountCurrent(isSessionCountCurrent) {
        files.isSessionCountCurrent = isSessionCountCurrent
      },
      // Adapts the store's callback to the one the cloud expects. The missed entries are looked up
      // only if the cloud calls the function passed for them.
      set correctionsForLateChange(late: Journals['correctionsForLateChange']) {
        files.followLateChange = (change, data, file) =>
          late(
            change,
            async () => findMissedEntries(change, data.frames),
            (without) => hosts.messagesWithout(file, data, without),
          )
      },
      changesAfter: (fileKey, after) => files.changesAfter(fileKey, after),
      hasOwnChangesAfter: async (fileKey, after) =>
        (await files.changesAfter(fileKey, after)).changes.some(({ kind }) => kind !== 'remote'),
      flush: () => flushToDisk(storage),
      merge: (fileKey, make) =>
        files.merge(fileKey, (file, data) => make((without) => hosts.messagesWithout(file, data, without))),
      editSessionsOf: async () => ({}),
      sessionNumbersOf: (fileKey) => files.countSessionNumbers(fileKey),
      saveSessionNumbers: (fileKey, block) => files.setSessionBlock(fileKey, block),
    },
    blobs: blobPlace,
    newFiles(drafts) {
      store.newFiles = drafts
    },
    loadState: links.load,
    saveState: links.save,
    deviceOrdinal: () => store.deviceOrdinal,
    setDeviceOrdinal: (ordinal) => store.setDeviceOrdinal(ordinal),
    async content(fileKey) {
      // The message and `seq` come from the same snapshot, so the packed bytes, the number and the
      // image hashes describe one state.
      const { message, seq } = await documents.compactToSnapshot(fileKey)
      return { bytes: packSnapshot(message), seq, images: [...messageImageHashes(decodeMessage(message))] }
    },
    imagesOf: (fileKey) => files.run(fileKey, async (_, { record }) => record.blobRefs),
    headTable: (fileKey) => documents.headTable(fileKey),
    hasDocument: async (fileKey) => files.has(fileKey),
    thumbnail: async (fileKey) => {
      const picture = store.thumbnail(fileKey)
      // Only a PNG thumbnail is handed on; one of another type counts as none.
      return picture?.mime === 'image/png' ? picture.bytes : null
    },
    // Leaves out `message`, so the store gets only the remaining fields. The file belongs to no
    // folder and is marked as received.
    createSharedFile: ({ message: _, ...file }) =>
      store.addFile({ ...file, folderId: null, isReceived: true }),
    createDraft: (file) =>
      store.addFile({
        ...file,
        folderId: null,
        snapshot: encodeMessage(newDocumentMessage({ thumbnail: true })),
      }),
    importFig: (bytes, name, space) => store.importFigBytes(bytes, name, null, space),
    recordStorage(name) {
      const key = KEYS.service(name)
      const read = async () => {
        await storage.refresh?.(key)
        return parseRecord(storage.get(key))
      }
      return {
        read,
        // Reads the record again inside the lock, so that each change builds on the latest one. If
        // two pages each add 1 to a stored 5, the result is 7; reading before the lock could give
        // 6.
        change: (change) =>
          runExclusively(name, async () => {
            writeRecord(storage, key, change(await read()))
            await flushToDisk(storage)
          }),
      }
    },
    orgCaches: {
      async cachedOrgIds(uid) {
        const prefix = KEYS.org(uid, '')
        return storage.keys(prefix).map((key) => key.slice(prefix.length))
      },
      loadCache: async (uid, orgId) => parseRecord(storage.get(KEYS.org(uid, orgId))),
      // A missing cache deletes the stored record instead of writing an empty one.
      async saveCache(uid, orgId, cache) {
        if (cache) writeRecord(storage, KEYS.org(uid, orgId), cache)
        else storage.remove(KEYS.org(uid, orgId))
      },
    },
    pluginTexts: {
      async read(uid, path) {
        const key = KEYS.pluginText(uid, path)
        return storage.getAsync ? storage.getAsync(key) : storage.get(key)
      },
      async write(uid, path, text) {
        // `set` reports failure by a falsy result, which is turned into an error so that the
        // caller doesn't take the text for saved.
        if (!storage.set(KEYS.pluginText(uid, path), text)) throw new Error('the browser has no room')
      },
    },
    fill: (fileKey, snapshot) => hosts.saveCloudDocument(fileKey, snapshot),
    localLibraries: store.libraries,
    libraryCache: createMemoryCache,
    pack: packSnapshot,
    unpack: (bytes) => hosts.decodeLibraryAsset(bytes),
    sharing: {
      isMine: (fileKey) => files.isOpen(fileKey),
      follow: (fileKey) => files.startSynchronising(fileKey),
      // A file is taken if this page has it open or if it is locked.
      isTaken: async (fileKey) => files.isOpen(fileKey) || isFileLocked(fileKey),
      followsDrafts: role === 'home',
      // Runs a task for a file under a lock named after it. File records and links are refreshed
      // after the lock is gained, so the task sees what an earlier holder wrote.
      alone: (fileKey, task) =>
        runExclusively(`cloud:${fileKey}`, async () => {
          for (const prefix of [KEYS.meta(''), KEYS.link('')]) await storage.refresh?.(prefix)
          return task()
        }),
    },
  }
}

/**
 * Loads and saves which local files are linked with which files at the service. Each link is a separate record. A page
 * writes only the links that it has changed, since other pages may change others.
 */
function createLinkStorage({ storage }: StoreInPage) {
  /** How each file is linked with the cloud service, as this page last read or wrote it. */
  let known: Map<string, string> | null = null
  return {
    async load(): Promise<unknown> {
      const prefix = KEYS.link('')
      const saved = new Map(
        storage.keys(prefix).map((key) => [key.slice(prefix.length), storage.get(key) ?? 'null']),
      )
      // Only the first load sets the baseline. If a later load replaced it, it could contain links
      // added by other pages, and a `save` of a state without them would delete those.
      known ??= saved
      const links = Object.fromEntries([...saved].map(([fileKey, text]) => [fileKey, JSON.parse(text)]))
      return { installationId: storage.get(KEYS.installation) ?? undefined, links }
    },
    async save(state: object): Promise<void> {
      const { installationId, links } = state as CloudState
      // The first installation id stays; a later save with a different one doesn't replace it.
      if (storage.get(KEYS.installation) === null) storage.set(KEYS.installation, installationId)
      const next = new Map(
        Object.entries(links).map(([fileKey, record]) => [fileKey, JSON.stringify(record)]),
      )
      for (const [fileKey, text] of next) {
        // Unchanged links are skipped, so this page doesn't write back links that it merely
        // loaded.
        if (known?.get(fileKey) === text) continue
        const saved = parseRecord<LinkRecord>(storage.get(KEYS.link(fileKey)))
        // For the same `copy`, the higher `since` wins: a saved 8 is kept against our 5, while a
        // saved 5 is replaced by our 8. A different `copy` is overwritten whatever its `since`.
        const { copy, since } = links[fileKey]!
        // don't overwrite a newer link: another page may have synchronised the file further in the meantime
        if (saved?.copy !== copy || saved.since <= since) storage.set(KEYS.link(fileKey), text)
      }
      // Deletes only links that this page knew and its state no longer has. A link that another
      // page added isn't in `known` and therefore stays.
      for (const fileKey of known?.keys() ?? []) if (!next.has(fileKey)) storage.remove(KEYS.link(fileKey))
      known = next
      await flushToDisk(storage)
    },
  }
}
