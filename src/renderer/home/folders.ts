import { intlLocale } from '../../shared/i18n/index.ts'
import { type FolderRecord, searchKey } from '../../shared/store/index.ts'

/** A tree that loops back on itself, as two computers can make it, ends here. */
const MOST_LEVELS = 32

const collators = new Map<string, Intl.Collator>()

/** "Page 2" before "Page 10", in the order of the interface's language. */
export function byName(a: { name: string }, b: { name: string }): number {
  const locale = intlLocale()
  let collator = collators.get(locale)
  if (!collator) collators.set(locale, (collator = new Intl.Collator(locale, { numeric: true })))
  return collator.compare(a.name, b.name)
}

/** The workspace's folders as a tree. */
export class FolderIndex {
  readonly all: readonly FolderRecord[]
  readonly #byId: ReadonlyMap<string, FolderRecord>
  readonly #inside = new Map<string | null, FolderRecord[]>()

  constructor(folders: readonly FolderRecord[]) {
    this.all = folders
    this.#byId = new Map(folders.map((folder) => [folder.id, folder]))
    for (const folder of [...folders].sort(byName)) {
      const siblings = this.#inside.get(folder.parentId)
      if (siblings) siblings.push(folder)
      else this.#inside.set(folder.parentId, [folder])
    }
  }

  get(id: string | null | undefined): FolderRecord | undefined {
    return id ? this.#byId.get(id) : undefined
  }

  /** In Trash, by itself or with a folder around it, or gone. */
  hidden(id: string): boolean {
    let at: string | null = id
    for (let level = 0; at !== null && level < MOST_LEVELS; level++) {
      const folder = this.get(at)
      if (!folder || folder.trashedAt !== null) return true
      at = folder.parentId
    }
    return false
  }

  /** The live folders directly inside; null stands for the top level. */
  children(parentId: string | null): FolderRecord[] {
    if (parentId !== null && this.hidden(parentId)) return []
    return (this.#inside.get(parentId) ?? []).filter((folder) => folder.trashedAt === null)
  }

  /** From the top down to the folder itself. */
  path(id: string | null | undefined): FolderRecord[] {
    const path: FolderRecord[] = []
    for (let at = this.get(id); at && path.length < MOST_LEVELS; at = this.get(at.parentId)) path.unshift(at)
    return path
  }

  /** The folder and all beneath it, those in Trash included. */
  subtree(id: string): Set<string> {
    const found = new Set([id])
    for (const parent of found) for (const folder of this.#inside.get(parent) ?? []) found.add(folder.id)
    return found
  }

  /** 1 at the top. */
  depth(id: string): number {
    return this.path(id).length
  }

  /** What Trash lists: not what lies in a folder that is there itself. */
  trashed(): FolderRecord[] {
    return this.all.filter(
      ({ trashedAt, parentId }) => trashedAt !== null && (parentId === null || !this.hidden(parentId)),
    )
  }

  search(text: string): FolderRecord[] {
    const needle = searchKey(text.trim())
    if (!needle) return []
    return this.all
      .filter((folder) => searchKey(folder.name).includes(needle) && !this.hidden(folder.id))
      .sort(byName)
  }

  /** Every live folder in the tree's order, without the excluded ones and what is inside them. */
  flatten(exclude: ReadonlySet<string> = new Set()): { folder: FolderRecord; depth: number }[] {
    const rows: { folder: FolderRecord; depth: number }[] = []
    const walk = (parentId: string | null, depth: number) => {
      for (const folder of this.children(parentId)) {
        if (exclude.has(folder.id) || depth > MOST_LEVELS) continue
        rows.push({ folder, depth })
        walk(folder.id, depth + 1)
      }
    }
    walk(null, 1)
    return rows
  }
}
