import { tp } from '../i18n/index.ts'
import type { Lacking } from './pipeline.ts'

/** What a file lacks, in words; empty when it lacks nothing. Whoever hands a file on says it. */
export function lackingText({ images, texts }: Lacking): string {
  const sentences = [
    images > 0 &&
      tp(
        images,
        "An image couldn't be loaded and is missing.",
        "{n} images couldn't be loaded and are missing.",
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
