import { isObject } from '../../../src/shared/json.ts'
import { PLAYBACK_CYCLE, type Playback } from '../../../src/shared/motion/fields.ts'
import { frameRateOf, MAX_DURATION_US } from '../../../src/shared/motion/records.ts'
import { type AudioFill, type AudioTrack, guidKey } from '../../../src/shared/schema/index.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Write } from '../../steps/write.ts'
import { setMotion } from '../keys.ts'
import { shownMain, timelineRoot } from '../model.ts'
import { animatedLayers, designOf, idsIn, listOf, motionCommand, timeOf, wrong } from './given.ts'

const us = (time: number) => BigInt(Math.round(time))
const idOf = ({ id }: { id?: AudioFill['id'] }) => (id ? guidKey(id) : '')

function setTimeline(write: Write, design: DocNode, data: Record<string, unknown>) {
  const entry = design.rec.timelineDefinitions?.entries?.[0]
  const others = design.rec.timelineDefinitions?.entries?.slice(1) ?? []
  const id = entry?.id ?? design.guid
  setMotion(write, design, {
    timelineDefinitions: { entries: [{ id, data: { ...entry?.data, ...data } }, ...others] },
  })
}

const gain = (value: unknown, most = Number.POSITIVE_INFINITY) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(most, Math.max(0, value)) : undefined

/** Rows go with their last sound. */
function setSounds(
  write: Write,
  design: DocNode,
  fills: readonly AudioFill[],
  tracks: readonly AudioTrack[],
) {
  const used = new Set(fills.map(({ trackId }) => trackId && guidKey(trackId)))
  const rows = tracks.filter((track) => used.has(idOf(track)))
  setMotion(write, design, {
    audioFills: fills.length ? fills : undefined,
    audioTracks: rows.length ? rows : undefined,
  })
}

export const timelineCommands = {
  MOTION_SET_TIMELINE: motionCommand(
    'Change duration',
    '{root, durationUs?, playback?, snappingFps?}',
    (it, { root, durationUs, playback, snappingFps }, write) => {
      const design = designOf(it, root)
      const data: Record<string, unknown> = {}
      if (durationUs !== undefined) {
        data.durationUs = us(Math.min(MAX_DURATION_US, timeOf(it, durationUs, 'durationUs', 1)))
        data.durationUsVar = undefined
      }
      if (playback !== undefined) {
        if (!PLAYBACK_CYCLE.includes(playback as Playback)) wrong(it, 'playback is LOOP, ONCE or PING_PONG')
        if (playback === 'PING_PONG' && design.rec.audioFills?.length) it.refuse({ code: 'has-audio' })
        data.playbackStyle = playback
      }
      const rate =
        typeof snappingFps === 'number' ? frameRateOf(Math.min(1000, Math.max(1, snappingFps))) : null
      if (rate) data.keyframeSnappingFps = rate
      setTimeline(write, design, data)
      if (rate) setMotion(write, design, { timelineKeyframeSnappingFps: rate })
    },
  ),
  MOTION_SET_INSTANCE_OFFSET: motionCommand('Move instance', '{node, offsetUs}', (it, args, write) => {
    const [instance] = animatedLayers(it, [String(args.node)])
    const main = shownMain(instance!) ?? it.refuse({ code: 'not-a-component', name: instance!.rec.name })
    const offsetUs = timeOf(it, args.offsetUs, 'offsetUs', Number.NEGATIVE_INFINITY)
    const [first, ...others] = instance!.rec.timelineAssignments?.entries ?? []
    const key = first?.key ?? {
      assignedTimelineId: timelineRoot(main)?.guid,
      containingTimelineId: timelineRoot(instance!)?.guid,
    }
    setMotion(write, instance!, {
      timelineAssignments: {
        entries: [{ key, value: { ...first?.value, offsetUs: us(offsetUs) } }, ...others],
      },
    })
  }),
  MOTION_ADD_AUDIO: motionCommand(
    'Add audio',
    '{root, mediaHash, name, offsetUs, durationUs, trackId?}: a row of its own unless one is named',
    (it, { root, mediaHash, name, offsetUs, durationUs, trackId }, write) => {
      const design = designOf(it, root)
      if (typeof mediaHash !== 'string' || !mediaHash) wrong(it, 'mediaHash is missing')
      const { audioFills = [], audioTracks = [] } = design.rec
      const known = audioTracks.find((track) => idOf(track) === trackId)
      const row = known ?? { id: it.doc.newGuid(), name: String(name ?? '') }
      const fill: AudioFill = {
        id: it.doc.newGuid(),
        mediaHash,
        displayName: String(name ?? ''),
        trackId: row.id,
        timelineOffsetUs: us(timeOf(it, offsetUs, 'offsetUs')),
        startTimeUs: 0n,
        durationUs: us(timeOf(it, durationUs, 'durationUs', 1)),
      }
      setSounds(write, design, [...audioFills, fill], known ? audioTracks : [...audioTracks, row])
      // nobody can play a sound backwards
      const playback = design.rec.timelineDefinitions?.entries?.[0]?.data?.playbackStyle
      if (playback === 'PING_PONG') setTimeline(write, design, { playbackStyle: 'LOOP' })
      return [idOf(fill)]
    },
  ),
  MOTION_SET_AUDIO: motionCommand(
    'Edit audio',
    '{root, edits: [{id, offsetUs?, startUs?, durationUs?, volume?, mute?, name?, trackId?}], tracks?: [{id, name?, mute?, gain?}]}',
    (it, { root, edits, tracks }, write) => {
      const design = designOf(it, root)
      const { audioFills = [], audioTracks = [] } = design.rec
      const given = (list: unknown, id: string) =>
        listOf(list)
          .filter(isObject)
          .find((one) => one.id === id)
      let found = 0
      const fills = audioFills.map((fill): AudioFill => {
        const edit = given(edits, idOf(fill))
        if (!edit) return fill
        found++
        const volume = gain(edit.volume, 1)
        const row = audioTracks.find((track) => idOf(track) === edit.trackId)
        return {
          ...fill,
          ...(edit.offsetUs !== undefined && { timelineOffsetUs: us(timeOf(it, edit.offsetUs, 'offsetUs')) }),
          ...(edit.startUs !== undefined && { startTimeUs: us(timeOf(it, edit.startUs, 'startUs')) }),
          ...(edit.durationUs !== undefined && {
            durationUs: us(timeOf(it, edit.durationUs, 'durationUs', 1)),
          }),
          ...(volume !== undefined && { volume }),
          ...(typeof edit.mute === 'boolean' && { mute: edit.mute }),
          ...(typeof edit.name === 'string' && { displayName: edit.name }),
          ...(row && { trackId: row.id }),
        }
      })
      const rows = audioTracks.map((track): AudioTrack => {
        const edit = given(tracks, idOf(track))
        if (!edit) return track
        found++
        const level = gain(edit.gain)
        return {
          ...track,
          ...(typeof edit.name === 'string' && { name: edit.name }),
          ...(typeof edit.mute === 'boolean' && { mute: edit.mute }),
          ...(level !== undefined && { gain: level }),
        }
      })
      if (!found) it.refuse({ code: 'not-found', name: 'The sound' })
      setSounds(write, design, fills, rows)
    },
  ),
  MOTION_SPLIT_AUDIO: motionCommand('Split audio', '{root, id, atUs}', (it, { root, id, atUs }, write) => {
    const design = designOf(it, root)
    const { audioFills = [], audioTracks = [] } = design.rec
    const fill =
      audioFills.find((one) => idOf(one) === id) ?? it.refuse({ code: 'not-found', name: 'The sound' })
    const length = Number(fill.durationUs ?? 0n)
    const left = timeOf(it, atUs, 'atUs') - Number(fill.timelineOffsetUs ?? 0n)
    if (!(left > 0 && left < length)) wrong(it, 'atUs lies outside the sound')
    const right: AudioFill = {
      ...fill,
      id: it.doc.newGuid(),
      timelineOffsetUs: (fill.timelineOffsetUs ?? 0n) + us(left),
      startTimeUs: (fill.startTimeUs ?? 0n) + us(left),
      durationUs: us(length - left),
    }
    const fills = audioFills.flatMap((one) =>
      one === fill ? [{ ...fill, durationUs: us(left) }, right] : one,
    )
    setSounds(write, design, fills, audioTracks)
    return [idOf(right)]
  }),
  MOTION_REMOVE_AUDIO: motionCommand('Delete audio', '{root, ids}', (it, { root, ids }, write) => {
    const design = designOf(it, root)
    const gone = new Set(idsIn(ids))
    const { audioFills = [], audioTracks = [] } = design.rec
    const fills = audioFills.filter((fill) => !gone.has(idOf(fill)))
    if (fills.length === audioFills.length) it.refuse({ code: 'not-found', name: 'The sound' })
    setSounds(write, design, fills, audioTracks)
  }),
}
