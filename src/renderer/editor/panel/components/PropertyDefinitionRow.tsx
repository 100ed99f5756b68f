/*
 * Draws one property row and reports clicks, keys, hovering and presses to its parent through
 * callbacks. The parent decides what is edited, renamed or dragged, and this row only reflects it
 * in data attributes and in whether the name is a button or a text field. The main button is also
 * the anchor for the settings popover, whichever control opens it.
 */
import { type MouseEvent, type PointerEvent, useRef } from 'react'
import { Icon, IconButton, ToggleIconButton, useT } from '../../../design/index.ts'
import type { PropertyDef } from '../../components/instance-model.ts'
import { PROPERTY_ICON, PROPERTY_TYPE_LABEL } from '../../components/labels.ts'
import { RenameInput } from './RenameInput.tsx'

interface Props {
  def: PropertyDef
  /**
   * An empty text also hides the separator dot in front of it.
   */
  summary: string
  /** Whether no layer is bound to the property. */
  unused: boolean
  /** Whether this is the only variant property of a component set. It can't be deleted. */
  isLast: boolean
  editing: boolean
  renaming: boolean
  dragged: boolean
  /**
   * Side of this row on which a dragged property would land; undefined when the drop is not at
   * this row.
   */
  drop?: 'before' | 'after'
  onPress: (event: PointerEvent<HTMLElement>) => void
  onHover: (over: boolean) => void
  onEdit: (anchor: Element) => void
  onRename: () => void
  /**
   * Gets null or a name. The caller has to filter out null, empty and unchanged names.
   */
  onRenamed: (name: string | null) => void
  onDelete: () => void
  onMenu: (event: MouseEvent) => void
}

/** Row for one property of a component. A click opens the property's settings, and a double click renames it. */
export function PropertyDefinitionRow(props: Props) {
  const { def, summary, unused, isLast, editing, renaming } = props
  const t = useT()
  const button = useRef<HTMLButtonElement>(null)
  // The icon and label are looked up by type, so a definition without one falls back to text, as
  // in the property editor.
  const { type = 'TEXT', name = '' } = def
  // While the row is being renamed the main button isn't rendered and the ref is null, so the
  // warning and settings buttons do nothing then.
  const edit = () => button.current && props.onEdit(button.current)
  const icon = (
    <Icon name={PROPERTY_ICON[type]} label={t('{type} property', { type: t(PROPERTY_TYPE_LABEL[type]) })} />
  )
  return (
    <div
      className="definition-row"
      data-definition={def.id}
      data-property={name}
      data-dragging={props.dragged ? '' : undefined}
      data-drop={props.drop}
      data-editing={editing ? '' : undefined}
      onPointerDown={props.onPress}
      onPointerEnter={() => props.onHover(true)}
      onPointerLeave={() => props.onHover(false)}
      onContextMenu={props.onMenu}
    >
      <span className="panel-grip" aria-hidden />
      {renaming ? (
        <span className="definition-main">
          {icon}
          <RenameInput value={name} onDone={props.onRenamed} />
        </span>
      ) : (
        <button
          ref={button}
          type="button"
          className="definition-main"
          onClick={(event) => event.detail < 2 && edit()}
          onDoubleClick={props.onRename}
          onKeyDown={(event) => {
            // Other keys pass through, so Enter and Space still activate the button. Such a click
            // has a `detail` of 0 and opens the settings, while the second click of a double click
            // has 2 and is skipped, which keeps it from toggling the editor again.
            if (event.key !== 'Delete' && event.key !== 'Backspace') return
            event.preventDefault()
            // Keeps handlers further up the tree from acting on the same key press.
            event.stopPropagation()
            // `isLast` hides the delete button but isn't tested here, so the parent must refuse to
            // delete a locked property.
            props.onDelete()
          }}
        >
          {icon}
          <span className="definition-name">{name}</span>
          {summary && (
            <span className="definition-summary">
              <span aria-hidden>・</span>
              {summary}
            </span>
          )}
        </button>
      )}
      <span className="definition-actions" data-row-actions="">
        {unused && (
          <IconButton
            icon="24.warning"
            className="definition-unused"
            label={t('Not used within component')}
            onClick={edit}
          />
        )}
        <ToggleIconButton
          icon="24.adjust.small"
          label={t('Edit property')}
          pressed={editing}
          onClick={edit}
        />
        {!isLast && (
          <IconButton icon="24.minus.small" label={t('Delete property')} onClick={props.onDelete} />
        )}
      </span>
    </div>
  )
}
