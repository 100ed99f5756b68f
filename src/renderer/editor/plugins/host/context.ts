import type { PluginManifest } from '../../../../shared/plugins/plugin-manifest.ts'
import { RejectedValueError } from '../../../../shared/properties/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/** First argument of every operation that plugins can call: the editor, and details of the plugin's run. */
export interface PluginContext {
  ed: Pick<EditorController, 'engine' | 'canvas' | 'source' | 'images' | 'ui'>
  /** Id under which the plugin stores its data in documents. */
  pluginId: string
  manifest: PluginManifest
  editorType: 'vuzir' | 'dev'
  flags: Readonly<Record<string, boolean>>
  /** Must be called before each change of the document. Throws if the document can't be changed now. */
  write(): void
}

/** An error in a plugin's request. The plugin's own function call throws an error with this message. */
class ApiError extends Error {}

export function refuse(message: string): never {
  throw new ApiError(message)
}

/**
 * Runs `validate` on a value that a plugin sets. If the value is invalid, throws an error for the plugin that contains
 * the name of the property.
 */
export function validatePropertyValue<Value>(propertyName: string, validate: () => Value): Value {
  try {
    return validate()
  } catch (error) {
    if (error instanceof RejectedValueError) refuse(`in set_${propertyName}: ${error.message}`)
    throw error
  }
}

/** Returns the result of `convert`, or undefined if `convert` refuses its input with an `ApiError`. */
export function undefinedOnApiError<Value>(convert: () => Value): Value | undefined {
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

export const numberOr = (value: unknown, otherwise = 0): number => (isNumber(value) ? value : otherwise)
export const clamp = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value))
