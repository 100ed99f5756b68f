import type { CloudHost } from '../cloud-host.ts'
import type { CloudLinks } from '../links.ts'

/** Number of files that stay connected after they were closed. They are likely to be opened next. */
const MAX_RECENT_CONNECTED = 8

/**
 * Decides which shared files are connected with the service: those in use, and others only while they have unsent
 * changes.
 */
export class UsedFiles {
  /** Files that were opened since the program started, the most recent one last. */
  readonly #used = new Set<string>()
  readonly #open = new Set<string>()

  constructor(
    private readonly links: CloudLinks,
    private readonly place: Pick<CloudHost, 'ws' | 'personal' | 'sharing'>,
    /** Called for each file that isn't open in any editor any more. */
    private readonly left: (fileKey: string) => void,
  ) {}

  /** Returns which shared files to connect after signing in. */
  async filesToConnect(fileKeys: readonly string[]): Promise<string[]> {
    const { links } = this
    const { ws, personal, sharing } = this.place
    const here = fileKeys.filter((fileKey) => ws.files.has(fileKey))
    if (sharing) return here.filter((fileKey) => sharing.isMine(fileKey))
    const viewedAt = (fileKey: string) => ws.prefs.viewedAt[fileKey] ?? 0
    const recent = new Set([...here].sort((a, b) => viewedAt(b) - viewedAt(a)).slice(0, MAX_RECENT_CONNECTED))
    const wanted: string[] = []
    // one file at a time, so that a large workspace doesn't keep the disk busy
    for (const fileKey of here) {
      const isRenamed = links.record(fileKey)?.renamed !== undefined
      const isWanted = recent.has(fileKey) || personal.isOpen(fileKey) || isRenamed
      if (isWanted || (await links.hasUnsentChanges(fileKey).catch(() => true))) wanted.push(fileKey)
    }
    return wanted
  }

  markOpenedAndConnect(fileKey: string): void {
    this.#open.add(fileKey)
    this.#used.delete(fileKey)
    this.#used.add(fileKey)
    this.links.retryConnection(fileKey)
  }

  /**
   * Handles files that were closed in all editors: other users no longer see this user in them, and `left` is called.
   */
  notifyOfClosedFiles(): void {
    for (const fileKey of this.#open) {
      if (this.place.personal.isOpen(fileKey)) continue
      this.#open.delete(fileKey)
      // the file stays connected for a while, and colleagues would still see the user in it
      this.links.connectionOf(fileKey)?.sendIfConnected({ t: 'presence', data: null })
      this.left(fileKey)
    }
  }

  /** Called when a file was closed. Disconnects all files that aren't open, except for the most recent ones. */
  disconnectUnusedFiles(): void {
    const { links, place } = this
    this.notifyOfClosedFiles()
    for (const fileKey of [...this.#used].slice(0, place.sharing ? undefined : -MAX_RECENT_CONNECTED)) {
      const isBusy = place.personal.isOpen(fileKey) || (links.connectionOf(fileKey)?.pendingCount ?? 0) > 0
      if (isBusy) continue
      this.#used.delete(fileKey)
      links.disconnect(fileKey)
    }
  }
}
