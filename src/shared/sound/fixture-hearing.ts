/** Measures how people perceive a sound, for tests. */
import { lengthInSamples, type Pcm, SAMPLE_RATE } from './samples.ts'

export interface PerceivedSound {
  /** Centre of the sound's spectrum in Hz. */
  hz: number
  /** Loudness of the loudest 400 ms in dB. */
  db: number
  /** Seconds until half of the sound's energy has passed. */
  half: number
  /** Change of pitch from the first to the last third of the sound, in octaves. Positive if the pitch rises. */
  turn: number
}

export function measurePerceivedSound(pcm: Pcm): PerceivedSound {
  const size = lengthInSamples(pcm) > SAMPLE_RATE / 2 ? 2048 : 256
  const [left, right] = pcm.channels
  const hop = size / 2
  const frames: { power: number; pitch: number }[] = []
  for (let start = -hop; start < lengthInSamples(pcm); start += hop) {
    const re = Float64Array.from({ length: size }, (_, i) => {
      const window = 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / size)
      return ((left![start + i] ?? 0) + (right![start + i] ?? 0)) * 0.5 * window
    })
    const im = new Float64Array(size)
    fftInPlace(re, im)
    let [power, pitch] = [0, 0]
    for (let bin = 1; bin < size / 2; bin++) {
      const hz = (bin * SAMPLE_RATE) / size
      const part = (re[bin]! ** 2 + im[bin]! ** 2) * aWeightingGain(hz) ** 2
      power += part
      pitch += part * Math.log2(hz)
    }
    // By Parseval's theorem, the sum gives the energy. The last factor corrects the loss by the window function.
    frames.push({ power: (2 * power) / size ** 2 / 0.375, pitch: pitch / size ** 2 / 0.1875 })
  }
  const all = sum(frames)
  const reaches = (part: number) => {
    let reached = 0
    return frames.findIndex(({ power }) => (reached += power) >= all.power * part)
  }
  const centre = (part: typeof frames) => sum(part).pitch / sum(part).power
  const [first, last] = [reaches(0.02), reaches(0.98) + 1]
  const third = Math.ceil((last - first) / 3)
  const length = Math.min(frames.length, Math.ceil((0.4 * SAMPLE_RATE) / hop))
  let loudest = 0
  for (let from = 0; from + length <= frames.length; from++)
    loudest = Math.max(loudest, sum(frames.slice(from, from + length)).power / length)
  return {
    hz: 2 ** centre(frames),
    db: 10 * Math.log10(loudest),
    half: (reaches(0.5) * hop) / SAMPLE_RATE,
    turn: centre(frames.slice(last - third, last)) - centre(frames.slice(first, first + third)),
  }
}

const sum = (frames: readonly { power: number; pitch: number }[]) =>
  frames.reduce((a, b) => ({ power: a.power + b.power, pitch: a.pitch + b.pitch }), { power: 0, pitch: 0 })

/**
 * Returns the A-weighting of a frequency. It models the human ear, which is insensitive to low frequencies and most
 * sensitive around 3 kHz.
 */
function aWeightingGain(hz: number): number {
  const f = hz * hz
  const top = 12194 ** 2 * f * f
  return (1.26 * top) / ((f + 20.6 ** 2) * Math.sqrt((f + 107.7 ** 2) * (f + 737.9 ** 2)) * (f + 12194 ** 2))
}

/** Computes the Fourier transform in place. The length must be a power of two. */
function fftInPlace(re: Float64Array, im: Float64Array) {
  const n = re.length
  for (let i = 1, j = 0; i < n; i++) {
    let bit = n >> 1
    for (; j & bit; bit >>= 1) j ^= bit
    j ^= bit
    if (i < j) [re[i], re[j], im[i], im[j]] = [re[j]!, re[i]!, im[j]!, im[i]!]
  }
  for (let length = 2; length <= n; length *= 2)
    for (let k = 0; k < length / 2; k++) {
      const angle = (-2 * Math.PI * k) / length
      const [c, s] = [Math.cos(angle), Math.sin(angle)]
      for (let i = k; i < n; i += length) {
        const j = i + length / 2
        const x = re[j]! * c - im[j]! * s
        const y = re[j]! * s + im[j]! * c
        re[j] = re[i]! - x
        im[j] = im[i]! - y
        re[i]! += x
        im[i]! += y
      }
    }
}
