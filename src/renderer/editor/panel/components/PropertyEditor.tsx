/*
 * Shows the popover in which a component property is created or edited. Slot properties go to
 * their own editor, and the other types share a generic form whose value field depends on the
 * type. When editing, each committed change is written to the document through updateProperty.
 * When creating, the name and value stay in local state until addProperty accepts them. An
 * existing variant property shows its list of values instead of a default.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { variantProperties } from '../../../../shared/components/variants.ts'
import { isComponentSet } from '../../../../shared/document/layer-kinds.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { Switch, TextInput, useT } from '../../../design/index.ts'
import type { PropertyDef, PropertyValue } from '../../components/instance-model.ts'
import {
  addProperty,
  propertyValueFromLayer,
  renameVariantValue,
  reorderVariantValues,
  updateProperty,
} from '../../components/properties.ts'
import { readLayerRecord, variantsOf } from '../../components/read-components.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { FormRow } from '../Form.tsx'
import { moveItem, useReorder } from '../reorder.ts'
import { ComponentChoiceButton } from './InstanceProperties.tsx'
import { NameField } from './NameField.tsx'
import { PreferredInstancesButton } from './PreferredInstancesButton.tsx'
import { PropertyFormPopover } from './PropertyFormPopover.tsx'
import { SlotPropertyEditor } from './SlotPropertyEditor.tsx'
import { PropertyNumberField, PropertyTextField } from './value-fields.tsx'

export type PropertyTarget =
  | {
      mode: 'create'
      type: ComponentPropType
      /**
       * Layer field that the new property is to be bound to. The layer also supplies the starting
       * value, and the whole object is handed on to addProperty.
       */
      bind?: { layer: string; also?: readonly string[]; field: string }
    }
  | { mode: 'edit'; def: PropertyDef }

export interface PropertyEditorProps {
  owner: NodeRecord
  target: PropertyTarget
  anchor: Element | DOMRect
  onClose: () => void
}

const propertyTypeOf = (target: PropertyTarget): ComponentPropType =>
  target.mode === 'create' ? target.type : (target.def.type ?? 'TEXT')

/**
 * The choice is made in a wrapper because the two editors are separate components with their own
 * hooks.
 */
export const PropertyEditor = (props: PropertyEditorProps) =>
  propertyTypeOf(props.target) === 'SLOT' ? (
    <SlotPropertyEditor {...props} />
  ) : (
    <GenericPropertyEditor {...props} />
  )

/**
 * Popover for the name and default value of a component property. A new property is stored only when the user confirms
 * it.
 */
function GenericPropertyEditor({ owner, target, anchor, onClose }: PropertyEditorProps) {
  const t = useT()
  const ed = useEditor()
  useDocumentVersion(-4)
  const type = propertyTypeOf(target)
  const holder = readLayerRecord(ed, owner.guid) ?? owner
  // `target.def` dates from when the popover opened, so the definition is looked up again by id to
  // pick up edits made since. It is null when creating, and the code below uses that to tell the
  // two modes apart.
  const def =
    target.mode === 'edit'
      ? (holder.componentPropDefs?.find(({ id }) => id === target.def.id) ?? target.def)
      : null
  const layer = target.mode === 'create' && target.bind ? readLayerRecord(ed, target.bind.layer) : null
  // NameField reports each keystroke when creating, so this is up to date when Enter or the create
  // button is pressed, without waiting for the field to lose focus.
  const [name, setName] = useState('')
  // Computed once, on mount. Without a bound layer it stays undefined until the user sets a value.
  const [typed, setTyped] = useState<PropertyValue | undefined>(() =>
    layer ? propertyValueFromLayer(layer, type) : undefined,
  )
  const value = def ? def.initialValue : typed
  const setValue = (next: PropertyValue) => {
    if (def) updateProperty(ed, owner.guid, def, { initialValue: next })
    else setTyped(next)
  }
  // The parameter is there for Enter in the value field: the value just typed is passed directly,
  // since state set in the same event would not be visible here yet. The name field and the button
  // call it without an argument and use `typed`. An undefined value or binding is left out of the
  // call.
  const create = (value = typed) => {
    const bind = target.mode === 'create' ? target.bind : undefined
    // if the property is rejected, the popover stays open, so that the user can correct it
    if (addProperty(ed, owner.guid, type, { name, ...(value && { value }), ...(bind && { bind }) })) onClose()
  }
  return (
    <PropertyFormPopover
      type={type}
      anchor={anchor}
      onClose={onClose}
      width={264}
      onCreate={def ? undefined : () => create()}
    >
      <FormRow label={t('Name')}>
        <NameField
          value={def?.name ?? name}
          onChange={def ? undefined : setName}
          onCommit={(next) => {
            // A new name is kept exactly as typed. For an existing property it is trimmed, and a
            // blank one is ignored, so the property keeps its old name.
            if (!def) setName(next)
            else if (next.trim())
              updateProperty(ed, owner.guid, def, { name: next.trim() }, 'Rename property')
          }}
          onEnter={def ? undefined : () => create()}
        />
      </FormRow>
      {type === 'VARIANT' && def ? (
        <VariantValueList set={holder} property={def.name ?? ''} />
      ) : (
        <FormRow label={type === 'VARIANT' ? t('Value') : t('Default')}>
          <DefaultValueField
            type={type}
            value={value}
            onChange={setValue}
            onEnter={def ? undefined : create}
          />
        </FormRow>
      )}
      {type === 'INSTANCE_SWAP' && def && (
        <FormRow label={t('Preferred')}>
          <PreferredInstancesButton
            entries={def.preferredValues?.instanceSwapValues ?? []}
            onChange={(instanceSwapValues) =>
              updateProperty(
                ed,
                owner.guid,
                def,
                { preferredValues: { ...def.preferredValues, instanceSwapValues } },
                'Edit preferred values',
              )
            }
          />
        </FormRow>
      )}
    </PropertyFormPopover>
  )
}

interface DefaultProps {
  type: ComponentPropType
  value: PropertyValue | undefined
  onChange: (value: PropertyValue) => void
  /**
   * Passed only when creating, where Enter confirms the whole form with this value.
   */
  onEnter?: (value: PropertyValue) => void
}

/**
 * Picks the input by type and wraps its result in the matching key of PropertyValue, for example 5
 * becomes `{ floatValue: 5 }`. The fallbacks for a missing value are only displayed; they reach
 * `onChange` when the field commits them.
 */
function DefaultValueField({ type, value, onChange, onEnter }: DefaultProps) {
  const t = useT()
  const label = t('Default')
  switch (type) {
    // Only an explicit false switches it off, so a missing value shows as on.
    case 'BOOL':
      return (
        <Switch
          label={label}
          checked={value?.boolValue !== false}
          onChange={(boolValue) => onChange({ boolValue })}
        />
      )
    case 'NUMBER':
      return (
        <PropertyNumberField
          label={label}
          value={value?.floatValue ?? 0}
          onCommit={(floatValue) => onChange({ floatValue })}
          onEnter={onEnter && ((floatValue) => onEnter({ floatValue }))}
        />
      )
    // There is no text to confirm with Enter here, so `onEnter` is not used.
    case 'INSTANCE_SWAP':
      return (
        <ComponentChoiceButton
          label={label}
          value={value?.guidValue ?? null}
          onChange={(guidValue) => onChange({ guidValue })}
        />
      )
    // Shared by text and variant properties. A variant gets here only while being created, because
    // an existing one shows VariantValueList, and the text then becomes its first value.
    default:
      return (
        <PropertyTextField
          label={type === 'VARIANT' ? t('Value') : label}
          value={value?.textValue?.characters ?? (type === 'VARIANT' ? 'Default' : 'Text')}
          onCommit={(characters) => onChange({ textValue: { characters } })}
          onEnter={onEnter && ((characters) => onEnter({ textValue: { characters } }))}
        />
      )
  }
}

/** Lists the values of a variant property. They can be renamed in place and reordered by dragging. */
function VariantValueList({ set, property }: { set: NodeRecord; property: string }) {
  const t = useT()
  const ed = useEditor()
  // The property is found by name, so the caller must pass its current name. If the node isn't a
  // set or has no such property, the list is empty.
  const values = isComponentSet(set)
    ? (variantProperties(set, variantsOf(ed, set)).find(({ name }) => name === property)?.values ?? [])
    : []
  // A drop writes the complete new order, built from the values shown in this render.
  const { container, grip, dragging, line } = useReorder((from, to) =>
    reorderVariantValues(ed, set.guid, property, moveItem(values, from, to)),
  )
  return (
    <FormRow label={t('Values')} className="variant-values">
      <div ref={container} className="variant-value-list">
        {values.map((value, at) => (
          <div
            key={value}
            className="panel-item"
            data-reorder-row=""
            data-dragging={dragging === at ? '' : undefined}
          >
            <TextInput
              label={t('Value {n}', { n: at + 1 })}
              value={value}
              onCommit={(next) => {
                const name = next.trim()
                // Blank and unchanged names are dropped. Typing ` Large ` for `Large` trims to the
                // same text, so nothing is written.
                if (name && name !== value) renameVariantValue(ed, set.guid, property, value, name)
              }}
            />
            {values.length > 1 && <span className="panel-grip" {...grip(at)} />}
          </div>
        ))}
        {line !== null && <span className="panel-drop-line" style={{ top: line }} />}
      </div>
    </FormRow>
  )
}
