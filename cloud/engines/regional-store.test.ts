import { randomBytes } from 'node:crypto'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import { type ObjectStore, openFolderStore } from './object-store.ts'
import { createRegionalStore } from './regional-store.ts'

let folder: string
let objects: ObjectStore
const key = randomBytes(32)
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'mirelo-placed-'))
  const store = (name: string) => openFolderStore(join(folder, name))
  objects = createRegionalStore(store('home'), store('eu'), async () => key)
})
afterAll(() => rm(folder, { recursive: true, force: true }))

async function* pieces(bytes: Buffer) {
  for (let at = 0; at < bytes.length; at += 50_001) yield bytes.subarray(at, at + 50_001)
}
const ID = 'a'.repeat(20)

it.each(['', 'eu-', 'kSecret12-', 'eu-kSecret12-'])(
  'returns the same data for objects whose ID begins with “%s”',
  async (place) => {
    for (const size of [0, 1, 65_536, 200_000]) {
      const id = `${place}${String(size).padStart(20, 'x')}`
      const bytes = randomBytes(size)
      await objects.put(id, pieces(bytes), size)
      expect(await objects.has(id, size)).toBe(true)
      expect((await buffer(await objects.get(id))).equals(bytes)).toBe(true)
      if (size < 3) continue
      const range = { start: Math.floor(size / 3), end: size - 2 }
      expect((await buffer(await objects.get(id, range))).equals(bytes.subarray(range.start, size - 1))).toBe(
        true,
      )
    }
    await expect(objects.put(`${place}${ID}`, pieces(Buffer.alloc(5)), 6)).rejects.toThrow('announced')
  },
)

it('encrypts objects and their parts, and can’t read them with another key', async () => {
  const word = 'plain as day'
  const bytes = Buffer.alloc(SIZES.blobPart + 100, word)
  const upload = `eu-kSecret12-${ID}`
  const first = bytes.subarray(0, SIZES.blobPart)
  await objects.parts.put(upload, 1, pieces(first), first.length)
  await objects.parts.put(upload, 2, pieces(bytes.subarray(SIZES.blobPart)), 100)
  const id = `eu-kSecret12-${'b'.repeat(20)}`
  await objects.parts.join(upload, 2, id, bytes.length)
  expect((await buffer(await objects.get(id))).equals(bytes)).toBe(true)
  const paths = await readdir(join(folder, 'eu'), { recursive: true, withFileTypes: true })
  for (const file of paths.filter((entry) => entry.isFile() && /k\w+-|^\d$/.test(entry.name)))
    expect((await readFile(join(file.parentPath, file.name))).includes(word), file.name).toBe(false)
  const other = createRegionalStore(
    openFolderStore(join(folder, 'home')),
    openFolderStore(join(folder, 'eu')),
    async () => randomBytes(32),
  )
  await expect(buffer(await other.get(id))).rejects.toThrow()
})
