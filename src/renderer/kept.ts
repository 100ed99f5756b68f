/**
 * What this machine keeps for its pages, by key. Storage may be missing, refused, full or unreadable: nothing is
 * kept then, and what was chosen holds for the page.
 */

/** With `inTab` only this tab has it, until it is closed. */
const storage = (inTab: boolean) => (inTab ? sessionStorage : localStorage)

export function kept(key: string, inTab = false): string | null {
  try {
    return storage(inTab).getItem(key)
  } catch {
    return null
  }
}

/** Null drops it. False when it couldn't be written. */
export function keep(key: string, value: string | null, inTab = false): boolean {
  try {
    if (value === null) storage(inTab).removeItem(key)
    else storage(inTab).setItem(key, value)
    return true
  } catch {
    return false
  }
}

/** A record's fields, of any kind; none when nothing readable is kept. */
export function keptRecord(key: string, inTab = false): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(kept(key, inTab) ?? '{}')
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}

export const keepRecord = (key: string, value: object): boolean => keep(key, JSON.stringify(value))

/** Calls back when another page of this machine has written what is kept by the key. */
export function followKept(key: string, changed: () => void): () => void {
  if (typeof window === 'undefined') return () => {}
  const follow = (event: StorageEvent) => {
    if (event.key === key) changed()
  }
  window.addEventListener('storage', follow)
  return () => window.removeEventListener('storage', follow)
}
