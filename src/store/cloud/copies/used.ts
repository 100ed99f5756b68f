import type { CloudLinks } from '../links.ts'
import type { Workplace } from '../workplace.ts'

/** Files that stay connected though nobody has them open: they are likely to be opened next. */
const RECENT = 8

/** The files that people use on this computer: these are in their rooms, and others only with work that those lack. */
export class UsedFiles {
  /** Files that were opened, the last one at the end. */
  readonly #used = new Set<string>()
  readonly #open = new Set<string>()

  constructor(
    private readonly links: CloudLinks,
    private readonly place: Pick<Workplace, 'ws' | 'personal' | 'sharing'>,
    /** Hears of each that nobody has open any more. */
    private readonly left: (fileKey: string) => void,
  ) {}

  /** Which of the linked files are worth a connection after a start. */
  async wanted(fileKeys: readonly string[]): Promise<string[]> {
    const { links } = this
    const { ws, personal, sharing } = this.place
    const here = fileKeys.filter((fileKey) => ws.files.has(fileKey))
    if (sharing) return here.filter((fileKey) => sharing.isMine(fileKey))
    const viewedAt = (fileKey: string) => ws.prefs.viewedAt[fileKey] ?? 0
    const recent = new Set([...here].sort((a, b) => viewedAt(b) - viewedAt(a)).slice(0, RECENT))
    const wanted: string[] = []
    // one after the other: a large workspace must not keep the disk from everybody else
    for (const fileKey of here) {
      const isRenamed = links.record(fileKey)?.renamed !== undefined
      const isWanted = recent.has(fileKey) || personal.isOpen(fileKey) || isRenamed
      if (isWanted || (await links.hasUnsent(fileKey).catch(() => true))) wanted.push(fileKey)
    }
    return wanted
  }

  opened(fileKey: string): void {
    this.#open.add(fileKey)
    this.#used.delete(fileKey)
    this.#used.add(fileKey)
    this.links.knock(fileKey)
  }

  tellOfClosed(): void {
    for (const fileKey of this.#open) {
      if (this.place.personal.isOpen(fileKey)) continue
      this.#open.delete(fileKey)
      // its room stays joined for a while, and colleagues would go on seeing who closed it
      this.links.live(fileKey)?.say({ t: 'presence', data: null })
      this.left(fileKey)
    }
  }

  /** Leaves the rooms of files that nobody has used for long. */
  closed(): void {
    const { links, place } = this
    this.tellOfClosed()
    for (const fileKey of [...this.#used].slice(0, place.sharing ? undefined : -RECENT)) {
      const isBusy = place.personal.isOpen(fileKey) || (links.live(fileKey)?.pendingCount ?? 0) > 0
      if (isBusy) continue
      this.#used.delete(fileKey)
      links.part(fileKey)
    }
  }
}
