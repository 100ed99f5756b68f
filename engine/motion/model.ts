import { isFlow } from '../../src/shared/document/kinds.ts'
import {
  type AudioClip,
  clipOf,
  type TimelineLayer,
  type TimelineModel,
} from '../../src/shared/motion/model.ts'
import { joinedTracks, trackOf } from '../../src/shared/motion/records.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { innerTracks, trackNodes } from './moving.ts'
import { liveTimeline, shownMain, soundSource, timelineRoot } from './timeline.ts'

/** The motion of the design that a layer lies in; null for pages, sections and what lies nowhere. */
export function timelineModel(layer: DocNode): TimelineModel | null {
  const root = timelineRoot(layer)
  if (!root) return null
  const { durationUs, playback, snappingFps } = liveTimeline(root)
  const stored = root.rec.timelineDefinitions?.entries?.[0]?.id
  const layers: TimelineLayer[] = []
  const add = (node: DocNode, depth: number) => {
    const found = timelineLayer(node, depth)
    if (found) layers.push(found)
    layers.push(...layersInside(node, depth + 1))
    for (const child of inListOrder(node)) add(child, depth + 1)
  }
  // a component shown by itself moves as one
  const whole = timelineLayer(root, 0)
  if (whole?.instance) layers.push(whole)
  layers.push(...layersInside(root, whole?.instance ? 1 : 0))
  for (const child of inListOrder(root)) add(child, 0)
  return {
    root: root.key,
    rootName: root.get('name'),
    timelineId: stored ? guidKey(stored) : root.key,
    durationUs,
    playback,
    snappingFps,
    layers,
    ...soundsOf(soundSource(root)),
  }
}

/** As the layer list has them: rows and columns as they are read, all others from the front. */
const inListOrder = ({ rec, nodes }: DocNode): readonly DocNode[] =>
  isFlow(rec.stackMode) ? nodes : [...nodes].reverse()

/** Null for layers where nothing happens. */
function timelineLayer(node: DocNode, depth: number): TimelineLayer | null {
  const { rec } = node
  const of = (type: string) => node.motion.filter((one) => one.type === type)
  const records = (nodes: readonly DocNode[]) => nodes.map((one) => one.rec)
  const stored = trackNodes(node).flatMap((track) => trackOf(track.rec, records(track.motion)) ?? [])
  const tracks = joinedTracks(stored)
  const clips = of('ANIMATION_PRESET_INSTANCE').map((clip) => clipOf(clip.rec, rec.styleIdsForAnimation))
  const instance = instanceTime(node)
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

export const hasInnerTracks = (node: DocNode): boolean => innerTracks(node).length > 0

/** Layers of an instance that have keyframes of their own there; those that it no longer shows are left out. */
export function layersInside(instance: DocNode, depth: number): TimelineLayer[] {
  const layers = new Map<string, TimelineLayer>()
  for (const { way, track } of innerTracks(instance)) {
    const id = `I${instance.key};${way.join(';')}`
    const layer = instance.doc.layer(id)
    const read =
      layer &&
      trackOf(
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
    layers.set(id, { ...known, tracks: joinedTracks([...known.tracks, read]) })
  }
  return [...layers.values()]
}

/** When an instance plays its component's motion; null where that has none. */
function instanceTime(node: DocNode): TimelineLayer['instance'] | null {
  const main = shownMain(node)
  if (!main || !timelineRoot(main) || !isAnimated(main, new Set())) return null
  return {
    offsetUs: Number(node.rec.timelineAssignments?.entries?.[0]?.value?.offsetUs ?? 0n),
    durationUs: liveTimeline(main).durationUs,
  }
}

/** Whether anything in a component moves, also in the instances that it holds. */
export function isAnimated(main: DocNode, seen: Set<DocNode>): boolean {
  if (seen.has(main)) return false
  seen.add(main)
  const moves = (node: DocNode): boolean => {
    const inner = shownMain(node)
    return node.motion.length > 0 || (inner !== null && isAnimated(inner, seen)) || node.nodes.some(moves)
  }
  return main.nodes.some(moves)
}

function soundsOf({ rec }: DocNode): Pick<TimelineModel, 'audio' | 'audioTracks'> {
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
