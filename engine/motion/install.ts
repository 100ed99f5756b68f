/*
 * Wires animation into the engine by wrapping functions of a shared hooks object and adding calls
 * and commands to its tables. A document change that can affect motion raises
 * `doc.animationVersion`, and the timeline model is rebuilt only when that number differs from the
 * cached one. The pose in `doc.animation` is created by the first `setMotion` call; other calls
 * here read its view and must cope with its absence. While a pose shows, written fields are
 * offered to keyframes first and the rest goes to the layer. Each replaced hook still calls the
 * one it replaces, so installation has to come after the hooks it extends.
 */
import { isAnimationNode } from '../../src/shared/document/layer-kinds.ts'
import { keyframeFieldKey } from '../../src/shared/motion/keyframe-fields.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { CallTable } from '../calls/run-call.ts'
import type { DocNode } from '../doc/node.ts'
import { type EnginePixels, OK } from '../engine.ts'
import type { ChangeLog, Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { type AnimatableLayer, trackParentOf } from './animatable-layer.ts'
import { clipCommands } from './commands/clips.ts'
import { keyCommands } from './commands/keyframes.ts'
import { timelineCommands } from './commands/timeline.ts'
import { countExportEngines, endExportRun } from './export-engine.ts'
import { exportNodesAtTime, recordFrame, renderFrame } from './frames.ts'
import { remapListItemTracks } from './item-tracks.ts'
import { ownTracksOf } from './layer-plan.ts'
import { type MotionView, Pose } from './pose.ts'
import { resolveMotion } from './resolved.ts'
import { sampleMotion } from './samples.ts'
import { collectMotionShapes, rasterizeLayer } from './shapes.ts'
import { timelineFrameOf } from './timeline.ts'
import { timelineModelOf } from './timeline-model.ts'

/** Fields of layers whose changes can affect an animation or the timeline panel. */
const MOTION_FIELDS: readonly (keyof NodeChange)[] = [
  'name',
  'parentIndex',
  'timelineDefinitions',
  'timelineAssignments',
  'audioFills',
  'audioTracks',
  'styleIdsForAnimation',
  'textElementDelayBehaviour',
  'motionTransformOrigin',
  'variableModeBySetMap',
  'symbolData',
  'overriddenSymbolID',
]
/**
 * An easing can be bound to a variable, so a change to one of these nodes counts as a change of
 * motion whatever field was written.
 */
const VARIABLE_TYPES = new Set(['VARIABLE', 'VARIABLE_SET', 'VARIABLE_OVERRIDE'])

/**
 * Creating or removing a node of any type counts. For other changes the keys of `before` decide,
 * not its values, so a field that was previously undefined still counts if it is recorded. Once
 * `found` is true, `||=` skips the tests for the remaining nodes.
 */
function affectsMotion(changes: ChangeLog): boolean {
  let found = false
  changes.forEach(({ created, removed, before }, { type }) => {
    found ||=
      isAnimationNode(type) ||
      VARIABLE_TYPES.has(type) ||
      !!created ||
      !!removed ||
      MOTION_FIELDS.some((field) => field in before)
  })
  return found
}

/**
 * Deletes keyframes on which another keyframe was dropped. This happens only at the end of an undo step, since a
 * dragged keyframe may pass over others.
 */
function removeOverwrittenKeyframes(write: Write, changes: ChangeLog) {
  // The set is complete before anything is removed. Two keyframes that were both moved to the same
  // time are therefore both kept, because neither may delete another member of the set.
  const moved = new Set<DocNode>()
  changes.forEach(({ created, removed, before }, node) => {
    // A new keyframe overwrites like a dragged one. One that was removed in the same step must not
    // delete its former neighbours.
    if (node.type === 'KEYFRAME' && !removed && (created || 'keyframeTimeUs' in before)) moved.add(node)
  })
  // The siblings are copied into a new array, so removing one can't disturb the loop. If a
  // keyframe is dragged from 0 to 500000 and another already lies at 500000, the other one is
  // removed.
  for (const key of moved)
    for (const other of [...(key.parent?.motion ?? [])])
      if (other !== key && !moved.has(other) && other.rec.keyframeTimeUs === key.rec.keyframeTimeUs)
        write.remove(other)
}

/**
 * The pose lives on the document, so later calls get the same one with its view intact.
 */
const getOrCreatePose = (it: EngineInstance): Pose => {
  it.doc.animation ??= new Pose(it)
  return it.doc.animation as Pose
}

/**
 * Without an id, the view's root is used, then the first selected layer. An id that matches no
 * layer doesn't go through these steps: it leads directly to the pose's design, or to null without
 * a pose.
 */
function layerForTimeline(engine: EngineInstance, id: string | null): DocNode | null {
  const pose = engine.doc.animation as Pose | null
  let layer = engine.doc.layer(id ?? pose?.view.root ?? engine.selection[0] ?? '')
  // Climbs through nested instances to the outermost one, so the result is never a layer inside an
  // instance.
  while (layer?.containingInstance) layer = layer.containingInstance
  return (layer as DocNode | null) ?? pose?.design ?? null
}

/**
 * Caches the timeline panel's data for each design. The panel reads it after every change to the document, but it only
 * changes together with `doc.animationVersion`.
 */
const timelineModels = new WeakMap<DocNode, { version: number; model: ReturnType<typeof timelineModelOf> }>()

const motionCalls = {
  setMotion: (it, state) => getOrCreatePose(it).setView(state as Partial<MotionView>),
  motionTimeline(engine, layerId) {
    // This must come before the version is read below, so that the model is stored under the
    // version that holds after the update.
    engine.updateDerivedState()
    const layer = layerForTimeline(engine, layerId)
    const design = layer && timelineFrameOf(layer)
    if (!design) return null
    const version = engine.doc.animationVersion
    const known = timelineModels.get(design)
    // Until the version changes, callers get the same object, so altering it would alter what
    // later calls return.
    if (known?.version === version) return known.model
    const model = timelineModelOf(design)
    timelineModels.set(design, { version, model })
    return model
  },
  // Layers that aren't found or have no tracks are left out of the result. Without a pose, the
  // states are those at time 0.
  motionFieldStates(engine, layerIds) {
    const pose = engine.doc.animation as Pose | null
    const timeUs = pose?.view.timeUs ?? 0
    const states: Record<string, Record<string, unknown>> = {}
    for (const ref of layerIds) {
      const layer = engine.doc.layer(ref) as AnimatableLayer | null
      if (!layer || !trackParentOf(layer).motion.length) continue
      const own: Record<string, unknown> = {}
      for (const { field, keyframes } of ownTracksOf(layer)) {
        // Only an exact match in time counts. With keyframes at 0 and 500000, the field is in
        // state `keyframe` at 500000, but in state `track` at 250000.
        const key = keyframes.find((one) => one.timeUs === timeUs)
        own[keyframeFieldKey(field)] = key
          ? { state: 'keyframe', keyframe: { id: key.id, value: key.value } }
          : { state: 'track' }
      }
      states[ref] = own
    }
    return states
  },
  motionResolved(it, id) {
    const layer = layerForTimeline(it, id)
    return layer && resolveMotion(layer)
  },
  motionShapes: collectMotionShapes,
  motionSamples: sampleMotion,
  motionRaster: rasterizeLayer,
  // While images are loading, `renderFrame` returns their number instead of pixels. The engine's wrapper handles that
  // case.
  motionRenderFrame: (it, ...args) => renderFrame(it, ...args) as EnginePixels | null,
  motionRecordFrame: recordFrame,
  motionRunEnded: endExportRun,
} satisfies CallTable

/**
 * Calls that see the document without animation: exports and thumbnails without a given time, and everything that is
 * copied or stored.
 */
const CALLS_WITHOUT_MOTION = [
  'renderThumbnailPixels',
  'renderNodeThumbnailPixels',
  'exportNodes',
  'exportPage',
  'encodeDocumentKiwi',
  'encodePageKiwi',
  'deriveNext',
  'encodeSelectionKiwi',
  'selectionWords',
  'paste',
  'pasteKiwi',
] as const

/** Adds animation to the engine's hooks. The hooks that texts, layout and components installed before still run. */
export function installMotion(hooks: Hooks) {
  // The earlier hooks are taken out before they are replaced below. Reading them from `hooks`
  // inside the new functions would make those call themselves.
  const { changed, beforeStepLayout, writeVisibleFields, settleCopies } = hooks
  hooks.changed = (doc, changes, view) => {
    // The version rises before the earlier hook runs, so that hook already sees the new number.
    // `doc.edits` rises with every call, whether motion is affected or not.
    if (affectsMotion(changes)) doc.animationVersion++
    doc.edits++
    changed(doc, changes, view)
  }
  hooks.beforeStepLayout = (write, written) => {
    // Both corrections precede the earlier hook, which therefore works with the final keyframes
    // and tracks of the step.
    removeOverwrittenKeyframes(write, written)
    remapListItemTracks(write, written)
    beforeStepLayout(write, written)
  }
  hooks.writeVisibleFields = (write, layer, fields, keepChildren) => {
    const { animation: pose } = write.doc
    // `left` holds the fields that did not become keyframes. Null means that the ordinary write
    // has to handle all of them.
    const left = pose?.shows ? pose.writeKeyframes(write, layer, fields) : null
    if (!left) return writeVisibleFields(write, layer, fields, keepChildren)
    // The loop only tests whether `left` has a key, and returns in its first round. If `left` is
    // empty, everything went to keyframes and the layer itself isn't written.
    for (const _ in left) return writeVisibleFields(write, layer, left, keepChildren)
    return OK
  }
  // Copied layers get new ids for their applied animation styles. With a shared id, removing the style from one layer
  // would also remove it from the other.
  hooks.settleCopies = (write, copies, otherFile) => {
    settleCopies(write, copies, otherFile)
    for (const layer of copies.keys()) renewStyleBindingIds(write, layer)
  }
  for (const name of CALLS_WITHOUT_MOTION) {
    // Names that no earlier installer has put in the table are skipped.
    const call = hooks.calls[name] as ((it: EngineInstance, ...args: unknown[]) => unknown) | undefined
    if (call) Object.assign(hooks.calls, { [name]: withoutMotion(call) })
  }
  Object.assign(hooks.calls, motionCalls)
  // `exportNodes` is read after the loop above, so this is the wrapped version that exports
  // without animation. Reading it earlier would let exports without a time show the pose.
  const { exportNodes, stats } = hooks.calls
  hooks.calls.stats = (it) => ({
    ...stats!(it),
    posed: (it.doc.animation as Pose | null)?.layers ?? 0,
    twins: countExportEngines(it),
  })
  hooks.calls.exportNodes = (it, refs, settings, options) => {
    // Only undefined means that no time was given: 0 is a valid time and exports the first moment
    // of the animation.
    const { motionTimeUs } = options ?? {}
    return motionTimeUs === undefined
      ? exportNodes!(it, refs, settings, options)
      : exportNodesAtTime(it, refs, settings, { ...options, motionTimeUs })
  }
  Object.assign(hooks.commands, keyCommands, clipCommands, timelineCommands)
}

const withoutMotion =
  (call: (it: EngineInstance, ...args: unknown[]) => unknown) =>
  (it: EngineInstance, ...args: unknown[]) =>
    it.withoutAnimation(() => call(it, ...args))

function renewStyleBindingIds({ doc }: Write, layer: DocNode) {
  const bindings = layer.rec.styleIdsForAnimation
  if (!bindings?.length) return
  // Ids are compared by their string keys. Bindings without an id get no entry, and stay without
  // one below.
  const fresh = new Map(bindings.flatMap(({ id }) => (id ? [[guidKey(id), doc.newGuid()]] : [])))
  doc.setFields(layer, {
    styleIdsForAnimation: bindings.map((one) => ({ ...one, id: one.id && fresh.get(guidKey(one.id)) })),
  })
  // Clips refer to a binding by its id, so they must switch together with the bindings. A clip
  // whose id isn't among the layer's bindings keeps it.
  for (const clip of layer.motion) {
    const { animationStyleBindingId: id } = clip.rec
    const next = id && fresh.get(guidKey(id))
    if (next) doc.setFields(clip, { animationStyleBindingId: next })
  }
}
