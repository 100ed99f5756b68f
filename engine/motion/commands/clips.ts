/*
 * Defines the commands that add, edit and remove preset animations on layers, apply animation
 * styles and set text stagger. A clip is a child node of its layer, with tracks below it and
 * keyframes below those. The caller sends the tracks that a preset generated; they are converted
 * for the layer and then replace the clip's tracks as a whole, using the clip's duration and
 * easing. Clips that come from a style carry the id of an entry in the layer's
 * `styleIdsForAnimation`, so code that removes or unlinks such clips must also prune that list.
 */
import {
  type ArgumentValues,
  anything,
  flag,
  list,
  members,
  nullable,
  number,
  oneOf,
  optional,
  text,
} from '../../../src/shared/calls/arguments.ts'
import { isObject } from '../../../src/shared/json.ts'
import { clipTrackToRecords } from '../../../src/shared/motion/clip-records.ts'
import type { MotionTrack, TextStagger } from '../../../src/shared/motion/create-track.ts'
import { type Easing, easingFromData, easingToData } from '../../../src/shared/motion/easing.ts'
import type { EasingOrVariable } from '../../../src/shared/motion/parse-input.ts'
import { DEFAULT_PRESET_EASING, findPreset } from '../../../src/shared/motion/presets.ts'
import { contentSizedLayerLabel } from '../../../src/shared/motion/timeline-frame.ts'
import {
  type GUID,
  guidKey,
  type NodeChange,
  type StyleIdForAnimation,
} from '../../../src/shared/schema/index.ts'
import { createAliasData } from '../../../src/shared/variables/values.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Write } from '../../steps/write.ts'
import { easingFields, writeMotionFields } from '../keyframes.ts'
import {
  defineMotionCommand,
  EASING,
  FIELD,
  ids,
  layers,
  readEasingArgument,
  readFieldArgument,
  readValueArgument,
  refuseArguments,
  requireAnimatableLayers,
  requireMotionNodes,
  roundedTimeUs,
  timeUs,
  VALUE,
} from './arguments.ts'

type Fields = Record<string, unknown>

const TRACKS = list(
  members({
    field: FIELD,
    operation: oneOf('SET', 'OFFSET', 'SCALE'),
    enabled: optional(flag()),
    keyframes: list(members({ timeUs, value: VALUE, easing: optional(EASING) })),
  }),
)
const grouping = oneOf('CHARACTER', 'WORD', 'LINE')
const order = oneOf('LEFT_RIGHT', 'RIGHT_LEFT', 'CENTER_OUT', 'EDGES_IN', 'RANDOM')
const OUTPUT = {
  tracks: TRACKS,
  textStagger: optional(members({ grouping, order, overlap: number('percent'), clipContent: flag() })),
}
type Output = ArgumentValues<typeof OUTPUT>

/**
 * Arguments that describe a preset animation of a layer, including the tracks that the preset has generated (`output`).
 */
const PRESET_ARGUMENTS = {
  preset: text(),
  name: optional(text()),
  props: optional(list(anything())),
  durationUs: timeUs,
  easing: optional(EASING),
  output: optional(members(OUTPUT)),
}

/**
 * Converts a preset's output to animation tracks for a layer. Disabled tracks are dropped, and so are width and height
 * of groups and vectors, since their size follows from their contents.
 */
function convertPresetOutput(
  layer: DocNode,
  { tracks, textStagger }: Output = { tracks: [] },
): { tracks: MotionTrack[]; stagger: TextStagger | null } {
  const sized = contentSizedLayerLabel(layer)
  const kept = tracks.flatMap((track): MotionTrack[] => {
    // The field is parsed before the track can be dropped, so a field that can't be parsed refuses
    // the command even if its track is disabled.
    const field = readFieldArgument(track.field)
    const isSize = field.type === 'PROPERTY' && (field.name === 'WIDTH' || field.name === 'HEIGHT')
    if (track.enabled === false || (sized && isSize)) return []
    const keyframes = track.keyframes.flatMap(({ timeUs, value: own, easing }) => {
      // Fields with two directions, such as scale, also accept a single number.
      const value = isFloat(own) ? own : readValueArgument(field, own)
      // A keyframe without a value is dropped, but a value of zero is kept, because the test is on
      // the {type, value} object and not on the number in it. The track stays even if it loses
      // keyframes here.
      return value ? { timeUs, value, easing: easing as Easing | undefined } : []
    })
    return [{ field, operation: track.operation, keyframes }]
  })
  return { tracks: kept, stagger: textStagger ?? null }
}
/**
 * NaN and infinite numbers fail this test and go on to the parser like other input.
 */
const isFloat = (value: unknown): value is { type: 'FLOAT'; value: number } =>
  isObject(value) && value.type === 'FLOAT' && Number.isFinite(value.value)

/** Replaces a clip's tracks and text stagger with the preset's output. */
function replacePresetOutput(
  write: Write,
  clip: DocNode,
  output: Output | undefined,
  durationUs: number,
  easing: Easing,
) {
  const { tracks, stagger } = convertPresetOutput(clip.parent!, output)
  replaceClipTracks(write, clip, tracks, durationUs, easing)
  // Overlap is limited to 0 to 100 percent, and the rest of the duration becomes the delay in
  // milliseconds. With an overlap of 75 and a duration of 800,000 µs, the delay is 0.25 * 800 =
  // 200 ms. Full overlap gives 0, so the elements start together.
  const delay = stagger && (1 - Math.min(100, Math.max(0, stagger.overlap)) / 100) * (durationUs / 1000)
  // The field is written even when the output has no stagger, with null as its value, because the
  // new output replaces the old one entirely.
  writeMotionFields(write, clip, {
    textElementDelayBehaviour: stagger && {
      enabled: true,
      grouping: stagger.grouping,
      order: stagger.order,
      delayMs: delay,
      ...(stagger.clipContent && { clipContent: true }),
    },
  })
}

/**
 * Rebuilds the tracks from nothing instead of matching old ones to new ones. Ids of the clip's
 * earlier tracks and keyframes must not be used after this.
 */
function replaceClipTracks(
  write: Write,
  clip: DocNode,
  tracks: readonly MotionTrack[],
  durationUs: number,
  easing: Easing,
) {
  // Loops over a copy, since removing a track can change the list that is being read.
  for (const old of [...clip.motion]) write.remove(old)
  for (const track of tracks) {
    const fields = clipTrackToRecords(track, durationUs, easing)
    const node = write.create(clip, { ...fields.track, type: 'KEYFRAME_TRACK' })
    for (const key of fields.keyframes) write.create(node, { ...key, type: 'KEYFRAME', name: 'Keyframe' })
  }
}

/**
 * A missing name falls back to the preset's own name, and for an unknown preset to its key. An
 * edit that changes the preset without giving a name therefore renames the clip too.
 */
const presetFields = (preset: string, name = findPreset(preset)?.name ?? preset): Fields => ({
  backingAnimationPresetId: { assetRef: { key: preset } },
  name,
})

/** Creates the clip (a preset animation on a layer's timeline) that `presetArguments` describes. */
function addPresetClip(
  engine: EngineInstance,
  write: Write,
  layer: DocNode,
  presetArguments: ArgumentValues<typeof PRESET_ARGUMENTS>,
  startUs: number,
  styleBindingId: GUID | null = null,
): DocNode {
  // A clip lasts at least one microsecond: a duration of 0.4 rounds to 0 and is raised to 1.
  const durationUs = roundedTimeUs(presetArguments.durationUs, 1)
  const easing: EasingOrVariable = readEasingArgument(engine, presetArguments.easing) ?? DEFAULT_PRESET_EASING
  // `startUs` must already be a whole number, because `BigInt` throws on a fraction. Both callers
  // round it first.
  const clip = write.create(layer, {
    ...presetFields(presetArguments.preset, presetArguments.name),
    type: 'ANIMATION_PRESET_INSTANCE',
    componentPropAssignments: (presetArguments.props ?? []) as NodeChange['componentPropAssignments'],
    timelineOffset: BigInt(startUs),
    timelineDuration: BigInt(durationUs),
    ...easingFields({}, easing),
    ...(styleBindingId && { animationStyleBindingId: styleBindingId }),
  })
  // This comes after the clip is created, since the tracks become its children and the conversion
  // looks at its parent layer.
  replacePresetOutput(write, clip, presetArguments.output, durationUs, fixedEasingOf(easing))
  return clip
}
/**
 * Generated keyframes need a concrete easing. One that is bound to a variable has none to offer
 * here, so the default stands in for it.
 */
const fixedEasingOf = (easing: EasingOrVariable): Easing =>
  'type' in easing ? easing : DEFAULT_PRESET_EASING

const presetClipsOf = (layer: DocNode) =>
  layer.motion.filter(({ type }) => type === 'ANIMATION_PRESET_INSTANCE')
/**
 * Ids are compared as strings, because two guid objects with the same content are not equal to
 * each other. A clip without a style gives no string and so matches no entry.
 */
const styleBindingOf = ({ rec }: DocNode) =>
  rec.animationStyleBindingId && guidKey(rec.animationStyleBindingId)

/** Removes references to animation styles from layers that have no clips of these styles left. */
function removeUnusedStyleBindings(write: Write, layers: Iterable<DocNode>) {
  // Call this after the clips have been removed or unlinked, as it keeps each entry that a
  // remaining clip still names. The set makes sure that a layer which lost several clips is
  // handled once.
  for (const layer of new Set(layers)) {
    const bindings = layer.rec.styleIdsForAnimation
    if (!bindings?.length) continue
    const used = new Set(presetClipsOf(layer).map(styleBindingOf))
    const kept = bindings.filter(({ id }) => id && used.has(guidKey(id)))
    // Layers that lose no entry are not written. When the last entry goes, the field itself is
    // cleared instead of keeping an empty list.
    if (kept.length < bindings.length)
      writeMotionFields(write, layer, { styleIdsForAnimation: kept.length ? kept : undefined })
  }
}

/**
 * Has three cases: left out keeps the current binding, null removes it, and an id binds that
 * variable.
 */
const VARIABLE = optional(nullable(text('a variable')))
const BINDINGS = { delay: VARIABLE, duration: VARIABLE, easing: VARIABLE }
const timingVariableData = (id: string | null) => (id === null ? undefined : createAliasData('TIMING', id))

export const clipCommands = {
  MOTION_ADD_ANIMATION: defineMotionCommand(
    'Add animation',
    { nodes: layers, startUs: timeUs, ...PRESET_ARGUMENTS },
    (it, { nodes, startUs, ...run }, write) =>
      requireAnimatableLayers(it, nodes).map(
        (layer) => addPresetClip(it, write, layer, run, roundedTimeUs(startUs)).key,
      ),
  ),
  MOTION_SET_ANIMATION: defineMotionCommand(
    'Edit animation',
    {
      id: text(),
      ...PRESET_ARGUMENTS,
      preset: optional(text()),
      durationUs: optional(timeUs),
      startUs: optional(timeUs),
      disabled: optional(flag()),
      variables: optional(members(BINDINGS)),
      style: optional(nullable(text('null parts it from its style'))),
    },
    (it, args, write) => {
      const [clip] = requireMotionNodes(it, [args.id], 'ANIMATION_PRESET_INSTANCE')
      const { preset, name, props, output, startUs, durationUs, easing, disabled, variables } = args
      const given = readEasingArgument(it, easing)
      // An argument that is left out adds no key, so its stored field stays as it is, while a key
      // with the value undefined clears the field. Enabling a clip thus clears `visible` rather
      // than storing true.
      const fields: Fields = {
        ...(preset !== undefined && presetFields(preset, name)),
        ...(preset === undefined && name !== undefined && { name }),
        ...(props && { componentPropAssignments: props }),
        // A value typed by the user replaces the variable that was bound to the field.
        ...(startUs !== undefined && {
          timelineOffset: BigInt(roundedTimeUs(startUs)),
          timelineOffsetVar: undefined,
        }),
        ...(durationUs !== undefined && {
          timelineDuration: BigInt(roundedTimeUs(durationUs, 1)),
          timelineDurationVar: undefined,
        }),
        ...(given && easingFields(clip!.rec, given)),
        ...(disabled !== undefined && { visible: disabled ? false : undefined }),
        ...(args.style === null && { animationStyleBindingId: undefined }),
      }
      writeMotionFields(write, clip!, fields)
      // Must follow the write above, which clears the variable of a start or duration given in the
      // same call. In the opposite order, the new binding would be lost.
      if (variables) bindClipVariables(it, write, clip!, variables)
      // Reads the record only after both writes, so that the new tracks follow a duration or
      // easing changed by this call. A clip without a stored duration counts as half a second
      // long.
      if (output !== undefined) {
        const { rec } = clip!
        const own = rec.easingData ? easingFromData(rec.easingData) : DEFAULT_PRESET_EASING
        replacePresetOutput(write, clip!, output, Number(rec.timelineDuration ?? 500_000n), own)
      }
      // Runs last, because the clip must have lost its link before the layer's entries are
      // checked.
      if (args.style === null) removeUnusedStyleBindings(write, [clip!.parent!])
    },
  ),
  MOTION_SET_PRESET_TRACKS: defineMotionCommand(
    'Edit animation',
    { id: text(), tracks: TRACKS },
    (it, { id, tracks }, write) => {
      const [clip] = requireMotionNodes(it, [id], 'ANIMATION_PRESET_INSTANCE')
      const { rec } = clip!
      const easing = rec.easingData ? easingFromData(rec.easingData) : DEFAULT_PRESET_EASING
      // Only the tracks of the result are used, so the clip's text stagger stays untouched.
      const output = convertPresetOutput(clip!.parent!, { tracks })
      replaceClipTracks(write, clip!, output.tracks, Number(rec.timelineDuration ?? 500_000n), easing)
    },
  ),
  MOTION_REMOVE_ANIMATIONS: defineMotionCommand('Remove animation', { ids }, (it, { ids }, write) => {
    const clips = requireMotionNodes(it, ids, 'ANIMATION_PRESET_INSTANCE')
    // The parents are collected before the removal, while the clips are still attached to their
    // layers.
    const layers = clips.flatMap(({ parent }) => parent ?? [])
    for (const clip of clips) write.remove(clip)
    removeUnusedStyleBindings(write, layers)
  }),
  MOTION_APPLY_STYLE: defineMotionCommand(
    'Apply animation style',
    {
      nodes: layers,
      style: text('of the file, or the name of a built-in one'),
      startUs: timeUs,
      presets: list(members({ ...PRESET_ARGUMENTS, offsetUs: optional(timeUs) })),
      binding: optional(text('an earlier use of a style on the layer, which this replaces')),
    },
    (it, { nodes, style, startUs, presets: runs, binding }, write) => {
      // Refused before anything is written. Otherwise, an empty list would remove the clips of the
      // earlier use and leave an entry that no clip refers to.
      if (!runs.length) refuseArguments(it, 'presets are missing')
      const start = roundedTimeUs(startUs)
      return requireAnimatableLayers(it, nodes).flatMap((layer) => {
        const bindings = layer.rec.styleIdsForAnimation ?? []
        // The earlier use is looked up on each layer separately. A layer that doesn't have it gets
        // a new entry, even if another layer in the same call has one replaced.
        const old = bindings.find(({ id }) => id && guidKey(id) === binding)
        const id = (old && old.id) || it.doc.newGuid()
        if (old)
          for (const clip of presetClipsOf(layer)) if (styleBindingOf(clip) === binding) write.remove(clip)
        const fresh: StyleIdForAnimation = {
          id,
          animationStyleId: animationStyleIdOf(it, style),
          timelineOffset: BigInt(start),
        }
        // A replaced entry keeps both its id and its place: replacing B in [A, B, C] leaves A and
        // C where they are. A new entry goes to the end.
        const list = old ? bindings.map((one) => (one === old ? fresh : one)) : [...bindings, fresh]
        writeMotionFields(write, layer, { styleIdsForAnimation: list })
        return runs.map((run) => {
          // Offsets count from the start of the style, so a start of 1,000,000 µs and an offset of
          // 250,000 µs put the clip at 1,250,000 µs.
          const at = start + roundedTimeUs(run.offsetUs ?? 0)
          return addPresetClip(it, write, layer, run, at, id).key
        })
      })
    },
  ),
  MOTION_SET_TEXT_STAGGER: defineMotionCommand(
    'Text stagger',
    {
      node: text(),
      enabled: optional(flag()),
      grouping: optional(grouping),
      order: optional(order),
      delayMs: optional(number()),
    },
    (it, { node, enabled = true, grouping, order, delayMs }, write) => {
      const [layer] = requireAnimatableLayers(it, [node])
      if (layer!.type !== 'TEXT') it.refuse({ code: 'not-animatable' })
      // Settings that are not given keep their stored values, except `enabled`, which defaults to
      // true: changing only the delay also turns the stagger on. A negative delay becomes 0.
      writeMotionFields(write, layer!, {
        textElementDelayBehaviour: {
          ...layer!.rec.textElementDelayBehaviour,
          enabled,
          ...(grouping && { grouping }),
          ...(order && { order }),
          ...(delayMs !== undefined && { delayMs: Math.max(0, delayMs) }),
        },
      })
    },
  ),
}

/**
 * Returns the reference to store for an animation style: the node id of a style in this file, or the name of a built-in
 * one.
 */
function animationStyleIdOf(it: EngineInstance, style: string): StyleIdForAnimation['animationStyleId'] {
  // A node id is tried first, and any text that matches no node is stored as a name without a
  // check.
  const node = it.doc.node(style)
  return node ? { guid: node.guid } : { assetRef: { key: style } }
}

function bindClipVariables(
  engine: EngineInstance,
  write: Write,
  clip: DocNode,
  variables: ArgumentValues<typeof BINDINGS>,
) {
  const { delay, duration, easing } = variables
  const fields: Fields = {
    ...(delay !== undefined && { timelineOffsetVar: timingVariableData(delay) }),
    ...(duration !== undefined && { timelineDurationVar: timingVariableData(duration) }),
  }
  if (easing !== undefined) {
    const bound = easing === null ? null : readEasingArgument(engine, { variable: easing })
    // Unbinding falls back to the easing stored on the clip, or to the default if there is none.
    // An easing given in the same call has been written by then, so it is the one that stays.
    const own = easingFromData((clip.rec as NodeChange).easingData ?? easingToData(DEFAULT_PRESET_EASING))
    Object.assign(fields, easingFields(clip.rec, bound ?? own))
  }
  writeMotionFields(write, clip, fields)
}
