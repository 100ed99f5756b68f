import { isRoomKey } from '../../shared/cloud/keys.ts'
import {
  addOrReplaceMapping,
  isMapping,
  removeMapping,
  sortMappings,
} from '../../shared/dev/hand-off/mappings.ts'
import { validateStatusReport } from '../../shared/dev/hand-off/reports.ts'
import {
  addResource,
  editResource,
  filterAndSortResources,
  isDevResource,
  removeResource,
} from '../../shared/dev/hand-off/resources.ts'
import { validateNodeId, validateNodeIds } from '../../shared/dev/hand-off/validate.ts'
import { t } from '../../shared/i18n/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import type { DevModeEvent, DevModeRepository, FileMeta } from '../../shared/store/index.ts'
import { isStoreError, StoreError } from '../../shared/store/index.ts'
import { SerialQueue } from '../serial-queue.ts'
import { createSharedRecordsClient, type DevModeCloud, NO_CLOUD } from './shared-records.ts'
import { parseStoredList, type StoredList, serializeStoredList } from './stored-list.ts'

/** Stores one text for each file, next to the file's document. */
export interface TextStorage {
  /** Returns a file's text, or null if it has none. */
  load(fileKey: string): Promise<string | null>
  save(fileKey: string, text: string): Promise<void>
  /** Renames a damaged text, so that a new one can be saved. */
  setAside(fileKey: string): Promise<void>
}

export interface DevModeHost {
  resources: TextStorage
  mappings: TextStorage
  /** Returns a file's metadata, or null if the file isn't on this device. */
  fileOf(fileKey: string): FileMeta | null
  userId(): string
  now(): number
  newId(): string
}

/** Where a file's records are stored: at the service if `room` is set, otherwise next to the document. */
interface RecordLocation {
  /** The file's key on this device, or null if it has no local copy. */
  fileKey: string | null
  /** The file's key at the service, or null if it isn't shared. */
  room: string | null
}

const LIST_NAMES = { resources: 'devResources', mappings: 'mappings' } as const

/**
 * Links and code mappings that developers add to layers. Those of shared files are at the service, all others are
 * stored next to the document. They are uploaded when the file is shared.
 */
export class DevModeService {
  readonly events = new Emitter<DevModeEvent>()
  readonly #queues = new Map<string, SerialQueue>()

  /** Files whose records were uploaded, each with its key at the service. */
  readonly #uploadedFiles = new Set<string>()
  #cloud = NO_CLOUD
  #unsubscribers: (() => void)[] = []

  constructor(private readonly host: DevModeHost) {}

  /** Sets the client for the records of shared files, and listens for their changes. */
  connect(cloud: DevModeCloud): void {
    for (const end of this.#unsubscribers.splice(0)) end()
    this.#cloud = cloud
    this.#unsubscribers = [
      cloud.onChange((fileKey, what) => this.#emitChange(what, fileKey, cloud.roomKey(fileKey))),
    ]
  }

  #emitChange(what: DevModeEvent['what'], ...keys: (string | null)[]): void {
    for (const fileKey of new Set(keys)) if (fileKey !== null) this.events.emit({ fileKey, what })
  }

  /** Returns where a file's records are stored. A branch uses those of its main file. */
  #locationOf(fileOrRoomKey: unknown): RecordLocation {
    const key = typeof fileOrRoomKey === 'string' ? fileOrRoomKey : ''
    const copy = this.host.fileOf(key) ? key : isRoomKey(key) ? this.#cloud.localCopyOf(key) : null
    let file = copy === null ? null : this.host.fileOf(copy)
    if (!file && isRoomKey(key)) return { fileKey: null, room: key }
    if (typeof file?.branch?.mainKey === 'string') return { fileKey: file.fileKey, room: file.branch.mainKey }
    if (file?.branch) file = this.host.fileOf(file.branch.mainFileKey)
    if (!file) throw new StoreError('not-found', t("This file isn't on this computer"))
    const room = this.#cloud.roomKey(file.fileKey)
    if (!room && file.space) throw new StoreError('unavailable', t("This service isn't available here"))
    return { fileKey: file.fileKey, room }
  }

  /**
   * Returns the key of a file at the service, or null if it isn't shared. For a branch, this is the key of the branch,
   * while `#locationOf` returns the key of its main file.
   */
  #ownRoomKeyOf(fileOrRoomKey: unknown): string | null {
    const key = typeof fileOrRoomKey === 'string' ? fileOrRoomKey : ''
    if (this.host.fileOf(key)) return this.#cloud.roomKey(key)
    return isRoomKey(key) ? key : null
  }

  /**
   * Returns functions for the records of a shared file. First uploads records from before the file was shared. These
   * also stay on this device, in case sharing ends.
   */
  async #shared(roomKey: string, fileKey: string | null) {
    const records = createSharedRecordsClient(this.#cloud, roomKey)
    if (fileKey !== null && !this.#uploadedFiles.has(`${fileKey} ${roomKey}`)) {
      await this.#uploadLocalRecords('resources', isDevResource, fileKey, roomKey, records.addLink)
      await this.#uploadLocalRecords('mappings', isMapping, fileKey, roomKey, records.setMapping)
      this.#uploadedFiles.add(`${fileKey} ${roomKey}`)
    }
    return records
  }

  /** Uploads a list of records, unless this was done before. */
  async #uploadLocalRecords<T>(
    record: 'resources' | 'mappings',
    isEntry: (value: unknown) => value is T,
    fileKey: string,
    room: string,
    uploadEntry: (entry: T) => Promise<unknown>,
  ): Promise<void> {
    try {
      const kept = await this.#read(record, isEntry, fileKey)
      if (kept.entries.length === 0 || kept.fields.sharedAs === room) return
      for (const entry of kept.entries)
        await uploadEntry(entry).catch((error) => {
          // Ignore that the service already has this entry, or that the layer has too many entries.
          if (!isStoreError(error) || !['conflict', 'invalid'].includes(error.code)) throw error
        })
      kept.fields.sharedAs = room
      await this.host[record].save(fileKey, serializeStoredList(LIST_NAMES[record], kept))
    } catch {
      // Try again later. Viewers may not upload records, and a damaged local record must not hide those at the service.
    }
  }

  /** Changes a stored list. Changes of one list run one after the other, so that each starts with the latest state. */
  async #changeLocalList<T, Answer>(
    record: 'resources' | 'mappings',
    isEntry: (value: unknown) => value is T,
    ownerKey: string,
    change: (entries: readonly T[], home: string) => { list: T[]; answer: Answer },
  ): Promise<Answer> {
    const key = `${record} ${ownerKey}`
    const queue = this.#queues.get(key) ?? new SerialQueue()
    this.#queues.set(key, queue)
    const answer = await queue.run(async () => {
      const kept = await this.#read(record, isEntry, ownerKey, true)
      const { list, answer } = change(kept.entries, ownerKey)
      await this.host[record].save(
        ownerKey,
        serializeStoredList(LIST_NAMES[record], { ...kept, entries: list }),
      )
      return answer
    })
    if (!queue.busy) this.#queues.delete(key)
    return answer
  }

  /**
   * Reads a stored list. Throws if it is damaged. If it is read in order to change it (`isForChange`), a damaged one is
   * renamed and replaced by an empty list instead.
   */
  async #read<T>(
    record: 'resources' | 'mappings',
    isEntry: (value: unknown) => value is T,
    ownerKey: string,
    isForChange = false,
  ): Promise<StoredList<T>> {
    const storage = this.host[record]
    const text = await storage.load(ownerKey)
    try {
      return parseStoredList(text, LIST_NAMES[record], isEntry)
    } catch (error) {
      if (!isForChange || (error as StoreError).code !== 'corrupt') throw error
      await storage.setAside(ownerKey)
      return parseStoredList(null, LIST_NAMES[record], isEntry)
    }
  }

  #writer() {
    const { host } = this
    return { userId: host.userId(), now: host.now(), newId: () => host.newId() }
  }

  createRepository(): DevModeRepository {
    type Records = ReturnType<typeof createSharedRecordsClient>
    /** Makes a change at the service or in the local record, and notifies all views of the file. */
    const change = async <T>(
      what: DevModeEvent['what'],
      asked: string,
      inRoom: (records: Records) => Promise<T>,
      here: (home: string) => Promise<T>,
    ): Promise<T> => {
      const { fileKey, room } = this.#locationOf(asked)
      const answer = room ? await inRoom(await this.#shared(room, fileKey)) : await here(fileKey!)
      this.#emitChange(what, asked, fileKey, room)
      return answer
    }
    const nothing = async (done: Promise<unknown>) => void (await done)
    const own = (asked: string) => {
      const room = this.#ownRoomKeyOf(asked)
      return room === null ? null : createSharedRecordsClient(this.#cloud, room)
    }
    return {
      devResources: async (asked, nodeIds) => {
        const ids = validateNodeIds(nodeIds)
        if (ids?.length === 0) return []
        const { fileKey, room } = this.#locationOf(asked)
        if (room) return (await this.#shared(room, fileKey)).links(ids)
        const { entries } = await this.#read('resources', isDevResource, fileKey!)
        return filterAndSortResources(entries, ids).map((entry) => ({ ...entry, fileKey: fileKey! }))
      },
      addDevResource: (asked, input) =>
        change(
          'resources',
          asked,
          (records) => records.addLink({ ...input, nodeId: validateNodeId(input.nodeId) }),
          (home) =>
            this.#changeLocalList('resources', isDevResource, home, (entries) => {
              const { list, added } = addResource(entries, home, input, this.#writer())
              return { list, answer: added }
            }),
        ),
      editDevResource: (asked, id, patch) =>
        change(
          'resources',
          asked,
          (records) => records.editLink(id, patch),
          (home) =>
            this.#changeLocalList('resources', isDevResource, home, (entries) => {
              const { list, edited } = editResource(entries, id, patch, this.#writer())
              return { list, answer: edited }
            }),
        ),
      removeDevResource: (asked, id) =>
        change(
          'resources',
          asked,
          (records) => nothing(records.removeLink(id)),
          (home) =>
            this.#changeLocalList('resources', isDevResource, home, (entries) => ({
              list: removeResource(entries, id),
              answer: undefined,
            })),
        ),
      codeConnect: async (asked) => {
        const { fileKey, room } = this.#locationOf(asked)
        if (room) return (await this.#shared(room, fileKey)).mappings()
        const { entries } = await this.#read('mappings', isMapping, fileKey!)
        return sortMappings(entries).map((entry) => ({ ...entry, fileKey: fileKey! }))
      },
      setCodeConnect: (asked, input) =>
        change(
          'codeConnect',
          asked,
          (records) => records.setMapping(input),
          (home) =>
            this.#changeLocalList('mappings', isMapping, home, (entries) => {
              const { list, mapping } = addOrReplaceMapping(entries, home, input, this.#writer())
              return { list, answer: mapping }
            }),
        ),
      removeCodeConnect: (asked, nodeId, label) =>
        change(
          'codeConnect',
          asked,
          (records) => nothing(records.removeMapping(validateNodeId(nodeId), String(label))),
          (home) =>
            this.#changeLocalList('mappings', isMapping, home, (entries) => ({
              list: removeMapping(entries, validateNodeId(nodeId), String(label)),
              answer: undefined,
            })),
        ),
      reportStatus: async (asked, report) => {
        const clean = validateStatusReport(report)
        await own(asked)?.reportStatus(clean)
      },
      // These calls have no effect if the file isn't shared, because no other users have access to it.
      viewed: async (asked) => void (await own(asked)?.viewed()),
      setStatusNotifications: async (asked, notify) => void (await own(asked)?.notify(notify === true)),
      prototypeMembers: async (asked) => (await own(asked)?.players()) ?? [],
      invitePrototype: async (asked, email) => {
        const records = own(asked)
        if (!records) throw new StoreError('invalid', t('Share this file to invite people to its prototype'))
        const { noLetter } = await records.invite(parseEmail(email))
        return { noLetter: noLetter === true }
      },
      removePrototype: async (asked, email) => {
        const records = own(asked)
        if (!records) throw new StoreError('invalid', t("This file isn't shared"))
        await records.uninvite(parseEmail(email))
      },
    }
  }
}

function parseEmail(value: unknown): string {
  const email = typeof value === 'string' ? value.trim() : ''
  if (!/^[^\s@,]+@[^\s@,]+$/.test(email)) throw new StoreError('invalid', 'bad email address')
  return email
}
