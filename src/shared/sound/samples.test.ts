/*
 * Checks the sound helpers, from exact maths, note parsing and oscillators to mixing, fading and
 * WAV files. The inputs are mostly a few samples long, so that the expected values can be worked
 * out by hand. The `sound` helper builds the stereo input for the echo, fade and file tests.
 */
import { describe, expect, it } from 'vitest'
import { addEcho } from './echo-reverb.ts'
import { createCurve } from './envelopes.ts'
import { exp2, log2, sinOfTurns, tanh } from './exact-math.ts'
import { applyFilter } from './filters.ts'
import { midiNumberOf, parseMusicalKey } from './notes.ts'
import { generateNoise, generateWave } from './oscillators.ts'
import { RandomGenerator } from './random.ts'
import {
  type ChannelSamples,
  createStereoPcm,
  fadeInAndOut,
  mixInPanned,
  normalizePeak,
  type Pcm,
  SAMPLE_RATE,
  trimTrailingSilence,
} from './samples.ts'
import { decodeWav, encodeWav } from './wav.ts'

/**
 * Each side gets its own array even if `right` is omitted. With a shared array, functions that
 * change samples in place would process it twice.
 */
const sound = (left: number[], right = left): Pcm => ({
  sampleRate: SAMPLE_RATE,
  channels: [Float32Array.from(left), Float32Array.from(right)],
})

it('mathematical functions are as precise as the built-in ones', () => {
  for (let x = -9; x < 9; x += 0.0371) {
    expect(sinOfTurns(x)).toBeCloseTo(Math.sin(2 * Math.PI * x), 10)
    // The ratio checks the relative error, because the values range from about 1/512 to almost
    // 512.
    expect(exp2(x) / 2 ** x).toBeCloseTo(1, 14)
    expect(log2(exp2(x))).toBeCloseTo(x, 13)
    expect(tanh(x)).toBeCloseTo(Math.tanh(x), 13)
  }
})

it('generates the same random numbers for the same seed', () => {
  const first = (seed: number) => new RandomGenerator(seed).next()
  // Seeds count modulo 2^32, so -1 equals 2^32 - 1. Seed 0 gives the same first number as
  // 2654435769.
  expect(first(0)).toBe(first(2654435769))
  expect(first(2 ** 32 + 5)).toBe(first(5))
  expect(first(-1)).toBe(first(2 ** 32 - 1))
  // The first number that this generator is documented to give for seed 1.
  expect(first(1)).toBeCloseTo(0.6270739405881613, 15)
})

// C-1 is 0, so C10 would be 11 × 12 = 132, above the MIDI maximum of 127. Only a real number
// passes through unchanged, not the string '440'.
it.each([
  ['Eb', 63],
  ['c#5', 73],
  [' A4 ', 69],
  ['C-1', 0],
  [440, 440],
  ['H2', Number.NaN],
  ['C10', Number.NaN],
  ['440', Number.NaN],
])('reads the note %s', (note, midi) => expect(midiNumberOf(note)).toBe(midi))

// 'lydian' is the fallback, so it appears wherever the text names no known mode.
it.each([
  ['A minor', 9, 'minor'],
  ['am', 9, 'minor'],
  ['A harmonic minor', 9, 'harmonicminor'],
  ['F#', 6, 'lydian'],
  ['Cb', 11, 'lydian'],
  ['CM', 0, 'minor'],
  ['C blues', 0, 'lydian'],
  ['', 0, 'lydian'],
])('reads the key %s', (text, root, mode) =>
  expect(parseMusicalKey(text, 'lydian')).toMatchObject({ root, mode }),
)

describe('tools', () => {
  it('a curve jumps between two points with the same time, and is 0 without points', () => {
    const jump = createCurve(4, [
      [0, 1],
      [2 / SAMPLE_RATE, 1],
      [2 / SAMPLE_RATE, 5],
    ])
    // Sample 2 lies exactly on the jump and still has the earlier value. The new value starts at
    // sample 3.
    expect([...jump]).toEqual([1, 1, 1, 5])
    expect([...createCurve(2, [])]).toEqual([0, 0])
  })

  it('limits the frequencies of filters and oscillators to what the sample rate allows', () => {
    const hiss = generateNoise(256, new RandomGenerator(1))
    expect(applyFilter(hiss, 'lowpass', 5)).toEqual(applyFilter(hiss, 'lowpass', 10))
    expect(applyFilter(hiss, 'lowpass', 1e6)).toEqual(applyFilter(hiss, 'lowpass', 0.45 * SAMPLE_RATE))
    // A negative frequency acts like 0, so the phase stays at 0.25 and the saw at 2 × 0.25 - 1 =
    // -0.5.
    expect([...generateWave('saw', -5, 3, 0.25)]).toEqual([-0.5, -0.5, -0.5])
  })

  it('panning keeps the loudness, and works beyond the ends of a sound', () => {
    const source: ChannelSamples = Float32Array.from([1, 1, 1])
    const rounded = ({ channels }: Pcm) =>
      channels.map((each) => [...each].map((x) => Math.round(x * 1000) / 1000))
    // Offset -2 skips two source samples, so only the third lands, at index 0. In the centre both
    // gains are 1, and at one end they are √2 and 0, so the sum of their squares is 2 either way.
    expect(rounded(mixInPanned(createStereoPcm(2), source, 0, -2))).toEqual([
      [1, 0],
      [1, 0],
    ])
    expect(rounded(mixInPanned(createStereoPcm(2), source, -1, 1))).toEqual([
      [0, 1.414],
      [0, 0],
    ])
    expect(rounded(mixInPanned(createStereoPcm(2), source, 0, 9))).toEqual([
      [0, 0],
      [0, 0],
    ])
  })

  it('echoes the left channel, without allocating memory for inaudible delays', () => {
    const right = sound([0, 0, 0, 0], [1, 0, 0, 0])
    expect(addEcho(right, 1 / SAMPLE_RATE, 0.5, 1)).toEqual(sound([0, 0, 0, 0], [1, 0, 0, 0]))
    // No echo falls within the sound, and a buffer for such a delay would be too large to
    // allocate.
    expect(addEcho(sound([1, 0, 0]), 1e12, 0.5, 1)).toEqual(sound([1, 0, 0]))
  })

  it("doesn't amplify silence, and limits fades to the length of the sound", () => {
    const silence = sound([0, 0, 0])
    // `toBe` requires the same object: with a peak of 0 the threshold is 0 too, and no sample is
    // below it, so nothing is trimmed.
    expect(trimTrailingSilence(normalizePeak(silence))).toBe(silence)
    expect(fadeInAndOut(sound([1, 1, 1, 1]), 0, 9)).toEqual(sound([0.75, 0.5, 0.25, 0]))
  })
})

describe('files', () => {
  const bytesOf = (samples: number[]) => encodeWav(sound(samples))

  it('writes 16-bit samples and reads them back', () => {
    const bytes = bytesOf([1, 1.5, -1, 0.5, -0.5])
    // Samples start after the 44-byte header, and a frame takes 4 bytes: 2 for each channel.
    const left = [0, 1, 2, 3, 4].map((frame) => new DataView(bytes.buffer).getInt16(44 + frame * 4, true))
    expect(left).toEqual([32767, 32767, -32768, 16384, -16384])
    expect(decodeWav(bytes)).toMatchObject({ sampleRate: SAMPLE_RATE, channels: [{ 2: -1, 4: -0.5 }, {}] })
    const one = bytesOf([0])
    // One frame makes 44 + 4 = 48 bytes. The RIFF size at byte 4 excludes the first 8, and byte 40
    // holds the data size.
    expect([one.length, one[4], one[40]]).toEqual([48, 40, 4])
  })

  it('skips unknown chunks, reads truncated files and rejects invalid ones', () => {
    const bytes = bytesOf([0.5, -0.5])
    // The chunk's size is 3, but a padding byte follows because RIFF chunks are aligned to even
    // offsets. A reader that skips only 3 bytes would lose its place.
    const list = [...new TextEncoder().encode('LIST'), 3, 0, 0, 0, 1, 2, 3, 0]
    const listed = Uint8Array.from([...bytes.slice(0, 12), ...list, ...bytes.slice(12)])
    expect(decodeWav(listed)?.channels[0]).toHaveLength(2)
    // Losing one byte makes the last frame incomplete, so only the first remains. With 43 bytes,
    // even the data chunk's header is cut off.
    expect(decodeWav(bytes.slice(0, -1))?.channels[0]).toHaveLength(1)
    expect(decodeWav(bytes.slice(0, 43))).toBeNull()
    const changed = (offset: number, value: number) => {
      const other = bytes.slice()
      other[offset] = value
      return decodeWav(other)
    }
    expect(changed(20, 3)).toBeNull()
    expect(changed(34, 24)).toBeNull()
    expect(changed(22, 0)).toBeNull()
    // A mono file still gives two channels.
    expect(changed(22, 1)?.channels).toEqual([expect.any(Float32Array), expect.any(Float32Array)])
  })
})
