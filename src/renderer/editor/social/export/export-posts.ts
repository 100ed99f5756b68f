/*
 * Turns planned posts into image or video files, packs them if needed and saves them.
 * `exportAndSavePosts` checks the permission, and `exportPosts` plans the files and reserves the
 * animated export if a plan needs it. `renderFilesWith` then draws one plan after another, and a
 * drawing that returns an error becomes a row without a file, while the others continue.
 * `renderAndSave` saves the files first and marks the posts as exported afterwards, in an undo
 * step of its own.
 */
import { writeZip } from '../../../../shared/container/zip.ts'
import { planExportPaths } from '../../../../shared/export/file-names.ts'
import type { ExportFile, MissingContent } from '../../../../shared/export/render-export.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { archiveNameOfPosts, BYTES_PER_MEGABYTE, JPEG_STEPS } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { showMissingContentError } from '../../controller/missing-content.ts'
import { isExportAllowed } from '../../controller/permissions.ts'
import { type AnimatedJob, renderAnimated } from '../../export/animated/render.ts'
import { reserveAnimatedExport } from '../../export/animated/run.ts'
import { type ExportedFile, takeDocumentSnapshot } from '../../export/render.ts'
import { saveExportedFiles } from '../../export/run.ts'
import { nextFrame } from '../../session/scheduling.ts'
import { canWritePosts, pageOfPost } from '../board.ts'
import { newStepRunner, readCampaigns, readPost, type UndoStepRunner, writePost } from '../post-data.ts'
import { mbLabel, numberLabel } from './labels.ts'
import {
  type ExportOverrides,
  type PostExportPlan,
  type PresetChoice,
  planExports,
  updateDetectedCodecs,
} from './plan-export.ts'

/** Exports posts: draws the files that were planned for them, and saves these files. */

/** The progress of an export: which post is being drawn, and for a video, how far it is. */
export interface ExportProgress {
  /**
   * Position among the planned files, from 0. A carousel is one plan, so it counts once.
   */
  index: number
  total: number
  name: string
  /** Number of the video frame that was drawn last. */
  frame: number
  /**
   * Stays 0 for an image, and for a video until its first frame is reported.
   */
  frames: number
}

/**
 * Both functions report a failure by returning no `bytes`. `still` takes several ids because all
 * slides of a plan go into one file.
 */
export interface PostRenderers {
  still(ed: EditorController, ids: readonly string[], settings: Setting): Promise<ExportFile>
  animated(
    ed: EditorController,
    job: AnimatedJob,
    onFrame: (frame: number, frames: number) => void,
    signal?: AbortSignal,
  ): Promise<ExportFile & { notes?: readonly string[] }>
}
const renderVideo: PostRenderers['animated'] = (ed, job, onFrame, signal) =>
  renderAnimated(ed, job, { onFrame, ...(signal && { signal }) }) as ReturnType<PostRenderers['animated']>

/**
 * `settings` are those of the last attempt, so that the caller can compare them with the planned
 * ones. `over` means that even this attempt exceeds the limit.
 */
interface FittedImage {
  bytes: Uint8Array
  settings: Setting
  over: boolean
  lacking?: MissingContent
}

/**
 * Draws an image, and lowers its quality until it is small enough. A PNG becomes a JPEG if the platform accepts that.
 */
export async function renderWithinSizeLimit(
  render: (settings: Setting) => Promise<ExportFile>,
  settings: Setting,
  maxBytes: number | null,
  jpegAllowed: boolean,
): Promise<FittedImage | { error: string }> {
  const made = async (next: Setting): Promise<FittedImage | { error: string }> => {
    const { bytes, error, lacking } = await render(next)
    if (!bytes) return { error: error ?? '' }
    // A file of exactly `maxBytes` still fits, and without a limit nothing is over.
    const over = maxBytes !== null && bytes.length > maxBytes
    return { bytes, settings: next, over, ...(lacking && { lacking }) }
  }
  let last = await made(settings)
  const { imageType } = settings
  // A PDF is never drawn again, nor is a PNG that can't become a JPEG. Both are returned with
  // `over` set.
  if ('error' in last || !last.over || imageType === 'PDF' || (imageType === 'PNG' && !jpegAllowed))
    return last
  // Only steps below the planned quality are tried: a JPEG planned at 0.8 skips steps of 0.8 and
  // more. A PNG has no such quality, so infinity admits every step.
  const from = imageType === 'JPEG' ? (settings.quality ?? 1) : Number.POSITIVE_INFINITY
  for (const quality of JPEG_STEPS) {
    if (quality >= from) continue
    last = await made({ ...settings, imageType: 'JPEG', quality })
    if ('error' in last || !last.over) return last
  }
  // No attempt was small enough. The last one is returned with `over` set, and the caller keeps it
  // with a warning.
  return last
}

interface RenderedFile {
  file: ExportedFile
  warnings: string[]
  lacking?: MissingContent
}

async function renderPlannedFile(
  ed: EditorController,
  plan: PostExportPlan,
  renderers: PostRenderers,
  onFrame: (frame: number, frames: number) => void,
  signal?: AbortSignal,
): Promise<RenderedFile | { error: string }> {
  const { maxBytes, still, animated, file: name } = plan
  // Copied, because the warnings added below must not end up in the plan.
  const warnings = [...plan.warnings]
  const max = maxBytes ? numberLabel(maxBytes / BYTES_PER_MEGABYTE) : ''
  const tooHeavy = (bytes: Uint8Array) =>
    t('{size} MB is over the {max} MB limit', { size: mbLabel(bytes.length), max })
  if (animated) {
    const job = { root: plan.post, name: plan.name, settings: animated }
    const { bytes, error, notes = [] } = await renderers.animated(ed, job, onFrame, signal)
    if (!bytes) return { error: error ?? '' }
    warnings.push(...notes)
    // Unlike an image, a video isn't drawn again to make it smaller. It is kept, with a warning.
    if (maxBytes && bytes.length > maxBytes) warnings.push(tooHeavy(bytes))
    return { file: { name, bytes }, warnings }
  }
  const fitted = await renderWithinSizeLimit(
    (settings) => renderers.still(ed, plan.slides, settings),
    still ?? {},
    maxBytes,
    plan.format?.image?.types.includes('jpeg') === true,
  )
  if ('error' in fitted) return { error: t(fitted.error) }
  const { bytes, settings, over, lacking } = fitted
  // A different type means that a PNG was replaced by a JPEG. If that is still too large, only the
  // size warning is given, but the extension changes anyway.
  const isOther = settings.imageType !== still?.imageType
  if (over) warnings.push(tooHeavy(bytes))
  else if (isOther) warnings.push(t('Saved as JPEG: the PNG was over {max} MB', { max }))
  else if (settings.quality !== still?.quality)
    warnings.push(t('JPEG quality lowered to {q} to fit {max} MB', { q: settings.quality ?? 1, max }))
  // Replaces only the last extension: "a.b.png" becomes "a.b.jpg".
  const file = { name: isOther ? name.replace(/\.[^.]*$/, '.jpg') : name, bytes }
  return { file, warnings, ...(lacking && { lacking }) }
}

/**
 * One row for each plan that was drawn or failed. `file` is the path within the archive if there
 * is one, and `bytes` is the size before packing.
 */
export interface ExportedPost {
  post: string
  name: string
  preset: string
  file: string | null
  bytes: number
  warnings: string[]
  error?: string
}
export interface PostExportResult {
  files: ExportedFile[]
  posts: ExportedPost[]
  /** Ids of all posts that are in the files, including the slides of carousels. */
  exported: string[]
  lacking?: MissingContent
}
export interface ExportOptions {
  preset?: PresetChoice
  overrides?: Readonly<Record<string, ExportOverrides>>
  zip?: boolean
  zipName?: string
  renderers?: PostRenderers
  onProgress?: (progress: ExportProgress) => void
  signal?: AbortSignal
}

/**
 * Draws the planned files. All images show the posts in their present state, even if a user changes them during the
 * export.
 */
async function renderPlannedFiles(
  ed: EditorController,
  plans: readonly PostExportPlan[],
  options: ExportOptions,
): Promise<PostExportResult> {
  // With renderers from the caller, no snapshot is taken, so keeping the drawings consistent is up
  // to them.
  if (options.renderers) return renderFilesWith(ed, plans, options.renderers, options)
  const drawings = plans.reduce((sum, { slides }) => sum + slides.length, 0)
  const moment = takeDocumentSnapshot(ed, drawings, options)
  const still: PostRenderers['still'] = (_, ids, settings) => moment.draw(ids, settings)
  try {
    // The `await` is needed: without it, `finally` would end the snapshot while files are still
    // being drawn from it.
    return await renderFilesWith(ed, plans, { still, animated: renderVideo }, options)
  } finally {
    moment.end()
  }
}

async function renderFilesWith(
  ed: EditorController,
  plans: readonly PostExportPlan[],
  renderers: PostRenderers,
  { zip, zipName: given, onProgress = () => {}, signal }: ExportOptions,
): Promise<PostExportResult> {
  const result: PostExportResult = { files: [], posts: [], exported: [] }
  const lacks = { images: 0, texts: 0 }
  for (const [index, plan] of plans.entries()) {
    const { post, name, preset } = plan
    const tell = (frame: number, frames: number) =>
      onProgress({ index, total: plans.length, name, frame, frames })
    tell(0, 0)
    // drawing a large post blocks the page, so first show the progress and let the user cancel
    await nextFrame()
    // Checked after the wait, during which either can change. Files drawn so far stay in the
    // result, and `renderAndSave` drops them if the user cancelled.
    if (signal?.aborted || ed.engine.destroyed) break
    const made = await renderPlannedFile(ed, plan, renderers, tell, signal)
    const row = { post, name, preset: preset.id }
    if ('error' in made) {
      result.posts.push({ ...row, file: null, bytes: 0, warnings: plan.warnings, error: made.error })
      continue
    }
    const { file, warnings, lacking } = made
    lacks.images += lacking?.images ?? 0
    lacks.texts += lacking?.texts ?? 0
    result.files.push(file)
    // Adds all slides and not just `post`, so that every post of a carousel is marked as exported
    // later.
    result.exported.push(...plan.slides)
    result.posts.push({ ...row, file: file.name, bytes: file.bytes.length, warnings })
  }
  if (lacks.images + lacks.texts > 0) result.lacking = lacks
  const { files } = result
  // the names contain text from users, so make sure that every file stays in the target folder and has a unique name
  const paths = planExportPaths(files.map((file) => file.name))
  result.files = files.map(({ bytes }, i) => ({ name: paths[i]!, bytes }))
  // Failed rows have no path, so they are filtered out before counting. If the second of three
  // posts failed, the first gets `paths[0]` and the third `paths[1]`. The rows are the same
  // objects as in `result.posts`, so this updates them there.
  for (const [i, row] of result.posts.filter(({ file }) => file !== null).entries()) row.file = paths[i]!
  // Without `zip`, two or more files are packed and a single one isn't. An explicit value wins in
  // both cases.
  if (files.length && (zip ?? files.length > 1)) {
    // Slashes would make folders of the name: "A/B" becomes "A-B.zip".
    const archive = `${(given ?? zipNameOf(ed, plans)).replace(/[/\\]+/g, '-')}.zip`
    const bytes = writeZip(result.files.map((file) => ({ name: file.name, data: file.bytes })))
    result.files = [{ name: planExportPaths([archive])[0]!, bytes }]
  } else if (files.length === 1) {
    const [only] = result.files
    // A single file needs no folder: "Launch/post.png" becomes "post.png". A name without a slash
    // stays whole, because `lastIndexOf` returns -1 and the slice starts at 0.
    result.files = [{ ...only!, name: only!.name.slice(only!.name.lastIndexOf('/') + 1) }]
  }
  return result
}

function zipNameOf(ed: EditorController, plans: readonly PostExportPlan[]): string {
  // Gives null for a post that has no campaign, or one that isn't among the campaigns of its page.
  const nameOf = ({ post }: PostExportPlan) => {
    const id = readPost(ed, post)?.campaignId
    return readCampaigns(ed, pageOfPost(ed, post)).find((each) => each.id === id)?.name ?? null
  }
  return archiveNameOfPosts(plans.map(nameOf), ed.ui.get().fileName)
}

export async function exportPosts(
  ed: EditorController,
  ids: readonly string[],
  options: ExportOptions = {},
): Promise<PostExportResult> {
  const plan = () => planExports(ed, ids, options.preset, options.overrides)
  let plans = plan()
  // Exports of images alone end here, so they can run while an animation is being exported.
  if (!plans.some(({ animated }) => animated)) return renderPlannedFiles(ed, plans, options)
  // The first plans were made before the codecs were detected. If the detection changed something,
  // they are out of date and are made again.
  if (await updateDetectedCodecs(plans)) plans = plan()
  const done = reserveAnimatedExport(ed)
  // The whole request is turned down, including its images. Every plan gets a row with the error,
  // and nothing is thrown.
  if (!done) {
    const error = t('An animation is already being exported')
    const posts = plans.map(({ post, name, preset, warnings }) => ({
      post,
      name,
      preset: preset.id,
      file: null,
      bytes: 0,
      warnings,
      error,
    }))
    return { files: [], posts, exported: [] }
  }
  try {
    // Awaited here so that the reservation lasts until the drawing has ended, and is released even
    // if it throws.
    return await renderPlannedFiles(ed, plans, options)
  } finally {
    done()
  }
}

/**
 * Sets the status of posts to "exported", with the same time for all of them. Layers that are no longer posts are
 * skipped.
 */
export function markPostsExported(
  ed: EditorController,
  runStep: UndoStepRunner,
  ids: readonly string[],
): void {
  const posts = ids.flatMap((id) => {
    const data = readPost(ed, id)
    return data ? [{ id, data }] : []
  })
  // Avoids an empty undo step.
  if (!posts.length) return
  const exportedAt = Date.now()
  runStep('Export posts', () => {
    for (const { id, data } of posts) writePost(ed, id, { ...data, status: 'exported', exportedAt })
  })
}

/** Exports posts and saves the files. If the user cancels, nothing is saved and no post is marked as exported. */
export async function exportAndSavePosts(
  ed: EditorController,
  ids: readonly string[],
  options: ExportOptions = {},
): Promise<{ saved: boolean; result: PostExportResult }> {
  if (!isExportAllowed(ed)) return { saved: false, result: { files: [], posts: [], exported: [] } }
  return ed.trackExport(renderAndSave(ed, ids, options))
}

async function renderAndSave(
  ed: EditorController,
  ids: readonly string[],
  options: ExportOptions,
): Promise<{ saved: boolean; result: PostExportResult }> {
  const result = await exportPosts(ed, ids, options)
  // The user may have cancelled during the last drawing, when the loop no longer checks for it.
  if (!result.files.length || options.signal?.aborted) return { saved: false, result }
  const saved = await saveExportedFiles(ed, result.files)
  // Someone who can't write posts still gets the files, but the status of the posts stays as it
  // is.
  if (saved) {
    showMissingContentError(result.lacking)
    // wait until the user has finished a drag that may have started in the meantime
    if (canWritePosts(ed) && (await ed.whenFree())) markPostsExported(ed, newStepRunner(ed), result.exported)
  }
  return { saved: saved !== null, result }
}
