import { hexDigits, rgbToHex } from '../../../../shared/design/color.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { ColorInput, useT } from '../../../design/index.ts'
import { useImageUrl } from '../../controller/hooks.ts'
import { type Paint, paintImageHash, paintSwatch } from '../../images/paints.ts'

const LABELS: Readonly<Record<string, string>> = {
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
/** English. */
export const paintLabel = (paint: Paint): string =>
  paint.animatedImage?.hash ? 'GIF' : (LABELS[paint.type ?? ''] ?? 'Solid')

export const toPercent = (opacity: number | undefined): number => Math.round((opacity ?? 1) * 1000) / 10

export interface PaintRowProps {
  paint: Paint
  /** English. */
  label: string
  onColor: (hex: string, info: ChangeInfo, opacity?: number) => void
  onOpacity: (percent: number, info: ChangeInfo) => void
  onPick: (anchor: DOMRect) => void
  className?: string
}

/** One paint: its chip, its colour or kind, and its opacity. */
export function PaintRow({ paint, label, onColor, onOpacity, onPick, className }: PaintRowProps) {
  const t = useT()
  const url = useImageUrl(paintImageHash(paint))
  const solid = paint.type === 'SOLID'
  const hex = rgbToHex(paint.color ?? { r: 0, g: 0, b: 0 })
  const kind = t(paintLabel(paint))
  return (
    <ColorInput
      label={tx('paint', label)}
      className={className}
      color={solid ? hex : paintSwatch(paint, url)}
      opacity={toPercent(paint.opacity)}
      swatchLabel={solid ? t('Solid color hex: {hex}', { hex: hexDigits(hex).toUpperCase() }) : kind}
      valueLabel={solid ? undefined : kind}
      onColor={onColor}
      onOpacity={onOpacity}
      onSwatchClick={onPick}
    />
  )
}
