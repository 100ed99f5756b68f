/** The types of sounds that can be generated. */
export const SOUND_TYPES = [
  'click',
  'tap',
  'pop',
  'tick',
  'typing',
  'whoosh',
  'swoosh',
  'riser',
  'downlifter',
  'impact',
  'thud',
  'boom',
  'shimmer',
  'sparkle',
  'chime',
  'notification',
  'glitch',
  'pad',
  'swell',
  'drone',
  'beat',
  'music',
  'stack',
] as const
/**
 * Derived from the list, so a new entry there doesn't compile until `SOUND_TYPE_DEFAULTS` has a
 * row for it.
 */
export type SoundType = (typeof SOUND_TYPES)[number]

export const MOODS = [
  'uplifting',
  'corporate',
  'calm',
  'dreamy',
  'tense',
  'dark',
  'epic',
  'playful',
  'lofi',
] as const
export type Mood = (typeof MOODS)[number]

export const MOTIFS = ['up', 'down', 'success', 'error', 'alert', 'coin', 'message'] as const
/**
 * The motif table of the chimes is a `Record` over this type, so each new motif needs its notes
 * there.
 */
export type Motif = (typeof MOTIFS)[number]

/** Default volume of clips by family of sounds, in dBFS. */
export const DEFAULT_FAMILY_VOLUME_DB = {
  ui: -10,
  move: -9,
  build: -10,
  hit: -6,
  magic: -12,
  notify: -8,
  glitch: -10,
  ambience: -18,
  beat: -14,
  music: -18,
} as const
/**
 * The volume table defines which families exist, so a family can't lack a default volume.
 */
export type Family = keyof typeof DEFAULT_FAMILY_VOLUME_DB

interface Kind {
  family: Family
  /** Default duration in seconds. */
  duration: number
  /** Default amount of echo, from 0 to 1. */
  delay: number
  /** Default amount of reverb, from 0 to 1. */
  reverb: number
}

/**
 * Reverb comes before delay here because more sounds need it. For example, `kind('magic', 1.5,
 * 0.45, 0.2)` has a reverb of 0.45 and a delay of 0.2.
 */
const kind = (family: Family, duration: number, reverb = 0, delay = 0): Kind => ({
  family,
  duration,
  delay,
  reverb,
})

export const SOUND_TYPE_DEFAULTS: Readonly<Record<SoundType, Kind>> = {
  click: kind('ui', 0.03),
  tap: kind('ui', 0.08),
  pop: kind('ui', 0.11),
  tick: kind('ui', 0.02),
  typing: kind('ui', 1.5),
  whoosh: kind('move', 0.8, 0.1),
  swoosh: kind('move', 0.4, 0.06),
  riser: kind('build', 2, 0.18),
  downlifter: kind('build', 2.5, 0.25),
  impact: kind('hit', 1.2, 0.12),
  thud: kind('hit', 0.35, 0.06),
  boom: kind('hit', 2.5, 0.12),
  shimmer: kind('magic', 1.5, 0.45, 0.2),
  sparkle: kind('magic', 0.7, 0.35, 0.15),
  chime: kind('notify', 1.2, 0.3),
  notification: kind('notify', 0.8, 0.15),
  glitch: kind('glitch', 0.5),
  pad: kind('ambience', 6, 0.35),
  swell: kind('build', 2, 0.25),
  drone: kind('ambience', 8, 0.3),
  beat: kind('beat', 4),
  music: kind('music', 20),
  stack: kind('hit', 2),
}

/**
 * `Object.fromEntries` only knows string keys, so the cast restores the exact type. It holds
 * because the entries come from the whole of `SOUND_TYPES`. A swell, for example, maps to `build`,
 * whose default volume is -10 dBFS.
 */
export const FAMILY_OF_SOUND = Object.fromEntries(
  SOUND_TYPES.map((type) => [type, SOUND_TYPE_DEFAULTS[type].family]),
) as Readonly<Record<SoundType, Family>>
