/*
 * Shows a popover for editing one effect: a type menu in the header, a blend mode menu for shadows
 * and noise, and the matching fields below. Shader effects get a plain title and their own
 * parameters instead. The component holds no copy of the edited effect, as changes go to the
 * parent through `onChange` and return as a new `effect` prop. Its one piece of state is a ref to
 * the effect from before a type preview, which `onPreview` sets and the final choice clears.
 */
import { useRef } from 'react'
import { type Effect, type EffectType, isShadow, withEffectType } from '../../../../shared/look/effects.ts'
import {
  BLEND_LABEL,
  BLEND_MODES,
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
import { EFFECT_TYPES, typeInfo } from './model.ts'
import { ShaderParams } from './Shaders.tsx'

const PICK: ChangeInfo = { final: true, source: 'pick' }

interface EffectSettingsProps
  extends Pick<PopoverProps, 'ignore'>,
    Omit<EffectFieldsProps, 'nodes' | 'lineOnly'> {
  /**
   * Optional here, unlike in `EffectFields`. It defaults to an empty list, as while a style is
   * edited.
   */
  nodes?: EffectFieldsProps['nodes']
  anchor: Element
  /** Effect types that can't be chosen, because a layer can have them only once and already does. */
  full: ReadonlySet<string>
  onClose: () => void
  onChooseShader?: (button: Element) => void
}

/**
 * `NORMAL` and `PASS_THROUGH` both get the inactive icon. A mode without an entry in `BLEND_LABEL`
 * is listed under its own id.
 */
function EffectBlend({ value, onChange }: { value: string; onChange: (mode: string) => void }) {
  const t = useT()
  const plain = value === 'NORMAL' || value === 'PASS_THROUGH'
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('Blend mode')}
      flip
      tooltip
      align="end"
      entries={BLEND_MODES.map((mode) =>
        mode === '-' ? mode : { id: mode, label: t(BLEND_LABEL[mode] ?? mode), checked: mode === value },
      )}
      onSelect={onChange}
    >
      <Icon name={plain ? '24.blendmode.small' : '24.blendmode.active.small'} />
    </MenuButton>
  )
}

/** Popover with all settings of one effect. */
export function EffectSettings(props: EffectSettingsProps) {
  const { effect, anchor, full, onChange, onCancel, onClose, nodes = [] } = props
  const t = useT()
  // `every` is true for an empty list, so without the length check an effect with no layers would
  // count as being on lines only.
  const lineOnly = nodes.length > 0 && nodes.every(({ type }) => type === 'LINE')
  // The effect before the user began to preview types in the menu. Each preview is derived from it, not from the
  // previous preview.
  const before = useRef<Effect | null>(null)
  // Highlighting a type writes it as a change that isn't final. A null type or `CUSTOM` cancels
  // the preview, if there is one.
  const onPreview = (type: string | null) => {
    if (type && type !== 'CUSTOM') {
      before.current ??= effect
      onChange(withEffectType(before.current, type as EffectType, lineOnly), { final: false, source: 'pick' })
    } else if (before.current) {
      onCancel()
      // The reset waits until the current call has finished. If the menu reports the end of the
      // preview and then the choice in one go, `onChange` below still finds the original effect,
      // while `effect` may still hold the previewed one.
      queueMicrotask(() => {
        before.current = null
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
              value={typeInfo(effect.type).value}
              options={EFFECT_TYPES.map((type) => ({
                value: type.value,
                label: t(type.label),
                disabled: full.has(type.value),
              }))}
              onPreview={onPreview}
              onChange={(type) => {
                // A choice without a preview starts from the current effect. The ref is cleared so
                // that the next preview remembers the newly chosen effect.
                const from = before.current ?? effect
                before.current = null
                onChange(withEffectType(from, type as EffectType, lineOnly), PICK)
              }}
            />
          )}
        </div>
      }
      headerActions={
        (isShadow(effect.type) || effect.type === 'NOISE') && (
          <EffectBlend
            value={effect.blendMode ?? 'NORMAL'}
            onChange={(blendMode) =>
              onChange({ ...effect, blendMode: blendMode as Effect['blendMode'] }, PICK)
            }
          />
        )
      }
      onClose={onClose}
    >
      {custom ? (
        <ShaderParams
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
