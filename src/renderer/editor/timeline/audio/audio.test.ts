/*
 * Checks the timeline's sound from span calculation to playback, without a real audio device. The
 * tests share one clip and one timeline, and a fake output records the start of each source while
 * the test moves its clock by hand. The library gets its files and its output through callbacks,
 * and the player reads its buffers from that library, so a test decides when a sound arrives and
 * how far it drifts.
 */
import { expect, test } from 'vitest'
import type { AudioClip } from '../../../../shared/motion/timeline-model.ts'
import { findAudibleSpans, isAudible, type TimelineSounds } from './audible-spans.ts'
import { AudioLibrary } from './audio-library.ts'
import { AudioPlayer } from './audio-player.ts'
import { columnCount, computePeaks, waveformPath } from './waveform.ts'

const S = 1_000_000
/**
 * The clip plays its file from second 1 for 3 seconds and lies on the timeline from second 2 to
 * second 5. The expected numbers below follow from this.
 */
const clip = (more: Partial<AudioClip> = {}): AudioClip => ({
  id: 'c',
  name: 'Clip',
  mediaHash: 'song',
  trackId: 'row',
  offsetUs: 2 * S,
  startUs: S,
  durationUs: 3 * S,
  volume: 0.5,
  mute: false,
  ...more,
})
const sounds = (more: Partial<TimelineSounds> = {}): TimelineSounds => ({
  audio: [clip()],
  audioTracks: [{ id: 'row', name: '', mute: false, gain: 0.5 }],
  durationUs: 10 * S,
  playback: 'LOOP',
  ...more,
})

/**
 * Creates a fake audio output whose clock the test sets. Every sound is ten seconds long; those called "bad" can't be
 * decoded.
 */
function output() {
  const started: number[][] = []
  const node = { connect: () => {}, disconnect: () => {}, stop: () => {}, gain: { value: 0 } }
  const samples = new Float32Array([0, -0.5, 0.25, 0])
  const buffer = { duration: 10, numberOfChannels: 1, sampleRate: 100, getChannelData: () => samples }
  const context = {
    currentTime: 0,
    state: 'running',
    destination: node,
    resume: async () => {},
    close: async () => {},
    createGain: () => ({ ...node }),
    // Records when a source starts on the output's clock, the offset into its sound and the
    // length, all in seconds.
    createBufferSource: () => ({ ...node, start: (...args: number[]) => started.push(args) }),
    decodeAudioData: async (bytes: ArrayBuffer) => {
      if (!bytes.byteLength) throw new Error('no sound')
      return buffer
    },
  }
  return { context, started, open: () => context as unknown as AudioContext }
}

test('calculates which parts of a timeline’s sounds are heard', () => {
  // At second 3 the clip is 1 second in, so it starts at once, 1 + 1 seconds into the file, with 2
  // seconds left. At second 5 it has just ended.
  expect(findAudibleSpans(sounds(), 3 * S, 10 * S)).toEqual([
    { clip: clip(), delayUs: 0, offsetUs: 2 * S, durationUs: 2 * S },
  ])
  expect(findAudibleSpans(sounds(), 5 * S, 10 * S)).toEqual([])
  const muted = sounds({ audioTracks: [{ id: 'row', name: '', mute: true, gain: 1 }] })
  expect([sounds(), muted, sounds({ playback: 'PING_PONG' }), null].map(isAudible)).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('waveforms show the loudest samples, and a line for silence', () => {
  const samples = Float32Array.from({ length: 25 }, (_, i) => (i === 12 ? -1 : 0))
  // Sample 12 falls into the second of three peaks. Its -1 counts as 1, and the louder channel
  // wins over the silent one.
  expect([...computePeaks([new Float32Array(25), samples], 1000)]).toEqual([0, 1, 0])
  expect(waveformPath(new Float32Array([0, 1]), 0, 30_000, 3, 10)).toBe(
    'M0.5 4.5V5.5M1.5 0.0V10.0M2.5 4.5V5.5',
  )
  expect(waveformPath(new Float32Array(), 0, S, columnCount(10_000), 10).match(/M/g)).toHaveLength(4000)
  expect(computePeaks([], 1000)).toHaveLength(0)
})

test('loads a sound on the next request if its file arrives late', async () => {
  const files = new Map<string, Uint8Array>([['bad', new Uint8Array()]])
  const library = new AudioLibrary({ bytes: async (id) => files.get(id) ?? null, open: output().open })
  expect([await library.load('song'), await library.load('bad')]).toEqual([null, null])
  files.set('song', new Uint8Array(4))
  const [first, second] = await Promise.all([library.load('song'), library.load('song')])
  expect(first).toBe(second)
  // Both calls shared one pending load, so the version rose once. The two failed loads before
  // didn't raise it.
  expect([library.samplesOf('song')?.channels.length, library.getVersion()]).toEqual([2, 1])
  expect(library.peaksOf('song')).toHaveLength(4)
  const silent = new AudioLibrary({
    bytes: async () => new Uint8Array(4),
    open: () => {
      throw new Error('no output')
    },
  })
  expect(await silent.load('song')).toBeNull()
})

test('restarts the sound only if it isn’t in step with the animation', async () => {
  const { context, started, open } = output()
  const library = new AudioLibrary({ bytes: async () => new Uint8Array(4), open })
  const player = new AudioPlayer(library)
  player.setModel(sounds())
  player.start(0)
  // The player is already running here, but the sound has no buffer yet, so it is remembered as
  // missing.
  expect(started).toEqual([])
  await library.load('song')
  // the sound is loaded now
  player.syncToTime(0)
  // The preparation time of 0.02 seconds plus the clip's offset of 2 gives 2.02.
  expect(started).toEqual([[2.02, 1, 3]])
  context.currentTime = 3.02
  expect([player.playedUs(), player.audioClockMs()]).toEqual([3 * S, 3020])
  // A drift of 50 ms is within the limit of 100 ms, while the 200 ms below make the sound start
  // again.
  player.syncToTime(3 * S + 50_000)
  expect(started).toHaveLength(1)
  player.syncToTime(3 * S + 200_000)
  expect(started).toHaveLength(2)
  player.stop()
  expect(player.audioClockMs()).toBeNull()
  player.syncToTime(0)
  expect(started).toHaveLength(2)
})

test('plays a track again after unmuting, and a late sound although another one is missing', async () => {
  const { started, open } = output()
  const bytes = async (id: string) => new Uint8Array(id === 'bad' ? 0 : 4)
  const library = new AudioLibrary({ bytes, open })
  const player = new AudioPlayer(library)
  const both = sounds({ audio: [clip({ mediaHash: 'bad' }), clip()] })
  player.setModel(both)
  player.start(0)
  await library.loadAll(both)
  player.syncToTime(0)
  expect(started).toEqual([[2.02, 1, 3]])
  player.setModel({ ...both, audioTracks: [{ id: 'row', name: '', mute: true, gain: 1 }] })
  // Nothing is audible while the track is muted, so the player takes over the animation's position
  // instead of measuring its own.
  player.syncToTime(2 * S)
  expect([started.length, player.playedUs()]).toEqual([1, 2 * S])
  player.setModel({ ...both })
  // Playing resumes at second 2, exactly where the clip begins, so only the preparation time is
  // left as delay.
  expect(started.slice(1)).toEqual([[0.02, 1, 3]])

  library.dispose()
  expect(library.getAudioContext()).toBeNull()
})
