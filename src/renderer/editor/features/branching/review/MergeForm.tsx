/*
 * Collects the name and description for a merge and passes them on trimmed. The description is a
 * draft tied to the branch, while the name is plain component state.
 */
import { useState } from 'react'
import { tx } from '../../../../../shared/i18n/index.ts'
import type { BranchRecord } from '../../../../../shared/store/index.ts'
import { Button, TextArea, TextInput, useT } from '../../../../design/index.ts'
import { useDraft } from '../../../../form-drafts.ts'

interface MergeStepProps {
  record: BranchRecord
  /** Resolves to true once the branch is merged. */
  onMerge: (name: string, description: string) => Promise<boolean>
}

export function MergeForm({ record, onMerge }: MergeStepProps) {
  const t = useT()
  // The record's name is only the initial value. If the record changes while the form is mounted,
  // the field keeps its text.
  const [name, setName] = useState(record.name)
  const [description, setDescription, forget] = useDraft(`merge:${record.branchFileKey}`, '')
  const [busy, setBusy] = useState(false)
  // The draft is forgotten only if the merge reports true. After false or a rejection the
  // description remains for another attempt, and the button is enabled again.
  const merge = async () => {
    setBusy(true)
    const isMerged = await onMerge(name.trim(), description.trim()).finally(() => setBusy(false))
    if (isMerged) forget()
  }
  return (
    <div className="branch-step">
      <h3>{t('Merge branch')}</h3>
      <p>{t('The name and description go into the main file’s version history.')}</p>
      <TextInput variant="outlined" label={t('Name')} value={name} onChange={setName} />
      <TextArea
        label={t('Description')}
        placeholder={t('Description')}
        value={description}
        onChange={setDescription}
      />
      <Button variant="primary" loading={busy} onClick={() => void merge()}>
        {tx('branch', 'Merge')}
      </Button>
    </div>
  )
}
