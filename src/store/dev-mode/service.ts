import type { CodeConnectMapping } from '../../shared/dev/connect/mapping.ts'
import type { DevResourceRecord } from '../../shared/dev/resource.ts'
import { t } from '../../shared/i18n/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import type { DevModeEvent, DevModeRepository, FileMeta } from '../../shared/store/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import { SerialQueue } from '../queue.ts'
import { cleanNodeId, cleanNodeIds } from './clean.ts'
import { isMapping, listMappings, removeMapping, setMapping } from './mappings.ts'
import { type KeptList, readList, writeList } from './record.ts'
import { cleanReport } from './reports.ts'
import { addResource, editResource, isResource, listResources, removeResource } from './resources.ts'

/** Texts beside each file's document. */
export interface Shelf {
  /** Null when there is none. */
  load(fileKey: string): Promise<string | null>
  save(fileKey: string, text: string): Promise<void>
  setAside(fileKey: string): Promise<void>
}

export interface DevModeHost {
  resources: Shelf
  mappings: Shelf
  /** Null for a file that isn't on this computer. */
  fileOf(fileKey: string): FileMeta | null
  userId(): string
  now(): number
  newId(): string
}

const NAMES = { resources: 'devResources', mappings: 'mappings' } as const

/** Links on layers and the code of components, kept beside files that only this computer has. */
export class DevModeService {
  readonly events = new Emitter<DevModeEvent>()
  readonly #queues = new Map<string, SerialQueue>()

  constructor(private readonly host: DevModeHost) {}

  /** A branch shows what its main file has. */
  #homeOf(asked: unknown): string {
    let file = typeof asked === 'string' ? this.host.fileOf(asked) : null
    const main = file?.branch?.mainFileKey
    if (file && !file.space && main) file = this.host.fileOf(main)
    if (!file) throw new StoreError('not-found', t("This file isn't on this computer"))
    if (file.space) throw new StoreError('unavailable', t("This service isn't available here"))
    return file.fileKey
  }

  /** One write of a record after the other: each reads what the last one left. */
  async #change<T, Answer>(
    record: 'resources' | 'mappings',
    isEntry: (value: unknown) => value is T,
    asked: unknown,
    change: (entries: readonly T[], home: string) => { list: T[]; answer: Answer },
  ): Promise<Answer> {
    const home = this.#homeOf(asked)
    const key = `${record} ${home}`
    const queue = this.#queues.get(key) ?? new SerialQueue()
    this.#queues.set(key, queue)
    const answer = await queue.run(async () => {
      const kept = await this.#read(record, isEntry, home, true)
      const { list, answer } = change(kept.entries, home)
      await this.host[record].save(home, writeList(NAMES[record], { ...kept, entries: list }))
      return answer
    })
    if (!queue.busy) this.#queues.delete(key)
    const what = record === 'resources' ? 'resources' : 'codeConnect'
    for (const fileKey of new Set([asked as string, home])) this.events.emit({ fileKey, what })
    return answer
  }

  /** A damaged record is set aside before anything is written, and never taken for an empty one. */
  async #read<T>(
    record: 'resources' | 'mappings',
    isEntry: (value: unknown) => value is T,
    home: string,
    writes = false,
  ): Promise<KeptList<T>> {
    const shelf = this.host[record]
    const text = await shelf.load(home)
    try {
      return readList(text, NAMES[record], isEntry)
    } catch (error) {
      if (!writes || (error as StoreError).code !== 'corrupt') throw error
      await shelf.setAside(home)
      return readList(null, NAMES[record], isEntry)
    }
  }

  #writer() {
    const { host } = this
    return { userId: host.userId(), now: host.now(), newId: () => host.newId() }
  }

  api(): DevModeRepository {
    const resources = <A>(
      asked: unknown,
      change: (list: readonly DevResourceRecord[], home: string) => { list: DevResourceRecord[]; answer: A },
    ) => this.#change('resources', isResource, asked, change)
    const mappings = <A>(
      asked: unknown,
      change: (
        list: readonly CodeConnectMapping[],
        home: string,
      ) => { list: CodeConnectMapping[]; answer: A },
    ) => this.#change('mappings', isMapping, asked, change)
    const noRoom = async () => {}
    return {
      devResources: async (fileKey, nodeIds) => {
        const ids = cleanNodeIds(nodeIds)
        if (ids?.length === 0) return []
        const home = this.#homeOf(fileKey)
        const { entries } = await this.#read('resources', isResource, home)
        return listResources(entries, ids).map((entry) => ({ ...entry, fileKey: home }))
      },
      addDevResource: (fileKey, input) =>
        resources(fileKey, (list, home) => {
          const { list: next, added } = addResource(list, home, input, this.#writer())
          return { list: next, answer: added }
        }),
      editDevResource: (fileKey, id, patch) =>
        resources(fileKey, (list) => {
          const { list: next, edited } = editResource(list, id, patch, this.#writer())
          return { list: next, answer: edited }
        }),
      removeDevResource: (fileKey, id) =>
        resources(fileKey, (list) => ({ list: removeResource(list, id), answer: undefined })),
      codeConnect: async (fileKey) => {
        const home = this.#homeOf(fileKey)
        const { entries } = await this.#read('mappings', isMapping, home)
        return listMappings(entries).map((entry) => ({ ...entry, fileKey: home }))
      },
      setCodeConnect: (fileKey, input) =>
        mappings(fileKey, (list, home) => {
          const { list: next, mapping } = setMapping(list, home, input, this.#writer())
          return { list: next, answer: mapping }
        }),
      removeCodeConnect: (fileKey, nodeId, label) =>
        mappings(fileKey, (list) => ({
          list: removeMapping(list, cleanNodeId(nodeId), String(label)),
          answer: undefined,
        })),
      reportStatus: async (_fileKey, report) => void cleanReport(report),
      // nobody else follows such a file
      viewed: noRoom,
      setStatusNotifications: noRoom,
      prototypeMembers: async () => [],
      invitePrototype: async () => {
        throw new StoreError('invalid', t('Share this file to invite people to its prototype'))
      },
      removePrototype: async () => {
        throw new StoreError('invalid', t("This file isn't shared"))
      },
    }
  }
}
