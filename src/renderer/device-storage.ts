/**
 * Stores small values on this device by key, such as last choices and unsaved forms. These functions never throw, even
 * if the browser's storage is blocked, full or damaged. In that case, nothing is saved, and reading finds nothing.
 */

/**
 * Returns the storage that all pages share or, with `inSessionStorage`, the storage of this browser tab, which is
 * deleted when the tab closes.
 */
const storageFor = (inSessionStorage: boolean) => (inSessionStorage ? sessionStorage : localStorage)

export function readDeviceValue(key: string, inSessionStorage = false): string | null {
  try {
    return storageFor(inSessionStorage).getItem(key)
  } catch {
    return null
  }
}

/** Stores a value, or removes it if it is null. Returns false if that wasn't possible. */
export function writeDeviceValue(key: string, value: string | null, inSessionStorage = false): boolean {
  try {
    if (value === null) storageFor(inSessionStorage).removeItem(key)
    else storageFor(inSessionStorage).setItem(key, value)
    return true
  } catch {
    return false
  }
}

/** Reads a stored object. Returns an empty object if nothing readable is stored. */
export function readDeviceObject(key: string, inSessionStorage = false): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(readDeviceValue(key, inSessionStorage) ?? '{}')
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}

export const writeDeviceObject = (key: string, value: object): boolean =>
  writeDeviceValue(key, JSON.stringify(value))

/**
 * Calls `callback` when another page on this device changes the stored value. Returns a function that removes the
 * listener.
 */
export function onDeviceValueChangedElsewhere(key: string, callback: () => void): () => void {
  if (typeof window === 'undefined') return () => {}
  const follow = (event: StorageEvent) => {
    if (event.key === key) callback()
  }
  window.addEventListener('storage', follow)
  return () => window.removeEventListener('storage', follow)
}
