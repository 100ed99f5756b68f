/*
 * Lets agents add audio clips to a motion timeline, change them, and render the timeline to an
 * animated file. Adding and editing look up the timeline from the call's arguments, check those
 * arguments, and change the document inside a single `env.write`. Their replies are read back from
 * the timeline after the write, so they show what was stored rather than what was asked for.
 * Exporting changes no clip and hands its bytes back as a file. Callers give seconds and clips
 * hold microseconds, so times are converted on the way in and out.
 */
import { MAX_TOOL_FILE_BYTES } from '../../../../../shared/agents/attachments.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import {
  ANIMATED_FORMATS,
  type AnimatedSettings,
  animatedFileName,
  animatedMimeOf,
  FRAME_RATES,
} from '../../../../../shared/export/animated/settings.ts'
import type { AudioClip } from '../../../../../shared/motion/timeline-model.ts'
import { base64ToBytes } from '../../../../../shared/schema/index.ts'
import { normalizeLayerId, rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { EXPORT_FORBIDDEN_ERROR, isExportAllowed } from '../../../controller/permissions.ts'
import { renderAnimated } from '../../../export/animated/render.ts'
import { MAX_AUDIO_BYTES, readAudioDurationSeconds } from '../../../timeline/audio/import-sounds.ts'
import { runMotionCommand, timelineOf } from '../../../timeline/layer-motion.ts'
import { audioLibraryOf } from '../../../timeline/motion-host.ts'
import {
  type Args,
  MAX_DURATION_S,
  offsetArg,
  optionalNumberArg,
  requestedTimeline,
  timelineSummary,
  toMicroseconds,
  toSeconds,
} from './timeline-args.ts'

const CANT_DECODE = "add_audio: the file couldn't be decoded (AAC, MP3, WAV or M4A)."

function parseAudioBytes({ data, path }: Args): Uint8Array {
  // Nothing here opens `path`, so the bytes have to arrive in `data`. When a path came without
  // them, the message says that too.
  if (typeof data !== 'string')
    return rejectCall(
      `add_audio: give \`path\` (an AAC, MP3, WAV or M4A file in your working folder) or \`data\` (base64 bytes)${typeof path === 'string' ? " — this path wasn't read by the app" : ''}`,
    )
  let bytes: Uint8Array
  try {
    bytes = base64ToBytes(data)
  } catch {
    return rejectCall('add_audio.data: not base64')
  }
  // The limit applies to the decoded bytes, not to the base64 text, which is about a third longer:
  // 90 MB of audio arrives as roughly 120 MB of text and still passes.
  return bytes.length <= MAX_AUDIO_BYTES ? bytes : rejectCall('add_audio: audio files can be up to 100 MB')
}

/** Returns the duration of an audio file in seconds. Refuses files that are too long or can't be decoded. */
async function readAndCheckAudioDuration({ ed }: ToolEnv, bytes: Uint8Array): Promise<number> {
  const file = new File([new Uint8Array(bytes)], 'audio')
  // check the duration first, because decoding hours of audio would use up the page's memory
  if (((await readAudioDurationSeconds(file)) ?? 0) > MAX_DURATION_S)
    rejectCall('add_audio: audio files can be up to 10 minutes long')
  // `decodeAudioData` detaches the buffer it is given, so it gets a copy; `addAudioTool` still has
  // to store `bytes` afterwards. A missing audio context gives undefined and a failed decode gives
  // null, and both end in the same refusal.
  const decoded = await audioLibraryOf(ed)
    .getAudioContext()
    ?.decodeAudioData(new Uint8Array(bytes).buffer)
    .catch(() => null)
  return decoded?.duration ?? rejectCall(CANT_DECODE)
}

/**
 * The argument checks and the decoding come before the bytes are stored and the timeline is
 * written, so a refused argument or an undecodable file leaves both untouched.
 */
export async function addAudioTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const { root, audio } = requestedTimeline(env, args, 'add_audio')
  const bytes = parseAudioBytes(args)
  const offset = offsetArg(args.offset, 'offset')
  // Trimming comes before the cut to 120 characters, so leading spaces don't use up the limit. A
  // name of spaces only becomes empty and falls back to "Audio".
  const name = (typeof args.name === 'string' && args.name.trim().slice(0, 120)) || 'Audio'
  const duration = await readAndCheckAudioDuration(env, bytes)
  const mime = typeof args.mime === 'string' ? args.mime : 'audio/mpeg'
  // Audio goes into the same store as images. Without a store there is no hash for the clip to
  // refer to, so the call ends before the write.
  const mediaHash = await ed.source.images?.put(bytes, mime)
  if (!mediaHash) return rejectCall("add_audio: audio can't be added to this file.")
  env.write('Add audio', () =>
    runMotionCommand(env, 'MOTION_ADD_AUDIO', {
      root,
      mediaHash,
      name,
      offsetUs: toMicroseconds(offset),
      durationUs: toMicroseconds(duration),
    }),
  )
  // The new clip is found by comparing ids: `audio` was read before the write, so with `a` before
  // and `a`, `b` after, only `b` is reported.
  const known = new Set(audio.map(({ id }) => id))
  const added = (timelineOf(env, root)?.audio ?? []).filter(({ id }) => !known.has(id))
  return createTextResult({
    added: added.map((clip) => ({
      id: clip.id,
      name: clip.name,
      offset: toSeconds(clip.offsetUs),
      duration: toSeconds(clip.durationUs),
    })),
    timeline: timelineSummary(env, root),
  })
}

/**
 * Uses the argument names that `editAudioTool` reads, such as `trimStart` for `startUs`, so an
 * agent can send a reported value straight back.
 */
const describeAudioClip = ({ id, name, offsetUs, startUs, durationUs, volume, mute }: AudioClip) => ({
  id,
  name,
  offset: toSeconds(offsetUs),
  trimStart: toSeconds(startUs),
  duration: toSeconds(durationUs),
  volume,
  mute,
})

export function editAudioTool(env: ToolEnv, args: Args): ToolResult {
  const { root, audio } = requestedTimeline(env, args, 'edit_audio')
  const id = normalizeLayerId(args.audioId ?? args.id)
  // The refusal lists the ids that would work. With no clips the joined list is an empty string,
  // which is falsy, so the "none" wording takes its place.
  if (!audio.some((clip) => clip.id === id)) {
    const known = audio.map((clip) => `${clip.id} (${clip.name})`).join(', ')
    rejectCall(`edit_audio: audioId — one of ${known || 'none: this timeline has no audio'}.`)
  }
  const volume = optionalNumberArg(args.volume, 'volume')
  if (volume !== undefined && (volume < 0 || volume > 1)) rejectCall('volume: 0–1')
  // Converts to microseconds and raises values below `least`: an offset of -2 becomes 0, a
  // duration of 0 becomes 1, and 1.5 becomes 1500000. An omitted argument stays undefined, so it
  // can be told from a real 0.
  const us = (name: string, least: number) => {
    const value = optionalNumberArg(args[name], name)
    return value === undefined ? undefined : Math.max(least, toMicroseconds(value))
  }
  // Only undefined is dropped. An offset of 0, a volume of 0 and `mute: false` are real edits and
  // must survive the filter.
  const edit = Object.entries({
    offsetUs: us('offset', 0),
    startUs: us('trimStart', 0),
    durationUs: us('duration', 1),
    volume,
    mute: typeof args.mute === 'boolean' ? args.mute : undefined,
  }).filter(([, value]) => value !== undefined)
  const atUs = us('splitAt', 0)
  const created = env.write('Edit audio', () => {
    // Removal wins over the other arguments: edits and `splitAt` sent along with it are ignored.
    if (args.remove === true) {
      runMotionCommand(env, 'MOTION_REMOVE_AUDIO', { root, ids: [id] })
      return []
    }
    // The edits run before the split, so the split applies to the clip as already moved or trimmed
    // by the same call.
    if (edit.length > 0)
      runMotionCommand(env, 'MOTION_SET_AUDIO', { root, edits: [{ id, ...Object.fromEntries(edit) }] })
    return atUs === undefined ? [] : runMotionCommand(env, 'MOTION_SPLIT_AUDIO', { root, id, atUs })
  })
  return createTextResult({
    audio: (timelineOf(env, root)?.audio ?? []).map(describeAudioClip),
    ...(created.length > 0 && { created }),
  })
}

function parseExportSettings(args: Args): AnimatedSettings {
  // The cast only satisfies the type checker; the `includes` check on the next line is what makes
  // the value valid. Upper-casing first lets "mp4" pass as "MP4".
  const format = String(args.format ?? 'MP4').toUpperCase() as AnimatedSettings['format']
  if (!ANIMATED_FORMATS.includes(format)) rejectCall(`format: one of ${ANIMATED_FORMATS.join(', ')}`)
  const fps = optionalNumberArg(args.fps, 'fps') ?? 30
  if (!FRAME_RATES.includes(fps)) rejectCall(`fps: one of ${FRAME_RATES.join(', ')}`)
  const scale = optionalNumberArg(args.scale, 'scale') ?? 1
  if (scale <= 0 || scale > 4) rejectCall('scale: more than 0, at most 4')
  const quality = String(args.quality ?? 'HIGH').toUpperCase() as AnimatedSettings['quality']
  if (!['LOW', 'MEDIUM', 'HIGH'].includes(quality)) rejectCall('quality: LOW, MEDIUM or HIGH')
  const [width, height] = [
    optionalNumberArg(args.width, 'width') ?? 0,
    optionalNumberArg(args.height, 'height') ?? 0,
  ]
  if (width < 0 || height < 0) rejectCall('width, height: more than 0')
  // Only one measure is passed on: width wins over height, and height over scale. Width 640 with
  // height 480 and scale 2 gives `CONTENT_WIDTH` 640, and the other two are dropped.
  const size: AnimatedSettings['size'] = width
    ? { type: 'CONTENT_WIDTH', value: width }
    : height
      ? { type: 'CONTENT_HEIGHT', value: height }
      : { type: 'CONTENT_SCALE', value: scale }
  return { format, fps, quality, size, loop: args.loop !== false }
}

export async function exportAnimationTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  if (!isExportAllowed(ed)) rejectCall(EXPORT_FORBIDDEN_ERROR)
  const { root, rootName, durationUs, playback } = requestedTimeline(env, args, 'export_animation')
  const settings = parseExportSettings(args)
  const name = (typeof args.name === 'string' && args.name.trim()) || rootName
  const { bytes, error, notes } = await renderAnimated(ed, { root, name, settings })
  if (!bytes) return rejectCall(`export_animation: ${error}`)
  // The size is known only once rendering is done, so this check can't come earlier.
  if (bytes.length > MAX_TOOL_FILE_BYTES)
    rejectCall('export_animation: the file is larger than 200 MB — lower the size, frame rate or quality')
  const file = animatedFileName(name, settings)
  // The type is looked up from the last extension of the final file name: "intro.v2.mp4" gives
  // ".mp4". If none is found, `mimeType` is left out of the file entry.
  const mimeType = animatedMimeOf(file.slice(file.lastIndexOf('.')))
  const { format, fps } = settings
  return {
    ...createTextResult({
      file,
      format,
      bytes: bytes.length,
      duration: toSeconds(durationUs),
      playback,
      fps,
      ...(notes.length > 0 && { notes }),
    }),
    files: [{ name: file, data: bytes, ...(mimeType && { mimeType }) }],
  }
}
