import type { MainConnection } from './main-connection.ts'
import { toText } from './plain-values.ts'

/**
 * Files whose paths on disk the page has requested, by number. Pages can't read these paths. The main process takes the
 * file from here and asks the browser for its path.
 */
const filesByNumber = new Map<number, File>()
let lastNumber = 0

Object.defineProperty(window, '__fileNumbered', {
  value: (number: number) => {
    const file = filesByNumber.get(number)
    filesByNumber.delete(number)
    return file
  },
})

export function registerFile(file: File): number {
  filesByNumber.set(++lastNumber, file)
  return lastNumber
}

export interface Asset {
  name: string
  bytes: Uint8Array
}

/**
 * Exports files. A single file is sent immediately. Several files are sent one at a time, after the user has chosen a
 * folder, and each is written when it arrives.
 */
export async function exportAssets(connection: MainConnection, assets: Asset[]) {
  const files = Array.isArray(assets)
    ? assets.map((f) => ({ name: toText(f?.name ?? ''), bytes: f?.bytes }))
    : []
  if (files.length < 2) return connection.request('files:exportAssets', { files })
  const sizes = files.map(({ name, bytes }) => ({
    name,
    size: bytes instanceof Uint8Array ? bytes.byteLength : null,
  }))
  const answer = await connection.request<{ paths?: string[] }>('files:exportAssets', { files: sizes })
  for (const [index, path] of (answer.paths ?? []).entries())
    await connection.request('files:writeAsset', { path, bytes: files[index]!.bytes })
  return answer
}
