/** Generates background music with chords, bass, arpeggio and drums that suit a mood. */

import { addEcho, addReverb } from '../echo-reverb.ts'
import { adsrEnvelope } from '../envelopes.ts'
import { sinOfTurns } from '../exact-math.ts'
import { applyFilter, bitcrush } from '../filters.ts'
import { midiToFrequency } from '../notes.ts'
import { generateWave } from '../oscillators.ts'
import {
  clamp01,
  createStereoPcm,
  isNumber,
  lengthInSamples,
  lerpExp,
  mixInPanned,
  mixInPcm,
  multiplySamples,
  type Pcm,
  sampleCount,
} from '../samples.ts'
import type { Mood } from '../sound-types.ts'
import { parseDelaySeconds } from '../tempo.ts'
import { findDrumPattern, mixInDrums } from './drums.ts'
import { MOOD_STYLE, type MoodStyle } from './moods.ts'
import { generatePluckedNote, generateSustainedNote, parseChordProgression } from './sustained.ts'
import { generateBell, midiNotesOfChord, midiOfDegree } from './tonal.ts'
import { addWithEnvelope, type VoiceContext, type VoiceOutput } from './voice.ts'

/**
 * Values that stay the same for the whole piece. The bass and arpeggio helpers add their notes
 * directly to `pcm`, while the pad helper writes to a separate buffer.
 */
interface MusicContext {
  context: VoiceContext
  pcm: Pcm
  style: MoodStyle
  /** Duration of a beat in seconds. */
  beat: number
  /** Number of beats that each chord lasts. */
  beats: number
  /** No note starts at this time, in seconds, or later. */
  until: number
  swing: number
}

/**
 * Lays out the chords one after another, lets the helpers add pad, bass and arpeggio for each,
 * then adds drums and effects to the whole mix. The effects come after the parts so that they
 * apply to every part alike.
 */
export function generateMusic(context: VoiceContext, mood: Mood): VoiceOutput {
  const { r, d, bpm, key } = context
  const style = MOOD_STYLE[mood]
  // The tempo is taken from the context, not from `style.bpm`. At 120 bpm a beat lasts 0.5
  // seconds.
  const beat = 60 / bpm
  // Short pieces change chords twice as often, so that more of the progression is heard: at 120
  // bpm a chord lasts 1 second instead of 2.
  const beats = d < 6 ? 2 : 4
  // In a loop no note may start at `d` or later, because the next pass begins there. Otherwise
  // notes may start up to half a second later, and `fadeMusic` cuts them off at `d`.
  const until = r.loop ? d : d + 0.5
  // The extra 2.5 seconds hold the ends of late notes and the tails of echo and reverb.
  const pcm = createStereoPcm(sampleCount(d + 2.5))
  const pads = createStereoPcm(lengthInSamples(pcm))
  const progression = parseChordProgression(r.progression, style.prog)
  const swing = clamp01(r.swing, style.swing)
  const bed: MusicContext = { context, pcm, style, beat, beats, until, swing }
  const parts = r.parts ?? {}

  // The small subtraction absorbs rounding errors. If 8 / 2 came out slightly above 4, `Math.ceil`
  // would add a fifth chord, and `addPadChord` doesn't check `until`.
  const chords = Math.ceil(until / (beats * beat) - 1e-9)
  for (let k = 0; k < chords; k++) {
    const degree = progression[k % progression.length]!
    const start = k * beats * beat
    const notes = midiNotesOfChord(key, degree, 4, style.sevenths ? 4 : 3)
    // A part that the recipe leaves out is on, and only an explicit false turns it off. The
    // arpeggio also needs a style that has one.
    if (parts.pad ?? true) addPadChord(bed, pads, notes, start)
    if (parts.bass ?? true) addBassLine(bed, midiToFrequency(midiOfDegree(key, degree, 2)), start)
    if ((parts.arp ?? true) && style.arp !== 'none') addArpeggio(bed, notes, start)
  }
  mixInPcm(pcm, pads)
  // The recipe can turn on drums for a mood that has none, such as dark. The pattern then falls
  // back to 'light'.
  if (parts.drums ?? style.drums !== null) {
    const pattern = findDrumPattern(r.pattern, style.drums ?? 'light')
    mixInDrums(pcm, context, pattern, until, mood === 'calm' || mood === 'dreamy' ? 0.35 : 0.5, swing)
  }

  // Without a delay time in the recipe the echo follows after three quarters of a beat, which is
  // 0.375 seconds at 120 bpm.
  addEcho(pcm, parseDelaySeconds(r.delayTime, bpm, 0.75 * beat), 0.35, clamp01(r.delay, 0.18))
  addReverb(pcm, 0.5 * clamp01(r.reverb, style.reverb), 0.75, 0.5)
  if (style.lofi) for (const channel of pcm.channels) bitcrush(channel, 12, 2)
  // Loops aren't faded, because the volume would dip at each repetition. The fade comes after echo
  // and reverb so that their tails end at `d` as well. The default fade-out is a fifth of the
  // duration, at most 1.5 seconds.
  if (!r.loop) {
    const fadeIn = isNumber(r.fadeIn) ? r.fadeIn : 0.4
    fadeMusic(pcm, d, fadeIn, isNumber(r.fadeOut) ? r.fadeOut : Math.min(1.5, 0.2 * d))
  }
  return { pcm, sync: 0, exact: true }
}

function addPadChord(
  { context, beat, beats }: MusicContext,
  pads: Pcm,
  notes: readonly number[],
  startSeconds: number,
) {
  const seconds = beats * beat
  // Each chord lasts 0.25 seconds longer than its slot, so that its release overlaps the start of
  // the next one.
  const n = sampleCount(seconds + 0.25)
  const loudness = adsrEnvelope(n, Math.min(0.4, 0.2 * seconds), 0.3, 0.8, 0.3)
  const cutoff = 0.6 * lerpExp(900, 5000, context.b)
  for (const [index, note] of notes.entries()) {
    const voice = multiplySamples(generateSustainedNote(context, note - 12, n, cutoff), loudness)
    // Four notes are spread over -0.45, -0.15, 0.15 and 0.45. Three notes use the first three
    // positions.
    mixInPanned(pads, voice, (index - 1.5) * 0.3, sampleCount(startSeconds), 0.22)
  }
}

/** Returns the bass notes for one chord. Start and length are in beats. */
function bassRhythmOf(
  bassStyle: MoodStyle['bass'],
  beats: number,
): [start: number, length: number, gain: number][] {
  if (bassStyle === 'whole') return [[0, beats, 1]]
  // Notes per beat, length of a note in beats, and gain of the notes that aren't stressed.
  const [perBeat, length, soft] = (
    {
      quarters: [1, 0.9, 0.8],
      pulse: [4, 0.22, 0.7],
      bounce: [2, 0.3, 0.7],
      eighths: [2, 0.45, 0.75],
    } as const
  )[bassStyle]
  // For 'bounce' and 2 beats this gives the offsets 0, 0.5, 1 and 1.5 with the gains 1, 0.7, 1 and
  // 0.7.
  return Array.from({ length: beats * perBeat }, (_, n) => {
    // With one note per beat the remainder is always 0, which would stress every note. So only the
    // first note of the chord counts as strong there.
    const strong = perBeat === 1 ? n === 0 : n % perBeat === 0
    return [n / perBeat, length, strong ? 1 : soft]
  })
}

function addBassLine(
  { context, pcm, style, beat, beats, until }: MusicContext,
  rootFrequency: number,
  startSeconds: number,
) {
  for (const [offset, length, gain] of bassRhythmOf(style.bass, beats)) {
    const time = startSeconds + offset * beat
    if (time >= until) continue
    const seconds = length * beat
    const n = sampleCount(seconds)
    // In 'bounce', notes between the beats jump up an octave. The sine below stays on the root and
    // keeps the low end steady.
    const up = style.bass === 'bounce' && offset % 1 !== 0 ? 2 : 1
    const string = applyFilter(
      generateWave('saw', up * rootFrequency, n),
      'lowpass',
      300 + 500 * context.b,
      0.9,
    )
    // The release is at most a third of the note, so that very short notes such as those of
    // 'pulse' still have time to sound.
    const sum = multiplySamples(string, adsrEnvelope(n, 0.005, 0.1, 0.8, Math.min(0.08, seconds / 3)))
    addWithEnvelope(sum, generateWave('sine', rootFrequency, n), adsrEnvelope(n, 0.005, 0.1, 0.8, 0.05), 0.8)
    mixInPanned(pcm, sum, 0, sampleCount(time), 0.42 * gain)
  }
}

function addArpeggio(
  { context, pcm, style, beat, beats, until, swing }: MusicContext,
  notes: readonly number[],
  startSeconds: number,
) {
  const perBeat = { none: 0, up16: 4, updown16: 4, up8: 2, quarters: 1 }[style.arp]
  const step = beat / perBeat
  const up = [...notes, ...notes.map((note) => note + 12)]
  // The way down leaves out the highest and lowest tone, so that neither is played twice in a row.
  // Three notes give 6 tones up and 4 down, a cycle of 10.
  const tones = style.arp === 'updown16' ? [...up, ...up.slice(1, -1).reverse()] : up
  const bells = style.arpVoice === 'bell'
  const seconds = Math.min(0.6, step * (bells ? 3 : 1.6))
  for (let s = 0; s < beats * perBeat; s++) {
    // Swing delays every second step by up to half a step. With swing 0.25 and steps of 0.25
    // seconds the delay is about 0.03 seconds.
    const time = startSeconds + s * step + (s % 2 === 1 ? swing * step * 0.5 : 0)
    const frequency = midiToFrequency(tones[s % tones.length]! + (context.b > 0.7 ? 12 : 0))
    const voice = bells
      ? generateBell(frequency, seconds, 2, 0.8)
      : generatePluckedNote(context, frequency, sampleCount(seconds), 1.5 * lerpExp(900, 5000, context.b))
    // The voice already exists at this point, so even a skipped pluck has taken its number from
    // `rng`. Checking earlier would change the random numbers that later sounds get.
    if (time >= until) continue
    const gain = (s % 4 === 0 ? 0.2 : 0.14) * (bells ? 1.2 : 1)
    // The angle advances by 0.9 radians per step and is converted to turns. The notes wander
    // between -0.35 and 0.35.
    mixInPanned(pcm, voice, sinOfTurns((0.9 * s) / (2 * Math.PI)) * 0.35, sampleCount(time), gain)
  }
}

/** Fades the music in and out. After `durationSeconds` it is silent, even if notes would still be audible. */
function fadeMusic(pcm: Pcm, durationSeconds: number, fadeInSeconds: number, fadeOutSeconds: number): Pcm {
  // Even a fade of 0 seconds becomes a ramp of 1 ms, which prevents a click.
  const rise = sampleCount(Math.max(0.001, fadeInSeconds))
  const fall = sampleCount(Math.max(0.001, fadeOutSeconds))
  const end = sampleCount(durationSeconds)
  for (const channel of pcm.channels)
    for (let i = 0; i < channel.length; i++) {
      // If the two fades overlap in a short piece, both factors apply to the same sample.
      if (i < rise) channel[i]! *= i / rise
      if (i >= end) channel[i] = 0
      else if (i > end - fall) channel[i]! *= (end - i) / fall
    }
  return pcm
}
