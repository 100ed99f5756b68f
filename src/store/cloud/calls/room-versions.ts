import type { Version } from '../../../shared/cloud/records.ts'
import { createRestoreMessage, NodeTable, restoreDocumentRoot } from '../../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message } from '../../../shared/schema/index.ts'
import type {
  FileMeta,
  FilesRepository,
  OpenedFile,
  VersionInput,
  VersionRecord,
} from '../../../shared/store/index.ts'
import { versionAsOpenedFile, versionDateLabel } from '../../versions.ts'
import { downloadAndApplyChanges } from '../copies/room-changes.ts'
import { unpackMessage } from '../copies/room-snapshot.ts'
import type { TimeSource } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'

export interface VersionsHost {
  meta(fileKey: string): FileMeta
  headTable(fileKey: string): Promise<NodeTable>
  /** Downloads the images of an older version of a file, which this device may never have had. */
  follow(fileKey: string, document: Message): Promise<void>
  /** Creates a local file with this document. It takes over some settings of `source`. */
  createFile(name: string, document: Message, source: FileMeta): Promise<FileMeta>
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  time: TimeSource
}

/** How long to wait for the user's last changes to reach the service before a version is saved, in ms. */
const SEND_TIMEOUT = 3000
const POLL_INTERVAL = 50

/** The versions of shared files. They are stored at the service and are the same for all users. */
export class RoomVersions {
  constructor(
    private readonly links: CloudLinks,
    private readonly host: VersionsHost,
  ) {}

  /** Returns the key under which the service has a file's versions, or null if the file is only on this device. */
  keyOf(fileKey: string): string | null {
    const record = this.links.record(fileKey)
    return record && !record.pendingUpload ? record.key : null
  }

  /** Whether a version on this device is from before the file was shared. */
  isFromBeforeSharing(fileKey: string, { seq }: VersionRecord): boolean {
    return seq <= (this.links.record(fileKey)?.unsharedUntil ?? -1)
  }

  async list(key: string): Promise<VersionRecord[]> {
    const { versions } = await this.links.client.call('GET /files/:key/versions', { params: { key } })
    return versions.map(toVersionRecord)
  }

  /** Waits until the service has the user's last changes, but for 3 s at most. */
  async #waitForLastChanges(fileKey: string) {
    const { time } = this.host
    const end = time.now() + SEND_TIMEOUT
    while (this.links.connectionOf(fileKey)?.pendingCount && time.now() < end)
      await new Promise<void>((done) => time.after(POLL_INTERVAL, done))
  }

  async create(fileKey: string, roomKey: string, input: VersionInput = {}): Promise<VersionRecord> {
    await this.#waitForLastChanges(fileKey)
    const { kind, title, description, restoredFrom } = input
    const body = { kind, title, description, restoredFrom }
    const { version } = await this.links.client.call('POST /files/:key/versions', {
      params: { key: roomKey },
      body,
    })
    return toVersionRecord(version)
  }

  async update(
    key: string,
    id: string,
    patch: { title?: string | null; description?: string | null } = {},
  ): Promise<VersionRecord> {
    const { title, description } = patch
    const body = { title, description }
    const params = { key, id }
    return toVersionRecord(
      (await this.links.client.call('PATCH /files/:key/versions/:id', { params, body })).version,
    )
  }

  async #read(
    fileKey: string,
    key: string,
    id: string,
  ): Promise<{ record: VersionRecord; document: Message }> {
    const read = await this.#rebuildVersion(key, id)
    await this.host.follow(fileKey, read.document)
    return read
  }

  /**
   * Returns a file's document as it was in a version. The service has a snapshot from before the version, to which all
   * later changes up to the version are applied.
   */
  async #rebuildVersion(key: string, id: string): Promise<{ record: VersionRecord; document: Message }> {
    const { client } = this.links
    const params = { key, id }
    const { version } = await client.call('GET /files/:key/versions/:id', { params })
    const { bytes, headers } = await client.bytes('GET /files/:key/versions/:id/snapshot', { params })
    const document = restoreDocumentRoot(decodeMessage(await unpackMessage(bytes, this.host.unpack)))
    const after = Number(headers.get('x-seq')) || 0
    if (after >= version.seq) return { record: toVersionRecord(version), document }
    const table = NodeTable.fromMessage(document)
    await downloadAndApplyChanges(this.links, key, table, after, version.seq)
    return { record: toVersionRecord(version), document: table.toMessage({ keepDerived: true }) }
  }

  async open(fileKey: string, key: string, id: string): Promise<OpenedFile> {
    const { record, document } = await this.#read(fileKey, key, id)
    return versionAsOpenedFile(this.host.meta(fileKey), record, encodeMessage(document))
  }

  async backUpAndDiffToVersion(fileKey: string, roomKey: string, versionId: string): Promise<Uint8Array> {
    const { document } = await this.#read(fileKey, roomKey, versionId)
    // Read the current document before the service saves it as a version. Restoring then only removes layers that are
    // in the saved version. Layers that other users add in between stay in the file.
    const head = await this.host.headTable(fileKey)
    await this.#waitForLastChanges(fileKey)
    const query = { always: '1' as const }
    await this.links.client.call('POST /files/:key/savepoint', { params: { key: roomKey }, query })
    return encodeMessage(createRestoreMessage(head, NodeTable.fromMessage(document)))
  }

  async createFileFromVersion(fileKey: string, roomKey: string, versionId: string): Promise<FileMeta> {
    const { record, document } = await this.#read(fileKey, roomKey, versionId)
    const source = this.host.meta(fileKey)
    const label = record.title ?? versionDateLabel(record.createdAt)
    return this.host.createFile(`${source.name} (${label})`, document, source)
  }
}

export const toVersionRecord = ({ editors, kind, ...version }: Version): VersionRecord => ({
  ...version,
  kind: kind as VersionRecord['kind'],
  blobRefs: [],
  editors: editors.map(({ id }) => id),
})

/**
 * Lets pages read the versions of shared files from the service. Versions from before a file was shared are still on
 * this device.
 */
export function withRoomVersions(files: FilesRepository, versions: RoomVersions): FilesRepository {
  const isHere = async (fileKey: string, id: string) =>
    (await files.listVersions(fileKey)).some((version) => version.id === id)
  const where = async <T>(
    fileKey: string,
    id: string,
    room: (key: string) => Promise<T>,
    here: () => Promise<T>,
  ) => {
    const key = versions.keyOf(fileKey)
    return key === null || (await isHere(fileKey, id)) ? here() : room(key)
  }
  return {
    ...files,
    async listVersions(fileKey) {
      const key = versions.keyOf(fileKey)
      const own = await files.listVersions(fileKey)
      if (key === null) return own
      const others = await versions.list(key).catch((error) => {
        if (own.length === 0) throw error
        return []
      })
      if (own.length === 0) return others
      // versions from before the file was shared come last, as the oldest ones, even if this device's clock was wrong
      // then
      const before = own.filter((version) => versions.isFromBeforeSharing(fileKey, version))
      const since = own.filter((version) => !before.includes(version))
      return [...[...others, ...since].sort((a, b) => b.createdAt - a.createdAt), ...before]
    },
    createVersion(fileKey, input) {
      const key = versions.keyOf(fileKey)
      return key === null ? files.createVersion(fileKey, input) : versions.create(fileKey, key, input)
    },
    updateVersion: (fileKey, id, patch) =>
      where(
        fileKey,
        id,
        (key) => versions.update(key, id, patch),
        () => files.updateVersion(fileKey, id, patch),
      ),
    openVersion: (fileKey, id) =>
      where(
        fileKey,
        id,
        (key) => versions.open(fileKey, key, id),
        () => files.openVersion(fileKey, id),
      ),
    restoreDiff: (fileKey, id) =>
      where(
        fileKey,
        id,
        (key) => versions.backUpAndDiffToVersion(fileKey, key, id),
        () => files.restoreDiff(fileKey, id),
      ),
    duplicateVersion: (fileKey, id) =>
      where(
        fileKey,
        id,
        (key) => versions.createFileFromVersion(fileKey, key, id),
        () => files.duplicateVersion(fileKey, id),
      ),
  }
}
