import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import {
  type AudioClip,
  readAnimationClip,
  type TimelineLayer,
  type TimelineModel,
} from '../../src/shared/motion/timeline-model.ts'
import { mergeTracksByField, readTrack } from '../../src/shared/motion/timeline-records.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { trackNodesOf, tracksForInnerLayers } from './animatable-layer.ts'
import { audioOwnerOf, currentTimelineOf, shownComponentOf, timelineFrameOf } from './timeline.ts'

/**
 * Returns the timeline of the design that contains the layer: its duration, animated layers and sounds. Null for pages,
 * sections and layers outside any page.
 */
export function timelineModelOf(layer: DocNode): TimelineModel | null {
  const root = timelineFrameOf(layer)
  if (!root) return null
  const { durationUs, playback, snappingFps } = currentTimelineOf(root)
  const stored = root.rec.timelineDefinitions?.entries?.[0]?.id
  const layers: TimelineLayer[] = []
  const add = (node: DocNode, depth: number) => {
    const found = timelineRowOf(node, depth)
    if (found) layers.push(found)
    layers.push(...timelineRowsInside(node, depth + 1))
    for (const child of childrenInPanelOrder(node)) add(child, depth + 1)
  }
  // A top-level instance can be moved on the timeline as a whole, so it gets a separate row.
  const whole = timelineRowOf(root, 0)
  if (whole?.instance) layers.push(whole)
  layers.push(...timelineRowsInside(root, whole?.instance ? 1 : 0))
  for (const child of childrenInPanelOrder(root)) add(child, 0)
  return {
    root: root.key,
    rootName: root.get('name'),
    timelineId: stored ? guidKey(stored) : root.key,
    durationUs,
    playback,
    snappingFps,
    layers,
    ...audioOf(audioOwnerOf(root)),
  }
}

/**
 * Returns the children in the order of the layers panel: in reading order for auto layout, otherwise from front to
 * back.
 */
const childrenInPanelOrder = ({ rec, nodes }: DocNode): readonly DocNode[] =>
  isAutoLayoutMode(rec.stackMode) ? nodes : [...nodes].reverse()

/** Returns the timeline's row for a layer, null if the layer isn't animated. */
function timelineRowOf(node: DocNode, depth: number): TimelineLayer | null {
  const { rec } = node
  const of = (type: string) => node.motion.filter((one) => one.type === type)
  const records = (nodes: readonly DocNode[]) => nodes.map((one) => one.rec)
  const stored = trackNodesOf(node).flatMap((track) => readTrack(track.rec, records(track.motion)) ?? [])
  const tracks = mergeTracksByField(stored)
  const clips = of('ANIMATION_PRESET_INSTANCE').map((clip) =>
    readAnimationClip(clip.rec, rec.styleIdsForAnimation),
  )
  const instance = instancePlayRange(node)
  if (!tracks.length && !clips.length && !instance) return null
  return {
    node: node.key,
    name: node.get('name'),
    icon: node.type,
    depth,
    tracks,
    clips,
    ...(instance && { instance }),
  }
}

export const hasTracksForInnerLayers = (node: DocNode): boolean => tracksForInnerLayers(node).length > 0

/**
 * Returns the timeline's rows for layers inside an instance that have their own keyframes. Layers that the instance no
 * longer contains are left out.
 */
export function timelineRowsInside(instance: DocNode, depth: number): TimelineLayer[] {
  const layers = new Map<string, TimelineLayer>()
  for (const { way, track } of tracksForInnerLayers(instance)) {
    const id = `I${instance.key};${way.join(';')}`
    const layer = instance.doc.layer(id)
    const read =
      layer &&
      readTrack(
        track.rec,
        track.motion.map(({ rec }) => rec),
      )
    if (!read) continue
    const known = layers.get(id) ?? {
      node: id,
      name: layer.get('name'),
      icon: layer.get('type'),
      depth,
      tracks: [],
      clips: [],
    }
    layers.set(id, { ...known, tracks: mergeTracksByField([...known.tracks, read]) })
  }
  return [...layers.values()]
}

/**
 * Returns when an instance starts to play its component's animation, and for how long. Null if the component has none.
 */
function instancePlayRange(node: DocNode): TimelineLayer['instance'] | null {
  const main = shownComponentOf(node)
  if (!main || !timelineFrameOf(main) || !isComponentAnimated(main, new Set())) return null
  return {
    offsetUs: Number(node.rec.timelineAssignments?.entries?.[0]?.value?.offsetUs ?? 0n),
    durationUs: currentTimelineOf(main).durationUs,
  }
}

/** Whether any layer of a component is animated, including layers of nested instances. */
export function isComponentAnimated(component: DocNode, visited: Set<DocNode>): boolean {
  if (visited.has(component)) return false
  visited.add(component)
  const moves = (node: DocNode): boolean => {
    const inner = shownComponentOf(node)
    return (
      node.motion.length > 0 ||
      (inner !== null && isComponentAnimated(inner, visited)) ||
      node.nodes.some(moves)
    )
  }
  return component.nodes.some(moves)
}

function audioOf({ rec }: DocNode): Pick<TimelineModel, 'audio' | 'audioTracks'> {
  const audio = (rec.audioFills ?? []).map(
    (fill): AudioClip => ({
      id: fill.id ? guidKey(fill.id) : '',
      name: fill.displayName ?? '',
      mediaHash: fill.mediaHash ?? '',
      trackId: fill.trackId ? guidKey(fill.trackId) : '',
      offsetUs: Number(fill.timelineOffsetUs ?? 0n),
      startUs: Number(fill.startTimeUs ?? 0n),
      durationUs: Number(fill.durationUs ?? 0n),
      volume: fill.volume ?? 1,
      mute: fill.mute ?? false,
    }),
  )
  const audioTracks = (rec.audioTracks ?? []).map(({ id, name = '', mute = false, gain = 1 }) => ({
    id: id ? guidKey(id) : '',
    name,
    mute,
    gain,
  }))
  return { audio, audioTracks }
}
