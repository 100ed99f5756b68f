import type { PersonRef } from '../../../shared/cloud/orgs/records.ts'
import { changedList } from '../../../shared/form-changes.ts'
import { t } from '../../../shared/i18n/index.ts'
import { type Answer, PickDialog, type PickItem } from '../dialogs.tsx'

interface AdminsDialogProps {
  title: string
  /** Who can be chosen. */
  people: readonly PickItem[]
  admins: readonly PersonRef[]
  /** The fewest that may be saved. */
  min?: number
  /** `change` makes the list to save of the one that is there by then. */
  onSave: (change: (now: readonly PersonRef[]) => string[]) => Answer
  onClose: () => void
}

/** Who manages a workspace or a billing group. */
export function AdminsDialog({ title, people, admins, min, onSave, onClose }: AdminsDialogProps) {
  /** Whoever left the organisation manages nothing there. */
  const listed = (refs: readonly PersonRef[]) =>
    refs.map(({ id }) => id).filter((id) => people.some((person) => person.id === id))
  return (
    <PickDialog
      title={title}
      items={people}
      initial={listed(admins)}
      confirm={t('Save')}
      min={min}
      onSave={(chosen, before) => onSave((now) => changedList(listed(now), before, chosen))}
      onClose={onClose}
    />
  )
}
