/*
 * Checks the mix report and the placement of clips against values that can be worked out by hand.
 * The analysis tests pass constant-level samples to `analyzeMix`, so each expected level follows
 * from the gains and the share of a second that a clip fills. The placement tests render sounds
 * and plan them, or give hand-written plans and rows to the helpers. No state is shared between
 * tests.
 */
import { describe, expect, it } from 'vitest'
import { analyzeMix, type MixClip } from './analyze-mix.ts'
import {
  type ClipPlan,
  findFreeRow,
  fitMusicToTimeline,
  planClip,
  recipesForCue,
  repeatClip,
  unusedRowName,
} from './plan-clips.ts'
import { renderSound } from './render.ts'
import { type Pcm, SAMPLE_RATE } from './samples.ts'
import type { SoundCue } from './score/cues.ts'

/**
 * Constant samples make peak and RMS equal while the tone plays. Both channels are the same array,
 * so changing one changes the other.
 */
const tone = (seconds: number, level = 1, sampleRate = SAMPLE_RATE): Pcm => {
  const channel = new Float32Array(Math.round(seconds * sampleRate)).fill(level)
  return { sampleRate, channels: [channel, channel] }
}
/**
 * `own` is spread last, so it can replace the samples, even with null. The default 0.7 s is below
 * the 4 s minimum for background sound, so such clips count as effects.
 */
const clip = (name: string, offset: number, own: Partial<MixClip> = {}): MixClip => {
  const duration = own.duration ?? 0.7
  return { id: name, name, offset, trimStart: 0, duration, gain: 0.1, pcm: tone(duration), ...own }
}

describe('analysis of a mix', () => {
  it('distinguishes clipping from missing headroom', () => {
    // A factor of 1.2 is 20·log10(1.2) ≈ 1.6 dB, over full scale. The factor 0.95 below stays
    // under 1 but above 0.89, so it only gets the headroom warning.
    const { clipping, peakDb, warnings } = analyzeMix([clip('a', 3.2, { gain: 1.2 })], 5)
    expect([clipping, peakDb]).toEqual([[3], 1.6])
    expect(warnings).toEqual(["Clipping (over 0 dBFS) at 3 s — lower the loudest clips' volume there."])
    expect(analyzeMix([clip('a', 3.2, { gain: 0.95 })], 5).warnings).toEqual([
      'The peak is above −1 dBFS: lower the loudest clip a little for headroom.',
    ])
  })

  it('finds effects that overlap, blur each other or follow too closely', () => {
    const piled = analyzeMix([clip('a', 1), clip('b', 1.05), clip('c', 1.3)], 3)
    // At 1.3 s, `a` still counts because an effect's first 0.6 s are considered, here until 1.6 s.
    // The following tenths also match but are skipped, being within 0.5 s of this find.
    expect(piled.pileUps).toEqual([{ t: 1.3, clips: ['a', 'b', 'c'] }])
    const flams = (apart: number) => analyzeMix([clip('a', 1), clip('b', 1 + apart)], 3).flams
    // Starts 0.5 ms apart count as simultaneous, and the 40 ms limit is exclusive.
    expect([0.0005, 0.02, 0.04].map((apart) => flams(apart).length)).toEqual([0, 1, 0])
    const starts = (count: number) =>
      analyzeMix(
        Array.from({ length: count }, (_, k) => clip(`${k}`, 1 + k * 0.19, { duration: 0.05 })),
        3,
      ).busy
    // The fifth start is at 1.76 s, still in second 1. Four starts are allowed.
    expect([starts(4), starts(5)]).toEqual([[], [{ t: 1, starts: 5 }]])
  })

  it('compares the volume of background music and effects', () => {
    const bed = clip('bed', 0, { duration: 8, gain: 0.25 })
    const report = analyzeMix([clip('hit', 1.5, { duration: 1, gain: 0.5 }), bed], 8)
    expect(report.beds).toEqual(['bed'])
    expect(report.balance).toEqual({ bedRmsDb: -12, sfxPeakDb: -6 })
    // The hit fills half of seconds 1 and 2. Its peak adds to the bed's, 0.25 + 0.5 = 0.75 or −2.5
    // dB, and the RMS is √((0.75² + 0.25²) / 2) ≈ 0.56 or −5.1 dB.
    expect(report.seconds.slice(0, 3)).toEqual([
      { t: 0, peakDb: -12, rmsDb: -12, clips: ['bed'] },
      { t: 1, peakDb: -2.5, rmsDb: -5.1, clips: ['hit', 'bed'] },
      { t: 2, peakDb: -2.5, rmsDb: -5.1, clips: ['hit', 'bed'] },
    ])
    // The bed is only 6 dB under the effects, and at −12 dB it is also above −14 dB.
    expect(report.warnings).toHaveLength(2)
  })

  it('uses the sample rate of each clip and lists clips without samples', () => {
    const slow = tone(1, 0, 44_100)
    // Sample 22,050 is 0.5 s into the sound, which starts at 0.5 s, so it becomes audible exactly
    // at 1 s.
    slow.channels[0]!.fill(0.5, 22_050)
    const { seconds, notHeard, warnings } = analyzeMix(
      [clip('slow', 0.5, { duration: 1, gain: 1, pcm: slow }), clip('song', 0, { pcm: null })],
      2,
    )
    expect(seconds.map(({ peakDb }) => peakDb)).toEqual([-120, -6])
    expect(notHeard).toEqual(['song'])
    expect(warnings).toEqual(['Not analysed (not decoded yet): song.'])
    // A muted clip is left out before the analysis, so it isn't listed in `notHeard` either.
    const muted = analyzeMix([clip('a', 0, { gain: 0 })], 2)
    expect(muted).toMatchObject({
      balance: { bedRmsDb: null, sfxPeakDb: null },
      warnings: ['The timeline has no audible sound.'],
    })
  })
})

describe('placing sounds on the timeline', () => {
  it("places a sound's sync point at the requested time, and cuts the part before the timeline's start", () => {
    const riser = renderSound({ type: 'riser', duration: 2 })
    expect(planClip(riser, { at: 3 })).toMatchObject({ offset: 1, trim: 0, row: 'Effects', name: 'Riser' })
    const whoosh = renderSound({ type: 'whoosh', duration: 1, reverb: 0 })
    const early = planClip(whoosh, { at: 0.2, volumeDb: 6 })
    expect(early).toMatchObject({ offset: 0, volume: 1 })
    // The sync point is 0.55 s into the whoosh. Placing it at 0.2 s cuts 0.35 s and leaves 0.65 s.
    expect([early.trim, early.length]).toEqual([expect.closeTo(0.35, 6), expect.closeTo(0.65, 2)])
    expect(planClip(riser, { at: 3, align: 'start' }).offset).toBe(3)
  })

  it('plays each suggested sound at its time, to within a frame', () => {
    const cue = (t: number, sound: SoundCue['sound'], times?: number[]): SoundCue => ({
      t,
      sound,
      align: 'sync',
      why: '',
      times,
    })
    const cues = [
      cue(1, 'whoosh'),
      cue(3, 'impact'),
      cue(5, 'pop'),
      cue(6, 'tick', [6, 6.2]),
      cue(7, 'typing', [7, 7.1]),
    ]
    const placed = cues.flatMap(recipesForCue).map(({ recipe, at }) => {
      const sound = renderSound(recipe)
      const { offset, trim } = planClip(sound, { at })
      const [left = new Float32Array()] = sound.pcm.channels
      // Other sounds can follow a hit, so only its beginning is searched for the loudest moment. A whoosh is searched
      // completely.
      const heard = left.subarray(
        trim * SAMPLE_RATE,
        recipe.type === 'whoosh' ? undefined : (trim + 0.09) * SAMPLE_RATE,
      )
      // Finds the index of the loudest sample, the first one if several are equal. It counts from
      // the trimmed start, which plays at `offset`.
      const peak = heard.reduce((best, x, i) => (Math.abs(x) > Math.abs(heard[best]!) ? i : best), 0)
      return { at, late: offset + peak / SAMPLE_RATE - at }
    })
    // The tick cue gives a sound for each of its times, but the typing cue gives one sound at its
    // first time.
    expect(placed.map(({ at }) => at)).toEqual([1, 3, 5, 6, 6.2, 7])
    for (const { at, late } of placed) expect(Math.abs(late), `${at} s`).toBeLessThan(1 / 30)
  })

  it('background music covers timelines of any length', () => {
    expect(fitMusicToTimeline({ type: 'music' }, 30, 'ONCE')).toMatchObject({
      times: 1,
      recipe: { duration: 30, loop: false },
    })
    expect(fitMusicToTimeline({ type: 'music' }, 30, 'LOOP').recipe.loop).toBe(true)
    expect(fitMusicToTimeline({ preset: 'music.calm', duration: 5 }, 30, 'LOOP').recipe).toEqual({
      preset: 'music.calm',
      duration: 5,
    })
    const long = fitMusicToTimeline({ type: 'music' }, 600, 'ONCE')
    // Five repeats of 120 s cover 600 s, and the recipe loops even though `ONCE` was requested.
    expect(long).toMatchObject({ times: 5, recipe: { duration: 120, loop: true } })
    const plan = { offset: 0, length: 120 } as ClipPlan
    expect(repeatClip(plan, 5).map(({ offset }) => offset)).toEqual([0, 120, 240, 360, 480])
  })

  it('allows clips in a row to touch', () => {
    const rows = [
      { id: '1', name: 'Effects', spans: [[0, 2] as const] },
      { id: '2', name: 'Effects 2', spans: [] },
    ]
    const at = (offset: number) => findFreeRow(rows, { row: 'Effects', offset, length: 1 } as ClipPlan)?.id
    // A clip at 2 s touches the span that ends there and fits. At 1.5 s it would overlap, so the
    // next Effects row is chosen.
    expect([at(2), at(1.5)]).toEqual(['1', '2'])
    expect(findFreeRow(rows, { row: 'Music', offset: 0, length: 1 } as ClipPlan)).toBeNull()
    expect([unusedRowName(rows, 'Effects'), unusedRowName(rows, 'Music')]).toEqual(['Effects 3', 'Music'])
  })
})
