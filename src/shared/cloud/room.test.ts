/*
 * Round-trips binary change frames and packed frame lists through the room protocol, and checks
 * the shape of generated room keys.
 */
import { expect, it } from 'vitest'
import { generateRoomKey, isRoomKey, randomLettersAndDigits } from './keys.ts'
import {
  decodeClientChange,
  decodeServerChange,
  encodeClientChange,
  encodeServerChange,
  packChangeFrames,
  unpackChangeFrames,
} from './room.ts'

const message = Uint8Array.of(7, 8, 9)
/**
 * Both numbers have their top bit set, so reading them as signed 32-bit integers would give
 * negative values and fail the round trip.
 */
const down = { seq: 0xffffffff, sessionID: 3, batch: 0x80000001, message }

it('decodes changes as they were sent, and refuses frames of the opposite direction', () => {
  const up = encodeClientChange({ batch: 12, message })
  expect(decodeClientChange(up)).toEqual({ batch: 12, message })
  expect(decodeServerChange(encodeServerChange(down))).toEqual(down)
  // The padding makes the frame 16 bytes long, more than the 13-byte server header, so only the
  // type byte can cause the null.
  expect(decodeServerChange(Uint8Array.of(...up, 0, 0, 0, 0, 0, 0, 0, 0))).toBeNull()
  expect(decodeClientChange(encodeServerChange(down))).toBeNull()
})

it('reads a truncated list of frames up to the last complete one', () => {
  const list = packChangeFrames([
    encodeServerChange(down),
    Uint8Array.of(99),
    encodeServerChange({ ...down, seq: 2 }),
  ])
  expect(unpackChangeFrames(list).map(({ seq }) => seq)).toEqual([0xffffffff, 2])
  // Without its last byte the third frame is incomplete, and the one-byte frame is no change,
  // which leaves one.
  expect(unpackChangeFrames(list.subarray(0, list.length - 1))).toHaveLength(1)
})

it('generates cloud keys that can’t be mistaken for local ones', () => {
  const random = (bytes: Uint8Array<ArrayBuffer>) => crypto.getRandomValues(bytes)
  const local = randomLettersAndDigits(22, random)
  expect(isRoomKey(local)).toBe(false)
  expect(generateRoomKey(local, random)).toMatch(new RegExp(`^${local}-\\w{6}$`))
  expect(generateRoomKey('file', random)).toMatch(/^file-\w{22}$/)
  expect(isRoomKey(generateRoomKey('file', random))).toBe(true)
})
