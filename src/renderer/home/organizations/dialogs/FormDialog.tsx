import { type ReactNode, useState } from 'react'
import { Button, Dialog, useT } from '../../../design/index.ts'

export interface FormDialogProps {
  title: string
  size?: 'small' | 'medium' | 'large'
  confirm: string
  ok?: boolean
  destructive?: boolean
  /** Returns whether the action has succeeded. If it returns false, the dialog stays open with the user's input. */
  onConfirm: () => Promise<boolean> | boolean
  onClose: () => void
  /** Additional buttons, shown before "Cancel". */
  more?: ReactNode
  children?: ReactNode
}

/** A dialog with a form. It closes when the confirmed action has succeeded. */
export function FormDialog(props: FormDialogProps) {
  const { title, size, confirm, ok = true, destructive, onConfirm, onClose, more, children } = props
  const t = useT()
  const [isBusy, setBusy] = useState(false)
  const send = async () => {
    if (!ok || isBusy) return
    setBusy(true)
    const done = await onConfirm()
    setBusy(false)
    if (done) onClose()
  }
  return (
    <Dialog
      open
      title={title}
      size={size}
      onClose={onClose}
      footer={
        <>
          {more}
          <Button size="large" onClick={onClose}>
            {t('Cancel')}
          </Button>
          <Button
            size="large"
            variant={destructive ? 'destructive' : 'primary'}
            disabled={!ok}
            loading={isBusy}
            onClick={() => void send()}
          >
            {confirm}
          </Button>
        </>
      }
    >
      <div className="org-form">{children}</div>
    </Dialog>
  )
}
