import { timing } from '../../../shared/design/tokens.ts'
import { lackingText } from '../../../shared/export/lacking.ts'
import type { Lacking } from '../../../shared/export/pipeline.ts'
import { showToast } from '../../design/index.ts'

/** Says what an exported file lacks, in place of the word that all went well. False when it lacks nothing. */
export function tellLacking(lacking: Lacking | undefined): boolean {
  if (!lacking) return false
  showToast({ kind: 'error', message: lackingText(lacking), duration: timing.toastLong })
  return true
}

/** Says that something is done, and with it what the file lacks. */
export function tellDone(message: string, lacking: Lacking | undefined): void {
  if (!lacking) return void showToast({ message })
  showToast({ kind: 'error', message: `${message}. ${lackingText(lacking)}`, duration: timing.toastLong })
}
