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
import { bindLayers } from '../../components/properties.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { SectionProps } from '../places.ts'
import { type BindData, type BindTarget, useBindData } from './bind-data.ts'
import { PropertyEditor } from './PropertyEditor.tsx'
import { PropertyPicker, typeWord } from './PropertyPicker.tsx'
import './components.css'

/** Lets a field of a layer in a component go by one of the component's properties. */

interface ButtonProps extends BindTarget {
  /** Shows the property's name and a menu; without it, one button that opens the picker. */
  inline?: boolean
}

const APPLY = '24.property.apply.small'
const DETACH = 'detach'
const CREATE = 'create'

/** The picker for a field and, after it, the editor of a property made for it. */
function useBinding(target: BindTarget, data: BindData | null) {
  const ed = useEditor()
  const [picking, setPicking] = useState<Element | null>(null)
  const [creating, setCreating] = useState<Element | DOMRect | null>(null)
  const { layer, also = [], field, type } = target
  const bind = (def: PropertyDef | null) => void bindLayers(ed, [layer, ...also], field, def)
  const popovers = data && (
    <>
      {picking && (
        <PropertyPicker
          anchor={picking}
          definer={data.definer}
          type={type}
          defs={data.defs}
          current={data.bound}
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
          owner={data.definer}
          target={{ mode: 'create', type, bind: { layer, also, field } }}
          anchor={creating}
          onClose={() => setCreating(null)}
        />
      )}
    </>
  )
  return { bind, popovers, picking, setPicking, setCreating }
}

export function BindButton({ inline = true, ...target }: ButtonProps) {
  const t = useT()
  const data = useBindData(target)
  const { bind, popovers, picking, setPicking, setCreating } = useBinding(target, data)
  const wrapper = useRef<HTMLSpanElement>(null)
  const { type } = target
  if (!data) return null
  const { bound, defs, instance } = data
  if (instance)
    return bound && type !== 'TEXT' ? (
      <IconButton icon={APPLY} label={t('Apply variable/property')} disabled />
    ) : null
  const values = { type: typeWord(t, type) }
  const label = defs.length > 0 ? t('Apply {type} property', values) : t('Create {type} property', values)
  if (!inline)
    return (
      <>
        <ToggleIconButton
          icon={APPLY}
          label={label}
          pressed={picking !== null}
          onClick={(event) => setPicking(picking ? null : event.currentTarget)}
        />
        {popovers}
      </>
    )
  return (
    <span ref={wrapper} className="bind-button" data-bound={bound ? '' : undefined}>
      {bound && <Pill def={bound} />}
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

/** Offers a property for a field that goes by none yet; `BoundPropertyRow` shows the others. */
export function BindOffer(target: BindTarget) {
  const data = useBindData(target)
  // a frame becomes a slot of its own by the button in the panel's head
  const isOffered = data && !data.bound && (target.type !== 'SLOT' || data.defs.length > 0)
  return isOffered ? <BindButton inline={false} {...target} /> : null
}

function Pill({ def }: { def: PropertyDef }) {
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

/** The property that a field goes by; nothing while it goes by none. */
export function BoundPropertyRow(target: BindTarget) {
  const t = useT()
  const ed = useEditor()
  const data = useBindData(target)
  const { bind, popovers, picking, setPicking } = useBinding(target, data)
  if (!data?.bound) return null
  const { bound, instance, definer } = data
  return (
    <PropertyRow span={2}>
      <span className="bound-property" data-locked={instance ? '' : undefined}>
        {instance ? (
          <span className="bound-property-pill" aria-disabled>
            <Pill def={bound} />
          </span>
        ) : (
          <button
            type="button"
            className="bound-property-pill"
            aria-expanded={picking !== null}
            onClick={(event) => setPicking(picking ? null : event.currentTarget)}
          >
            <Pill def={bound} />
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

/** Tells of a text inside an instance which property writes it. */
export function InstanceTextProperty({ nodes }: SectionProps) {
  const target = { layer: nodes[0]?.guid ?? '', field: 'TEXT_DATA', type: 'TEXT' } as const
  const data = useBindData(target)
  if (!data?.instance || data.bound?.type !== 'TEXT') return null
  return (
    <div className="instance-text">
      <PropertyGrid>
        <BoundPropertyRow {...target} />
      </PropertyGrid>
    </div>
  )
}
