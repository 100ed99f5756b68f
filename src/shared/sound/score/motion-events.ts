/**
 * Converts the changes of a layer's properties to events. Layers that start one after another are combined into one
 * event.
 */
import { EASING_LABELS } from '../../motion/easing.ts'
import { type EventType, type MotionEvent, roundToMilliseconds } from './cues.ts'
import { analyzeEasing } from './easing-shape.ts'
import { changeStrength, type PropertyChange, type TextStagger } from './property-changes.ts'

/** Changes of a layer form a single event if they start within this many seconds. */
const TOGETHER = 0.05

export interface LayerMotion {
  name: string
  segments: readonly PropertyChange[]
  staggers: readonly TextStagger[]
  /** Factor for the strength of the layer's events. Small layers are less noticeable. */
  weight: number
  fastest: ((t0: number, t1: number) => number | null) | null
}

export function findLayerEvents(layer: LayerMotion, frameDiagonal: number): MotionEvent[] {
  const events = layer.staggers.map((stagger) => createTextStaggerEvent(layer.name, stagger))
  for (const changes of groupSimultaneousChanges(layer.segments)) {
    // If the parts of a text appear one after another, only they get a sound, not the text as a whole.
    const happens = createMotionEvent(layer, changes, frameDiagonal)
    if (!layer.staggers.some(({ t0 }) => Math.abs(t0 - happens.t) <= TOGETHER)) events.push(happens)
  }
  return events
}

function groupSimultaneousChanges(changes: readonly PropertyChange[]): PropertyChange[][] {
  const groups: PropertyChange[][] = []
  for (const segment of changes) {
    const last = groups.at(-1)
    if (last && startOf(segment) - startOf(last[0]!) <= TOGETHER) last.push(segment)
    else groups.push([segment])
  }
  return groups
}

/** Returns when a change becomes visible. A value that jumps only changes at the second keyframe. */
const startOf = ({ hold, t0, t1 }: PropertyChange) => (hold ? t1 : t0)

function createMotionEvent(
  { name, weight, fastest }: LayerMotion,
  changes: PropertyChange[],
  frameDiagonal: number,
): MotionEvent {
  const strengths = changes.map((change) => changeStrength(change, frameDiagonal, weight))
  const most = strengths.reduce((a, b) => Math.max(a, b), 0)
  const lead = changes[strengths.indexOf(most)]!
  const t = Math.min(...changes.map(startOf))
  const end = Math.max(...changes.map(({ t1 }) => t1))
  const type = eventTypeOf(changes)
  const peak = type === 'move' && !lead.hold ? (fastest?.(t, end) ?? easedPeak(lead)) : undefined
  return {
    t: roundToMilliseconds(t),
    type,
    // Other changes at the same time increase the strength a little.
    strength: hundredths(Math.min(1, most + 0.2 * (strengths.reduce((a, b) => a + b, 0) - most))),
    layer: name,
    props: [...new Set(changes.map(({ group }) => group))],
    amount: describeChange(lead),
    ease: lead.hold ? 'at once' : EASING_LABELS[lead.easing.type].toLowerCase(),
    ...(peak !== undefined && { peak: roundToMilliseconds(peak) }),
    end: roundToMilliseconds(end),
  }
}

const easedPeak = ({ t0, t1, easing }: PropertyChange) => t0 + analyzeEasing(easing).peak * (t1 - t0)
const hundredths = (value: number) => Math.round(value * 100) / 100

function eventTypeOf(changes: readonly PropertyChange[]): EventType {
  const of = (group: PropertyChange['group']) => changes.find((change) => change.group === group)
  const grown = of('scale')
  if (
    grown &&
    grown.to > grown.from &&
    (grown.from <= 0.6 || grown.overshoot > 0) &&
    grown.t1 - grown.t0 <= 0.8
  )
    return 'pop'
  if (of('position') || of('rotation') || grown || of('size')) return 'move'
  const faded = of('opacity')
  if (faded) return faded.to > faded.from ? 'appear' : 'vanish'
  return 'change'
}

function describeChange({ group, from, to }: PropertyChange): string {
  const by = Math.abs(to - from)
  if (group === 'position' || group === 'size') return `${Math.round(by)} px`
  if (group === 'rotation') return `${Math.round(by)}°`
  if (group === 'scale') return `${hundredths(from)}× to ${hundredths(to)}×`
  if (group === 'opacity') return to > from ? 'fades in' : 'fades out'
  return `changes ${group}`
}

/** Maximum number of text parts with their own time. More would be heard as noise instead of a rhythm. */
const MOST_PIECES = 2000

function createTextStaggerEvent(
  layerName: string,
  { t0, t1, step, count, grouping }: TextStagger,
): MotionEvent {
  const times = Array.from({ length: Math.min(count, MOST_PIECES) }, (_, k) =>
    roundToMilliseconds(t0 + k * step),
  )
  return {
    t: roundToMilliseconds(t0),
    type: 'stagger',
    strength: 0.35,
    layer: layerName,
    props: [],
    step,
    count,
    times,
    grouping,
    end: roundToMilliseconds(Math.max(t1, times.at(-1) ?? t0)),
  }
}

export interface StaggerMember {
  t: number
  layer: string
  dur: number
}

/**
 * Combines layers that start one after another into one event. Returns null if there are fewer than three, or if the
 * time between them is too short or too long.
 */
export function createStaggerEvent(members: readonly StaggerMember[]): MotionEvent | null {
  const [first, last] = [members[0], members.at(-1)]
  if (!first || !last || members.length < 3) return null
  const step = (last.t - first.t) / (members.length - 1)
  if (step < 0.015 || step > 0.5) return null
  return {
    t: roundToMilliseconds(first.t),
    type: 'stagger',
    strength: 0.35,
    layer: first.layer,
    props: [],
    step: roundToMilliseconds(step),
    count: members.length,
    layers: members.map(({ layer }) => layer),
    times: members.map(({ t }) => roundToMilliseconds(t)),
    grouping: 'LAYERS',
    end: roundToMilliseconds(last.t + last.dur),
  }
}

/** Intervals that differ by at most this many seconds are still perceived as a regular rhythm. */
const UNEVEN = 0.03

/**
 * Finds layers that change in the same way one after another. Returns the events with each such series combined into
 * one.
 */
export function mergeStaggeredEvents(events: readonly MotionEvent[]): MotionEvent[] {
  const found: MotionEvent[] = []
  const inRuns = new Set<MotionEvent>()
  const alike = new Map<string, MotionEvent[]>()
  for (const each of events) {
    if (each.type === 'stagger') continue
    const kind = [each.type, ...each.props].join()
    alike.set(kind, [...(alike.get(kind) ?? []), each])
  }
  for (const members of alike.values()) {
    let run: MotionEvent[] = []
    const flush = () => {
      const turn = createStaggerEvent(run.map(({ t, layer, end = t }) => ({ t, layer, dur: end - t })))
      if (turn) {
        found.push(turn)
        for (const member of run) inRuns.add(member)
      }
      run = []
    }
    for (const member of members.sort((a, b) => a.t - b.t)) {
      if (run.length > 0 && !continuesStagger(run, member)) flush()
      run.push(member)
    }
    flush()
  }
  return [...events.filter((each) => !inRuns.has(each)), ...found].sort((a, b) => a.t - b.t)
}

function continuesStagger(staggeredEvents: readonly MotionEvent[], next: MotionEvent): boolean {
  if (staggeredEvents.some(({ layer }) => layer === next.layer)) return false
  const [before, last] = staggeredEvents.slice(-2)
  const gap = next.t - (last ?? before)!.t
  if (!last || !before) return gap <= 0.5
  return Math.abs(gap - (last.t - before.t)) <= UNEVEN
}
