import { isObject } from '../../shared/json.ts'
import type { FileMeta } from '../../shared/store/index.ts'
import { forEachLimited } from '../for-each-limited.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { CloudHost } from './cloud-host.ts'
import { draftStateOf, isRegistered } from './drafts/draft-state.ts'
import type { CloudLinks, CloudState } from './links.ts'

type Links = CloudState['links']

/** Maximum number of `link.json` files that are read or written at the same time. */
const MAX_PARALLEL_FILES = 16
/**
 * Minimum time between two writes of changed links to their `link.json`, in ms. After a crash, these files may be older
 * than the list.
 */
const WRITE_INTERVAL = 60_000

/**
 * Saves the links of shared files. A link says which file at the service a local file belongs to, and which changes
 * both have. All links are saved in one list, and each also in a `link.json` next to its document.
 */
export class SavedLinks {
  readonly #saving = new SerialQueue()
  /** The links as last saved. Only these survive a crash. */
  #onDisk: Links = {}
  /** Files whose `link.json` is older than the list. */
  readonly #changed = new Set<string>()
  #writtenAt = 0
  #isClosing = false

  constructor(
    private readonly place: Pick<
      CloudHost,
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
    const { unlisted, outdated } = await this.#readFileLinks(listed)
    void this.#writeInSteps(outdated)
    if (Object.keys(unlisted).length === 0) return state
    // Links that are only in a `link.json` come first, because their copies are newer. If two copies belong to the same
    // shared file, `CloudLinks` prefers the first.
    const links = { ...unlisted, ...listed }
    const restored = { ...state, links } as CloudState
    await saveState(restored).catch((error) => log('warn', "the restored links weren't saved", error))
    this.#onDisk = links
    return restored
  }

  /**
   * Finds links that are in a `link.json`, but not in the list `listed`. This happens if an older backup is copied over
   * the workspace: it replaces the list, but doesn't remove files that were added later. Also returns the listed files
   * whose `link.json` is missing or differs from the list.
   */
  async #readFileLinks(listed: Links): Promise<{ unlisted: Links; outdated: string[] }> {
    const { ws, fileLinks, log } = this.place
    const unlisted: Links = {}
    const outdated: string[] = []
    const read = async (meta: FileMeta) => {
      const { fileKey } = meta
      const stored = parseStoredLink(await fileLinks!.read(fileKey))
      if (listed[fileKey]) {
        // they differ after a crash, or if an earlier version of the application saved the links only in the list
        if (!isEqual(stored?.link, listed[fileKey])) outdated.push(fileKey)
        return
      }
      if (!stored) return
      const { link } = stored
      // ignore the link in a folder that was copied within the workspace, because it belongs to the original file
      if (stored.fileKey === fileKey && matchesRecord(meta, link)) {
        // another device may still use the original workspace, so this copy of the file gets a new id
        const { copy: _, ...rest } = link
        unlisted[fileKey] = rest as Links[string]
        return
      }
      // without a link or an owner, the file would go to the next account that logs in
      if (!meta.cloud && typeof link.uid === 'string') {
        const cloud = { uid: link.uid, key: null, pendingCreate: true }
        await ws.queue.run(() => ws.patchFile(fileKey, { cloud }))
      }
      await fileLinks!.remove(fileKey)
    }
    const here = [...ws.files.values()].filter((meta) => !draftStateOf(meta)?.remote)
    await forEachLimited(here, MAX_PARALLEL_FILES, (meta) =>
      read(meta).catch((error) => log('error', `${meta.fileKey}: its stored link wasn't read`, error)),
    )
    return { unlisted, outdated }
  }

  /**
   * Writes `link.json` files a few at a time. In between, other saves get their turn, so they never wait for thousands
   * of files.
   */
  async #writeInSteps(fileKeys: readonly string[]): Promise<void> {
    for (let i = 0; i < fileKeys.length && !this.#isClosing; i += MAX_PARALLEL_FILES)
      await this.#saving.run(() => this.#writeFileLinks(fileKeys.slice(i, i + MAX_PARALLEL_FILES)))
  }

  save(state: CloudState): Promise<void> {
    const { ws, journals, fileLinks, log } = this.place
    return this.#saving.run(async () => {
      const kept = structuredClone(state)
      // Write the journals to disk before the links. Otherwise a power failure could remove changes from a journal that
      // its link already counts as received, and the service would never send them again.
      const live = Object.keys(kept.links).filter(
        (fileKey) => this.links().connectionOf(fileKey) && ws.files.has(fileKey),
      )
      for (const fileKey of live)
        await journals.flush(fileKey).catch((error) => {
          log('warn', `${fileKey}: what its room sent last isn't on disk`, error)
          const old = this.#onDisk[fileKey]
          if (old) kept.links[fileKey] = old
        })
      const before = this.#onDisk
      // Delete these files before saving the list. After a crash in between, the next start would otherwise restore a
      // link that has ended.
      if (fileLinks)
        for (const fileKey of Object.keys(before))
          if (!kept.links[fileKey]) await this.#removeFileLink(fileKey)
      await this.place.saveState(kept)
      this.#onDisk = kept.links
      if (!fileLinks) return
      const added: string[] = []
      for (const [fileKey, link] of Object.entries(kept.links)) {
        const old = before[fileKey]
        if (old?.key !== link.key || old.uid !== link.uid) added.push(fileKey)
        else if (!isEqual(old, link)) this.#changed.add(fileKey)
      }
      await this.#writeFileLinks(added)
      if (performance.now() - this.#writtenAt < WRITE_INTERVAL) return
      this.#writtenAt = performance.now()
      void this.#writeInSteps([...this.#changed])
    })
  }

  async #removeFileLink(fileKey: string): Promise<void> {
    const { fileLinks, log } = this.place
    this.#changed.delete(fileKey)
    // a file that can't be deleted must not prevent all other links from being saved
    await fileLinks!
      .remove(fileKey)
      .catch((error) => log('warn', `${fileKey}: its stored link wasn't removed`, error))
  }

  async #writeFileLinks(fileKeys: Iterable<string>): Promise<void> {
    const { ws, fileLinks, log } = this.place
    await forEachLimited(fileKeys, MAX_PARALLEL_FILES, async (fileKey) => {
      this.#changed.delete(fileKey)
      const link = this.#onDisk[fileKey]
      if (!link || !ws.files.has(fileKey)) return
      await fileLinks!.write(fileKey, { fileKey, link }).catch((error) => {
        this.#changed.add(fileKey)
        log('warn', `${fileKey}: its link wasn't stored with it`, error)
      })
    })
  }

  /** Writes the remaining changed links to their `link.json` files before the program ends. */
  async close(): Promise<void> {
    this.#isClosing = true
    if (this.place.fileLinks) await this.#saving.run(() => this.#writeFileLinks(this.#changed))
  }

  /**
   * Returns the number of the journal entry up to which the service certainly has all changes of a file. Returns null
   * for a file that isn't shared.
   */
  lastSentSeq(fileKey: string): number | null {
    const linked = this.links().record(fileKey)?.acked
    const kept = this.#onDisk[fileKey]?.acked
    if (linked === undefined) return kept ?? null
    return Math.min(linked, kept ?? 0)
  }
}

const parseStoredLink = (value: unknown): { fileKey: unknown; link: Partial<Links[string]> } | null =>
  isObject(value) && isObject(value.link) ? { fileKey: value.fileKey, link: value.link } : null

const isEqual = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/**
 * Whether a link from a `link.json` still matches the file's record. It doesn't if a backup contains the record from
 * before the owner's first login. The file then gets no link here, because the next login finds it in the account's
 * list of drafts.
 */
function matchesRecord(meta: FileMeta, { key, role }: Partial<Links[string]>): boolean {
  const place = draftStateOf(meta)
  if (place) return isRegistered(place) && place.key === key && !place.onlyHere
  return role !== 'owner' || Boolean(meta.space || meta.branch)
}
