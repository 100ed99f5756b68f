import { type Pcm, SAMPLE_RATE } from '../../../../shared/sound/samples.ts'
import type { TimelineSounds } from './audible-spans.ts'
import { computePeaks } from './waveform.ts'

export interface AudioLibraryOptions {
  /** Returns the content of a sound file by its id. */
  bytes: (id: string) => Promise<Uint8Array | null>
  /**
   * Opens the audio output. If this is missing, the browser's normal output is used. It may throw an error if there is
   * none.
   */
  open?: () => AudioContext
}

/** The sounds of an open file, by id, and the audio output that plays them. */
export class AudioLibrary {
  readonly #sources: AudioLibraryOptions
  readonly #buffers = new Map<string, AudioBuffer>()
  readonly #peaks = new Map<string, Float32Array>()
  /** Samples of the sounds that were generated in this editor. */
  readonly #generated = new Map<string, Pcm>()
  readonly #loading = new Map<string, Promise<AudioBuffer | null>>()
  readonly #listeners = new Set<() => void>()
  #output: AudioContext | null = null
  #version = 0
  #disposed = false

  constructor(sources: AudioLibraryOptions) {
    this.#sources = sources
  }

  /** Returns the audio output, or null if no sound can be played. */
  getAudioContext(): AudioContext | null {
    if (this.#disposed) return null
    try {
      // the browser decodes sounds to this sample rate; with the device's own rate, sounds in exported videos would
      // have audible seams at their ends
      const own = () => new AudioContext({ latencyHint: 'interactive', sampleRate: SAMPLE_RATE })
      const open = this.#sources.open ?? own
      this.#output ??= open()
    } catch {
      return null
    }
    return this.#output
  }

  buffer = (id: string): AudioBuffer | null => this.#buffers.get(id) ?? null
  peaksOf = (id: string): Float32Array | null => this.#peaks.get(id) ?? null

  /** Returns the samples of a sound, in at least two channels. A mono sound has the same samples in both. */
  samplesOf(id: string): Pcm | null {
    const made = this.#generated.get(id)
    if (made) return made
    const buffer = this.buffer(id)
    if (!buffer) return null
    const { numberOfChannels: count, sampleRate } = buffer
    const channels = Array.from({ length: Math.max(2, count) }, (_, i) =>
      buffer.getChannelData(Math.min(i, count - 1)),
    )
    return { sampleRate, channels }
  }

  /** Adds a sound that was generated in this editor. Its samples are already known, so nothing has to be decoded. */
  addGenerated(id: string, pcm: Pcm): void {
    this.#generated.set(id, pcm)
    const { channels, sampleRate } = pcm
    try {
      const length = channels[0]?.length ?? 0
      const buffer = this.#buffers.has(id)
        ? null
        : this.getAudioContext()?.createBuffer(channels.length, length, sampleRate)
      if (buffer) {
        for (const [i, samples] of channels.entries()) buffer.copyToChannel(samples, i)
        this.#buffers.set(id, buffer)
      }
    } catch {
      // some outputs refuse certain sample rates; the sound can't be played then, but its samples are stored above
    }
    this.#noteLoaded(id, channels, sampleRate)
  }

  /** Decodes a sound file. Returns null if it can't be decoded here. */
  async decode(id: string, bytes: Uint8Array): Promise<AudioBuffer | null> {
    const known = this.buffer(id)
    const output = known ? null : this.getAudioContext()
    if (!output) return known
    try {
      // the decoder takes over the memory that it is given, so pass a copy
      const buffer = await output.decodeAudioData(new Uint8Array(bytes).buffer)
      this.#buffers.set(id, buffer)
      const channels = Array.from({ length: buffer.numberOfChannels }, (_, i) => buffer.getChannelData(i))
      this.#noteLoaded(id, channels, buffer.sampleRate)
      return buffer
    } catch {
      return null
    }
  }

  load(id: string): Promise<AudioBuffer | null> {
    const known = this.buffer(id)
    if (known) return Promise.resolve(known)
    const pending = this.#loading.get(id)
    if (pending) return pending
    const load = this.#sources
      .bytes(id)
      .then((bytes) => bytes && this.decode(id, bytes))
      .catch(() => null)
      // the file may still be downloading, so let the next call try again
      .finally(() => this.#loading.delete(id))
    this.#loading.set(id, load)
    return load
  }

  async loadAll({ audio }: Pick<TimelineSounds, 'audio'>): Promise<void> {
    await Promise.all([...new Set(audio.map(({ mediaHash }) => mediaHash))].map((id) => this.load(id)))
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
  getVersion = (): number => this.#version

  dispose(): void {
    this.#disposed = true
    void this.#output?.close().catch(() => {})
    this.#output = null
  }

  #noteLoaded(id: string, channels: readonly Float32Array[], sampleRate: number): void {
    this.#peaks.set(id, computePeaks(channels, sampleRate))
    this.#version++
    for (const listener of [...this.#listeners]) listener()
  }
}
