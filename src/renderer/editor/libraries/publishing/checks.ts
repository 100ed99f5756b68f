/*
 * Finds what keeps a draft's assets from being published and words a component problem for the
 * user. The draft's items are walked once for property errors, then the variable collections are
 * measured against their limits. Both results are keyed by asset key, and an asset without
 * problems has no entry.
 */
import { t } from '../../../../shared/i18n/index.ts'
import { componentInfoOf, type PropertyError, propertyPublishErrors } from '../../components/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createYielder } from '../../session/scheduling.ts'
import { isComponentKind } from '../library-copies.ts'
import { findCollectionLimitErrors, type LimitError, type PublishDraft } from './publish-draft.ts'
import { isChangedItem } from './publish-plan.ts'

export interface ComponentError {
  kind: PropertyError
  property: string
}

/** The problems that prevent assets from being published, by asset key. */
export interface PublishChecks {
  limits: ReadonlyMap<string, LimitError>
  errors: ReadonlyMap<string, ComponentError[]>
}

export async function checkDraft(ed: EditorController, draft: PublishDraft): Promise<PublishChecks> {
  const errors = new Map<string, ComponentError[]>()
  const turn = createYielder()
  for (const item of draft.items) {
    // The engine can be destroyed during the pause at the end of a round, so this is tested for
    // each item. The remaining items are then skipped and the errors found so far are still
    // returned.
    if (!isChangedItem(item) || !isComponentKind(item.kind) || ed.engine.destroyed) continue
    const found = propertyPublishErrors(componentInfoOf(ed, item.guid)?.properties ?? [])
    if (found.length > 0)
      errors.set(
        item.key,
        found.map(({ kind, property }) => ({ kind, property: property.name })),
      )
    await turn()
  }
  return { limits: findCollectionLimitErrors(ed, draft), errors }
}

const ERROR_TEXTS: Partial<Record<PropertyError, string>> = {
  UNUSED_DEF_ERROR: 'Unused property: {name}',
  CONFLICTING_NAMES_WITH_VARIANT_ERROR: 'Property has the name of a variant property: {name}',
}
/**
 * A kind without its own text is reported as conflicting property names.
 */
export const componentErrorText = ({ kind, property: name }: ComponentError): string =>
  t(ERROR_TEXTS[kind] ?? 'Conflicting property names: {name}', { name })
