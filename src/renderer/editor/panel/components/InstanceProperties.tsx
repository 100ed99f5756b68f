/*
 * Builds the property fields of an instance and of the nested instances that expose theirs. If the
 * main component or variant was deleted, a panel with a repair button replaces all fields.
 * Otherwise the instance is read into rows, and each row chooses its control by the type of the
 * property and may be wrapped in a field that binds it to a variable. Edits go back through
 * `setPropertyValue`, except for variant properties, which have a function of their own. The
 * button for choosing a component is exported for use elsewhere.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { findToggleValues } from '../../../../shared/components/variants.ts'
import { isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import type { VarType } from '../../../../shared/variables/values.ts'
import { Button, Icon, Select, Switch, tooltipProps, useT } from '../../../design/index.ts'
import {
  type DeletedMainRepair,
  findDeletedMainRepair,
  resetToDefaultVariant,
  restoreMainComponent,
} from '../../components/deleted-main.ts'
import {
  type InstanceInfo,
  type PropertyRow,
  type PropertyValue,
  readInstanceInfo,
} from '../../components/instance-model.ts'
import { nameWithoutFolders } from '../../components/labels.ts'
import { setInstanceVariantProperty, setPropertyValue } from '../../components/properties.ts'
import { componentName } from '../../components/read-components.ts'
import { useEditor } from '../../controller/hooks.ts'
import { bindComponentProperty } from '../../variables/binding.ts'
import { BindableField } from '../variables/BindableField.tsx'
import { ComponentPicker } from './ComponentPicker.tsx'
import { usePopoverToggle } from './popover-toggle.ts'
import { ShortenedList } from './ShortenedList.tsx'
import { SlotControl } from './SlotControl.tsx'
import { PropertyNumberField, PropertyTextField } from './value-fields.tsx'

/** Fields for the component properties of an instance, and for the properties that its nested instances expose. */
export function InstanceProperties({ node }: { node: NodeRecord }) {
  const ed = useEditor()
  // Checked before the properties are read, because the repair panel takes the place of all rows.
  const deleted = findDeletedMainRepair(ed, node.guid)
  if (deleted) return <DeletedMainPanel instance={node.guid} state={deleted} />
  const info = readInstanceInfo(ed, node)
  // Avoids an empty container if neither the instance nor a nested one has properties.
  if (info.rows.length + info.nested.length === 0) return null
  // The instance's own rows are shown with folding turned off. The nested sections, and the rows
  // inside each of them, may be shortened.
  return (
    <div className="component-rows">
      <PropertyRows info={info} fold={false} />
      <ShortenedList items={info.nested} of={node.guid}>
        {(nested) => (
          <section key={nested.id} aria-label={nested.name} className="component-nested">
            <h3>
              <Icon name="16.instance" />
              <span>{nameWithoutFolders(nested.name)}</span>
            </h3>
            <PropertyRows info={nested.info} />
          </section>
        )}
      </ShortenedList>
    </div>
  )
}

/**
 * Combines type, id and name, so a row gets a fresh control when any of them changes instead of
 * keeping the state of the old one.
 */
const propertyRowKey = ({ def }: PropertyRow) => `${def.type} ${def.id} ${def.name}`

/**
 * Rows edit the instance that `info` describes, which lets the selected instance and the nested
 * ones share this component.
 */
const PropertyRows = ({ info, fold }: { info: InstanceInfo; fold?: boolean }) => (
  <ShortenedList items={info.rows} of={info.instance.guid} fold={fold}>
    {(row) => <InstancePropertyRow key={propertyRowKey(row)} instance={info.instance.guid} row={row} />}
  </ShortenedList>
)

function DeletedMainPanel({ instance, state }: { instance: string; state: DeletedMainRepair }) {
  const t = useT()
  const ed = useEditor()
  // Two repairs exist. Here the main component itself can be brought back; below, only the variant
  // is gone, and the instance can be reset to the default of the set in `state`.
  if (state.kind === 'restore')
    return (
      <div className="component-rows">
        <Button fullWidth onClick={() => restoreMainComponent(ed, instance)}>
          {t('Restore component')}
        </Button>
      </div>
    )
  return (
    <div className="component-rows">
      <h3 className="component-missing">{t('Missing variant')}</h3>
      <p className="design-quiet component-missing">
        {t('The selected variant is missing in the component')}
      </p>
      <Button fullWidth onClick={() => resetToDefaultVariant(ed, instance, state.set)}>
        {t('Reset to default')}
      </Button>
    </div>
  )
}

/** The types of variables that can set a component property, by the property's type. */
const VARIABLE_TYPES_BY_PROPERTY: Readonly<Partial<Record<ComponentPropType, readonly VarType[]>>> = {
  BOOL: ['BOOLEAN'],
  TEXT: ['STRING', 'FLOAT'],
  NUMBER: ['FLOAT'],
  VARIANT: ['STRING', 'FLOAT', 'BOOLEAN'],
}

interface RowProps {
  instance: string
  row: PropertyRow
}

function InstancePropertyRow({ instance, row }: RowProps) {
  const ed = useEditor()
  const { name = '', type = 'TEXT' } = row.def
  // Undefined for types missing from the table, such as INSTANCE_SWAP. Their control is shown
  // without the option to bind a variable.
  const types = VARIABLE_TYPES_BY_PROPERTY[type]
  // Created once and placed either inside the bindable field or directly in the row, so both cases
  // show the same control.
  const control = <PropertyValueControl instance={instance} row={row} />
  return (
    <div className="component-row" data-property={name}>
      <span className="component-row-name" {...tooltipProps(name)}>
        {name}
      </span>
      {types ? (
        <BindableField
          className={type === 'VARIANT' ? 'before-menu' : undefined}
          target={`componentProperties.${name}`}
          label={name}
          bound={row.variable}
          types={types}
          consumer={isIdInsideInstance(instance) ? undefined : instance}
          onBind={(variable) => bindComponentProperty(ed, instance, name, variable)}
        >
          {control}
        </BindableField>
      ) : (
        control
      )}
    </div>
  )
}

function PropertyValueControl({ instance, row }: RowProps) {
  const ed = useEditor()
  const { def, value } = row
  const { name = '', type } = def
  // Each control passes only the member that fits its type, for example `{ boolValue: false }` for
  // a switch.
  const set = (next: PropertyValue) => void setPropertyValue(ed, instance, def, next)
  switch (type) {
    // Variant values are set by property name and don't go through `set`.
    case 'VARIANT': {
      const { options = [], variantValue = '' } = row
      const choose = (next: string) => void setInstanceVariantProperty(ed, instance, name, next)
      // If the options form an on and off pair, a switch replaces the menu. With "true" as the on
      // value, the switch is on for exactly that text and off for anything else, including a
      // missing value.
      const pair = findToggleValues(options)
      return pair ? (
        <Switch
          label={name}
          checked={variantValue === pair.on}
          onChange={(on) => choose(on ? pair.on : pair.off)}
        />
      ) : (
        <Select
          label={name}
          variant="outlined"
          value={variantValue}
          options={options.map((each) => ({ value: each, label: each }))}
          onChange={choose}
        />
      )
    }
    // Only an explicit false shows as off. A property without a value counts as on.
    case 'BOOL':
      return (
        <Switch label={name} checked={value?.boolValue !== false} onChange={(on) => set({ boolValue: on })} />
      )
    case 'TEXT':
      return (
        <PropertyTextField
          label={name}
          value={value?.textValue?.characters ?? ''}
          onCommit={(characters) => set({ textValue: { characters } })}
        />
      )
    // A missing value is passed on as undefined and not as 0, which would look like a number
    // someone had set.
    case 'NUMBER':
      return (
        <PropertyNumberField
          label={name}
          value={value?.floatValue}
          onCommit={(floatValue) => set({ floatValue })}
        />
      )
    // The value is the id of a component, while the preferred values are keys. Entries without a
    // key are dropped: "a", none, "b" becomes "a", "b". Without any list, `preferred` stays
    // undefined and the picker treats it as empty.
    case 'INSTANCE_SWAP':
      return (
        <ComponentChoiceButton
          label={name}
          value={value?.guidValue ?? null}
          preferred={def.preferredValues?.instanceSwapValues?.flatMap(({ key }) => key ?? [])}
          onChange={(guidValue) => set({ guidValue })}
        />
      )
    // Takes the types without a case above, and gets the whole row because the control does its
    // own reading and writing.
    default:
      return <SlotControl row={row} />
  }
}

interface ChoiceProps {
  label: string
  /** Id of the chosen component. */
  value: string | null
  /**
   * Keys of components, not ids, so they can also match components that so far exist only in a
   * library.
   */
  preferred?: readonly string[]
  /**
   * Receives the `target` of the picked asset. For a set copied from a library, that is its first
   * variant rather than the set.
   */
  onChange: (component: string) => void
}

/** Button that shows the name of the chosen component and opens a picker for choosing another. */
export function ComponentChoiceButton({ label, value, preferred, onChange }: ChoiceProps) {
  const t = useT()
  const ed = useEditor()
  const [anchor, toggle, close] = usePopoverToggle()
  // Shows "None" both when nothing is chosen and when no name can be found for the chosen id.
  const name = (value ? componentName(ed, value) : null) ?? t('None')
  return (
    <>
      <button
        type="button"
        className="instance-choice"
        aria-label={`${label}: ${name}`}
        aria-expanded={anchor !== null}
        onClick={(event) => toggle(event.currentTarget)}
      >
        <Icon name="16.instance" />
        <span>{name}</span>
        <Icon name="16.chevron.down" />
      </button>
      {anchor && (
        <ComponentPicker
          anchor={anchor}
          title={t('Choose instance')}
          current={value}
          preferred={preferred}
          onPick={({ target }) => onChange(target)}
          onClose={close}
        />
      )}
    </>
  )
}
