/*
 * Shows the edited colour as text and number fields and turns what is typed into calls of
 * `edit.setColor`. The chosen format decides which fields appear: one CSS field, or a hex field or
 * three number fields followed by the opacity. Number fields are built by `createNumberFields`,
 * which converts between the scale shown and the stored values from 0 to 1. Greys need extra care,
 * because their RGB values hold neither hue nor saturation: the hue comes from `edit.hsv`, and a
 * typed HSL saturation is kept by `useRememberedHsl`.
 */
import { useState } from 'react'
import {
  type Hsl,
  hexWithoutHash,
  hslToRgb,
  hsvToRgb,
  type Rgba,
  rgbToHex,
  rgbToHsl,
  rgbToHsv,
} from '../../../shared/design/color.ts'
import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import { parseColor, parseCssColor, rgbaToCss } from '../../../shared/design/parse-color.ts'
import { useT } from '../../boot/locale.ts'
import { Icon } from '../icons/Icon.tsx'
import { MenuButton } from '../menus/MenuButton.tsx'
import { Select } from '../menus/Select.tsx'
import { NumericInput } from '../numbers/NumericInput.tsx'
import { CommitOnBlurInput } from './CommitOnBlurInput.tsx'
import type { PaintEdit } from './use-paint-edit.ts'

const COLOR_FORMATS = [
  { value: 'hex', label: 'Hex' },
  { value: 'rgb', label: 'RGB' },
  { value: 'css', label: 'CSS' },
  { value: 'hsl', label: 'HSL' },
  { value: 'hsb', label: 'HSB' },
] as const
/**
 * Other strings are accepted, too, and are treated as hex: the menu shows "Hex", and no number
 * fields are created.
 */
export type ColorModel = (typeof COLOR_FORMATS)[number]['value'] | (string & {})

export interface ColorVariable {
  id: string
  name: string
  /** The variable's value as a CSS colour. */
  color: string
}

/**
 * The text fields report a colour only when they commit, so their changes are final.
 */
const TYPED_CHANGE: ChangeInfo = { final: true, source: 'type' }

interface ColorFieldsProps {
  edit: PaintEdit
  model: ColorModel
  onModel: (model: ColorModel) => void
  variables?: readonly ColorVariable[]
  /**
   * The menu of variables appears only if this is set, `variables` isn't empty and the hex field
   * is shown.
   */
  onPickVariable?: (id: string) => void
}

/** Text fields for the edited colour, in the format that the user has chosen, such as hex or RGB. */
export function ColorFields({ edit, model, onModel, variables = [], onPickVariable }: ColorFieldsProps) {
  const t = useT()
  // `hsv` is kept next to `color` because a hue can't be recovered from a grey. The opacity field
  // passes it back unchanged for that reason.
  const { color, hsv } = edit
  const hsl = useRememberedHsl(edit)
  // next to three number fields there is no space for the hex field
  const isHex = !['rgb', 'hsl', 'hsb'].includes(model)
  return (
    <div className="ds-picker-row">
      <Select
        label={t('Color format')}
        variant="ghost"
        width={55}
        value={COLOR_FORMATS.some(({ value }) => value === model) ? model : 'hex'}
        options={COLOR_FORMATS}
        onChange={onModel}
      />
      <div className="ds-field ds-color-fields">
        {model === 'css' ? (
          <CommitOnBlurInput
            label={t('CSS color')}
            value={rgbaToCss(color)}
            onCommit={(text) => {
              // The CSS format has no separate opacity field, so the alpha is taken from the text
              // as well. Text that can't be parsed changes nothing.
              const typed = parseCssColor(text)
              if (typed) edit.setColor(typed, TYPED_CHANGE)
            }}
          />
        ) : (
          <>
            {createNumberFields(model, edit, hsl).map(({ label, max, value, write }) => (
              <NumericInput
                key={label}
                bare
                label={t(label)}
                value={Math.round(value)}
                min={0}
                max={max}
                precision={0}
                onChange={write}
                onCancel={edit.revert}
              />
            ))}
            {isHex && (
              <CommitOnBlurInput
                upper
                label={t('Hex')}
                value={hexWithoutHash(rgbToHex(color))}
                onCommit={(text) => {
                  // If the text contains no alpha, the current one stays: a plain hex code typed
                  // at 50% opacity keeps the 50%.
                  const typed = parseColor(text)
                  if (typed)
                    edit.setColor({ ...typed.color, a: typed.alpha ? typed.color.a : color.a }, TYPED_CHANGE)
                }}
              />
            )}
            {isHex && variables.length > 0 && onPickVariable && (
              <MenuButton
                label={t('Color variables')}
                tooltip
                align="end"
                entries={variables.map(({ id, name, color: swatch }) => ({ id, label: name, swatch }))}
                onSelect={onPickVariable}
              >
                <Icon name="24.variable.small" />
              </MenuButton>
            )}
            <NumericInput
              bare
              label={t('Opacity')}
              value={Math.round(color.a * 100)}
              min={0}
              max={100}
              precision={0}
              unit="%"
              className="ds-color-opacity"
              onChange={(value, info) => edit.setColor({ ...color, a: value / 100 }, info, hsv)}
              onCancel={edit.revert}
            />
          </>
        )}
      </div>
    </div>
  )
}

interface NumberField {
  label: string
  max: number
  /**
   * In the units of the field, from 0 to `max`. `write` takes the same units.
   */
  value: number
  write: (value: number, info: ChangeInfo) => void
}

interface RememberedHsl {
  value: Hsl
  hold: (next: Hsl) => void
}

/**
 * Returns the hue, saturation and lightness of the edited colour. Black and white always have a saturation of 0. If the
 * user types another value, it is remembered and applied once the lightness changes.
 */
function useRememberedHsl({ color, hsv }: PaintEdit): RememberedHsl {
  const [held, hold] = useState<Hsl | null>(null)
  const own = rgbToHsl(color)
  // The held value counts only while it still describes the edited colour. Typing 40 as the
  // saturation of white leaves the colour white, and the held value also converts to white, so the
  // field shows 40. Once the colour becomes a mid grey by other means, the two differ and the
  // field shows 0.
  const isHidden = own.s === 0 && held !== null && rgbToHex(hslToRgb(held)) === rgbToHex(color)
  return { value: { ...own, h: hsv.h, s: isHidden ? held.s : own.s }, hold }
}

function createNumberFields(model: ColorModel, edit: PaintEdit, rememberedHsl: RememberedHsl): NumberField[] {
  const { color, hsv } = edit
  // Leaves the alpha alone and passes on the HSV position that belongs to the new RGB values.
  const set = (rgb: Omit<Rgba, 'a'>, info: ChangeInfo, position = hsv) =>
    edit.setColor({ ...rgb, a: color.a }, info, position)
  if (model === 'rgb')
    return (['r', 'g', 'b'] as const).map((channel) => ({
      label: { r: 'Red', g: 'Green', b: 'Blue' }[channel],
      max: 255,
      value: color[channel] * 255,
      // Channels are stored from 0 to 1, so typing 51 stores 51 / 255 = 0.2.
      write: (value, info) => edit.setColor({ ...color, [channel]: value / 255 }, info),
    }))
  if (model === 'hsb')
    return (['h', 's', 'v'] as const).map((part) => ({
      label: { h: 'Hue', s: 'Saturation', v: 'Brightness' }[part],
      max: part === 'h' ? 360 : 100,
      value: part === 'h' ? hsv.h : hsv[part] * 100,
      write(value, info) {
        const next = { ...hsv, [part]: part === 'h' ? value : value / 100 }
        // At brightness 0 the RGB values are black whatever the hue and saturation are. Passing
        // `next` along keeps both for when the brightness rises again.
        set(hsvToRgb(next), info, next)
      },
    }))
  if (model !== 'hsl') return []
  const hsl = rememberedHsl.value
  return (['h', 's', 'l'] as const).map((part) => ({
    label: { h: 'Hue', s: 'Saturation', l: 'Lightness' }[part],
    max: part === 'h' ? 360 : 100,
    value: part === 'h' ? hsl.h : hsl[part] * 100,
    write(value, info) {
      const next = { ...hsl, [part]: part === 'h' ? value : value / 100 }
      const rgb = hslToRgb(next)
      // Held on each edit, even if the colour isn't grey, since `useRememberedHsl` decides whether
      // the value applies.
      rememberedHsl.hold(next)
      // a grey has no hue, so keep the hue that the user has chosen
      set(rgb, info, { ...rgbToHsv(rgb), h: next.h })
    },
  }))
}
