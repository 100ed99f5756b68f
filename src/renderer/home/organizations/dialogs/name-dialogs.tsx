/**
 * Dialogs with a name field: to create organisations and teams, to rename things, and to confirm deleting an
 * organisation.
 */
import { useState } from 'react'
import type { OrgTeam } from '../../../../shared/cloud/orgs/records.ts'
import { Checkbox, Select, TextInput, useT } from '../../../design/index.ts'
import { teamAccessOptions, teamAccessPatch } from '../team-access.ts'
import { FormDialog } from './FormDialog.tsx'

/**
 * Lets a callback answer at once or after a request.
 */
type Done = Promise<boolean> | boolean
/**
 * Applies to the text as typed, so spaces that are trimmed later count towards it.
 */
const MAX_NAME_LENGTH = 100

interface CreateOrgProps {
  onCreate: (input: { name: string; importSharedFiles: boolean }) => Done
  onClose: () => void
}

/**
 * The name is trimmed both for the check and for the result, so a name of only spaces can't be
 * submitted and the callback never gets surrounding spaces.
 */
export function CreateOrgDialog({ onCreate, onClose }: CreateOrgProps) {
  const t = useT()
  const [name, setName] = useState('')
  const [importSharedFiles, setImport] = useState(false)
  const title = t('Create organization')
  return (
    <FormDialog
      title={title}
      confirm={title}
      ok={name.trim() !== ''}
      onConfirm={() => onCreate({ name: name.trim(), importSharedFiles })}
      onClose={onClose}
    >
      <NameField label={t('Organization name')} value={name} onChange={setName} onClose={onClose} />
      <Checkbox label={t('Import shared files')} checked={importSharedFiles} onChange={setImport} />
      <p className="org-note">
        {t(
          'Files you’ve shared move into a team of the new organization, and the people you shared them with join it as guests.',
        )}
      </p>
    </FormDialog>
  )
}

interface NameFieldProps {
  label: string
  value: string
  placeholder?: string
  onChange: (text: string) => void
  onClose: () => void
}

/**
 * The name field that the dialogs here share. It takes the focus on opening, and Escape in it
 * closes the dialog; other reasons for leaving the field are ignored. The label doubles as the
 * placeholder unless one is given.
 */
const NameField = ({ label, value, placeholder = label, onChange, onClose }: NameFieldProps) => (
  <TextInput
    size="large"
    autoFocus
    label={label}
    placeholder={placeholder}
    value={value}
    maxLength={MAX_NAME_LENGTH}
    onChange={onChange}
    onExit={(reason) => reason === 'escape' && onClose()}
  />
)

interface NameDialogProps {
  title: string
  label: string
  confirm: string
  /**
   * Text to start with, such as the current name when renaming. It is read only when the dialog
   * mounts.
   */
  initial?: string
  onDone: (name: string) => Done
  onClose: () => void
}

export function NameDialog({
  title,
  label,
  confirm: confirmLabel,
  initial: initialName = '',
  onDone,
  onClose,
}: NameDialogProps) {
  const [text, setText] = useState(initialName)
  // The trimmed name is used for the comparison and for `onDone`. With the initial name “Design”,
  // typing “Design ” still counts as unchanged and keeps the confirm button disabled, while
  // “Designs” enables it.
  const name = text.trim()
  return (
    <FormDialog
      title={title}
      confirm={confirmLabel}
      ok={name !== '' && name !== initialName}
      onConfirm={() => onDone(name)}
      onClose={onClose}
    >
      <NameField label={label} value={text} onChange={setText} onClose={onClose} />
    </FormDialog>
  )
}

interface CreateTeamProps {
  orgName: string
  /**
   * The select holds a single value for access, but a team stores `orgAccess` and `visibility`.
   * `teamAccessPatch` translates the one into the other when the form is confirmed.
   */
  onCreate: (input: Pick<OrgTeam, 'name' | 'orgAccess' | 'visibility'>) => Done
  onClose: () => void
}

export function CreateTeamDialog({ orgName, onCreate, onClose }: CreateTeamProps) {
  const t = useT()
  const [name, setName] = useState('')
  // Must be a value that `teamAccessOptions` offers and `teamAccessPatch` understands, because it
  // is submitted as is if the user doesn't touch the select.
  const [access, setAccess] = useState('org-editor')
  const title = t('Create team')
  return (
    <FormDialog
      title={title}
      confirm={title}
      ok={name.trim() !== ''}
      onConfirm={() => onCreate({ name: name.trim(), ...teamAccessPatch(access) })}
      onClose={onClose}
    >
      <NameField label={t('Team name')} value={name} onChange={setName} onClose={onClose} />
      <div className="org-field">
        <span>{t('Who has access')}</span>
        <Select
          label={t('Who has access')}
          size="large"
          value={access}
          options={teamAccessOptions(orgName)}
          onChange={setAccess}
        />
      </div>
    </FormDialog>
  )
}

interface DeleteOrgProps {
  name: string
  onDelete: () => Done
  onClose: () => void
}

/**
 * Requires the organization's name to be typed before deletion is possible. Spaces around either
 * name are ignored, but case counts: for “Studio”, typing “ Studio ” enables the button and
 * “studio” doesn't. The typed text serves only this check and isn't passed to `onDelete`.
 */
export function DeleteOrgDialog({ name, onDelete, onClose }: DeleteOrgProps) {
  const t = useT()
  const [text, setText] = useState('')
  return (
    <FormDialog
      title={t('Delete {name}?', { name })}
      confirm={t('Delete organization')}
      destructive
      ok={text.trim() === name.trim()}
      onConfirm={onDelete}
      onClose={onClose}
    >
      <p>
        {t(
          'Everyone in {name} loses access right away, and its teams, folders, libraries, fonts and activity log are deleted for good. Files go back to their owners as drafts, with their links closed. You can’t undo this.',
          { name },
        )}
      </p>
      <NameField
        label={t('Type “{name}” to confirm', { name })}
        placeholder={name}
        value={text}
        onChange={setText}
        onClose={onClose}
      />
    </FormDialog>
  )
}
