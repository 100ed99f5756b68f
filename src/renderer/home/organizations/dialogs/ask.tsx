import { type ReactNode, useState } from 'react'
import { Button, Dialog, useT } from '../../../design/index.ts'

export interface AskProps {
  title: string
  size?: 'small' | 'medium' | 'large'
  confirm: string
  ok?: boolean
  destructive?: boolean
  /** The dialog stays open, with what was typed, where this answers false. */
  onConfirm: () => Promise<boolean> | boolean
  onClose: () => void
  /** Before the other buttons. */
  more?: ReactNode
  children?: ReactNode
}

/** A dialog that sends something. It closes when that is done. */
export function Ask(props: AskProps) {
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
