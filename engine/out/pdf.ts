/*
 * The one function here throws on each call, so a caller gets an exception, never bytes.
 */
import type { ExportSettings } from '../../src/shared/schema/index.ts'
import type { Instance } from '../kernel.ts'
import type { Target } from './target.ts'

export function pdfFile(
  _instance: Instance,
  _targets: readonly Target[],
  _settings: Partial<ExportSettings>,
): Uint8Array {
  throw new Error('not yet')
}
