import type { Line } from './line.ts'
import { text } from './plain.ts'

/**
 * A page may not know where a file lies on the disk; the main process may. It asks the browser about the
 * file that stands here under its number.
 */
const files = new Map<number, File>()
let last = 0

Object.defineProperty(window, '__fileNumbered', {
  value: (number: number) => {
    const file = files.get(number)
    files.delete(number)
    return file
  },
})

export function fileNumber(file: File): number {
  files.set(++last, file)
  return last
}

export interface Asset {
  name: string
  bytes: Uint8Array
}

/** Several files go one by one, once they have their places: main writes each as it comes. */
export async function exportAssets(line: Line, list: Asset[]) {
  const files = Array.isArray(list) ? list.map((f) => ({ name: text(f?.name ?? ''), bytes: f?.bytes })) : []
  if (files.length < 2) return line.request('files:exportAssets', { files })
  const sizes = files.map(({ name, bytes }) => ({
    name,
    size: bytes instanceof Uint8Array ? bytes.byteLength : null,
  }))
  const answer = await line.request<{ paths?: string[] }>('files:exportAssets', { files: sizes })
  for (const [index, path] of (answer.paths ?? []).entries())
    await line.request('files:writeAsset', { path, bytes: files[index]!.bytes })
  return answer
}
