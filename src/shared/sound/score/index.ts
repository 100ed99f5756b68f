/** Analyses the animation on a timeline and suggests sounds that match it. */
import {
  type Accent,
  type Climax,
  type MotionEvent,
  roundToMilliseconds,
  type SoundCue,
  suggestCues,
} from './cues.ts'
import { findLayerEvents, mergeStaggeredEvents } from './motion-events.ts'
import { createFastestMomentFinder, findPropertyChanges, motionBetweenSamples } from './property-changes.ts'
import type { MotionSamples, ResolvedMotion } from './timeline.ts'

export interface MotionScore {
  /** Duration of the timeline in seconds. */
  duration: number
  playback: string
  events: MotionEvent[]
  accents: Accent[]
  climax: Climax | null
  cues: SoundCue[]
  /** Time in seconds after which nothing changes any more. */
  restsFrom: number
  /** How much the layers move over time. The timeline's maximum is 1. */
  energy: { t: number; level: number }[]
}

export function analyzeMotionForSound({
  resolved,
  rootSize,
  samples,
}: {
  resolved: ResolvedMotion
  rootSize: { width: number; height: number }
  samples: MotionSamples | null
}): MotionScore {
  const diagonal = Math.max(1, Math.hypot(rootSize.width, rootSize.height))
  const single = resolved.layers.flatMap((layer) =>
    findLayerEvents(
      {
        name: layer.name,
        ...findPropertyChanges(layer),
        weight: layerWeightOf(samples, layer.node, diagonal),
        fastest: createFastestMomentFinder(samples, layer.node),
      },
      diagonal,
    ),
  )
  const events = mergeStaggeredEvents(single.sort((a, b) => a.t - b.t))
  const accents = findAccents(events)
  const climax = findClimax(accents)
  const duration = resolved.durationUs / 1e6
  return {
    duration: roundToMilliseconds(duration),
    playback: resolved.playback,
    events,
    accents,
    climax,
    cues: suggestCues(events, accents, climax),
    restsFrom: events.reduce((latest, { t, end = t }) => Math.max(latest, end), 0),
    energy: measureMotionEnergy(samples, duration),
  }
}

/**
 * Returns a factor for the importance of a layer: from 0.6 for a tiny layer to 1.2 for a layer that fills the frame.
 */
function layerWeightOf(samples: MotionSamples | null, node: string, diagonal: number): number {
  const sample = samples?.layers.get(node)?.find((each) => each !== null)
  return sample ? 0.6 + 0.6 * Math.min(1, Math.hypot(sample.w, sample.h) / diagonal) : 1
}

/** Events within this many seconds are perceived as a single accent. */
const ONE_STROKE = 0.08

function findAccents(events: readonly MotionEvent[]): Accent[] {
  const strokes: AccentCandidate[][] = []
  const hits = events
    .filter(({ type }) => type !== 'stagger' && type !== 'vanish')
    .map(toAccentCandidate)
    .filter(({ strength }) => strength >= 0.3)
    .sort((a, b) => a.t - b.t)
  for (const hit of hits) {
    const last = strokes.at(-1)
    if (last && hit.t - last[0]!.t <= ONE_STROKE) last.push(hit)
    else strokes.push([hit])
  }
  return strokes.map((together) => {
    const strongest = together.reduce((a, b) => (b.strength > a.strength ? b : a))
    const more = together.length - 1
    return {
      t: roundToMilliseconds(together[0]!.t),
      strength: Math.min(1, Math.round((strongest.strength + 0.1 * more) * 100) / 100),
      kinds: [...new Set(together.map(({ event }) => event.type))],
      what: `${strongest.event.layer} ${VERBS[strongest.event.type]}${more > 0 ? `, with ${more} more` : ''}`,
    }
  })
}

interface AccentCandidate {
  t: number
  strength: number
  event: MotionEvent
}

/**
 * Returns the time and strength at which an event is perceived. A movement that accelerates until it stops has a strong
 * accent at its end. Any other movement has a weak accent where it is fastest.
 */
function toAccentCandidate(event: MotionEvent): AccentCandidate {
  const { t, type, strength, peak = t, end = t } = event
  if (type !== 'move' || end === t) return { t, strength, event }
  const lands = (peak - t) / (end - t) > 0.75
  return { t: lands ? end : peak, strength: lands ? strength : 0.4 * strength, event }
}

const VERBS: Record<MotionEvent['type'], string> = {
  move: 'moves',
  pop: 'pops',
  stagger: 'comes in turn',
  appear: 'appears',
  vanish: 'goes',
  change: 'changes',
}

/**
 * Returns the strongest accent, or the last one of equal strength. Returns null if no accent is strong enough to be a
 * climax.
 */
function findClimax(accents: readonly Accent[]): Climax | null {
  const strongest = accents.reduce<Accent | null>((a, b) => (!a || b.strength >= a.strength ? b : a), null)
  return strongest && strongest.strength >= 0.6 ? { t: strongest.t, what: strongest.what } : null
}

const BARS = 24

function measureMotionEnergy(samples: MotionSamples | null, duration: number): MotionScore['energy'] {
  if (!samples || duration <= 0) return []
  const ways = new Array<number>(BARS).fill(0)
  for (const frames of samples.layers.values())
    for (let k = 1; k < frames.length; k++) {
      const [from, to] = [frames[k - 1], frames[k]]
      if (!from || !to) continue
      const bar = Math.floor((samples.timesUs[k]! / 1e6 / duration) * BARS)
      ways[Math.min(BARS - 1, bar)]! += motionBetweenSamples(from, to)
    }
  const most = Math.max(...ways)
  return ways.map((way, bar) => ({
    t: roundToMilliseconds((bar * duration) / BARS),
    level: most > 0 ? Math.round((way / most) * 100) / 100 : 0,
  }))
}
