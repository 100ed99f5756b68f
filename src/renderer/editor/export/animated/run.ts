import { animatedFileName } from '../../../../shared/export/animated/settings.ts'
import { t, tp } from '../../../../shared/i18n/index.ts'
import { dismissToast, showToast, updateToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { warnUnlessExportAllowed } from '../permission.ts'
import type { ExportedFile } from '../render.ts'
import { saveExportedFiles } from '../run.ts'
import { type AnimatedJob, joinFirstNames, renderAnimated } from './render.ts'

/**
 * Maps each editor that is exporting an animation to the id of its progress message. The id is 0 if another part of the
 * editor shows the progress.
 */
const progressToasts = new Map<EditorController, number>()

/**
 * Reserves the editor for exporting an animation, because it can export only one at a time. Returns a function that
 * frees it again, or null if another export is running.
 */
export function reserveAnimatedExport(ed: EditorController): (() => void) | null {
  if (progressToasts.has(ed)) return null
  progressToasts.set(ed, 0)
  const works = () => progressToasts.has(ed)
  ed.backgroundWork.add(works)
  return () => {
    progressToasts.delete(ed)
    ed.backgroundWork.delete(works)
  }
}

/**
 * Exports animations one after another and saves the files. A message shows the progress and has a button to cancel.
 * Returns whether any files were saved.
 */
export const exportAnimated = (ed: EditorController, jobs: readonly AnimatedJob[]): Promise<boolean> =>
  ed.trackExport(renderAndSaveAnimations(ed, jobs))

async function renderAndSaveAnimations(ed: EditorController, jobs: readonly AnimatedJob[]): Promise<boolean> {
  if (!warnUnlessExportAllowed(ed)) return false
  const done = reserveAnimatedExport(ed)
  if (!done) {
    const message = t('An animation is already being exported')
    // the progress message of the running export hides all others, so show the text there
    const shown = progressToasts.get(ed)
    if (shown) updateToast(shown, { message })
    else showToast({ kind: 'error', message })
    return false
  }
  const end = new AbortController()
  const message = t('Exporting the animation…')
  const action = { label: t('Cancel'), onAction: () => end.abort() }
  const toast = showToast({ message, progress: 0, duration: 0, action })
  progressToasts.set(ed, toast)
  try {
    let told = 0
    const { files, errors, notes } = await renderJobs(ed, jobs, end.signal, (progress) => {
      if (performance.now() - told < PROGRESS_INTERVAL_MS) return
      told = performance.now()
      updateToast(toast, { progress })
    })
    dismissToast(toast)
    if (end.signal.aborted) return false
    for (const error of errors) showToast({ kind: 'error', message: error })
    const saved = await saveExportedFiles(ed, files)
    if (!saved) return false
    const [name = ''] = saved
    showToast({ message: tp(saved.length, 'Saved {name}', 'Saved {n} files', { name }) })
    for (const note of notes) showToast({ message: note, duration: NOTE_DURATION_MS })
    return true
  } finally {
    dismissToast(toast)
    done()
  }
}

const NOTE_DURATION_MS = 10_000
/**
 * The least time between two updates of the progress message, in ms. More frequent updates would slow down the drawing
 * of frames.
 */
const PROGRESS_INTERVAL_MS = 200

/**
 * Collects remarks about exported files. A remark that applies to several files is shown once, with all their names.
 */
class Remarks {
  readonly #names = new Map<string, Set<string>>()

  add(name: string, text: string) {
    this.#names.set(text, (this.#names.get(text) ?? new Set()).add(name))
  }
  get texts(): string[] {
    return [...this.#names].map(([text, names]) => `${joinFirstNames([...names])}: ${text}`)
  }
}

async function renderJobs(
  ed: EditorController,
  jobs: readonly AnimatedJob[],
  signal: AbortSignal,
  onProgress: (share: number) => void,
) {
  const files: ExportedFile[] = []
  const lotties: ExportedFile[] = []
  const [errors, notes] = [new Remarks(), new Remarks()]
  for (const [i, job] of jobs.entries()) {
    const onFrame = (frame: number, frames: number) => onProgress((i + frame / frames) / jobs.length)
    const file = await renderAnimated(ed, job, { onFrame, signal })
    if (signal.aborted) break
    if (!file.bytes) {
      errors.add(job.name, file.error)
      continue
    }
    for (const note of file.notes) notes.add(job.name, note)
    if (job.settings.format === 'DOTLOTTIE') lotties.push({ name: job.name, bytes: file.bytes })
    else files.push({ name: animatedFileName(job.name, job.settings), bytes: file.bytes })
  }
  const [first] = lotties
  const told = { errors: errors.texts, notes: notes.texts }
  if (!first) return { files, ...told }
  // a file in the DOTLOTTIE format can contain several animations
  const join = async () =>
    (await import('../../../../shared/export/animated/lottie-archive.ts')).joinDotLotties(lotties)
  const bytes = lotties.length > 1 ? await join() : first.bytes
  const name = animatedFileName(first.name, { format: 'DOTLOTTIE' })
  return { files: [{ name, bytes }, ...files], ...told }
}
