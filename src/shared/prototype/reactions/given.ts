import type { GuidText, NodeChange, VariableResolvedDataType } from '../../schema/index.ts'

/**
 * Reading what agents and plugins give. Readers take a path and a list of problems: they note what is wrong in a
 * sentence that begins with the path, and go on, so that a caller hears of everything at once. What they return is
 * written only when the list stayed empty.
 */

export type Given = Record<string, unknown>

export const isGiven = (value: unknown): value is Given =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/** Tools send null for what they leave out. */
export const isThere = (value: unknown): boolean => value !== undefined && value !== null
export const json = (value: unknown): string => JSON.stringify(value) ?? 'nothing'
export const upper = (value: unknown): string => String(value ?? '').toUpperCase()

export function strict(
  given: Given,
  keys: readonly string[],
  what: string,
  path: string,
  errors: string[],
): void {
  for (const key of Object.keys(given))
    if (!keys.includes(key)) errors.push(`${path}.${key}: ${what} has no such key (takes ${keys.join(', ')})`)
}

/** The value where it is true or false; anything else but nothing is a problem. */
export function flag(value: unknown, path: string, errors: string[]): boolean | undefined {
  if (!isThere(value)) return undefined
  if (typeof value === 'boolean') return value
  errors.push(`${path}: true or false`)
}

export function vector(value: unknown, path: string, errors: string[]): { x: number; y: number } | undefined {
  if (!isThere(value)) return undefined
  if (isGiven(value) && Number.isFinite(value.x) && Number.isFinite(value.y))
    return { x: value.x as number, y: value.y as number }
  errors.push(`${path}: {x, y} numbers`)
}

/** Layers' ids come from links too, with a dash. */
export const normalizeId = (value: unknown): string => String(value ?? '').replace(/^(\d+)-(\d+)$/, '$1:$2')

/** Files keep short numbers with few digits: 0.8 comes back as 0.800000012. */
export const round = (value: number): number => Math.round(value * 10_000) / 10_000

// ---------------------------------------------------------------- the open document

export interface FoundLayer {
  id: GuidText
  name: string
  /** Groups read as "GROUP". */
  type: string
  isStateGroup: boolean
  parentType: string | null
  parentIsStateGroup: boolean
  pageId: GuidText | null
}

/** What the readers ask the open document. */
export interface Lookup {
  node(id: string): FoundLayer | null
  /** By id, by a library's key or by name. */
  collection(ref: string): { id: string; name: string; modes: { modeId: GuidText; name: string }[] } | null
  variable(ref: string): { id: string; name: string; resolvedType: VariableResolvedDataType } | null
  newId(): GuidText
  /** Reads a value that already is in the document's form; undefined after a problem. */
  record(type: string, value: unknown, path: string, errors: string[]): unknown
}

/** Settings that belong to the screen an action opens; written after the interactions. */
export interface OverlayWrite {
  frame: GuidText
  fields: Partial<NodeChange>
}

export interface Context {
  lookup: Lookup
  source: FoundLayer
  overlays: OverlayWrite[]
}

/** Variables and collections of libraries are known by their key. */
export const refOf = (id: string): { guid: GuidText } | { assetRef: { key: string } } =>
  /^\d+:\d+$/.test(id) ? { guid: id } : { assetRef: { key: id } }

export const refText = (ref: { guid?: GuidText; assetRef?: { key?: string } } | undefined): string | null =>
  ref?.guid ?? ref?.assetRef?.key ?? null
