import type { AudioCodec, VideoCodec } from 'mediabunny'
import type { GifFrames } from '../../../../shared/export/animated/gif.ts'
import { type AnimatedSettings, bitrateFor } from '../../../../shared/export/animated/settings.ts'

/** The video codecs for each file format. The codecs that most players support come first. */
const VIDEO_CODECS: Record<string, VideoCodec[]> = {
  MP4: ['avc', 'hevc', 'vp9', 'av1'],
  WEBM: ['vp9', 'av1', 'vp8'],
}
/** The audio codecs for each file format. Few browsers on Linux can encode AAC, so there is a second choice. */
const AUDIO_CODECS: Record<string, AudioCodec[]> = { MP4: ['aac', 'opus'], WEBM: ['opus', 'vorbis'] }
const AUDIO_BITRATE = 192_000

export class UnsupportedFormat extends Error {}

export interface Video {
  bytes: Uint8Array
  /** The codec of the sound; null for a video without sound. */
  sound: AudioCodec | null
  /** Whether the animation has sound that this device couldn't encode. */
  isMuted: boolean
}

interface VideoFormat {
  width: number
  height: number
  fps: number
  quality: AnimatedSettings['quality']
}

/** Returns the best video codec that this device can encode for a file format, or null if it can't encode any. */
export async function findVideoCodec(
  format: AnimatedSettings['format'],
  { width, height, fps, quality }: VideoFormat,
): Promise<VideoCodec | null> {
  const media = await import('mediabunny')
  return media.getFirstEncodableVideoCodec(VIDEO_CODECS[format]!, {
    width,
    height,
    frameRate: fps,
    quality: new media.Quality({ bitrate: bitrateFor(width, height, fps, quality) }),
  })
}

/**
 * Encodes frames and sound as a video file. Returns null if a frame is missing, because the export was cancelled or the
 * frame couldn't be drawn.
 */
export async function encodeVideo(
  frames: GifFrames,
  { format, fps, quality }: AnimatedSettings,
  sound: AudioBuffer | null,
  onFrame: (done: number) => void,
): Promise<Video | null> {
  const media = await import('mediabunny')
  const first = await frames.at(0)
  if (!first) return null
  const { width, height } = first
  const bitrate = new media.Quality({ bitrate: bitrateFor(width, height, fps, quality) })
  const codec = await findVideoCodec(format, { width, height, fps, quality })
  if (!codec) throw new UnsupportedFormat()
  const spoken = sound && {
    numberOfChannels: sound.numberOfChannels,
    sampleRate: sound.sampleRate,
    quality: new media.Quality({ bitrate: AUDIO_BITRATE }),
  }
  const voice = spoken && (await media.getFirstEncodableAudioCodec(AUDIO_CODECS[format]!, spoken))

  const target = new media.BufferTarget()
  const container =
    format === 'MP4' ? new media.Mp4OutputFormat({ fastStart: 'in-memory' }) : new media.WebMOutputFormat()
  const output = new media.Output({ format: container, target })
  const pictures = new media.VideoSampleSource({ codec, quality: bitrate, keyFrameInterval: 2 })
  output.addVideoTrack(pictures, { frameRate: fps })
  const sounds = voice && new media.AudioBufferSource({ codec: voice, quality: spoken!.quality })
  if (sounds) output.addAudioTrack(sounds)
  try {
    await output.start()
    if (sounds) {
      await sounds.add(sound!)
      sounds.close()
    }
    for (let i = 0; i < frames.count; i++) {
      const frame = await frames.at(i)
      if (!frame) {
        await output.cancel()
        return null
      }
      const picture = new VideoFrame(frame.pixels, {
        format: 'RGBX',
        codedWidth: width,
        codedHeight: height,
        timestamp: Math.round((i * 1_000_000) / fps),
        duration: Math.round(1_000_000 / fps),
      })
      const sample = new media.VideoSample(picture)
      // waits until the encoder accepts more frames
      await pictures.add(sample)
      sample.close()
      onFrame(i + 1)
    }
    await output.finalize()
  } catch (error) {
    await output.cancel().catch(() => {})
    throw error
  }
  return { bytes: new Uint8Array(target.buffer!), sound: voice, isMuted: sound !== null && !voice }
}
