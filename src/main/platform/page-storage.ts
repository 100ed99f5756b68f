/** The key-value storage that all pages share. It is stored in a file in the user-data folder. */
import { mkdirSync, readFileSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import { dirname } from 'node:path'

const WRITE_AFTER_MS = 250

export interface PageStorage {
  snapshot(): { items: Record<string, string>; change: number }
  /** Returns the items that have changed since a snapshot. Removed items have the value null. */
  since(change: number): { key: string; value: string | null }[]
  write(key: string, value: string | null): void
  flush(): Promise<void>
}

export function openPageStorage(filePath: string): PageStorage {
  const items = new Map(Object.entries(readItems(filePath)))
  /** For each item, the number of the change that last modified or removed it */
  const changes = new Map<string, number>()
  let change = 0
  let timer: NodeJS.Timeout | undefined
  let writing = Promise.resolve()

  async function save() {
    const text = JSON.stringify(Object.fromEntries(items))
    try {
      mkdirSync(dirname(filePath), { recursive: true })
      const file = await open(`${filePath}.tmp`, 'w')
      try {
        await file.writeFile(text)
        await file.sync()
      } finally {
        await file.close()
      }
      await rename(`${filePath}.tmp`, filePath)
    } catch (error) {
      console.warn("The pages' storage couldn't be written:", error)
    }
  }

  return {
    snapshot: () => ({ items: Object.fromEntries(items), change }),
    since: (seen) =>
      [...changes]
        .filter(([, number]) => number > seen)
        .map(([key]) => ({ key, value: items.get(key) ?? null })),
    write(key, value) {
      if (value === null) items.delete(key)
      else items.set(key, value)
      changes.set(key, ++change)
      timer ??= setTimeout(() => {
        timer = undefined
        writing = writing.then(save)
      }, WRITE_AFTER_MS)
    },
    async flush() {
      if (timer) {
        clearTimeout(timer)
        timer = undefined
        writing = writing.then(save)
      }
      await writing
    },
  }
}

function readItems(path: string): Record<string, string> {
  try {
    const saved: unknown = JSON.parse(readFileSync(path, 'utf8'))
    if (typeof saved !== 'object' || saved === null) return {}
    return Object.fromEntries(Object.entries(saved).filter((entry) => typeof entry[1] === 'string'))
  } catch {
    return {}
  }
}
