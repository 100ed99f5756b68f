import { OK } from '../../../../../engine/index.ts'
import type { TimelineModel } from '../../../../shared/motion/timeline-model.ts'
import {
  type AudioRow,
  type ClipPlan,
  findFreeRow,
  type Pcm,
  unusedRowName,
} from '../../../../shared/sound/index.ts'
import { type EditorController, WriteRefused } from '../../controller/controller.ts'
import { audioLibraryOf } from '../motion-host.ts'

/** A generated sound, and its clips on the timeline. A sound that repeats has several clips. */
export interface GeneratedSound {
  pcm: Pcm
  /** The sound as a WAV file. */
  wav: Uint8Array
  clips: readonly ClipPlan[]
}

const toMicroseconds = (seconds: number) => Math.round(seconds * 1_000_000)

/**
 * Adds generated sounds to a timeline, as one undo step. If one can't be added, none is. Returns the ids of the clips.
 */
export async function addGeneratedSounds(
  ed: EditorController,
  root: string,
  sounds: readonly GeneratedSound[],
  /** Makes the change on behalf of an agent. Throws an error if the user is dragging something. */
  write?: (place: () => string[]) => string[],
): Promise<string[]> {
  const { images } = ed.source
  if (!images) throw new Error('This file can’t keep sounds')
  const ready: { mediaHash: string; plan: ClipPlan }[] = []
  for (const { pcm, wav, clips } of sounds) {
    const mediaHash = await images.put(wav, 'audio/wav')
    audioLibraryOf(ed).addGenerated(mediaHash, pcm)
    ready.push(...clips.map((plan) => ({ mediaHash, plan })))
  }
  const place = () => {
    const rows = audioRowsOf(requireTimeline(ed, root))
    return ready.map(({ mediaHash, plan }) => addClip(ed, root, rows, mediaHash, plan))
  }
  if (write) return write(place)
  // wait until the user has finished a drag that may have started in the meantime
  if (!ready.length || !(await ed.whenFree())) return []
  return ed.batch('Generate sound', place)
}

function requireTimeline({ engine }: EditorController, root: string): TimelineModel {
  const model = engine.motionTimeline(root)
  if (!model) throw new Error(`${root} has no timeline`)
  return model
}

const audioRowsOf = ({ audio, audioTracks }: TimelineModel): AudioRow[] =>
  audioTracks.map(({ id, name }) => ({
    id,
    name,
    spans: audio
      .filter(({ trackId }) => trackId === id)
      .map(({ offsetUs, durationUs }) => [offsetUs / 1e6, (offsetUs + durationUs) / 1e6] as const),
  }))

function addClip(ed: EditorController, root: string, rows: AudioRow[], mediaHash: string, plan: ClipPlan) {
  const { engine } = ed
  const { name, offset, length, trim, volume } = plan
  const free = findFreeRow(rows, plan)
  const { status, created } = engine.runMotionCommandCreating('MOTION_ADD_AUDIO', {
    root,
    mediaHash,
    name,
    offsetUs: toMicroseconds(offset),
    durationUs: toMicroseconds(length),
    ...(free && { trackId: free.id }),
  })
  const [id] = created
  if (status !== OK || !id) throw new WriteRefused(status)
  const row = free ?? {
    id: requireTimeline(ed, root).audio.find((clip) => clip.id === id)!.trackId,
    name: unusedRowName(rows, plan.row),
    spans: [],
  }
  const edited = engine.runMotionCommand('MOTION_SET_AUDIO', {
    root,
    edits: [
      { id, volume, ...(trim > 0 && { startUs: toMicroseconds(trim), durationUs: toMicroseconds(length) }) },
    ],
    ...(!free && { tracks: [{ id: row.id, name: row.name }] }),
  })
  if (edited !== OK) throw new WriteRefused(edited)
  row.spans.push([offset, offset + length])
  if (!free) rows.push(row)
  return id
}
