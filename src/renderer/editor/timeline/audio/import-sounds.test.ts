/*
 * Builds a small WAV file in memory and checks that the import reads its length first, so that a
 * recording over the limit never reaches the store.
 */
import { expect, test } from 'vitest'
import type { EditorController } from '../../controller/controller.ts'
import { importAudioFiles } from './import-sounds.ts'

/** Creates a silent WAV file with 1000 samples per second of 8 bits each. */
function recording(seconds: number): File {
  const [rate, bytes] = [1000, new DataView(new ArrayBuffer(44 + seconds * 1000))]
  const write = (at: number, text: string) =>
    [...text].forEach((letter, i) => bytes.setUint8(at + i, letter.charCodeAt(0)))
  write(0, 'RIFF')
  bytes.setUint32(4, bytes.byteLength - 8, true)
  write(8, 'WAVEfmt ')
  bytes.setUint32(16, 16, true)
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ] as const)
    bytes.setUint16(at, value, true)
  // The sample rate and the byte rate are equal, because one mono sample takes one byte.
  for (const at of [24, 28]) bytes.setUint32(at, rate, true)
  write(36, 'data')
  bytes.setUint32(40, seconds * rate, true)
  return new File([bytes.buffer as ArrayBuffer], 'Talk.wav', { type: 'audio/wav' })
}

test('refuses a recording that is too long, before it is stored or decoded', async () => {
  const kept: number[] = []
  // This store returns no id, so even an accepted file ends as a failure before decoding. The fake
  // controller therefore needs nothing but the store.
  const images = { put: async (bytes: Uint8Array) => void kept.push(bytes.length) }
  const ed = { source: { images } } as unknown as EditorController
  const add = async (seconds: number) => (await importAudioFiles(ed, [recording(seconds)], '1:1', 0)).error
  expect(await add(601)).toBe('Audio files can be up to 10 minutes long')
  expect(kept).toEqual([])
  // 599 seconds is under the limit of 600, so the bytes are stored once.
  await add(599)
  expect(kept).toHaveLength(1)
})
