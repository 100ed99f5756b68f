import { intlLocale } from '../../shared/i18n/index.ts'
import { type FolderRecord, normalizeForSearch } from '../../shared/store/index.ts'

/**
 * Maximum depth of the folder tree. If two devices moved folders into each other at the same time, this limit ends the
 * endless loop.
 */
const MAX_LEVELS = 32

const collators = new Map<string, Intl.Collator>()

/** Compares names by the rules of the interface's language. Numbers count by value: "Page 2" comes before "Page 10". */
export function compareByName(a: { name: string }, b: { name: string }): number {
  const locale = intlLocale()
  let collator = collators.get(locale)
  if (!collator) collators.set(locale, (collator = new Intl.Collator(locale, { numeric: true })))
  return collator.compare(a.name, b.name)
}

/** The workspace's folders, with their positions in the folder tree. */
export class FolderIndex {
  readonly all: readonly FolderRecord[]
  readonly #byId: ReadonlyMap<string, FolderRecord>
  readonly #inside = new Map<string | null, FolderRecord[]>()

  constructor(folders: readonly FolderRecord[]) {
    this.all = folders
    this.#byId = new Map(folders.map((folder) => [folder.id, folder]))
    for (const folder of [...folders].sort(compareByName)) {
      const siblings = this.#inside.get(folder.parentId)
      if (siblings) siblings.push(folder)
      else this.#inside.set(folder.parentId, [folder])
    }
  }

  get(id: string | null | undefined): FolderRecord | undefined {
    return id ? this.#byId.get(id) : undefined
  }

  /** Whether a folder can't be shown: it or one of its parents is in Trash or no longer exists. */
  isTrashedOrMissing(id: string): boolean {
    let at: string | null = id
    for (let level = 0; at !== null && level < MAX_LEVELS; level++) {
      const folder = this.get(at)
      if (!folder || folder.trashedAt !== null) return true
      at = folder.parentId
    }
    return false
  }

  /**
   * Returns the folders directly inside a folder, or at the top level if `parentId` is null. Folders in Trash are left
   * out.
   */
  children(parentId: string | null): FolderRecord[] {
    if (parentId !== null && this.isTrashedOrMissing(parentId)) return []
    return (this.#inside.get(parentId) ?? []).filter((folder) => folder.trashedAt === null)
  }

  /** Returns the folders from the top level down to the given folder. */
  path(id: string | null | undefined): FolderRecord[] {
    const path: FolderRecord[] = []
    for (let at = this.get(id); at && path.length < MAX_LEVELS; at = this.get(at.parentId)) path.unshift(at)
    return path
  }

  /** Returns the ids of a folder and of all folders nested in it, including those in Trash. */
  subtreeIds(id: string): Set<string> {
    const found = new Set([id])
    for (const parent of found) for (const folder of this.#inside.get(parent) ?? []) found.add(folder.id)
    return found
  }

  /** Returns the folder's level in the tree, starting at 1. */
  depth(id: string): number {
    return this.path(id).length
  }

  /** Returns the folders that Trash lists. A folder inside another folder that is in Trash isn't listed separately. */
  topLevelTrashedFolders(): FolderRecord[] {
    return this.all.filter(
      ({ trashedAt, parentId }) =>
        trashedAt !== null && (parentId === null || !this.isTrashedOrMissing(parentId)),
    )
  }

  search(text: string): FolderRecord[] {
    const needle = normalizeForSearch(text.trim())
    if (!needle) return []
    return this.all
      .filter(
        (folder) => normalizeForSearch(folder.name).includes(needle) && !this.isTrashedOrMissing(folder.id),
      )
      .sort(compareByName)
  }

  /**
   * Returns all folders in the order of the tree, without those in Trash. Excluded folders are left out with everything
   * nested in them.
   */
  listInTreeOrder(excludedIds: ReadonlySet<string> = new Set()): { folder: FolderRecord; depth: number }[] {
    const rows: { folder: FolderRecord; depth: number }[] = []
    const walk = (parentId: string | null, depth: number) => {
      for (const folder of this.children(parentId)) {
        if (excludedIds.has(folder.id) || depth > MAX_LEVELS) continue
        rows.push({ folder, depth })
        walk(folder.id, depth + 1)
      }
    }
    walk(null, 1)
    return rows
  }
}
