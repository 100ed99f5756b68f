/*
 * Shows one paint as a colour input and turns what is entered there back into a paint. A solid
 * paint appears with its hex colour, while other types appear with a CSS swatch and the name of
 * their type. The row keeps no copy of the paint: each change goes to `onChange` as a complete new
 * paint together with its `ChangeInfo`, and the caller has to store it.
 */
import { hexToRgba, hexWithoutHash, rgbToHex } from '../../../../shared/design/color.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { ColorInput, useT } from '../../../design/index.ts'
import { useImageUrl } from '../../controller/hooks.ts'
import { type Paint, paintImageHash, paintSwatchCss, toPickerPaint } from '../../images/paints.ts'
import { normalizeImageHash } from '../../images/thumb-hash.ts'
import { paintFromPicker } from './paint-edits.ts'

/**
 * SOLID has no entry on purpose of the lookup below: a missing or unlisted type falls back to
 * 'Solid'. An animated image is 'GIF' before this table is consulted, even if its type is IMAGE.
 */
const PAINT_TYPE_LABELS: Readonly<Record<string, string>> = {
  GRADIENT_LINEAR: 'Linear',
  GRADIENT_RADIAL: 'Radial',
  GRADIENT_ANGULAR: 'Angular',
  GRADIENT_DIAMOND: 'Diamond',
  IMAGE: 'Image',
  VIDEO: 'Video',
  PATTERN: 'Pattern',
  NOISE: 'Noise',
  CUSTOM: 'Shader',
}
/** Returns the name of a paint's type in English. */
export const paintTypeLabel = (paint: Paint): string =>
  paint.animatedImage?.hash ? 'GIF' : (PAINT_TYPE_LABELS[paint.type ?? ''] ?? 'Solid')

/**
 * A missing opacity counts as opaque, so undefined gives 100, and 0.256 gives 26.
 */
export const toPercent = (opacity: number | undefined): number => Math.round((opacity ?? 1) * 100)

export interface PaintRowProps {
  paint: Paint
  /** In English. It is translated when shown. */
  label: string
  onChange: (paint: Paint, info: ChangeInfo) => void
  onCancel: () => void
  onPick: (anchor: DOMRect) => void
  className?: string
}

/** Row for one paint: its swatch, its colour or type, and its opacity. */
export function PaintRow({ paint, label, onChange, onCancel, onPick, className }: PaintRowProps) {
  const t = useT()
  const url = useImageUrl(paintImageHash(paint), normalizeImageHash(paint.imageThumbnail?.hash))
  const solid = paint.type === 'SOLID'
  // Paints without a colour fall back to black here, but only solid paints show this value.
  const hex = rgbToHex(paint.color ?? { r: 0, g: 0, b: 0 })
  const kind = t(paintTypeLabel(paint))
  return (
    <ColorInput
      label={tx('paint', label)}
      className={className}
      color={solid ? hex : paintSwatchCss(paint, url)}
      opacity={toPercent(paint.opacity)}
      swatchLabel={solid ? t('Solid color hex: {hex}', { hex: hexWithoutHash(hex).toUpperCase() }) : kind}
      valueLabel={solid ? undefined : kind}
      onColor={(typed, info, percent) => {
        const color = hexToRgba(typed)
        // Without a percentage the paint keeps its own opacity, which may be undefined. A
        // percentage of 50 becomes 0.5.
        const opacity = percent === undefined ? paint.opacity : percent / 100
        // If `hexToRgba` yields no colour, the input is dropped and `onChange` isn't called. The
        // alpha is set to 1 because the paint's transparency is kept in `opacity`.
        if (color)
          onChange(
            paintFromPicker(paint, { ...toPickerPaint(paint), color: { ...color, a: 1 }, opacity }),
            info,
          )
      }}
      onOpacity={(percent, info) => onChange({ ...paint, opacity: percent / 100 }, info)}
      onCancel={onCancel}
      onSwatchClick={onPick}
    />
  )
}
