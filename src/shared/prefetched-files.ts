/**
 * Files that a page's first script starts to fetch before the code that needs them has loaded, such as the engine's
 * WebAssembly modules.
 */

/** Contents of a fetched file: a compiled module for WebAssembly, bytes for anything else. */
export type FetchedFile = WebAssembly.Module | Uint8Array<ArrayBuffer>

/** Fetched files by URL. Null if fetching failed. */
export type PrefetchedFiles = Map<string, Promise<FetchedFile | null>>

/** The page's global object, where its first script stores the fetched files. */
export const prefetchGlobals = globalThis as { __fetchedAhead?: PrefetchedFiles }

/**
 * Returns a file, fetching it only once per page. All callers share its bytes, so they must not change them. After a
 * failure, the next call tries again.
 */
export async function fetchFileOnce(url: string): Promise<FetchedFile> {
  const files = (prefetchGlobals.__fetchedAhead ??= new Map())
  const known = await files.get(url)
  if (known) return known
  const file = await fetchBytesOrWasmModule(url)
  files.set(url, Promise.resolve(file))
  return file
}

export type FetchedFileEntries = [address: string, file: FetchedFile][]

/** Returns all files that the page has fetched, to pass them to a worker. */
export async function listFetchedFiles(): Promise<FetchedFileEntries> {
  const known = await Promise.all(
    [...(prefetchGlobals.__fetchedAhead ?? [])].map(
      async ([address, file]) => [address, await file] as const,
    ),
  )
  return known.flatMap(([address, file]) => (file ? [[address, file]] : []))
}

/** Stores the files that a worker received from its page, so that the worker doesn't fetch them again. */
export function storeFetchedFiles(files: FetchedFileEntries): void {
  prefetchGlobals.__fetchedAhead = new Map(files.map(([address, file]) => [address, Promise.resolve(file)]))
}

export async function fetchBytesOrWasmModule(url: string, options?: RequestInit): Promise<FetchedFile> {
  const answer = await fetch(url, options)
  if (!answer.ok) throw new Error(`${url} is missing (${answer.status})`)
  const bytes = await readResponseBytes(answer)
  // pages that are built into a single HTML file embed their WebAssembly modules as data URLs
  const isLibrary = url.endsWith('.wasm') || url.startsWith('data:application/wasm')
  return isLibrary ? WebAssembly.compile(bytes) : bytes
}

/**
 * Reads a response directly into a buffer of its final size. `Response.arrayBuffer()` would copy the bytes twice more.
 */
async function readResponseBytes(response: Response): Promise<Uint8Array<ArrayBuffer>> {
  const size = Number(response.headers.get('Content-Length'))
  if (!size || response.headers.has('Content-Encoding')) return new Uint8Array(await response.arrayBuffer())
  const reader = response.body!.getReader({ mode: 'byob' })
  let buffer = new ArrayBuffer(size)
  for (let at = 0; at < size; ) {
    const { value, done } = await reader.read(new Uint8Array(buffer, at))
    if (done) throw new Error(`${response.url} is cut off`)
    buffer = value.buffer
    at += value.length
  }
  return new Uint8Array(buffer)
}
