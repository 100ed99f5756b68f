import { fieldLabel } from '../../../../../shared/dev/changes/fields.ts'
import { deepEqual } from '../../../../../shared/document/schema-values.ts'
import { t, tx } from '../../../../../shared/i18n/index.ts'
import type { ChangeDetail, MergeChunk } from '../../../../../shared/merge/index.ts'
import type { MergePreview } from '../../../../../shared/store/index.ts'

export interface ChangeGroup {
  id: string
  name: string
  chunks: MergeChunk[]
}

const CHANGE_TEXTS = {
  added: '{property} added',
  removed: '{property} removed',
  changed: '{property} changed',
}

export const fieldDisplayName = (field: string): string => tx('paint', fieldLabel(field))

/** Whether a change can be shown as an image. Pages, variables and their collections can't. */
export const hasImage = ({ displayType }: MergeChunk): boolean =>
  !['DOCUMENT', 'CANVAS', 'VARIABLE_SET', 'VARIABLE'].includes(displayType)

/** Describes how a layer changed, with one line per property, such as "Fill changed". */
export function describeLayerChange({ phase, fields }: ChangeDetail): string[] {
  if (phase !== 'updated') return [phase === 'created' ? t('Added') : t('Removed')]
  const lines = new Map<string, string>()
  for (const { field, change } of fields) {
    const property = fieldDisplayName(field)
    if (!lines.has(property)) lines.set(property, t(CHANGE_TEXTS[change], { property }))
  }
  return [...lines.values()]
}

/**
 * Groups changes by page. Changes that aren't on a visible page, such as changes of variables, come last as "Assets".
 */
export function groupChangesByPage(chunks: readonly MergeChunk[]): ChangeGroup[] {
  const pages = new Map<string, ChangeGroup>()
  const assets: ChangeGroup = { id: 'assets', name: t('Assets'), chunks: [] }
  for (const chunk of chunks) {
    const { canvasId, canvasName, canvasIsInternal } = chunk
    if (canvasIsInternal || !canvasId) {
      assets.chunks.push(chunk)
      continue
    }
    const page = pages.get(canvasId) ?? { id: canvasId, name: canvasName || t('Page'), chunks: [] }
    pages.set(canvasId, page)
    page.chunks.push(chunk)
  }
  return [...pages.values(), ...(assets.chunks.length > 0 ? [assets] : [])]
}

export const changedItemName = ({ displayName, displayType }: MergeChunk): string =>
  displayName || displayType

export function changeKindLabel({ phase, libraryUpdate }: MergeChunk): string {
  if (phase) return phase === 'created' ? t('Added') : t('Removed')
  return libraryUpdate ? t('Library update') : t('Edited')
}

/**
 * Whether the user's decisions still apply to a newer preview: neither the branch nor the conflicts have changed. Other
 * changes in the main file don't matter.
 */
export function hasSameConflicts(previous: MergePreview, current: MergePreview): boolean {
  const questions = ({ conflicts }: MergePreview) =>
    conflicts.map(({ id, base, main, branch }) => ({ id, base, main, branch }))
  return (
    previous.branchHeadSeq === current.branchHeadSeq && deepEqual(questions(previous), questions(current))
  )
}
