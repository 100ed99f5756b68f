import { expect, it } from 'vitest'
import { generateRoomKey, isRoomKey, randomText } from './keys.ts'
import {
  decodeChangeDown,
  decodeChangeUp,
  encodeChangeDown,
  encodeChangeUp,
  packChangeFrames,
  unpackChangeFrames,
} from './room.ts'

const message = Uint8Array.of(7, 8, 9)
const down = { seq: 0xffffffff, sessionID: 3, batch: 0x80000001, message }

it('decodes changes as they were sent, and refuses frames of the opposite direction', () => {
  const up = encodeChangeUp({ batch: 12, message })
  expect(decodeChangeUp(up)).toEqual({ batch: 12, message })
  expect(decodeChangeDown(encodeChangeDown(down))).toEqual(down)
  expect(decodeChangeDown(Uint8Array.of(...up, 0, 0, 0, 0, 0, 0, 0, 0))).toBeNull()
  expect(decodeChangeUp(encodeChangeDown(down))).toBeNull()
})

it('reads a truncated list of frames up to the last complete one', () => {
  const list = packChangeFrames([
    encodeChangeDown(down),
    Uint8Array.of(99),
    encodeChangeDown({ ...down, seq: 2 }),
  ])
  expect(unpackChangeFrames(list).map(({ seq }) => seq)).toEqual([0xffffffff, 2])
  expect(unpackChangeFrames(list.subarray(0, list.length - 1))).toHaveLength(1)
})

it('generates cloud keys that can’t be mistaken for local ones', () => {
  const random = (bytes: Uint8Array<ArrayBuffer>) => crypto.getRandomValues(bytes)
  const local = randomText(22, random)
  expect(isRoomKey(local)).toBe(false)
  expect(generateRoomKey(local, random)).toMatch(new RegExp(`^${local}-\\w{6}$`))
  expect(generateRoomKey('file', random)).toMatch(/^file-\w{22}$/)
  expect(isRoomKey(generateRoomKey('file', random))).toBe(true)
})
