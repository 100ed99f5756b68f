/*
 * Shows one row per property of the set, with the selected variant's value for each. Values are
 * written to the variant, while a new property name is written to the set and so concerns its
 * other variants too. A value can be typed, or picked from a menu of those in use; "Add new" in
 * the menu empties the text field for typing. Both ways go through the same write step, which
 * ignores empty and unchanged values.
 */
import { useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { variantProperties, variantValues } from '../../../../shared/components/variants.ts'
import { Icon, IconButton, MenuButton, PanelSection, TextInput, useT } from '../../../design/index.ts'
import { setVariantPropertyValue, updateProperty } from '../../components/properties.ts'
import { variantsOf } from '../../components/read-components.ts'
import { useEditor } from '../../controller/hooks.ts'
import { RenameInput } from './RenameInput.tsx'

interface Props {
  variant: NodeRecord
  set: NodeRecord
}

/** Fields for the selected variant's property values, which distinguish it from the other variants of its set. */
export function CurrentVariantSection({ variant, set }: Props) {
  const t = useT()
  const ed = useEditor()
  // Values by property name. A property for which the variant has no value shows an empty field.
  const values = variantValues(variant, set.componentPropDefs)
  return (
    <PanelSection
      title={t('Current variant')}
      actions={
        <IconButton
          icon="24.component.set.up.small"
          label={t('Select component')}
          onClick={() => ed.engine.setSelection([set.guid])}
        />
      }
    >
      <div className="component-rows">
        {variantProperties(set, variantsOf(ed, set)).map((property) => (
          <VariantPropertyRow
            key={`${variant.guid} ${property.name}`}
            variant={variant}
            set={set}
            property={property}
            current={values.get(property.name) ?? ''}
          />
        ))}
      </div>
    </PanelSection>
  )
}

interface RowProps extends Props {
  /**
   * The element type of the list that `variantProperties` returns for the property definitions of
   * a set.
   */
  property: ReturnType<typeof variantProperties<NonNullable<NodeRecord['componentPropDefs']>[number]>>[number]
  current: string
}

/**
 * Id of the menu entry for a new value. It can't clash with the other entries, whose ids are list
 * positions such as "0" and "1".
 */
const ADD = 'add'

function VariantPropertyRow({ variant, set, property, current }: RowProps) {
  const t = useT()
  const ed = useEditor()
  const { name, def, values } = property
  // Rows are keyed by variant and property, so this state and the next start afresh when another
  // variant is selected.
  const [renaming, setRenaming] = useState(false)
  /** Whether the user is adding a new value. The field is then empty instead of showing the current value. */
  const [adding, setAdding] = useState(false)
  // Used to find the menu button from the keyboard handler and to make the menu at least as wide
  // as the field.
  const field = useRef<HTMLDivElement>(null)
  // " Large " is stored as "Large". Leaving the field empty, for instance after "Add new", changes
  // nothing.
  const write = (text: string) => {
    const value = text.trim()
    if (value && value !== current) setVariantPropertyValue(ed, variant.guid, name, value)
  }
  // Closes the input first, whatever the outcome. A null or empty name, the old name, or a
  // property without a definition leaves the set as it was.
  const rename = (next: string | null) => {
    setRenaming(false)
    if (next && next !== name && def) updateProperty(ed, set.guid, def, { name: next }, 'Rename property')
  }
  return (
    <div className="component-row" data-property={name}>
      {renaming ? (
        <RenameInput value={name} label={t('Property name for {name}', { name })} onDone={rename} />
      ) : (
        <button
          type="button"
          className="component-row-name"
          aria-label={t('Edit property name for {name}', { name })}
          onClick={() => setRenaming(true)}
        >
          {name}
        </button>
      )}
      <div
        ref={field}
        className="menu-field variant-value"
        onKeyDownCapture={(event) => {
          // Alt+Down opens the menu of values from the text field. It's caught in the capture
          // phase and stopped, so the field doesn't handle the arrow as well.
          if (!event.altKey || event.key !== 'ArrowDown') return
          event.preventDefault()
          event.stopPropagation()
          field.current?.querySelector<HTMLElement>('.ds-menu-button')?.click()
        }}
      >
        <TextInput
          key={adding ? ADD : ''}
          autoFocus={adding}
          label={t('Edit property value for {name}', { name })}
          value={adding ? '' : current}
          onCommit={write}
          onExit={() => setAdding(false)}
        />
        <MenuButton
          label={t('Values of {name}', { name })}
          entries={() => [
            ...values.map((value, at) => ({
              id: String(at),
              label: value,
              checked: value === current,
            })),
            '-' as const,
            { id: ADD, label: t('Add new…') },
          ]}
          overField=".menu-field"
          overAlign="right"
          menuWidth={Math.max(104, field.current?.offsetWidth ?? 0)}
          onSelect={(id) => {
            // "Add new" changes the key of the text field, which mounts it again, empty and
            // focused. Any other id is a position: "2" writes the third value.
            if (id === ADD) setAdding(true)
            else write(values[Number(id)] ?? '')
          }}
        >
          <Icon name="16.chevron.down" />
        </MenuButton>
      </div>
    </div>
  )
}
