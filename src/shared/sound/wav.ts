/*
 * Converts between sounds in memory, with samples from -1 to 1 in one array per channel, and WAV
 * files, where the 16-bit samples of the channels alternate. Decoding walks through the chunks of
 * a file until it reaches the samples. Its result has two channels, whatever number the file has.
 */
import { type ChannelSamples, clamp, type Pcm } from './samples.ts'

const HEADER = 44

/** Encodes a sound as a WAV file with 16-bit samples and no metadata. */
export function encodeWav({ sampleRate, channels }: Pcm): Uint8Array<ArrayBuffer> {
  const frames = channels[0]?.length ?? 0
  const frame = channels.length * 2
  const bytes = new Uint8Array(HEADER + frames * frame)
  const view = new DataView(bytes.buffer)
  const tag = (offset: number, text: string) => bytes.set(new TextEncoder().encode(text), offset)
  tag(0, 'RIFF')
  view.setUint32(4, 36 + frames * frame, true)
  tag(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, channels.length, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * frame, true)
  view.setUint16(32, frame, true)
  view.setUint16(34, 16, true)
  tag(36, 'data')
  view.setUint32(40, frames * frame, true)
  for (const [index, channel] of channels.entries())
    for (let i = 0, offset = HEADER + index * 2; i < frames; i++, offset += frame) {
      const sample = clamp(channel[i]!, -1, 1)
      // The 16-bit range isn't symmetric: -1 becomes -32768, but 1 becomes 32767. Multiplied by
      // 32768, 1 would wrap around to -32768.
      view.setInt16(offset, Math.round(sample * (sample < 0 ? 32_768 : 32_767)), true)
    }
  return bytes
}

/** Decodes a WAV file. Returns null if it doesn't contain uncompressed 16-bit samples. */
export function decodeWav(bytes: Uint8Array): Pcm | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const tag = (offset: number) => String.fromCharCode(...bytes.subarray(offset, offset + 4))
  if (bytes.length < HEADER || tag(0) !== 'RIFF' || tag(8) !== 'WAVE') return null
  let format: { channels: number; sampleRate: number; bits: number } | null = null
  for (let chunk = 12; chunk + 8 <= bytes.length; ) {
    const size = view.getUint32(chunk + 4, true)
    if (tag(chunk) === 'fmt ') {
      if (chunk + 24 > bytes.length || size < 16 || view.getUint16(chunk + 8, true) !== 1) return null
      format = {
        channels: view.getUint16(chunk + 10, true),
        sampleRate: view.getUint32(chunk + 12, true),
        bits: view.getUint16(chunk + 22, true),
      }
    } else if (tag(chunk) === 'data') {
      // This also rejects a file whose samples come before its format, because `format` is still
      // null then.
      if (format?.bits !== 16 || format.channels < 1) return null
      return readSamples(view, chunk + 8, size, format)
    }
    // A chunk of odd size is followed by a padding byte: size 5 moves on by 8 + 5 + 1 = 14 bytes.
    chunk += 8 + size + (size % 2)
  }
  return null
}

function readSamples(
  view: DataView,
  start: number,
  byteCount: number,
  { channels, sampleRate }: { channels: number; sampleRate: number },
): Pcm {
  const frame = 2 * channels
  // The stated size can exceed what the file contains, and an incomplete last frame is dropped: 10
  // available bytes of stereo give 2 frames.
  const frames = Math.floor(Math.min(byteCount, view.byteLength - start) / frame)
  const read = (channel: number): ChannelSamples => {
    const out = new Float32Array(frames)
    for (let i = 0; i < frames; i++) out[i] = view.getInt16(start + i * frame + 2 * channel, true) / 32_768
    return out
  }
  const left = read(0)
  // Mono is copied, so that changing one channel in place leaves the other as it is. Channels
  // after the second are ignored.
  return { sampleRate, channels: [left, channels > 1 ? read(1) : left.slice()] }
}
