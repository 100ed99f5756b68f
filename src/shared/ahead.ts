/** Files that a view's first script has asked for, before the code that needs them was there. */

/** A library is compiled, anything else is its bytes. */
export type Fetched = WebAssembly.Module | Uint8Array<ArrayBuffer>

/** By address; null where it failed. */
export type FetchedAhead = Map<string, Promise<Fetched | null>>

export const aheadOfPage = globalThis as { __fetchedAhead?: FetchedAhead }

/** The page's one copy of a file: leave its bytes as they are. A failure isn't kept, so the next call tries again. */
export async function pageFile(address: string): Promise<Fetched> {
  const files = (aheadOfPage.__fetchedAhead ??= new Map())
  const known = await files.get(address)
  if (known) return known
  const file = await fetchFile(address)
  files.set(address, Promise.resolve(file))
  return file
}

export type PageFiles = [address: string, file: Fetched][]

/** All that the page has, for a worker of its own. */
export async function pageFiles(): Promise<PageFiles> {
  const known = await Promise.all(
    [...(aheadOfPage.__fetchedAhead ?? [])].map(async ([address, file]) => [address, await file] as const),
  )
  return known.flatMap(([address, file]) => (file ? [[address, file]] : []))
}

export function usePageFiles(files: PageFiles): void {
  aheadOfPage.__fetchedAhead = new Map(files.map(([address, file]) => [address, Promise.resolve(file)]))
}

export async function fetchFile(address: string, options?: RequestInit): Promise<Fetched> {
  const answer = await fetch(address, options)
  if (!answer.ok) throw new Error(`${address} is missing (${answer.status})`)
  const bytes = await bytesOf(answer)
  // a page that is one file has its libraries in their addresses
  const isLibrary = address.endsWith('.wasm') || address.startsWith('data:application/wasm')
  return isLibrary ? WebAssembly.compile(bytes) : bytes
}

/** Read straight into their place: the browser's own ways copy them twice more, each time into fresh memory. */
async function bytesOf(answer: Response): Promise<Uint8Array<ArrayBuffer>> {
  const size = Number(answer.headers.get('Content-Length'))
  if (!size || answer.headers.has('Content-Encoding')) return new Uint8Array(await answer.arrayBuffer())
  const reader = answer.body!.getReader({ mode: 'byob' })
  let buffer = new ArrayBuffer(size)
  for (let at = 0; at < size; ) {
    const { value, done } = await reader.read(new Uint8Array(buffer, at))
    if (done) throw new Error(`${answer.url} is cut off`)
    buffer = value.buffer
    at += value.length
  }
  return new Uint8Array(buffer)
}
