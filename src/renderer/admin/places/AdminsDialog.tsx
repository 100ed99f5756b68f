import type { PersonRef } from '../../../shared/cloud/orgs/records.ts'
import { mergeListChanges } from '../../../shared/form-changes.ts'
import { t } from '../../../shared/i18n/index.ts'
import { type ActionResult, PickDialog, type PickItem } from '../dialogs.tsx'

interface AdminsDialogProps {
  title: string
  /** The people who can be selected as admins. */
  people: readonly PickItem[]
  admins: readonly PersonRef[]
  /** Minimum number of admins that must be selected. */
  min?: number
  /**
   * Saves the selection. Pass the current list of admins to `change`, which applies the user's changes to it. Other
   * admins may have changed the list since the dialog opened.
   */
  onSave: (change: (now: readonly PersonRef[]) => string[]) => ActionResult
  onClose: () => void
}

/** A dialog that selects the admins of a workspace or billing group. */
export function AdminsDialog({ title, people, admins, min, onSave, onClose }: AdminsDialogProps) {
  /** Returns the ids of the admins who still belong to the organisation. */
  const listed = (refs: readonly PersonRef[]) =>
    refs.map(({ id }) => id).filter((id) => people.some((person) => person.id === id))
  return (
    <PickDialog
      title={title}
      items={people}
      initial={listed(admins)}
      confirm={t('Save')}
      min={min}
      onSave={(chosen, before) => onSave((now) => mergeListChanges(listed(now), before, chosen))}
      onClose={onClose}
    />
  )
}
