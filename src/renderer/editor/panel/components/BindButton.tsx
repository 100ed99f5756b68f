import { useRef, useState } from 'react'
import {
  Icon,
  IconButton,
  MenuButton,
  PropertyGrid,
  PropertyRow,
  ToggleIconButton,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import type { PropertyDef } from '../../components/instance-model.ts'
import { PROPERTY_ICON, PROPERTY_TYPE_LABEL } from '../../components/labels.ts'
import { bindFieldToProperty } from '../../components/properties.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { SectionProps } from '../places.ts'
import { PropertyEditor } from './PropertyEditor.tsx'
import { PropertyPicker, propertyTypeInSentence } from './PropertyPicker.tsx'
import { type BindableField, type PropertyBinding, usePropertyBinding } from './property-binding.ts'
import './components.css'

interface ButtonProps extends BindableField {
  /** Whether to show the bound property's name and a menu. If false, a single button opens the property picker. */
  inline?: boolean
}

const APPLY_ICON = '24.property.apply.small'
const DETACH = 'detach'
const CREATE = 'create'

/**
 * Manages the two popovers for binding a field: the picker of existing properties, and the editor for a new property.
 */
function useBindingPopovers(target: BindableField, binding: PropertyBinding | null) {
  const ed = useEditor()
  const [picking, setPicking] = useState<Element | null>(null)
  const [creating, setCreating] = useState<Element | DOMRect | null>(null)
  const { layer, also = [], field, type } = target
  const bind = (def: PropertyDef | null) => void bindFieldToProperty(ed, [layer, ...also], field, def)
  const popovers = binding && (
    <>
      {picking && (
        <PropertyPicker
          anchor={picking}
          definer={binding.definer}
          type={type}
          defs={binding.defs}
          current={binding.bound}
          onPick={bind}
          onCreate={(from) => {
            setCreating(from.getBoundingClientRect())
            setPicking(null)
          }}
          onClose={() => setPicking(null)}
        />
      )}
      {creating && (
        <PropertyEditor
          owner={binding.definer}
          target={{ mode: 'create', type, bind: { layer, also, field } }}
          anchor={creating}
          onClose={() => setCreating(null)}
        />
      )}
    </>
  )
  return { bind, popovers, picking, setPicking, setCreating }
}

/**
 * Button that binds a field of a layer in a main component to a component property. Each instance can then have a
 * different value, for example a different text.
 */
export function BindPropertyButton({ inline = true, ...target }: ButtonProps) {
  const t = useT()
  const data = usePropertyBinding(target)
  const { bind, popovers, picking, setPicking, setCreating } = useBindingPopovers(target, data)
  const wrapper = useRef<HTMLSpanElement>(null)
  const { type } = target
  if (!data) return null
  const { bound, defs, instance } = data
  if (instance)
    return bound && type !== 'TEXT' ? (
      <IconButton icon={APPLY_ICON} label={t('Apply variable/property')} disabled />
    ) : null
  const values = { type: propertyTypeInSentence(t, type) }
  const label = defs.length > 0 ? t('Apply {type} property', values) : t('Create {type} property', values)
  if (!inline)
    return (
      <>
        <ToggleIconButton
          icon={APPLY_ICON}
          label={label}
          pressed={picking !== null}
          onClick={(event) => setPicking(picking ? null : event.currentTarget)}
        />
        {popovers}
      </>
    )
  return (
    <span ref={wrapper} className="bind-button" data-bound={bound ? '' : undefined}>
      {bound && <PropertyPill def={bound} />}
      <MenuButton
        className="ds-icon-button"
        label={label}
        tooltip
        align="end"
        entries={() => [
          { header: label },
          ...defs.map((def) => ({
            id: def.id ?? '',
            label: def.name ?? '',
            icon: PROPERTY_ICON[def.type ?? type],
            checked: def.id === bound?.id,
          })),
          ...(defs.length > 0 ? ['-' as const] : []),
          { id: CREATE, label: t('Create {type} property…', values) },
          ...(bound ? ['-' as const, { id: DETACH, label: t('Detach property') }] : []),
        ]}
        onSelect={(id) => {
          if (id === CREATE) setCreating(wrapper.current)
          else bind(defs.find((def) => def.id === id) ?? null)
        }}
      >
        <Icon name="24.component.small" />
      </MenuButton>
      {popovers}
    </span>
  )
}

/**
 * Button that binds a field to a component property. It is hidden once the field is bound, because `BoundPropertyRow`
 * then shows the property.
 */
export function BindUnboundFieldButton(target: BindableField) {
  const data = usePropertyBinding(target)
  // A frame without existing slot properties is converted to a slot with the button in the panel's header.
  const isOffered = data && !data.bound && (target.type !== 'SLOT' || data.defs.length > 0)
  return isOffered ? <BindPropertyButton inline={false} {...target} /> : null
}

function PropertyPill({ def }: { def: PropertyDef }) {
  const t = useT()
  const type = def.type ?? 'TEXT'
  return (
    <span
      className="property-pill"
      data-property-pill={def.name}
      {...tooltipProps(t('{type} property', { type: t(PROPERTY_TYPE_LABEL[type]) }))}
    >
      <Icon name={PROPERTY_ICON[type]} />
      <span>{def.name}</span>
    </span>
  )
}

/**
 * Row with the component property that a field is bound to, and buttons to go to the property and to detach it. Empty
 * for an unbound field.
 */
export function BoundPropertyRow(target: BindableField) {
  const t = useT()
  const ed = useEditor()
  const data = usePropertyBinding(target)
  const { bind, popovers, picking, setPicking } = useBindingPopovers(target, data)
  if (!data?.bound) return null
  const { bound, instance, definer } = data
  return (
    <PropertyRow span={2}>
      <span className="bound-property" data-locked={instance ? '' : undefined}>
        {instance ? (
          <span className="bound-property-pill" aria-disabled>
            <PropertyPill def={bound} />
          </span>
        ) : (
          <button
            type="button"
            className="bound-property-pill"
            aria-expanded={picking !== null}
            onClick={(event) => setPicking(picking ? null : event.currentTarget)}
          >
            <PropertyPill def={bound} />
          </button>
        )}
        <IconButton
          icon="24.target.small"
          label={t('Go to property')}
          onClick={() => ed.engine.setSelection([instance ?? definer.guid])}
        />
        {!instance && (
          <IconButton icon="24.detach.small" label={t('Detach property')} onClick={() => bind(null)} />
        )}
      </span>
      {popovers}
    </PropertyRow>
  )
}

/** Shows which component property sets the text of a text layer inside an instance. */
export function InstanceTextProperty({ nodes }: SectionProps) {
  const target = { layer: nodes[0]?.guid ?? '', field: 'TEXT_DATA', type: 'TEXT' } as const
  const data = usePropertyBinding(target)
  if (!data?.instance || data.bound?.type !== 'TEXT') return null
  return (
    <div className="instance-text">
      <PropertyGrid>
        <BoundPropertyRow {...target} />
      </PropertyGrid>
    </div>
  )
}
