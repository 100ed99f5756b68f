import { type ReactNode, useEffect, useRef } from 'react'
import { Banner, Button, Dialog, useT } from '../design/index.ts'
import './brands.css'

interface FormFrameProps {
  title: string
  /** Whether the form is part of a card in a chat. The form then has no title, because the card already has one. */
  inCard: boolean
  busy: boolean
  problem: string | null
  onSave: () => void
  /** Called by the "Cancel" button. It discards what the user has typed. */
  onCancel: () => void
  /** Called when the dialog is closed in another way. The form keeps what the user has typed. */
  onClose: () => void
  children: ReactNode
}

/** The frame around the fields of a brand or product: a dialog or, in a card, only the buttons. */
export function FormFrame({
  title,
  inCard,
  busy,
  problem,
  onSave,
  onCancel,
  onClose,
  children,
}: FormFrameProps) {
  const t = useT()
  const alert = useRef<HTMLDivElement>(null)
  // in a long form the message at the top may be out of sight, so scroll to it
  useEffect(() => {
    if (problem) alert.current?.scrollIntoView({ block: 'nearest' })
  }, [problem])
  const body = (
    <div className="brands-form-body">
      {problem && (
        <Banner ref={alert} tone="danger" role="alert">
          {problem}
        </Banner>
      )}
      {children}
    </div>
  )
  const buttons = (
    <>
      <Button onClick={onCancel}>{t('Cancel')}</Button>
      <Button variant="primary" loading={busy} onClick={onSave}>
        {t('Save')}
      </Button>
    </>
  )
  if (inCard)
    return (
      // keep key presses in the form, because they would trigger shortcuts of the canvas
      <div className="brands-in-card" onKeyDown={(event) => event.stopPropagation()}>
        {body}
        <footer>{buttons}</footer>
      </div>
    )
  return (
    <Dialog
      open
      size="large"
      className="brands-form"
      title={title}
      closeOnScrim={false}
      onClose={onClose}
      footer={buttons}
    >
      {body}
    </Dialog>
  )
}
