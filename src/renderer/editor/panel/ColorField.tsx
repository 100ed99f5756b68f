import { type ReactNode, useState } from 'react'
import { hexToRgba, hexWithoutHash, rgbToHex } from '../../../shared/design/color.ts'
import { type ChangeInfo, ColorInput, ColorPicker, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { mostUsedPageColors } from './colors/collect-colors.ts'

interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

interface ColorFieldProps {
  /** The label in the user's language. */
  label: string
  color: Rgba
  /** A list of variables that the user can choose instead of a plain colour. */
  libraries?: ReactNode
  /** A text that is shown instead of the hex value. */
  valueLabel?: string
  /** Whether the colour can't be transparent. */
  opaque?: boolean
  onChange: (color: Rgba, info: ChangeInfo) => void
  onCancel: () => void
}

/** A field for a plain colour in a settings form, with a colour picker. */
export function ColorField({
  label,
  color,
  libraries,
  valueLabel,
  opaque,
  onChange,
  onCancel,
}: ColorFieldProps) {
  const t = useT()
  const ed = useEditor()
  const [open, setOpen] = useState<{ anchor: DOMRect; colors: string[] } | null>(null)
  const hex = rgbToHex(color)
  return (
    <>
      <ColorInput
        label={label}
        color={hex}
        valueLabel={valueLabel}
        opacity={Math.round(color.a * 1000) / 10}
        swatchLabel={t('Solid color hex: {hex}', { hex: hexWithoutHash(hex).toUpperCase() })}
        onColor={(typed, info, opacity) => {
          const next = hexToRgba(typed)
          if (next) onChange({ ...next, a: opacity === undefined ? color.a : opacity / 100 }, info)
        }}
        onOpacity={opaque ? undefined : (percent, info) => onChange({ ...color, a: percent / 100 }, info)}
        onCancel={onCancel}
        onSwatchClick={(anchor) => setOpen(open ? null : { anchor, colors: mostUsedPageColors(ed) })}
      />
      {open && (
        <ColorPicker
          anchor={open.anchor}
          placement="left-of-panel"
          value={{ type: 'SOLID', color: { ...color, a: 1 }, opacity: color.a }}
          plain
          libraries={libraries}
          documentColors={open.colors}
          onChange={({ color: next = color, opacity = 1 }, info) => onChange({ ...next, a: opacity }, info)}
          onCancel={onCancel}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}
