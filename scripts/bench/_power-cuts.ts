// Simulates power cuts. Copies the store's disk while the store is writing to it, and checks that the copy contains
// everything that the store had confirmed.
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { NodeTable } from '../../src/shared/document/index.ts'
import { decodeMessage, encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import type { StoreRepositories } from '../../src/shared/store/index.ts'
import { LocalStore } from '../../src/store/root.ts'

const DISK_BYTES = 96 * 1024 * 1024
/**
 * Changes are written to the disk with a delay, so a power cut may lose the latest ones although they were confirmed.
 * Changes that are older than this must not be lost. In ms.
 */
const GRACE_MS = 1000

const run = (command: string, ...args: string[]) => execFileSync(command, args, { stdio: 'pipe' })
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const open = (workspaceDir: string) => LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })

/** A layer that the store has confirmed. Some layers have an image of their own. */
interface Confirmed {
  at: number
  localID: number
  image: string | null
}

class LayerWriter {
  readonly confirmed: Confirmed[] = []
  #made = 0

  constructor(
    private readonly api: StoreRepositories,
    readonly fileKey: string,
    readonly sessionID: number,
  ) {}

  async addLayer(): Promise<void> {
    const localID = ++this.#made
    const bytes = localID % 20 === 0 && crypto.getRandomValues(new Uint8Array(2000))
    const image = bytes ? (await this.api.blobs.put(bytes)).sha1 : null
    const layer: NodeChange = {
      guid: { sessionID: this.sessionID, localID },
      phase: 'CREATED',
      type: 'RECTANGLE',
      name: 'x'.repeat(Math.random() * 300),
      ...(image && { fillPaints: [{ type: 'IMAGE', image: { hash: Buffer.from(image, 'hex') } }] }),
    }
    const message = encodeMessage({ type: 'NODE_CHANGES', nodeChanges: [layer] })
    const { fileKey, sessionID } = this
    await this.api.files.append(fileKey, { sessionID, batchSeq: localID, kind: 'edit', message })
    this.confirmed.push({ at: Date.now(), localID, image })
  }
}

/**
 * Describes the confirmed layers and images that are missing on the copied disk. Layers that were confirmed shortly
 * before the power cut may be missing.
 */
async function findLostLayers(
  api: StoreRepositories,
  author: LayerWriter,
  confirmed: readonly Confirmed[],
  cutTime: number,
) {
  const file = await api.files.open(author.fileKey)
  const table = NodeTable.fromMessage(decodeMessage(file.snapshot))
  for (const { message } of file.journal) table.apply(decodeMessage(message))
  const isThere = ({ localID }: Confirmed) => table.get(`${author.sessionID}:${localID}`) !== undefined
  const kept = confirmed.filter(isThere)
  const late = confirmed.filter((each) => !isThere(each) && each.at < cutTime - GRACE_MS)
  const problems = late.map(({ localID, at }) => `layer ${localID}, ${cutTime - at} ms old`)
  if (kept.length > 0 && kept.at(-1) !== confirmed[kept.length - 1]) problems.push('a hole in the middle')
  const images = kept.flatMap(({ image }) => image ?? [])
  for (const [i, here] of (await api.blobs.has(images)).entries())
    if (!here) problems.push(`image ${images[i]}`)
  return problems
}

/** Simulates power cuts. Returns null if the user doesn't have the rights to mount a disk. */
export async function simulatePowerCuts(cutCount: number): Promise<{ cuts: number; lost: number } | null> {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-cut-'))
  const [disk, copy, live, after] = ['disk', 'copy', 'live', 'after'].map((name) => join(folder, name))
  for (const place of [live!, after!]) mkdirSync(place)
  const mounted: string[] = []
  const mount = (image: string, place: string) => {
    run('mount', '-o', 'loop', image, place)
    mounted.push(place)
  }
  const unmount = () => run('umount', mounted.pop()!)
  try {
    writeFileSync(disk!, '')
    truncateSync(disk!, DISK_BYTES)
    try {
      run('mkfs.ext4', '-q', '-F', disk!)
      mount(disk!, live!)
    } catch {
      return null
    }
    const store = await open(live!)
    const api = store.api({})
    const authors: LayerWriter[] = []
    for (const name of ['One', 'Two']) {
      const { fileKey } = await api.workspace.createFile({ name })
      const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
      authors.push(new LayerWriter(api, fileKey, sessionID))
    }
    let working = true
    const work = authors.map(async (author) => {
      while (working) {
        await author.addLayer()
        if (Math.random() < 0.005) await api.files.createVersion(author.fileKey, {})
        await sleep(Math.random() * 6)
      }
    })
    let lost = 0
    for (let cut = 1; cut <= cutCount; cut++) {
      await sleep(300 + Math.random() * 1500)
      const at = Date.now()
      const confirmed = authors.map((author) => [...author.confirmed])
      run('cp', '--sparse=always', disk!, copy!)
      mount(copy!, after!)
      const found = await open(after!)
      for (const [i, author] of authors.entries()) {
        const problems = await findLostLayers(found.api({}), author, confirmed[i]!, at)
        for (const problem of problems.slice(0, 5))
          console.error(`after power cut ${cut}: ${problem} is missing`)
        lost += problems.length
      }
      await found.shutdown()
      unmount()
    }
    working = false
    await Promise.all(work)
    await store.shutdown()
    return { cuts: cutCount, lost }
  } finally {
    while (mounted.length > 0) unmount()
    rmSync(folder, { recursive: true, force: true })
  }
}
