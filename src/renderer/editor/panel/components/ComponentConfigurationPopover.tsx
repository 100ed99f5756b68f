/*
 * Lets the user edit a component's description and documentation link in a popover. The link is a
 * draft in state that is compared with `saved` and stored on blur or on close, while the
 * description is stored whenever `RichTextField` commits it. Closing first calls the function in
 * `flush`, if there is one, then saves the link, and only then tells the parent.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { timing } from '../../../../shared/design/tokens.ts'
import { Popover, showToast, useT } from '../../../design/index.ts'
import { documentationLink, setDescription, setDocumentationLink } from '../../components/description.ts'
import { useEditor } from '../../controller/hooks.ts'
import { RichTextField } from './RichTextField.tsx'

interface Props {
  /** The main component or component set to describe. */
  owner: NodeRecord
  anchor: Element
  onClose: () => void
}

/** Popover for a component's description and the link to its documentation. */
export function ComponentConfigurationPopover({ owner, anchor, onClose }: Props) {
  const t = useT()
  const ed = useEditor()
  // Measured once when the popover is first rendered, so it keeps its place even if the anchor
  // moves later.
  const [place] = useState(() => anchor.getBoundingClientRect())
  const flush = useRef<(() => void) | null>(null)
  // A ref changes at once, without a new render. A close right after a blur therefore sees the
  // stored link and doesn't write it again.
  const saved = useRef(documentationLink(owner))
  // After Escape, `link` still holds the discarded text until the next render. This flag keeps a
  // save in between from storing it.
  const cancelled = useRef(false)
  const [link, setLink] = useState(saved.current)

  const saveLink = () => {
    const text = link.trim()
    if (cancelled.current || text === saved.current) {
      cancelled.current = false
      return
    }
    if (setDocumentationLink(ed, owner.guid, text)) saved.current = text
    else {
      // The rejected text stays in the field, and `saved` keeps the last link that was accepted.
      const message = t('That is not an address of the web or of mail')
      showToast({ kind: 'error', message, duration: timing.toastLong })
    }
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // With nothing to undo, Escape is passed on to outer handlers. After typing, the first Escape
    // only restores the saved link and the second one gets through.
    if (event.key === 'Escape' && link === saved.current) return
    event.stopPropagation()
    // While an input method is composing, Enter and Escape belong to it and must not save or undo.
    if (event.nativeEvent.isComposing) return
    // Leaving the field triggers `onBlur`, which does the saving.
    if (event.key === 'Enter') event.currentTarget.blur()
    else if (event.key === 'Escape') {
      cancelled.current = true
      setLink(saved.current)
    }
  }
  const close = () => {
    flush.current?.()
    saveLink()
    onClose()
  }
  return (
    <Popover
      anchor={place}
      ignore={anchor}
      placement="left-of-panel"
      width={320}
      title={t('Component configuration')}
      onClose={close}
    >
      <div className="component-configuration">
        <span className="form-label">{t('Description')}</span>
        <RichTextField
          label={t('Description')}
          value={owner.description ?? ''}
          placeholder={t('How to use this component')}
          flushRef={flush}
          onCommit={(markdown) => setDescription(ed, owner.guid, markdown)}
        />
        <span className="form-label">{t('Link')}</span>
        <span className="ds-field" data-variant="filled">
          <input
            className="ds-field-input"
            aria-label={t('Link to documentation')}
            placeholder={t('Link to documentation')}
            spellCheck={false}
            data-typed={link === saved.current ? undefined : ''}
            value={link}
            onChange={(event) => {
              // Typing after Escape starts a new draft, which has to be saved again.
              cancelled.current = false
              setLink(event.target.value)
            }}
            onKeyDown={onKeyDown}
            onKeyUp={(event) => event.stopPropagation()}
            onBlur={saveLink}
          />
        </span>
      </div>
    </Popover>
  )
}
