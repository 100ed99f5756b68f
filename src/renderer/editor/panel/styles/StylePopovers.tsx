/*
 * Provides the popovers for creating and editing a style. The create form keeps the name and
 * description in local state until it is confirmed, then creates the style, adds the description
 * and reports the new id. The edit form holds no draft of its own: each committed field is written
 * to the style at once, and the fields for the values come from `StyleValueFields`. Both close
 * through `onClose`, which the owner must use to stop rendering them.
 */
import { type KeyboardEvent, useState } from 'react'
import { STYLE_KIND_SINGULAR, type StyleKind, type StyleSlot } from '../../../../shared/styles/styles.ts'
import { Button, Popover, type PopoverProps, TextArea, TextInput, useT } from '../../../design/index.ts'
import { useEditor, useNodes } from '../../controller/hooks.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { createStyle, renameStyle, updateStyle } from '../../variables/styles.ts'
import { StyleIcon } from '../variables/asset-icons.tsx'
import { useLocalAssets } from '../variables/pills.tsx'
import { StyleValueFields } from './StyleValueFields.tsx'
import './styles.css'

type PopoverPlacement = Pick<PopoverProps, 'anchor' | 'placement'> & { onClose: () => void }

export interface CreateStyleProps extends PopoverPlacement {
  kind: StyleKind
  /** Id of the layer whose appearance is copied to the new style. */
  from: string | null
  /**
   * Decides whether the preview takes the stroke or the fill paints of the source layer, and is
   * passed on to `createStyle`.
   */
  slot: StyleSlot
  applyTo: readonly string[]
  /**
   * Called with the new id before the popover closes, and not called if no style was created.
   */
  onCreated?: (id: string) => void
}

const FINAL = { final: true }
const DESCRIPTION_UNDO_LABEL = 'Edit style description'

export function CreateStylePopover(props: CreateStyleProps) {
  const { kind, from, slot, applyTo, anchor, placement = 'left-of-panel', onClose, onCreated } = props
  const t = useT()
  const ed = useEditor()
  const [name, setName] = useState('')
  const [description, setDescription] = useState('')
  // The hook has to run on every render, so a missing source becomes an empty list. `source` is
  // undefined then, and the preview gets an empty node.
  const [source] = useNodes(from ? [from] : [])
  const look = source && {
    fillPaints: slot === 'stroke' ? source.strokePaints : source.fillPaints,
    fontName: source.fontName,
  }
  // The description needs a second call, because `createStyle` doesn't take one. A description of
  // spaces alone counts as none.
  const create = () => {
    const id = createStyle(ed, kind, name, from, slot, applyTo)
    if (id) {
      if (description.trim())
        updateStyle(ed, id, { description: description.trim() }, DESCRIPTION_UNDO_LABEL, FINAL)
      onCreated?.(id)
    }
    // Closes the popover even if no style was created.
    onClose()
  }
  // Lets Enter confirm the form. The handler is attached for the capture phase, so it runs before
  // the key handlers of the fields. The name is up to date by then, because `onInput` stores it
  // with each change.
  const onKeyDown = (event: KeyboardEvent) => {
    // While text is being composed with an input method, Enter accepts the composition and must
    // not create the style.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    const { tagName } = event.target as Element
    // Enter starts a new line in the description, and a focused button turns it into a click by
    // itself.
    if (tagName === 'TEXTAREA' || tagName === 'BUTTON') return
    event.preventDefault()
    event.stopPropagation()
    create()
  }
  return (
    <Popover
      anchor={anchor}
      placement={placement}
      onClose={onClose}
      width={240}
      title={t(`Create new ${STYLE_KIND_SINGULAR[kind].toLowerCase()}`)}
    >
      <div className="style-form" data-create-style={kind} onKeyDownCapture={onKeyDown}>
        <div className="style-preview">
          <StyleIcon style={{ kind, node: look ?? {} }} />
        </div>
        <TextInput
          label={t('Name')}
          placeholder={t('Name')}
          data-autofocus=""
          autoFocus
          value={name}
          onInput={(event) => setName((event.target as HTMLInputElement).value)}
          onCommit={setName}
        />
        <TextArea
          label={t('Description')}
          placeholder={t('Description')}
          minRows={2}
          value={description}
          onCommit={setDescription}
        />
        <Button variant="primary" onClick={create}>
          {t('Create style')}
        </Button>
      </div>
    </Popover>
  )
}

/**
 * Edits an existing style. For a style from a library, the form is still shown but `inert`, which
 * blocks clicks and focus, and a note names the library.
 */
export function EditStylePopover({
  id,
  anchor,
  placement = 'left-of-panel',
  onClose,
}: PopoverPlacement & { id: string }) {
  const t = useT()
  const ed = useEditor()
  const style = useLocalAssets().style(id)
  const { names } = useLibraries()
  // The style can disappear while the popover is open, for instance when it is deleted.
  if (!style) return null
  // a style from a library can only be edited in the library
  const library = style.node.sourceLibraryKey
  return (
    <Popover
      anchor={anchor}
      placement={placement}
      onClose={onClose}
      width={240}
      title={t(`Edit ${STYLE_KIND_SINGULAR[style.kind].toLowerCase()}`)}
    >
      {library && (
        <p className="style-origin">
          {t('This style is edited in its library, {library}', {
            library: names.get(library) ?? t('Library'),
          })}
        </p>
      )}
      <div inert={!!library}>
        <div className="style-form" data-edit-style={style.name}>
          <TextInput
            label={t('Name')}
            autoFocus
            value={style.name}
            onCommit={(name) => renameStyle(ed, id, name)}
          />
          <TextArea
            label={t('Description')}
            placeholder={t('Description')}
            minRows={2}
            value={style.description}
            onCommit={(description) => updateStyle(ed, id, { description }, DESCRIPTION_UNDO_LABEL, FINAL)}
          />
        </div>
        <h3 className="style-heading">{t('Properties')}</h3>
        <StyleValueFields style={style} />
      </div>
    </Popover>
  )
}
