import { type Pcm, SR } from '../../../../shared/sound/pcm.ts'
import type { Sounds } from './spans.ts'
import { peaksOf } from './waveform.ts'

export interface AudioSources {
  /** A sound file by its id. */
  bytes: (id: string) => Promise<Uint8Array | null>
  /** Absent: the page's own output. It may throw where there is none. */
  open?: () => AudioContext
}

/** An editor's sounds by the ids of their files, and its one output. */
export class AudioLibrary {
  readonly #sources: AudioSources
  readonly #buffers = new Map<string, AudioBuffer>()
  readonly #peaks = new Map<string, Float32Array>()
  /** Sounds made in this editor, as they were made. */
  readonly #made = new Map<string, Pcm>()
  readonly #loading = new Map<string, Promise<AudioBuffer | null>>()
  readonly #listeners = new Set<() => void>()
  #output: AudioContext | null = null
  #version = 0
  #disposed = false

  constructor(sources: AudioSources) {
    this.#sources = sources
  }

  /** Null where nothing can be heard. */
  context(): AudioContext | null {
    if (this.#disposed) return null
    try {
      // decoders answer in the output's rate: at a device's own, films would get sounds with seams at their ends
      const own = () => new AudioContext({ latencyHint: 'interactive', sampleRate: SR })
      const open = this.#sources.open ?? own
      this.#output ??= open()
    } catch {
      return null
    }
    return this.#output
  }

  buffer = (id: string): AudioBuffer | null => this.#buffers.get(id) ?? null
  peaksOf = (id: string): Float32Array | null => this.#peaks.get(id) ?? null

  /** At least two channels: a single one is heard on both sides. */
  samplesOf(id: string): Pcm | null {
    const made = this.#made.get(id)
    if (made) return made
    const buffer = this.buffer(id)
    if (!buffer) return null
    const { numberOfChannels: count, sampleRate } = buffer
    const channels = Array.from({ length: Math.max(2, count) }, (_, i) =>
      buffer.getChannelData(Math.min(i, count - 1)),
    )
    return { sampleRate, channels }
  }

  /** Takes a sound over that was made here; it is never decoded. */
  adopt(id: string, pcm: Pcm): void {
    this.#made.set(id, pcm)
    const { channels, sampleRate } = pcm
    try {
      const length = channels[0]?.length ?? 0
      const buffer = this.#buffers.has(id)
        ? null
        : this.context()?.createBuffer(channels.length, length, sampleRate)
      if (buffer) {
        for (const [i, samples] of channels.entries()) buffer.copyToChannel(samples, i)
        this.#buffers.set(id, buffer)
      }
    } catch {
      // some outputs refuse some rates: the samples are there all the same
    }
    this.#arrived(id, channels, sampleRate)
  }

  /** Null for what is no sound that can be played here. */
  async decode(id: string, bytes: Uint8Array): Promise<AudioBuffer | null> {
    const known = this.buffer(id)
    const output = known ? null : this.context()
    if (!output) return known
    try {
      // the decoder takes the memory it is given away
      const buffer = await output.decodeAudioData(new Uint8Array(bytes).buffer)
      this.#buffers.set(id, buffer)
      const channels = Array.from({ length: buffer.numberOfChannels }, (_, i) => buffer.getChannelData(i))
      this.#arrived(id, channels, buffer.sampleRate)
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
      // a file may still be on its way from the cloud: the next one who asks tries again
      .finally(() => this.#loading.delete(id))
    this.#loading.set(id, load)
    return load
  }

  async loadAll({ audio }: Pick<Sounds, 'audio'>): Promise<void> {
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

  #arrived(id: string, channels: readonly Float32Array[], sampleRate: number): void {
    this.#peaks.set(id, peaksOf(channels, sampleRate))
    this.#version++
    for (const listener of [...this.#listeners]) listener()
  }
}
