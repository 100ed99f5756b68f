import { MAX_DURATION_US } from '../../../../shared/motion/timeline-records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { audioLibraryOf, motionHostOf } from '../motion-host.ts'

/** Adds sound files to a timeline. */

export const MAX_AUDIO_BYTES = 100_000_000
/** The file types that the file dialog offers. Whether a file can be used depends on the browser's decoder. */
export const AUDIO_TYPES = '.aac,.mp3,.wav,.m4a,audio/aac,audio/mpeg,audio/wav,audio/mp4'

export const isAudioFile = ({ name, type }: Pick<File, 'name' | 'type'>): boolean =>
  type.startsWith('audio/') || /\.(aac|mp3|wav|m4a)$/i.test(name)

/** Returns the length of a sound file in seconds, without decoding it. Null if the file doesn't say how long it is. */
export async function readAudioDurationSeconds(file: File): Promise<number | null> {
  const { ALL_FORMATS, BlobSource, Input } = await import('mediabunny')
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS })
  return input.computeDuration().catch(() => null)
}

const audioName = (file: string) => file.replace(/\.[a-z0-9]+$/i, '') || file

/**
 * Adds sound files to a timeline, all starting at `offsetUs`. `failed` has the names of files that couldn't be added.
 * `error` is the reason for the last failure, in English.
 */
export async function importAudioFiles(
  ed: EditorController,
  files: readonly File[],
  rootId: string,
  offsetUs: number,
): Promise<{ added: string[]; error: string | null; failed: string[] }> {
  let error: string | null = null
  const failed: string[] = []
  const ready: { mediaHash: string; name: string; durationUs: number }[] = []
  for (const file of files) {
    if (file.size > MAX_AUDIO_BYTES) {
      error = 'Audio files can be up to 100 MB'
      failed.push(file.name)
      continue
    }
    // decoding hours of sound would use up the page's memory
    if (((await readAudioDurationSeconds(file)) ?? 0) > MAX_DURATION_US / 1_000_000) {
      error = 'Audio files can be up to 10 minutes long'
      failed.push(file.name)
      continue
    }
    const bytes = new Uint8Array(await file.arrayBuffer())
    const id = (await ed.source.images?.put(bytes, file.type || 'audio/mpeg')) ?? null
    const buffer = id && (await audioLibraryOf(ed).decode(id, bytes))
    if (id && buffer)
      ready.push({
        mediaHash: id,
        name: audioName(file.name),
        durationUs: Math.round(buffer.duration * 1_000_000),
      })
    else {
      error = "Couldn't add audio"
      failed.push(file.name)
    }
  }
  // wait until the user has finished a drag that may have started in the meantime
  if (!ready.length || !(await ed.whenFree())) return { added: [], error, failed }
  const host = motionHostOf(ed)
  const added = ed.batch('Add audio', () =>
    ready.flatMap((sound) => host.runCreateCommand('MOTION_ADD_AUDIO', { root: rootId, offsetUs, ...sound })),
  )
  if (added.length) host.set({ selectedAudio: added.at(-1) })
  if (added.length < ready.length) error = "Couldn't add audio"
  return { added, error, failed }
}
