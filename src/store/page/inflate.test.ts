import { randomBytes } from 'node:crypto'
import { deflateRawSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { inflateRaw } from './inflate.ts'

test.each([
  ['nothing', Buffer.alloc(0)],
  ['what hardly shrinks', randomBytes(100_000)],
  ['what shrinks far more than documents do', Buffer.alloc(300_000, 'pattern')],
])('%s comes back whole', async (_, bytes) => {
  expect(bytes.equals(await inflateRaw(deflateRawSync(bytes)))).toBe(true)
})

test('bytes that are cut off are an error', async () => {
  await expect(inflateRaw(deflateRawSync(randomBytes(100_000)).subarray(0, 70_000))).rejects.toThrow()
})
