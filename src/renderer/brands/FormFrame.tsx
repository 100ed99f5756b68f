import { type ReactNode, useEffect, useRef } from 'react'
import { Banner, Button, Dialog, useT } from '../design/index.ts'
import './brands.css'

interface FormFrameProps {
  title: string
  /** It stands in something that has a title of its own. */
  inCard: boolean
  busy: boolean
  problem: string | null
  onSave: () => void
  /** Nothing that was typed is wanted any more. */
  onCancel: () => void
  onClose: () => void
  children: ReactNode
}

/** What is around a brand's or a product's fields: a dialog, or nothing but the buttons. */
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
  // whoever pressed the last button of a long form doesn't see its beginning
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
      // keys typed here are no shortcuts of the canvas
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
