import type { WideColor } from '../design/wide-colors.ts'
import type { Color, EngineNodeChange, EnginePaint } from '../schema/index.ts'
import { rounded } from './numbers.ts'

export const visiblePaints = (paints: readonly EnginePaint[] | undefined): EnginePaint[] =>
  (paints ?? []).filter((paint) => paint.visible !== false)

/** The plain colour that people see first. */
export const firstSolid = (paints: readonly EnginePaint[] | undefined): EnginePaint | undefined =>
  visiblePaints(paints).find((paint) => paint.type === 'SOLID')

export const visibleEffects = (node: Pick<EngineNodeChange, 'effects'>) =>
  (node.effects ?? []).filter((effect) => effect.visible !== false)

const byte = (channel: number) => Math.round(channel * 255)

/** #rrggbb. Colours beyond what it can say end at its edges. */
export const hexOf = ({ r, g, b }: Color): string =>
  `#${[r, g, b]
    .map((channel) =>
      Math.min(255, Math.max(0, byte(channel)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`

/** As short as CSS allows; what sRGB doesn't have in Display P3. */
export function cssColor(color: WideColor, opacity = 1): string {
  const alpha = color.a ?? 1
  if (color.p3 && color.isBeyond) {
    const { r, g, b } = color.p3
    const share = alpha * opacity === 1 ? '' : ` / ${(alpha * opacity).toFixed(2)}`
    return `color(display-p3 ${[r, g, b].map((channel) => rounded(channel, 3)).join(' ')}${share})`
  }
  if (alpha !== 1 || opacity !== 1)
    return `rgba(${byte(color.r)}, ${byte(color.g)}, ${byte(color.b)}, ${(alpha * opacity).toFixed(2)})`
  return hexOf(color).replace(/^#(.)\1(.)\2(.)\3$/, '#$1$2$3')
}
