/*
 * Draws the settings of a shader and the popover that offers shaders to pick. The settings view
 * finds the preset behind its target and renders one row for each parameter, with a control chosen
 * by the parameter's type. An edit travels up from the row, is merged into a new target and goes
 * to the caller's callback, so nothing here stores shader values. The popover keeps only its
 * search text and reports picks and dismissals through callbacks.
 */
import { useState } from 'react'
import {
  SHADER_EFFECTS,
  type ShaderParam,
  type ShaderPreset,
} from '../../../../shared/look/shader-presets.ts'
import { normalizeForSearch } from '../../../../shared/store/index.ts'
import {
  Badge,
  Button,
  type ChangeInfo,
  Icon,
  IconButton,
  NumericInput,
  Popover,
  type PopoverProps,
  SearchField,
  Select,
  Slider,
  Switch,
  useT,
} from '../../../design/index.ts'
import { type Paint, type ShaderValue, shaderValue, withShaderValue } from '../../images/paints.ts'
import { ColorField } from '../ColorField.tsx'
import { FormRow, FormRows } from '../Form.tsx'
import { type ShaderTarget, shaderPresetOf, translateShaderName } from './shader.ts'
import './effects.css'

/**
 * Switches and selects change in a single step, so their edits are reported as final at once.
 * Colour and number controls pass on their own change info instead.
 */
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

export interface ShaderParamsProps {
  target: ShaderTarget
  onChange: (next: ShaderTarget, info: ChangeInfo) => void
  /**
   * Reaches the colour and number controls only; a switch or select has no edit in progress to
   * cancel.
   */
  onCancel: () => void
  /** Opens the list of shaders. Without it, the user can't choose another shader. */
  onChoose?: (button: Element) => void
}

/**
 * If no preset is found for the target, only the name row appears, with a text for an unknown
 * shader and no parameters. Each row reads its value from the current target, and its edit is
 * applied to that same target, so the caller must pass the new target back for the edit to show.
 */
export function ShaderSettings({ target, onChange, onCancel, onChoose }: ShaderParamsProps) {
  const t = useT()
  const preset = shaderPresetOf(target)
  return (
    <FormRows>
      <FormRow label={t('Shader')}>
        <button
          type="button"
          className="shader-name"
          aria-label={t('Shader: {name}', { name: preset ? translateShaderName(preset.name) : t('Unknown') })}
          disabled={!onChoose}
          onClick={(event) => onChoose?.(event.currentTarget)}
        >
          <Icon name="24.effect.shader.small" />
          <span>{preset ? translateShaderName(preset.name) : t('Unknown shader')}</span>
          {onChoose && <Icon name="16.chevron.down" />}
        </button>
      </FormRow>
      {preset?.params.map((param) => (
        <ShaderParamRow
          key={param.id}
          param={param}
          value={shaderValue(target as Paint, param)}
          onChange={(value, info) => onChange(withShaderValue(target as Paint, param, value), info)}
          onCancel={onCancel}
        />
      ))}
    </FormRows>
  )
}

interface ParamRowProps {
  param: ShaderParam
  value: ShaderValue
  onChange: (value: ShaderValue, info: ChangeInfo) => void
  onCancel: () => void
}

/**
 * Toggle, colour and choice parameters return early with their own control. Every other type falls
 * through to the number field at the end, so a new type that isn't numeric needs its own branch
 * above it.
 */
function ShaderParamRow({ param, value, onChange, onCancel }: ParamRowProps) {
  const t = useT()
  // Without a step, 0.01 applies, which also makes the parameter fractional below.
  const { type, options, min, max, step = 0.01, unit } = param
  const name = translateShaderName(param.name)
  if (type === 'toggle')
    return (
      <FormRow label={name}>
        <Switch label={name} checked={value === true} onChange={(on) => onChange(on, PICKED_CHANGE)} />
      </FormRow>
    )
  if (type === 'color')
    return (
      <FormRow label={name}>
        <ColorField
          label={name}
          color={value as { r: number; g: number; b: number; a: number }}
          onChange={onChange}
          onCancel={onCancel}
        />
      </FormRow>
    )
  // The value is the position of the option in the list, not its text: picking the third option
  // sends 2. Reordering a preset's options would therefore change what existing values mean.
  if (type === 'choice')
    return (
      <FormRow label={name}>
        <Select<number>
          label={name}
          value={Number(value)}
          options={(options ?? []).map((option, at) => ({ value: at, label: translateShaderName(option) }))}
          onChange={(at) => onChange(at, PICKED_CHANGE)}
        />
      </FormRow>
    )
  // Only a step of exactly 1 counts as whole: 2.6 is then written as 3 and shown without decimals.
  // With any other step, 2.6 is passed on unchanged.
  const whole = step === 1
  const write = (next: number, info: ChangeInfo) => onChange(whole ? Math.round(next) : next, info)
  // A slider needs both ends, so a parameter with only one limit gets the number field alone.
  // Comparing with undefined keeps 0 valid as a limit.
  const bounded = min !== undefined && max !== undefined
  // Shares its write function with the slider, so both round in the same way. The unit is left out
  // when it is px.
  const field = (
    <NumericInput
      label={name}
      scrubHandle="previous"
      value={Number(value)}
      precision={whole ? 0 : 2}
      unit={unit === 'px' ? undefined : unit}
      min={min}
      max={max}
      onCancel={onCancel}
      onChange={write}
    />
  )
  return (
    <FormRow label={name} className={bounded ? 'form-amount' : undefined}>
      {field}
      {bounded && (
        <Slider
          label={t('{name} slider', { name })}
          value={Number(value)}
          min={min}
          max={max}
          step={step}
          onCancel={onCancel}
          onChange={write}
        />
      )}
    </FormRow>
  )
}

export interface ShaderEffectsProps extends Pick<PopoverProps, 'anchor' | 'placement'> {
  /** Whether to show the card that introduces shaders. */
  onboarding?: boolean
  /**
   * Also called by the example button when there is no `onPick` or the list is empty, so that
   * button still dismisses the card.
   */
  onGotIt?: () => void
  /**
   * `example` is true only for a pick from the introduction card; the tiles leave it out. Without
   * this callback, the tiles are disabled.
   */
  onPick?: (preset: ShaderPreset, example?: boolean) => void
  onClose: () => void
  /** In English. It is translated when shown. */
  title?: string
  /**
   * Defaults to `SHADER_EFFECTS`. The first entry serves as the example on the introduction card.
   */
  list?: readonly ShaderPreset[]
}

export function ShaderPickerPopover(props: ShaderEffectsProps) {
  const { anchor, placement = 'left-of-panel', onboarding, onGotIt, onPick, onClose } = props
  const { title = 'Shader effects', list = SHADER_EFFECTS } = props
  const t = useT()
  // Holds the text as typed, which the field and the message for no results show. Only the query
  // derived from it is trimmed and normalised.
  const [text, setText] = useState('')
  const query = normalizeForSearch(text.trim())
  // Matches against the translated names, so users search for what they see on the tiles. An empty
  // query is contained in every name and so keeps the whole list.
  const shown = list.filter(({ name }) => normalizeForSearch(translateShaderName(name)).includes(query))
  // Taken from the full list rather than the filtered one, so the card's example doesn't depend on
  // the search.
  const [first] = list
  return (
    <Popover
      anchor={anchor}
      placement={placement}
      onClose={onClose}
      offsetX={-1}
      width={240}
      label={t(title)}
      header={
        <h2 className="shader-title">
          {t(title)} <Badge>{t('Beta')}</Badge>
        </h2>
      }
      headerActions={<IconButton icon="24.shader.small" label={t('Create with agents')} disabled />}
    >
      <div className="shader-list">
        <SearchField autoFocus value={text} onChange={setText} />
        {!query && onboarding && (
          <section className="shader-card">
            <span className="shader-thumb" data-shader={first?.key} />
            <p>
              {t(
                'Add animated shaders that respond to mouse movement, right on canvas, or create your own with the Mirelo agent.',
              )}
            </p>
            <div>
              <Button onClick={onGotIt}>{t('Got it')}</Button>
              <Button variant="primary" onClick={() => (onPick && first ? onPick(first, true) : onGotIt?.())}>
                {t('Try an example')}
              </Button>
            </div>
          </section>
        )}
        {!query && (
          <section aria-label={t('Created by you')}>
            <h3>{t('Created by you')}</h3>
            <div className="shader-tiles">
              <button type="button" className="shader-tile" disabled>
                <span className="shader-thumb" data-new="">
                  <b>AI</b>
                  <Icon name="16.plus" />
                </span>
                {t('Create new')}
              </button>
            </div>
          </section>
        )}
        {shown.length > 0 && (
          <section aria-label={t('By Mirelo')}>
            <h3>{t('By Mirelo')}</h3>
            <div className="shader-tiles">
              {shown.map((preset) => (
                <button
                  key={preset.key}
                  type="button"
                  className="shader-tile"
                  disabled={!onPick}
                  onClick={() => onPick?.(preset)}
                >
                  <span className="shader-thumb" data-shader={preset.key} />
                  {translateShaderName(preset.name)}
                </button>
              ))}
            </div>
          </section>
        )}
        {query && shown.length === 0 && (
          <p className="form-note">{t('No results for “{query}”', { query: text })}</p>
        )}
      </div>
    </Popover>
  )
}
