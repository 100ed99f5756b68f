import { tp } from '../i18n/index.ts'
import { timeAgo } from '../i18n/times.ts'
import type { CopyAge } from '../store/index.ts'
import type { MissingContent } from './render-export.ts'

/**
 * Returns a message about images and fonts that are missing in an exported file, or an empty text if none are. The
 * message is shown wherever a file is exported or shared.
 */
export function missingContentMessage({ images, texts }: MissingContent): string {
  const sentences = [
    images > 0 &&
      tp(
        images,
        "An image couldn't be loaded and is missing or blurred.",
        "{n} images couldn't be loaded and are missing or blurred.",
      ),
    texts > 0 &&
      tp(
        texts,
        "The font of a text couldn't be loaded, so it's drawn in another.",
        "The fonts of {n} texts couldn't be loaded, so they're drawn in others.",
      ),
  ]
  return sentences.filter(Boolean).join(' ')
}

/**
 * Returns a warning that copies of files may lack other users' latest changes, because the service couldn't be reached.
 * Returns an empty text if all copies are up to date.
 */
export function outdatedCopiesMessage(copies: readonly CopyAge[]): string {
  const times = copies.flatMap(({ seenAt }) => (seenAt === undefined ? [] : [seenAt ?? 0]))
  if (times.length === 0) return ''
  const oldest = Math.min(...times)
  return oldest === 0
    ? tp(
        times.length,
        'Couldn’t connect, so the copy may lack what others did last.',
        'Couldn’t connect, so the copies may lack what others did last.',
      )
    : tp(
        times.length,
        'Couldn’t connect, so the copy is as this computer saw the file {when}.',
        'Couldn’t connect, so the copies are as this computer saw the files, the oldest {when}.',
        { when: timeAgo(oldest) },
      )
}
