import type { MergeDirection, MergeResolutions, MergeSide } from '../../shared/merge/index.ts'
import type { BranchTab } from '../../shared/store/index.ts'
import { invalidInputError } from '../workspace/rules.ts'

export type PreviewSide = 'base' | 'merged' | MergeSide

/** Returns a function that checks whether a value is one of `words`. `what` names the value in the error message. */
const checkOneOf =
  <T extends string>(what: string, words: readonly T[]) =>
  (value: unknown): T => {
    if (!words.includes(value as T)) throw invalidInputError(`bad ${what} ${value}`)
    return value as T
  }

export const checkTab = checkOneOf<BranchTab>('tab', ['active', 'archived', 'yours'])
export const checkDirection = checkOneOf<MergeDirection>('direction', ['merge', 'update'])
export const checkSide = checkOneOf<PreviewSide>('side', ['base', 'main', 'branch', 'merged'])

/**
 * Checks the user's choice for each merge conflict, "main" or "branch". Ids of unknown conflicts are allowed, because
 * they have no effect.
 */
export function parseResolutions(value: unknown): MergeResolutions {
  if (value == null) return {}
  if (typeof value !== 'object' || Array.isArray(value))
    throw invalidInputError('Resolutions are a map of conflict ids to sides')
  const entries = Object.entries(value)
  for (const [id, side] of entries)
    if (side !== 'main' && side !== 'branch') throw invalidInputError(`bad side for ${id}`)
  return Object.fromEntries(entries)
}

export const cleanText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
