/*
 * Draws still frames of a timeline so that an agent can look at its motion. The tool settles the
 * times and a scale that fits the size limit, renders the frames in order, and returns them as PNG
 * images, on one sheet or separately, followed by a JSON description. A GIF can be added as a
 * file, and its failure is reported in the description instead of failing the call.
 */
import type { EnginePixels, MissingContent } from '../../../../../../engine/index.ts'
import type { ToolFile, ToolItem, ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { missingContentMessage } from '../../../../../shared/export/loss-messages.ts'
import { prettyPrintJson } from '../../../../../shared/json.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import { numberInRange, rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { encodePng } from '../../../agents/png.ts'
import { EXPORT_FORBIDDEN_ERROR, isExportAllowed } from '../../../controller/permissions.ts'
import { renderAnimated } from '../../../export/animated/render.ts'
import { drawContactSheet, sheetLayout, withWhiteBackground } from './contact-sheet.ts'
import { type Args, requestedOrSelectedTimeline, toMicroseconds, toSeconds } from './timeline-args.ts'

const MAX_FRAMES = 16
/**
 * One limit for the whole call, counted from the start of rendering.
 */
const MAX_WAIT_MS = 8000
const RETRY_MS = 60
const GIF_MAX_SIDE_PX = 480

/**
 * Uses the explicit times if there are any, otherwise spreads `count` times evenly. The result has
 * at least one entry, which the tool needs to report the size of the first frame.
 */
export function parseFrameTimes({ times, count }: Args, durationSeconds: number): number[] {
  if (Array.isArray(times) && times.length > 0) {
    if (times.length > MAX_FRAMES) rejectCall(`get_motion_frames: at most ${MAX_FRAMES} times`)
    // Times after the end are moved to the end: 5 becomes 3 in a timeline of 3 seconds. Negative
    // or non-finite ones are rejected.
    return times.map((time: unknown, i) =>
      typeof time === 'number' && Number.isFinite(time) && time >= 0
        ? Math.min(time, durationSeconds)
        : rejectCall(`times[${i}]: seconds, 0 or more`),
    )
  }
  const n = Math.round(numberInRange(count, 1, MAX_FRAMES, 6))
  // Includes both the start and the end: 4 times over 3 seconds are 0, 1, 2 and 3. A single time
  // is handled apart, because it would divide 0 by 0.
  return Array.from({ length: n }, (_, k) => (n === 1 ? 0 : (durationSeconds * k) / (n - 1)))
}

async function renderFrames(
  { ed }: ToolEnv,
  rootId: string,
  timesInSeconds: readonly number[],
  scale: number,
) {
  const { engine } = ed
  const frames: (EnginePixels & { lacking?: MissingContent })[] = []
  const began = performance.now()
  // Frames are drawn one after another in the order of the times, since the sheet pairs frame and
  // label by index.
  for (const time of timesInSeconds) {
    const at = toMicroseconds(time)
    let frame = engine.motionRenderFrame(rootId, at, scale)
    // fonts and images may still be loading, so wait for them before drawing the first frame
    while (
      !frame &&
      frames.length === 0 &&
      engine.motionRenderBusy &&
      performance.now() - began < MAX_WAIT_MS
    ) {
      await new Promise((next) => setTimeout(next, RETRY_MS))
      // The file can be closed during the pause, so check this before using the engine again.
      if (engine.destroyed) return rejectCall('The file is closing.')
      frame = engine.motionRenderFrame(rootId, at, scale)
    }
    // If there is still no frame, draw it with content pending. Later frames come here without
    // waiting.
    frame ??= engine.motionRenderFrame(rootId, at, scale, { allowPending: true })
    frames.push(frame ?? rejectCall("get_motion_frames: the frame couldn't be drawn."))
  }
  return frames
}

async function renderGifPreview(
  { ed }: ToolEnv,
  rootId: string,
  name: string,
  longerSide: number,
): Promise<ToolFile | string> {
  // Returned as text, like a rendering error, so the caller can still deliver the pictures.
  if (!isExportAllowed(ed)) return EXPORT_FORBIDDEN_ERROR
  // Only shrinks: a longer side of 960 px gives a scale of 0.5, one of 240 px stays at 1.
  const size = { type: 'CONTENT_SCALE', value: Math.min(1, GIF_MAX_SIDE_PX / longerSide) } as const
  const settings = { format: 'GIF', size, fps: 24, quality: 'MEDIUM', loop: true } as const
  const { bytes, error } = await renderAnimated(ed, { root: rootId, name, settings })
  if (!bytes) return error
  return { name: `${name || 'Animation'} preview.gif`, data: bytes, mimeType: 'image/gif' }
}

export async function getMotionFramesTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { root, rootName, durationUs, playback } = requestedOrSelectedTimeline(env, args, 'get_motion_frames')
  const size = env.ed.engine.readNode(root, { fields: ['size'] })?.size
  // At least 1 px per side, because the scale is computed by dividing by these.
  const box = { width: Math.max(1, size?.x ?? 1), height: Math.max(1, size?.y ?? 1) }
  const duration = toSeconds(durationUs)
  const times = parseFrameTimes(args, duration)
  const isSheet = args.sheet !== false
  const maxSize = numberInRange(args.maxSize, 128, 2048, isSheet ? 1024 : 512)
  const asked = typeof args.columns === 'number' ? args.columns : undefined
  const side = Math.max(box.width, box.height)
  // For separate pictures, `maxSize` limits the longer side of each one. For a sheet, it limits
  // the sheet as a whole. Neither enlarges frames more than twice.
  const layout = isSheet
    ? sheetLayout(times.length, box, maxSize, asked)
    : { columns: 1, rows: 1, scale: Math.min(maxSize / side, 2) }
  // The shorter side must keep at least one pixel. This also catches the zero or negative scale of
  // a sheet whose margins and labels use up the space, so it has to come before rendering.
  if (layout.scale * Math.min(box.width, box.height) < 1)
    rejectCall('get_motion_frames: no room for so many pictures — take fewer times or a larger maxSize.')
  const frames = await renderFrames(env, root, times, layout.scale)
  const pictures = isSheet ? [drawContactSheet(frames, times, layout)] : frames.map(withWhiteBackground)
  const content: ToolItem[] = []
  for (const picture of pictures) {
    const data = bytesToBase64(await encodePng(picture.width, picture.height, picture.pixels))
    content.push({ type: 'image', data, mimeType: 'image/png' })
  }
  const gif = args.gif === true ? await renderGifPreview(env, root, rootName, side) : null
  // The first frame with missing content supplies the note for the whole result.
  const lacking = frames.find((frame) => frame.lacking)?.lacking
  const about = {
    frame: rootName,
    duration,
    playback,
    times: times.map((time) => Math.round(time * 1000) / 1000),
    size: { width: frames[0]!.width, height: frames[0]!.height },
    ...(isSheet && {
      grid: { columns: layout.columns, rows: layout.rows },
      order: 'row by row, left to right; each cell under its time',
    }),
    ...(lacking && { note: missingContentMessage(lacking) }),
    ...(gif && { gif: typeof gif === 'string' ? `not made: ${gif}` : gif.name }),
  }
  content.push({ type: 'text', text: prettyPrintJson(about) })
  return { content, ...(gif && typeof gif !== 'string' && { files: [gif] }) }
}
