/*
 * Checks the atomic file writer against a real temporary folder, once with a large file watched
 * while it is written, once with a name that is already taken. Both tests share the folder, so the
 * second also finds the first one's file.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { writeFileAtomically } from './atomic-write.ts'

const folder = mkdtempSync(join(tmpdir(), 'whole-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('a file appears under its name only when it is complete', async () => {
  const path = join(folder, 'film.mp4')
  const bytes = new Uint8Array(96 << 20).fill(7)
  let isDone = false
  const sizes = new Set<number | undefined>()
  const written = writeFileAtomically(path, bytes).then(() => {
    isDone = true
  })
  while (!isDone) {
    // Each distinct size is kept once, so a half-written file under this name would add a third
    // entry.
    sizes.add(statSync(path, { throwIfNoEntry: false })?.size)
    await new Promise((next) => setImmediate(next))
  }
  await written
  // The loop may end before it has seen the finished file.
  sizes.add(statSync(path).size)
  expect([...sizes]).toEqual([undefined, bytes.length])
})

test('replaces an existing file only if asked to, and leaves no temporary files', async () => {
  const path = join(folder, 'card.png')
  writeFileSync(path, 'mine')
  await expect(writeFileAtomically(path, Uint8Array.of(1))).rejects.toThrow('EEXIST')
  expect(readFileSync(path, 'utf8')).toBe('mine')
  await writeFileAtomically(path, new TextEncoder().encode('new'), { replaces: true })
  expect(readFileSync(path, 'utf8')).toBe('new')
  // The refused write must have removed its temporary file too.
  expect(readdirSync(folder).sort()).toEqual(['card.png', 'film.mp4'])
})
