/*
 * Edits the settings of a slot property in one form that serves two modes. While creating, the
 * form lives in local state and reaches the document only when `create` runs. While editing, the
 * form is read from the document on each render, and `change` writes each part straight back. The
 * fields don't need to know the mode, as they all read `form` and call `change` with just the part
 * that changed.
 */
import { useState } from 'react'
import { uniquePropertyName } from '../../../../shared/components/properties.ts'
import type { DefLike } from '../../../../shared/components/variants.ts'
import type { InstanceSwapPreferredValue } from '../../../../shared/schema/index.ts'
import { Switch, TextArea, TextInput, useT } from '../../../design/index.ts'
import type { PropertyDef } from '../../components/instance-model.ts'
import {
  createSlotProperty,
  type SlotForm,
  updateProperty,
  updateSlotSettings,
} from '../../components/properties.ts'
import { readLayerRecord } from '../../components/read-components.ts'
import { ALL_BUT_GEOMETRY, useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { FormRow } from '../Form.tsx'
import { NameField } from './NameField.tsx'
import { PreferredInstancesButton } from './PreferredInstancesButton.tsx'
import type { PropertyEditorProps } from './PropertyEditor.tsx'
import { PropertyFormPopover } from './PropertyFormPopover.tsx'

/**
 * The parts of the form that are stored in the slot's settings. `change` uses this list to pick
 * them out from the name, description and preferred values, which are written separately.
 */
const SLOT_SETTINGS = [
  'minChildren',
  'maxChildren',
  'allowPreferredValuesOnly',
  'displayByDefault',
  'stretchChildOnInsert',
] as const

/**
 * Turns a stored property into the form's shape. The slot settings are spread first, so that the
 * fields after them take precedence.
 */
const slotFormOf = ({ name = '', description, preferredValues, slotPropConfig }: PropertyDef): SlotForm => ({
  ...slotPropConfig,
  name,
  description: description ?? '',
  preferred: preferredValues?.instanceSwapValues as SlotForm['preferred'],
})

/**
 * Parses a limit for the number of layers in a slot. Anything below 1 means that there is no limit, and returns
 * undefined.
 */
const parseLayerLimit = (text: string): number | undefined => {
  // "2.7" becomes 2, while "0.5" becomes 0 and so means no limit. An empty text gives 0 and "abc"
  // gives NaN, and neither is greater than 0.
  const count = Math.floor(Number(text))
  return count > 0 ? count : undefined
}

/**
 * Popover for a slot property's name, description and limits. Changes to an existing slot are saved at once, each as a
 * separate undo step.
 */
export function SlotPropertyEditor({ owner, target, anchor, onClose }: PropertyEditorProps) {
  const t = useT()
  const ed = useEditor()
  // An existing slot's form comes from the document and not from state, so a change there has to
  // render this component again.
  useDocumentVersion(ALL_BUT_GEOMETRY)
  const def = target.mode === 'edit' ? target.def : null
  // The suggested name is worked out once, when the popover opens, and is unique among the owner's
  // properties at that time.
  const [typed, setTyped] = useState<SlotForm>(() => ({
    name: uniquePropertyName((owner.componentPropDefs ?? []) as DefLike[], 'Slot'),
  }))
  // `target.def` may be older than the last saved change, so the property is looked up again by
  // its id.
  const read = () => readLayerRecord(ed, owner.guid)?.componentPropDefs?.find(({ id }) => id === def?.id)
  // If the property is no longer found, the form falls back to the one that was passed in.
  const form = def ? slotFormOf(read() ?? def) : typed
  // Takes only the changed fields. A new property's fields are merged into the state, and an
  // existing one's are written at once.
  const change = (part: Partial<SlotForm>) => {
    if (!def) return setTyped({ ...typed, ...part })
    const now = read()
    // The property is gone from the document, so there is nothing to write to.
    if (!now) return
    const write = (patch: Partial<PropertyDef>, label: string) =>
      updateProperty(ed, owner.guid, now, patch, label)
    // A blank or unchanged name is not written, so an existing property keeps its name when the
    // field is emptied.
    const name = part.name?.trim()
    if (name && name !== now.name) write({ name }, 'Rename property')
    if (part.description !== undefined) write({ description: part.description }, 'Edit description')
    if (part.preferred) {
      const instanceSwapValues = [...part.preferred] as InstanceSwapPreferredValue[]
      write({ preferredValues: { ...now.preferredValues, instanceSwapValues } }, 'Edit preferred values')
    }
    // Tests whether the key is present, not its value, because undefined is a real change here.
    // Clearing the upper limit passes `{ maxChildren: undefined }`, which must get through to
    // remove the limit. Likewise, false must get through to turn a switch off.
    const settings = Object.fromEntries(
      SLOT_SETTINGS.flatMap((key) => (key in part ? [[key, part[key]]] : [])),
    )
    if (Object.keys(settings).length > 0) updateSlotSettings(ed, owner.guid, now, settings)
  }
  // Closes only if the property was created. Otherwise the popover stays open with what the user
  // typed.
  const create = () => {
    const bind = target.mode === 'create' ? target.bind : undefined
    if (createSlotProperty(ed, owner.guid, form, bind)) onClose()
  }
  const flag = (
    key: 'allowPreferredValuesOnly' | 'displayByDefault' | 'stretchChildOnInsert',
    label: string,
  ) => (
    <Switch showLabel label={label} checked={form[key] === true} onChange={(on) => change({ [key]: on })} />
  )
  // A missing limit shows as an empty field, and committing an empty field removes the limit.
  const limit = (key: 'minChildren' | 'maxChildren', label: string) => (
    <TextInput
      label={label}
      placeholder={label}
      value={form[key] ? String(form[key]) : ''}
      onCommit={(text) => change({ [key]: parseLayerLimit(text) })}
    />
  )
  // For an existing property the name is saved only on commit, because saving it on `onChange`
  // would add undo steps during typing. A new property takes both, so that its state follows the
  // typing.
  return (
    <PropertyFormPopover
      type="SLOT"
      anchor={anchor}
      onClose={onClose}
      width={280}
      onCreate={def ? undefined : create}
    >
      <FormRow label={t('Name')}>
        <NameField
          value={form.name}
          onChange={def ? undefined : (name) => change({ name })}
          onCommit={(name) => change({ name })}
          onEnter={def ? undefined : create}
        />
      </FormRow>
      <FormRow label={t('Description')}>
        <TextArea
          label={t('Description')}
          minRows={2}
          value={form.description ?? ''}
          onCommit={(description) => change({ description })}
        />
      </FormRow>
      <FormRow label={t('Layers')} className="form-pair">
        {limit('minChildren', t('At least'))}
        {limit('maxChildren', t('At most'))}
      </FormRow>
      <FormRow label={t('Preferred')}>
        <PreferredInstancesButton
          entries={(form.preferred ?? []) as InstanceSwapPreferredValue[]}
          onChange={(preferred) => change({ preferred: preferred as SlotForm['preferred'] })}
        />
      </FormRow>
      <div className="slot-flags">
        {flag('allowPreferredValuesOnly', t('Preferred instances only'))}
        {flag('displayByDefault', t('Show when empty'))}
        {flag('stretchChildOnInsert', t('Stretch new layers'))}
      </div>
    </PropertyFormPopover>
  )
}
