import type { Mood } from '../sound-types.ts'

export interface MoodStyle {
  bpm: number
  /** The chords as degrees of the key, counted from 0. */
  prog: readonly number[]
  arp: 'none' | 'up16' | 'updown16' | 'up8' | 'quarters'
  arpVoice: 'bell' | 'pluck'
  bass: 'whole' | 'quarters' | 'pulse' | 'bounce' | 'eighths'
  /** Name of the drum pattern, or null for music without drums. */
  drums: string | null
  swing: number
  /** Whether chords have four notes instead of three. */
  sevenths: boolean
  reverb: number
  /** Whether the quality is lowered, so that the music sounds like an old sampler. */
  lofi: boolean
}

const style = (own: Partial<MoodStyle> & Pick<MoodStyle, 'bpm' | 'prog' | 'bass'>): MoodStyle => ({
  arp: 'none',
  arpVoice: 'pluck',
  drums: null,
  swing: 0,
  sevenths: false,
  reverb: 0.3,
  lofi: false,
  ...own,
})

export const MOOD_STYLE: Readonly<Record<Mood, MoodStyle>> = {
  uplifting: style({ bpm: 122, prog: [0, 4, 5, 3], arp: 'up16', bass: 'eighths', drums: 'four-on-floor' }),
  corporate: style({
    bpm: 108,
    prog: [0, 5, 3, 4],
    arp: 'up8',
    bass: 'quarters',
    drums: 'light',
    reverb: 0.25,
  }),
  calm: style({ bpm: 70, prog: [0, 3, 5, 4], arp: 'quarters', arpVoice: 'bell', bass: 'whole', reverb: 0.5 }),
  dreamy: style({
    bpm: 82,
    prog: [3, 0, 5, 4],
    arp: 'updown16',
    arpVoice: 'bell',
    bass: 'whole',
    sevenths: true,
    reverb: 0.65,
  }),
  tense: style({ bpm: 104, prog: [0, 0, 1, 0], bass: 'pulse', drums: 'minimal', reverb: 0.35 }),
  dark: style({ bpm: 66, prog: [0, 5, 0, 3], bass: 'whole', reverb: 0.55 }),
  epic: style({ bpm: 92, prog: [0, 5, 2, 6], arp: 'up16', bass: 'eighths', drums: 'halftime', reverb: 0.5 }),
  playful: style({
    bpm: 126,
    prog: [0, 3, 1, 4],
    arp: 'up8',
    bass: 'bounce',
    drums: 'light',
    swing: 0.25,
    reverb: 0.2,
  }),
  lofi: style({
    bpm: 78,
    prog: [3, 6, 2, 0],
    bass: 'quarters',
    drums: 'hiphop',
    swing: 0.35,
    sevenths: true,
    reverb: 0.25,
    lofi: true,
  }),
}
