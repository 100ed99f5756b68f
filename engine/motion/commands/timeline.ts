/*
 * Edits what belongs to a design's timeline as a whole: its duration, playback and snapping rate,
 * its sounds and their tracks, and the offset of an instance. Commands on the timeline or its
 * sounds first call `ensureOwnTimeline`, so that a change lands on the design itself and not on
 * the component whose timeline it shows. Sound commands then build new lists from the stored ones
 * and hand them to `writeAudioWithoutEmptyTracks`, which drops unused tracks. Two commands
 * together keep sounds and to-and-fro playback apart: setting that mode is refused while there are
 * sounds, and adding a sound ends it.
 */
import {
  flag,
  list,
  members,
  microseconds,
  number,
  oneOf,
  optional,
  text,
} from '../../../src/shared/calls/arguments.ts'
import { PLAYBACK_MODES } from '../../../src/shared/motion/keyframe-fields.ts'
import { frameRateToFraction, MAX_DURATION_US } from '../../../src/shared/motion/timeline-records.ts'
import { type AudioFill, type AudioTrack, guidKey } from '../../../src/shared/schema/index.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Write } from '../../steps/write.ts'
import { writeMotionFields } from '../keyframes.ts'
import { audioOwnerOf, shownComponentOf, timelineFrameOf, timelineOwnerOf } from '../timeline.ts'
import {
  defineMotionCommand,
  ids,
  refuseArguments,
  requireAnimatableLayers,
  requireTimelineFrame,
  roundedTimeUs,
  timeUs,
} from './arguments.ts'

/**
 * `BigInt` throws on a number with a fraction, so the time is rounded first.
 */
const toBigIntUs = (time: number) => BigInt(Math.round(time))
const idKeyOf = ({ id }: { id?: AudioFill['id'] }) => (id ? guidKey(id) : '')

/**
 * Merges the given data into the first timeline entry and keeps the other entries in order. The
 * merge is shallow, and a property that is given as undefined overrides the old one. Without an
 * entry, one is made with the frame's own guid as its id.
 */
function updateTimeline(write: Write, frame: DocNode, data: Record<string, unknown>) {
  const entry = frame.rec.timelineDefinitions?.entries?.[0]
  const others = frame.rec.timelineDefinitions?.entries?.slice(1) ?? []
  const id = entry?.id ?? frame.guid
  writeMotionFields(write, frame, {
    timelineDefinitions: { entries: [{ id, data: { ...entry?.data, ...data } }, ...others] },
  })
}

/**
 * Returns the design that contains a layer, and makes sure that the design doesn't use another layer's timeline. A
 * top-level instance uses its component's timeline until the first change, which copies that timeline to the instance.
 */
function ensureOwnTimeline(engine: EngineInstance, layerId: string, write: Write): DocNode {
  const design = requireTimelineFrame(engine, layerId)
  const source = timelineOwnerOf(design)
  if (source === design) return design
  // The sounds may have another owner than the timeline, so they are looked up separately, and
  // before the design gets a timeline of its own. Without this copy, the sounds would not come
  // along with the duration and playback.
  const { audioFills, audioTracks } = audioOwnerOf(design).rec
  updateTimeline(write, design, { ...source.rec.timelineDefinitions?.entries?.[0]?.data })
  writeMotionFields(write, design, { audioFills, audioTracks })
  return design
}

const SOUND = {
  id: text(),
  offsetUs: optional(microseconds('microseconds, where it begins')),
  startUs: optional(microseconds('microseconds that are left out at its start')),
  durationUs: optional(timeUs),
  volume: optional(number('0 to 1')),
  mute: optional(flag()),
  name: optional(text()),
  trackId: optional(text()),
}
const ROW = {
  id: text(),
  name: optional(text()),
  mute: optional(flag()),
  gain: optional(number('0 or more')),
}

/** Writes a design's sounds, and removes audio tracks that have no sound left. */
function writeAudioWithoutEmptyTracks(
  write: Write,
  frame: DocNode,
  fills: readonly AudioFill[],
  tracks: readonly AudioTrack[],
) {
  // The tracks that sounds still refer to. Moving, deleting or adding sounds therefore needs no
  // cleanup in the commands themselves.
  const used = new Set(fills.map(({ trackId }) => trackId && guidKey(trackId)))
  const rows = tracks.filter((track) => used.has(idKeyOf(track)))
  // An empty list is stored as undefined, so a design without sounds has no audio fields set.
  writeMotionFields(write, frame, {
    audioFills: fills.length ? fills : undefined,
    audioTracks: rows.length ? rows : undefined,
  })
}

export const timelineCommands = {
  MOTION_SET_TIMELINE: defineMotionCommand(
    'Change duration',
    {
      root: text('a design, or a layer in it'),
      durationUs: optional(timeUs),
      playback: optional(oneOf(...PLAYBACK_MODES)),
      snappingFps: optional(number('frames a second')),
    },
    (it, { root, durationUs, playback, snappingFps }, write) => {
      const design = ensureOwnTimeline(it, root, write)
      const data: Record<string, unknown> = {}
      if (durationUs !== undefined) {
        data.durationUs = toBigIntUs(Math.min(MAX_DURATION_US, roundedTimeUs(durationUs, 1)))
        // Has to be present as undefined, because the merge in `updateTimeline` would otherwise
        // keep an earlier `durationUsVar` next to the new duration.
        data.durationUsVar = undefined
      }
      if (playback !== undefined) {
        if (playback === 'PING_PONG' && design.rec.audioFills?.length) it.refuse({ code: 'has-audio' })
        data.playbackStyle = playback
      }
      // Keeps the rate between 1 and 1000 before it becomes a fraction: 0.5 turns into 1, and 2400
      // into 1000.
      const rate =
        snappingFps !== undefined ? frameRateToFraction(Math.min(1000, Math.max(1, snappingFps))) : null
      if (rate) data.keyframeSnappingFps = rate
      updateTimeline(write, design, data)
      // The rate is stored twice, in the timeline's data and on the design, and both must be
      // written together to agree.
      if (rate) writeMotionFields(write, design, { timelineKeyframeSnappingFps: rate })
    },
  ),
  MOTION_SET_INSTANCE_OFFSET: defineMotionCommand(
    'Move instance',
    { node: text(), offsetUs: timeUs },
    (it, args, write) => {
      const named = it.doc.node(args.node)
      // A node that is its own timeline frame is a design and is resolved as such. Anything else
      // must be an animatable layer.
      const isDesign = named !== null && timelineFrameOf(named) === named
      const [instance] = isDesign
        ? [requireTimelineFrame(it, args.node)]
        : requireAnimatableLayers(it, [args.node])
      const main =
        shownComponentOf(instance!) ?? it.refuse({ code: 'not-a-component', name: instance!.rec.name })
      const offsetUs = Math.round(args.offsetUs)
      const [first, ...others] = instance!.rec.timelineAssignments?.entries ?? []
      // An existing assignment keeps its key. A new one links the timeline of the component with
      // the timeline that contains the instance.
      const key = first?.key ?? {
        assignedTimelineId: timelineFrameOf(main)?.guid,
        containingTimelineId: timelineFrameOf(instance!)?.guid,
      }
      // Only the offset of the first assignment changes; its other values and the remaining
      // assignments are carried over.
      writeMotionFields(write, instance!, {
        timelineAssignments: {
          entries: [{ key, value: { ...first?.value, offsetUs: toBigIntUs(offsetUs) } }, ...others],
        },
      })
    },
  ),
  MOTION_ADD_AUDIO: defineMotionCommand(
    'Add audio',
    {
      root: text(),
      mediaHash: text(),
      name: optional(text()),
      offsetUs: timeUs,
      durationUs: timeUs,
      trackId: optional(text('a row; else it gets one of its own')),
    },
    (it, { root, mediaHash, name = '', offsetUs, durationUs, trackId }, write) => {
      const design = ensureOwnTimeline(it, root, write)
      if (!mediaHash) refuseArguments(it, 'mediaHash is missing')
      const { audioFills = [], audioTracks = [] } = design.rec
      // `idKeyOf` returns a string, so a `trackId` that is left out matches nothing. Both that and
      // an unknown id lead to a new track, named after the sound.
      const known = audioTracks.find((track) => idKeyOf(track) === trackId)
      const row = known ?? { id: it.doc.newGuid(), name: name }
      const fill: AudioFill = {
        id: it.doc.newGuid(),
        mediaHash,
        displayName: name,
        trackId: row.id,
        timelineOffsetUs: toBigIntUs(roundedTimeUs(offsetUs)),
        startTimeUs: 0n,
        durationUs: toBigIntUs(roundedTimeUs(durationUs, 1)),
      }
      // The new track is added together with its sound. Added alone, it would be dropped as
      // unused.
      writeAudioWithoutEmptyTracks(
        write,
        design,
        [...audioFills, fill],
        known ? audioTracks : [...audioTracks, row],
      )
      // Sounds can't be played backwards, so a timeline that plays to and fro is changed to a loop.
      const playback = design.rec.timelineDefinitions?.entries?.[0]?.data?.playbackStyle
      if (playback === 'PING_PONG') updateTimeline(write, design, { playbackStyle: 'LOOP' })
      return [idKeyOf(fill)]
    },
  ),
  MOTION_SET_AUDIO: defineMotionCommand(
    'Edit audio',
    { root: text(), edits: list(members(SOUND)), tracks: optional(list(members(ROW))) },
    (it, { root, edits, tracks = [] }, write) => {
      const design = ensureOwnTimeline(it, root, write)
      const { audioFills = [], audioTracks = [] } = design.rec
      // Counts matches among sounds and tracks together. The command refuses only if nothing
      // matched, so unknown ids next to known ones are ignored.
      let found = 0
      const fills = audioFills.map((fill): AudioFill => {
        // If several edits name the same sound, the first one counts.
        const edit = edits.find(({ id }) => id === idKeyOf(fill))
        if (!edit) return fill
        found++
        // A `trackId` that matches no track leaves the sound where it is.
        const row = audioTracks.find((track) => idKeyOf(track) === edit.trackId)
        return {
          ...fill,
          ...(edit.offsetUs !== undefined && { timelineOffsetUs: toBigIntUs(roundedTimeUs(edit.offsetUs)) }),
          ...(edit.startUs !== undefined && { startTimeUs: toBigIntUs(roundedTimeUs(edit.startUs)) }),
          ...(edit.durationUs !== undefined && {
            durationUs: toBigIntUs(roundedTimeUs(edit.durationUs, 1)),
          }),
          ...(edit.volume !== undefined && { volume: Math.min(1, Math.max(0, edit.volume)) }),
          ...(edit.mute !== undefined && { mute: edit.mute }),
          ...(edit.name !== undefined && { displayName: edit.name }),
          ...(row && { trackId: row.id }),
        }
      })
      // Tracks are edited even if they are about to go: one whose last sound was just moved away
      // is still dropped by the write below. `gain` has a lower limit of 0 but no upper one,
      // unlike `volume`.
      const rows = audioTracks.map((track): AudioTrack => {
        const edit = tracks.find(({ id }) => id === idKeyOf(track))
        if (!edit) return track
        found++
        return {
          ...track,
          ...(edit.name !== undefined && { name: edit.name }),
          ...(edit.mute !== undefined && { mute: edit.mute }),
          ...(edit.gain !== undefined && { gain: Math.max(0, edit.gain) }),
        }
      })
      if (!found) it.refuse({ code: 'not-found', name: 'The sound' })
      writeAudioWithoutEmptyTracks(write, design, fills, rows)
    },
  ),
  MOTION_SPLIT_AUDIO: defineMotionCommand(
    'Split audio',
    { root: text(), id: text(), atUs: timeUs },
    (it, { root, id, atUs }, write) => {
      const design = ensureOwnTimeline(it, root, write)
      const { audioFills = [], audioTracks = [] } = design.rec
      const fill =
        audioFills.find((one) => idKeyOf(one) === id) ?? it.refuse({ code: 'not-found', name: 'The sound' })
      const length = Number(fill.durationUs ?? 0n)
      // The length of the part before the cut. A sound at 1000000 that lasts 4000000 and is cut at
      // 2500000 gives 1500000.
      const left = roundedTimeUs(atUs) - Number(fill.timelineOffsetUs ?? 0n)
      // A cut at either edge is refused, since one part would have no length. The negated form
      // also catches NaN.
      if (!(left > 0 && left < length)) refuseArguments(it, 'atUs lies outside the sound')
      // The second part begins at the cut and leaves out what the first part plays. In the
      // example, its offset is 2500000, its start has moved on by 1500000, and it lasts 2500000.
      // Volume, track and the rest are copied, but it needs an id of its own.
      const right: AudioFill = {
        ...fill,
        id: it.doc.newGuid(),
        timelineOffsetUs: (fill.timelineOffsetUs ?? 0n) + toBigIntUs(left),
        startTimeUs: (fill.startTimeUs ?? 0n) + toBigIntUs(left),
        durationUs: toBigIntUs(length - left),
      }
      // Both parts take the place of the old sound, in playing order. The first keeps the old id,
      // so references to it still work.
      const fills = audioFills.flatMap((one) =>
        one === fill ? [{ ...fill, durationUs: toBigIntUs(left) }, right] : one,
      )
      writeAudioWithoutEmptyTracks(write, design, fills, audioTracks)
      return [idKeyOf(right)]
    },
  ),
  MOTION_REMOVE_AUDIO: defineMotionCommand(
    'Delete audio',
    { root: text(), ids },
    (it, { root, ids }, write) => {
      const design = ensureOwnTimeline(it, root, write)
      const gone = new Set(ids)
      const { audioFills = [], audioTracks = [] } = design.rec
      const fills = audioFills.filter((fill) => !gone.has(idKeyOf(fill)))
      // Equal lengths mean that no id matched. If at least one did, the others are ignored.
      if (fills.length === audioFills.length) it.refuse({ code: 'not-found', name: 'The sound' })
      writeAudioWithoutEmptyTracks(write, design, fills, audioTracks)
    },
  ),
}
