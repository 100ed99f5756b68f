/*
 * Renders the settings of a single effect in a popover next to the panel. The header switches the
 * effect's type and, for shadows and noise, its blend mode, while the body holds either the fields
 * for the type or the shader settings. Edits flow up through `onChange`, and the parent passes the
 * resulting effect back in. Trying out types in the menu produces unfinished changes that are
 * either cancelled or followed by a final one, and a ref remembers the effect they all start from.
 */
import { useRef } from 'react'
import {
  changeEffectType,
  type Effect,
  type EffectType,
  isShadowType,
} from '../../../../shared/look/effects.ts'
import {
  BLEND_MODE_LABELS,
  BLEND_MODE_MENU,
  type ChangeInfo,
  Icon,
  MenuButton,
  Popover,
  type PopoverProps,
  Select,
  useT,
} from '../../../design/index.ts'
import { FormRows } from '../Form.tsx'
import { EffectFields, type EffectFieldsProps } from './EffectFields.tsx'
import { EFFECT_TYPES, effectTypeInfo } from './model.ts'
import { ShaderSettings } from './Shaders.tsx'

const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

/**
 * `lineOnly` is left out because the popover works it out from `nodes`, which is optional here.
 */
interface EffectSettingsProps
  extends Pick<PopoverProps, 'ignore'>,
    Omit<EffectFieldsProps, 'nodes' | 'lineOnly'> {
  nodes?: EffectFieldsProps['nodes']
  anchor: Element
  /** Effect types that can't be chosen, because the layer already has such an effect and can't have a second one. */
  full: ReadonlySet<string>
  onClose: () => void
  onChooseShader?: (button: Element) => void
}

/**
 * Two modes count as plain, `NORMAL` and `PASS_THROUGH`; with others the icon is the active one.
 * Separators in the menu list pass through unchanged.
 */
function EffectBlendModeMenu({ value, onChange }: { value: string; onChange: (mode: string) => void }) {
  const t = useT()
  const plain = value === 'NORMAL' || value === 'PASS_THROUGH'
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('Blend mode')}
      flip
      tooltip
      align="end"
      entries={BLEND_MODE_MENU.map((mode) =>
        mode === '-'
          ? mode
          : { id: mode, label: t(BLEND_MODE_LABELS[mode] ?? mode), checked: mode === value },
      )}
      onSelect={onChange}
    >
      <Icon name={plain ? '24.blendmode.small' : '24.blendmode.active.small'} />
    </MenuButton>
  )
}

export function EffectSettingsPopover(props: EffectSettingsProps) {
  const { effect, anchor, full, onChange, onCancel, onClose, nodes = [] } = props
  const t = useT()
  // The length check matters because `every` also holds for an empty list, which is what `nodes`
  // is when the caller passes none.
  const lineOnly = nodes.length > 0 && nodes.every(({ type }) => type === 'LINE')
  // The effect as it was before the user began to preview other types in the menu. Each preview starts from this
  // effect, not from the previous preview.
  const effectBeforePreview = useRef<Effect | null>(null)
  const onPreview = (type: string | null) => {
    if (type && type !== 'CUSTOM') {
      // Assigned only by the first preview. By the second one, `effect` may already be the
      // previewed effect, and converting that could lose settings of the original.
      effectBeforePreview.current ??= effect
      onChange(changeEffectType(effectBeforePreview.current, type as EffectType, lineOnly), {
        final: false,
        source: 'pick',
      })
    } else if (effectBeforePreview.current) {
      onCancel()
      // Deferred so that an `onChange` of the menu following directly in the same task can still
      // read the original effect. Clearing it at once would make that choice start from the
      // `effect` of this render, possibly a preview.
      queueMicrotask(() => {
        effectBeforePreview.current = null
      })
    }
  }
  const custom = effect.type === 'CUSTOM'
  return (
    <Popover
      anchor={anchor}
      ignore={props.ignore}
      placement="left-of-panel"
      width={240}
      label={t('Effect settings')}
      header={
        <div className="form-header">
          {custom ? (
            <h2>{t('Shader')}</h2>
          ) : (
            <Select<string>
              variant="ghost"
              width="hug"
              label={t('Effect type')}
              value={effectTypeInfo(effect.type).value}
              options={EFFECT_TYPES.map((type) => ({
                value: type.value,
                label: t(type.label),
                disabled: full.has(type.value),
              }))}
              onPreview={onPreview}
              onChange={(type) => {
                // Takes the effect from before the preview if there was one, so that the result
                // doesn't depend on which types were highlighted on the way. Clearing the ref lets
                // the next preview start from the chosen type.
                const from = effectBeforePreview.current ?? effect
                effectBeforePreview.current = null
                onChange(changeEffectType(from, type as EffectType, lineOnly), PICKED_CHANGE)
              }}
            />
          )}
        </div>
      }
      headerActions={
        (isShadowType(effect.type) || effect.type === 'NOISE') && (
          <EffectBlendModeMenu
            value={effect.blendMode ?? 'NORMAL'}
            onChange={(blendMode) =>
              onChange({ ...effect, blendMode: blendMode as Effect['blendMode'] }, PICKED_CHANGE)
            }
          />
        )
      }
      onClose={onClose}
    >
      {custom ? (
        <ShaderSettings
          target={effect}
          onChange={(next, info) => onChange(next as Effect, info)}
          onCancel={onCancel}
          onChoose={props.onChooseShader}
        />
      ) : (
        <FormRows>
          <EffectFields {...props} nodes={nodes} lineOnly={lineOnly} />
        </FormRows>
      )}
    </Popover>
  )
}
