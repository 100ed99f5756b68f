import { isObject } from '../../shared/json.ts'
import type { FileMeta } from '../../shared/store/index.ts'
import { eachOf } from '../each-of.ts'
import { SerialQueue } from '../queue.ts'
import { isRegistered, placeOf } from './drafts/place.ts'
import type { CloudLinks, CloudState } from './links.ts'
import type { Workplace } from './workplace.ts'

type Links = CloudState['links']

/** Files whose stored links are read or written at once. */
const AT_ONCE = 16
/** Longest ms that the link stored with a file's document may lag behind the list, unless the program crashes. */
const LONGEST_LAG = 60_000

/** The links' records as they are on disk: after a crash nothing else is known. */
export class KeptLinks {
  readonly #saving = new SerialQueue()
  #onDisk: Links = {}
  /** Files whose link changed since it was last stored with their document. */
  readonly #changed = new Set<string>()
  #storedAt = 0

  constructor(
    private readonly place: Pick<
      Workplace,
      'ws' | 'journals' | 'loadState' | 'saveState' | 'fileLinks' | 'log'
    >,
    private readonly links: () => CloudLinks,
  ) {}

  async load(): Promise<CloudState | null> {
    const { loadState, saveState, fileLinks, log } = this.place
    const state = (await loadState()) as CloudState | null
    const listed = state?.links ?? {}
    this.#onDisk = listed
    if (!fileLinks) return state
    const found = await this.#findUnlisted(listed)
    void this.#saving.run(() => this.#storeWithFiles())
    if (Object.keys(found).length === 0) return state
    const links = { ...found, ...listed }
    const restored = { ...state, links } as CloudState
    await saveState(restored).catch((error) => log('warn', "the restored links weren't saved", error))
    this.#onDisk = links
    return restored
  }

  /**
   * Returns the links that are stored with files, but missing from the list: a backup that was copied over the workspace
   * brings back an older list and leaves later files where they are.
   */
  async #findUnlisted(listed: Links): Promise<Links> {
    const { ws, fileLinks, log } = this.place
    const found: Links = {}
    const look = async (meta: FileMeta) => {
      const { fileKey } = meta
      const stored = storedLink(await fileLinks!.read(fileKey))
      if (listed[fileKey]) {
        // earlier builds stored links in the list only
        if (!stored) this.#changed.add(fileKey)
        return
      }
      if (!stored) return
      const { link } = stored
      // a folder that was copied within the workspace has the link of its original
      if (stored.fileKey === fileKey && fitsLink(meta, link) && !(meta.cloud && isLinked(listed, link))) {
        // the original may be at work elsewhere: this copy needs a name of its own
        const { copy: _, ...rest } = link
        found[fileKey] = rest as Links[string]
        return
      }
      // without a link it would be a file of whoever logs in next
      if (!meta.cloud && typeof link.uid === 'string') {
        const cloud = { uid: link.uid, key: null, pendingCreate: true }
        await ws.queue.run(() => ws.patchFile(fileKey, { cloud }))
      }
      await fileLinks!.remove(fileKey)
    }
    const here = [...ws.files.values()].filter((meta) => !placeOf(meta)?.remote)
    await eachOf(here, AT_ONCE, (meta) =>
      look(meta).catch((error) => log('error', `${meta.fileKey}: its stored link wasn't read`, error)),
    )
    return found
  }

  save(state: CloudState): Promise<void> {
    const { ws, journals, fileLinks, log } = this.place
    return this.#saving.run(async () => {
      const kept = structuredClone(state)
      // after a power cut a record must not know more than its journal: frames would be missing for ever
      const live = Object.keys(kept.links).filter(
        (fileKey) => this.links().live(fileKey) && ws.files.has(fileKey),
      )
      for (const fileKey of live)
        await journals.flush(fileKey).catch((error) => {
          log('warn', `${fileKey}: what its room sent last isn't on disk`, error)
          const old = this.#onDisk[fileKey]
          if (old) kept.links[fileKey] = old
        })
      const before = this.#onDisk
      // first: after a crash in between, a link that ended would be restored
      if (fileLinks)
        for (const fileKey of Object.keys(before)) if (!kept.links[fileKey]) await this.#forget(fileKey)
      await this.place.saveState(kept)
      this.#onDisk = kept.links
      if (!fileLinks) return
      let isNew = false
      for (const [fileKey, link] of Object.entries(kept.links)) {
        const old = before[fileKey]
        if (old && JSON.stringify(old) === JSON.stringify(link)) continue
        isNew ||= old?.key !== link.key || old.uid !== link.uid
        this.#changed.add(fileKey)
      }
      if (isNew || performance.now() - this.#storedAt >= LONGEST_LAG) await this.#storeWithFiles()
    })
  }

  async #forget(fileKey: string): Promise<void> {
    const { fileLinks, log } = this.place
    this.#changed.delete(fileKey)
    // a file that can't be removed mustn't keep the links of all others from being saved
    await fileLinks!
      .remove(fileKey)
      .catch((error) => log('warn', `${fileKey}: its stored link wasn't removed`, error))
  }

  async #storeWithFiles(): Promise<void> {
    const { ws, fileLinks, log } = this.place
    this.#storedAt = performance.now()
    const changed = [...this.#changed]
    this.#changed.clear()
    await eachOf(changed, AT_ONCE, async (fileKey) => {
      const link = this.#onDisk[fileKey]
      if (!link || !ws.files.has(fileKey)) return
      await fileLinks!.write(fileKey, { fileKey, link }).catch((error) => {
        this.#changed.add(fileKey)
        log('warn', `${fileKey}: its link wasn't stored with it`, error)
      })
    })
  }

  /** Stores what still lags behind the list. */
  async close(): Promise<void> {
    if (this.place.fileLinks) await this.#saving.run(() => this.#storeWithFiles())
  }

  /** Up to which entry of its journal a file's room has everything for sure; null for a file without a room. */
  sentUpTo(fileKey: string): number | null {
    const linked = this.links().record(fileKey)?.acked
    const kept = this.#onDisk[fileKey]?.acked
    if (linked === undefined) return kept ?? null
    return Math.min(linked, kept ?? 0)
  }
}

const storedLink = (value: unknown): { fileKey: unknown; link: Partial<Links[string]> } | null =>
  isObject(value) && isObject(value.link) ? { fileKey: value.fileKey, link: value.link } : null

const isLinked = (links: Links, { key, uid }: Partial<Links[string]>): boolean =>
  Object.values(links).some((link) => link.key === key && link.uid === uid)

/**
 * Whether a file's record is from after its link. One that was set back to before its owner's first log-in finds its draft
 * in the account's list then.
 */
function fitsLink(meta: FileMeta, { key, role }: Partial<Links[string]>): boolean {
  const place = placeOf(meta)
  if (place) return isRegistered(place) && place.key === key && !place.onlyHere
  return role !== 'owner' || Boolean(meta.space || meta.branch)
}
