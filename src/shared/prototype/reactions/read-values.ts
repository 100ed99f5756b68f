import type { GuidText, NodeChange, VariableResolvedDataType } from '../../schema/index.ts'

/**
 * Functions that read values from agents and plugins. They add each problem to a list, as a sentence that begins with
 * the path of the value. After a problem they continue, so that the caller learns of all problems at once. The results
 * may only be written if the list stays empty.
 */

export type InputRecord = Record<string, unknown>

export const isInputRecord = (value: unknown): value is InputRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/** Whether a value was given. Agents' tools send null for fields that they leave out. */
export const isProvided = (value: unknown): boolean => value !== undefined && value !== null
export const toJsonText = (value: unknown): string => JSON.stringify(value) ?? 'nothing'
export const toUpperCaseText = (value: unknown): string => String(value ?? '').toUpperCase()

export function reportUnknownKeys(
  input: InputRecord,
  allowedKeys: readonly string[],
  description: string,
  path: string,
  errors: string[],
): void {
  for (const key of Object.keys(input))
    if (!allowedKeys.includes(key))
      errors.push(`${path}.${key}: ${description} has no such key (takes ${allowedKeys.join(', ')})`)
}

/** Returns a boolean, or undefined if no value was given. Any other value is reported as a problem. */
export function parseOptionalBoolean(value: unknown, path: string, errors: string[]): boolean | undefined {
  if (!isProvided(value)) return undefined
  if (typeof value === 'boolean') return value
  errors.push(`${path}: true or false`)
}

export function parseOptionalVector(
  value: unknown,
  path: string,
  errors: string[],
): { x: number; y: number } | undefined {
  if (!isProvided(value)) return undefined
  if (isInputRecord(value) && Number.isFinite(value.x) && Number.isFinite(value.y))
    return { x: value.x as number, y: value.y as number }
  errors.push(`${path}: {x, y} numbers`)
}

/** Converts a layer id as used in links, "1-23", to the usual form "1:23". Other ids stay unchanged. */
export const normalizeLayerId = (value: unknown): string =>
  String(value ?? '').replace(/^(\d+)-(\d+)$/, '$1:$2')

/** Rounds to four decimals. Documents store 32-bit numbers, so a stored 0.8 is read as 0.800000012. */
export const roundToFourDecimals = (value: number): number => Math.round(value * 10_000) / 10_000

// ---------------------------------------------------------------- the open document

export interface FoundLayer {
  id: GuidText
  name: string
  /** The layer's type, or "GROUP" for a group, which documents store as a frame. */
  type: string
  isStateGroup: boolean
  parentType: string | null
  parentIsStateGroup: boolean
  pageId: GuidText | null
}

/** Finds layers and variables in the open document. */
export interface DocumentLookup {
  node(id: string): FoundLayer | null
  /** Finds a collection by its id, its key in a library, or its name. */
  collection(ref: string): { id: string; name: string; modes: { modeId: GuidText; name: string }[] } | null
  /** Finds a variable by its id, its key in a library, or its name. */
  variable(ref: string): { id: string; name: string; resolvedType: VariableResolvedDataType } | null
  newId(): GuidText
  /** Checks a value that is already in the document's format. Returns undefined if it isn't valid. */
  record(type: string, value: unknown, path: string, errors: string[]): unknown
}

/** Settings of an overlay. They are stored on the frame that the action opens, and written after the interactions. */
export interface OverlaySettingsWrite {
  frame: GuidText
  fields: Partial<NodeChange>
}

export interface ConversionContext {
  lookup: DocumentLookup
  source: FoundLayer
  overlays: OverlaySettingsWrite[]
}

/**
 * Returns a reference to a variable or collection. Those from libraries are referenced by their key instead of a
 * document id.
 */
export const variableReference = (id: string): { guid: GuidText } | { assetRef: { key: string } } =>
  /^\d+:\d+$/.test(id) ? { guid: id } : { assetRef: { key: id } }

export const variableReferenceText = (
  ref: { guid?: GuidText; assetRef?: { key?: string } } | undefined,
): string | null => ref?.guid ?? ref?.assetRef?.key ?? null
