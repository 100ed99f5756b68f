import { timing } from '../../../shared/design/tokens.ts'
import type { Lacking } from '../../../shared/export/pipeline.ts'
import { tp } from '../../../shared/i18n/index.ts'
import { showToast } from '../../design/index.ts'

/** What an exported file lacks, in words; empty when it lacks nothing. */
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

/** Says what an exported file lacks, in place of the word that all went well. False when it lacks nothing. */
export function tellLacking(lacking: Lacking | undefined): boolean {
  if (!lacking) return false
  showToast({ kind: 'error', message: lackingText(lacking), duration: timing.toastLong })
  return true
}
