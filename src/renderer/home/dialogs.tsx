/*
 * Provides small modal dialogs that ask for a name or a confirmation and leave the action to their
 * callers. They are rendered open and never close themselves: cancelling calls onClose, while
 * confirming calls only the action's callback, so the parent must remove the dialog in both cases.
 */
import { useState } from 'react'
import { Button, Dialog, TextInput, useT } from '../design/index.ts'

interface NameDialogProps {
  title: string
  label: string
  action: string
  initial?: string
  maxLength?: number
  onName: (name: string) => void
  onClose: () => void
}

/** Asks for a name. The confirming button is disabled until the user has entered a new one. */
export function NameDialog({
  title,
  label,
  action,
  initial = '',
  maxLength,
  onName,
  onClose,
}: NameDialogProps) {
  const t = useT()
  const [text, setText] = useState(initial)
  // An empty name means there is nothing to confirm. With the initial name 'Logo', the text ' Logo
  // ' gives no name, while 'Logo 2 ' gives 'Logo 2'.
  const name = text.trim() === initial ? '' : text.trim()
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!name} onClick={() => name && onName(name)}>
            {action}
          </Button>
        </>
      }
    >
      <TextInput
        size="large"
        autoFocus
        label={label}
        placeholder={label}
        value={text}
        maxLength={maxLength}
        onChange={setText}
        onExit={(reason) => reason === 'escape' && onClose()}
      />
    </Dialog>
  )
}

export function NewFolderDialog({
  onCreate,
  onClose,
}: {
  /**
   * Receives the trimmed name, which is never empty.
   */
  onCreate: (name: string) => void
  onClose: () => void
}) {
  const t = useT()
  return (
    <NameDialog
      title={t('New folder')}
      label={t('Folder name')}
      action={t('Create folder')}
      onName={onCreate}
      onClose={onClose}
    />
  )
}

interface ConfirmDialogProps {
  title: string
  body: string
  action: string
  /**
   * Called on each click of the destructive button, without onClose.
   */
  onConfirm: () => void
  onClose: () => void
}

export function ConfirmDialog({ title, body, action, onConfirm, onClose }: ConfirmDialogProps) {
  const t = useT()
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="destructive" onClick={onConfirm}>
            {action}
          </Button>
        </>
      }
    >
      <p>{body}</p>
    </Dialog>
  )
}
