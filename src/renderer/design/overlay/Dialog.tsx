import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { IconButton } from '../basic/Button.tsx'
import { cx } from '../cx.ts'
import './Dialog.css'
import {
  blurFieldIn,
  createFocusRestorer,
  ReturnFocusProvider,
  SUBMIT_BUTTON,
  useFocusScope,
} from './focus.tsx'
import { startHeaderDrag } from './header-drag.ts'
import { Portal } from './portal.tsx'

export interface DialogProps {
  title: string
  size?: 'small' | 'medium' | 'large'
  open: boolean
  /** Called when the user closes the dialog. Leave it out if only the dialog's own buttons may close it. */
  onClose?: () => void
  children?: ReactNode
  /** The action buttons. Enter clicks the one marked `data-autofocus`, or else the primary one. */
  footer?: ReactNode
  initialFocus?: RefObject<HTMLElement | null>
  closeOnScrim?: boolean
  /** Renders the dialog as an ordinary part of the page instead of in front of it. */
  static?: boolean
  draggable?: boolean
  header?: 'default' | 'small'
  /** Adds a Back button, which returns to the dialog's previous step. */
  onBack?: () => void
  /** Shown next to the title. */
  extra?: ReactNode
  className?: string
}

export function Dialog(props: DialogProps) {
  if (!props.open) return null
  if (props.static) return <DialogPanel {...props} />
  return (
    <Portal>
      <DialogWithScrim {...props} />
    </Portal>
  )
}

function DialogWithScrim(props: DialogProps) {
  const { closeOnScrim = true, onClose } = props
  return (
    <div
      className="ds-scrim"
      onPointerDown={(event) => {
        if (!closeOnScrim || event.target !== event.currentTarget) return
        blurFieldIn(event.currentTarget)
        onClose?.()
      }}
    >
      <DialogPanel {...props} />
    </div>
  )
}

/** Elements that handle Enter themselves. A radio button that is already checked isn't one of them. */
const HANDLES_ENTER = [
  'textarea, button:not([role="radio"][aria-checked="true"]), a, [role="menu"], [role="listbox"], [contenteditable="true"]',
  // In these fields, Enter only ends the search or the renaming.
  'input[type="search"], [data-ds="InlineEdit"], [data-rename]',
].join()

/** The button that Enter clicks. Text fields can be marked `data-autofocus` as well, so match only buttons. */
const MAIN_ACTION =
  'button[data-autofocus]:not(:disabled), [data-ds="Button"]:is([data-variant="primary"], [data-variant="destructive"]):not(:disabled)'

/**
 * Lets Enter click the dialog's main action, even from a text field. If the field is in a form that has a submit
 * button, such as "Add", Enter submits this form instead.
 */
function useEnterToConfirm(panel: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = panel.current
    if (!element) return
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      const target = event.target as Element
      // Ignore repeated key events: the user may still be holding the Enter key that opened the dialog.
      if (event.key !== 'Enter' || event.repeat || event.isComposing || target.closest(HANDLES_ENTER)) return
      if (target.closest('form')?.querySelector(SUBMIT_BUTTON)) return
      const main = element.querySelector<HTMLElement>(MAIN_ACTION)
      if (!main) {
        // The main action is still disabled. The field loses the focus when Enter is pressed, so return it there to let
        // the user continue typing.
        if (target instanceof HTMLInputElement) setTimeout(createFocusRestorer(target))
        return
      }
      event.preventDefault()
      // Click only after the field has handled the key, too, and has applied its text.
      setTimeout(() => main.click())
    }
    element.addEventListener('keydown', onKeyDown)
    return () => element.removeEventListener('keydown', onKeyDown)
  }, [panel])
}

function DialogPanel({
  title,
  size = 'small',
  onClose,
  children,
  footer,
  header = 'default',
  ...props
}: DialogProps) {
  const t = useT()
  const panel = useRef<HTMLDivElement>(null)
  const titleId = useId()
  const [offset, setOffset] = useState({ x: 0, y: 0 })
  useFocusScope(panel, { trap: true, initialFocus: props.initialFocus, enabled: !props.static })

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // React also calls this for keys pressed in menus and pickers that the dialog has opened, although they are
    // elsewhere in the page. Ignore those keys.
    if (event.key !== 'Escape' || !event.currentTarget.contains(event.target as Node)) return
    event.stopPropagation()
    onClose?.()
  }
  useEnterToConfirm(panel)
  return (
    <div
      ref={panel}
      data-ds="Dialog"
      data-size={size}
      data-static={props.static ? '' : undefined}
      role="dialog"
      aria-modal={!props.static}
      aria-labelledby={titleId}
      tabIndex={-1}
      className={cx('ds-dialog', props.className)}
      style={{ translate: offset.x || offset.y ? `${offset.x}px ${offset.y}px` : undefined }}
      onKeyDown={onKeyDown}
    >
      <header
        className="ds-dialog-header"
        data-size={header}
        onPointerDown={(event) => {
          const box = panel.current?.getBoundingClientRect()
          if (!props.draggable || props.static || !box) return
          const rest = { x: box.left - offset.x, y: box.top - offset.y }
          startHeaderDrag(event, panel.current, (x, y) => setOffset({ x: x - rest.x, y: y - rest.y }))
        }}
      >
        {props.onBack && <IconButton icon="24.arrow.left" label={t('Back')} onClick={props.onBack} />}
        <h2 id={titleId}>{title}</h2>
        {props.extra}
        {onClose && (
          <IconButton icon="24.close.small" label={t(STRINGS.close)} tooltip={false} onClick={onClose} />
        )}
      </header>
      <ReturnFocusProvider value={() => panel.current?.focus({ preventScroll: true })}>
        {children !== undefined && <div className="ds-dialog-body">{children}</div>}
        {footer && <footer className="ds-dialog-footer">{footer}</footer>}
      </ReturnFocusProvider>
    </div>
  )
}
