import type { SoundType } from '../sound-types.ts'
import type { ChangeGroup } from './property-changes.ts'

export type EventType = 'move' | 'pop' | 'stagger' | 'appear' | 'vanish' | 'change'

/** An event in an animation, such as a layer that moves or appears. Times are in seconds. */
export interface MotionEvent {
  t: number
  type: EventType
  /** How noticeable the event is, from 0 to 1. */
  strength: number
  layer: string
  props: ChangeGroup[]
  /** What changes, in a few words, such as "fades in". */
  amount?: string
  ease?: string
  /** Time at which the layer moves fastest. */
  peak?: number
  end?: number
  /** For layers or parts of a text that start one after another: the seconds between their starts. */
  step?: number
  /** Number of layers or parts of a text that start one after another. */
  count?: number
  times?: number[]
  /**
   * "LAYERS" if layers start one after another. For parts of a text, the unit into which it is split, such as "WORD".
   */
  grouping?: string
  layers?: string[]
}

export interface Accent {
  t: number
  strength: number
  kinds: EventType[]
  what: string
}

export interface Climax {
  t: number
  what: string
}

/** A suggestion for a sound. Its sync point, such as the impact of a hit, should play at time `t`. */
export interface SoundCue {
  t: number
  sound: SoundType
  align: 'sync'
  why: string
  times?: number[]
}

const MOST_CUES = 60
export const roundToMilliseconds = (seconds: number): number => Math.round(seconds * 1000) / 1000

export function suggestCues(
  events: readonly MotionEvent[],
  accents: readonly Accent[],
  climax: Climax | null,
): SoundCue[] {
  const cues: SoundCue[] = []
  const taken = (t: number, window = 0.12) =>
    cues.some((cue) => cue.sound !== 'riser' && Math.abs(cue.t - t) <= window + 1e-9)
  const add = (t: number, sound: SoundType, why: string, times?: number[]) =>
    cues.push({ t, sound, align: 'sync', why, ...(times && { times }) })

  if (climax && climax.t >= 1) add(climax.t, 'riser', `builds into the climax (${climax.what})`)
  for (const { t, strength, kinds, what } of [...accents].sort((a, b) => b.strength - a.strength)) {
    if (strength < 0.45 || taken(t, 0.25) || !kinds.some((kind) => kind !== 'appear')) continue
    add(t, strength >= 0.75 ? 'impact' : 'thud', what)
  }
  for (const event of events) {
    const { t, type, strength, layer, props, amount = '', ease = '', end = t } = event
    const moment = timeForWhoosh(event)
    const travels = props.includes('position') || props.includes('rotation')
    if (type === 'move' && strength >= 0.35 && travels && !taken(moment, 0.2))
      add(moment, end - t < 0.4 ? 'swoosh' : 'whoosh', `${layer} moves (${amount}, ${ease})`)
    else if (type === 'pop' && !taken(t, 0.08)) add(t, 'pop', `${layer} pops`)
    else if (type === 'stagger' && event.times && event.times.length >= 3) {
      const why = event.layers
        ? `${event.count ?? event.times.length} layers in turn`
        : `${layer} by ${event.grouping?.toLowerCase() ?? ''}`
      add(t, event.grouping === 'LAYERS' ? 'tick' : 'typing', why, event.times)
    } else if (type === 'appear' && strength >= 0.25 && strength < 0.45 && !taken(t, 0.15))
      add(t, 'click', `${layer} appears`)
  }
  return cues.sort((a, b) => a.t - b.t).slice(0, MOST_CUES)
}

/**
 * Returns the time for the loudest moment of a whoosh. This is when the layer moves fastest, but never close to the
 * start or end of the movement.
 */
function timeForWhoosh({ t, peak, end }: MotionEvent): number {
  if (peak === undefined || end === undefined) return t
  const part = Math.min(0.7, Math.max(0.3, (peak - t) / Math.max(0.001, end - t)))
  return roundToMilliseconds(t + part * (end - t))
}
