import type { PluginManifest } from '../../../../shared/plugins/manifest.ts'
import { Reject } from '../../../../shared/properties/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/** What every operation on the document gets of the run that asks for it. */
export interface PluginContext {
  ed: Pick<EditorController, 'engine' | 'canvas' | 'source' | 'images' | 'ui'>
  /** Under which a plugin keeps its data in documents. */
  pluginId: string
  manifest: PluginManifest
  editorType: 'vuzir' | 'dev'
  flags: Readonly<Record<string, boolean>>
  /** Comes before each change of the document; refuses when there can't be one now. */
  write(): void
}

/** A refusal, whose text the plugin's own call fails with. */
class ApiError extends Error {}

export function refuse(message: string): never {
  throw new ApiError(message)
}

/** A value that a property doesn't take, in the interface's words. */
export function checked<Value>(name: string, check: () => Value): Value {
  try {
    return check()
  } catch (error) {
    if (error instanceof Reject) refuse(`in set_${name}: ${error.message}`)
    throw error
  }
}

/** What a conversion answers, or nothing where it refuses. */
export function unlessRefused<Value>(convert: () => Value): Value | undefined {
  try {
    return convert()
  } catch (error) {
    if (error instanceof ApiError) return undefined
    throw error
  }
}

export type Fields = Readonly<Record<string, unknown>>
export { isObject } from '../../../../shared/json.ts'
export const isNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)

export const num = (value: unknown, otherwise = 0): number => (isNumber(value) ? value : otherwise)
export const clamp = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value))
