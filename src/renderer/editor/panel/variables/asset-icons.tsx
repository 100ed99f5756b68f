import { rgbToHex } from '../../../../shared/design/color.ts'
import { parseStyleName } from '../../../../shared/fonts/match.ts'
import type { StyleKind } from '../../../../shared/styles/styles.ts'
import type { VarType } from '../../../../shared/variables/values.ts'
import { Icon, type IconName, Swatch } from '../../../design/index.ts'
import { useImageUrl } from '../../controller/hooks.ts'
import { type Paint, paintImageHash, paintSwatchCss } from '../../images/paints.ts'
import { normalizeImageHash } from '../../images/thumb-hash.ts'

export const VAR_TYPE_ICON: Readonly<Record<VarType, IconName>> = {
  COLOR: '16.variable.color',
  FLOAT: '16.number',
  STRING: '16.variable.string',
  BOOLEAN: '16.variable.boolean',
  EASING: '16.variable',
  TIMING: '16.recent',
}

interface Color {
  r: number
  g: number
  b: number
  a?: number
}
export const isColor = (value: unknown): value is Color =>
  typeof value === 'object' && value !== null && 'r' in value && 'g' in value && 'b' in value

/** Small icon for a variable: a swatch for a colour, otherwise an icon for the variable's type. */
export function VariableIcon({ type, value }: { type: VarType; value: unknown }) {
  if (type === 'COLOR' && isColor(value))
    return <Swatch size={14} color={rgbToHex(value)} opacity={(value.a ?? 1) * 100} />
  return <Icon name={VAR_TYPE_ICON[type]} />
}

export interface StyleLook {
  kind: StyleKind
  node: { fillPaints?: readonly unknown[]; fontName?: { style?: string } }
}

/**
 * Small icon for a style. `shown` is the paint that a colour style has on a certain layer, where the layer's variable
 * modes can change it.
 */
export function StyleIcon({ style, shown }: { style: StyleLook; shown?: Paint }) {
  if (style.kind === 'TEXT') return <TextStyleIcon font={style.node.fontName?.style} />
  if (style.kind === 'EFFECT') return <Icon name="16.design" />
  if (style.kind === 'GRID') return <Icon name="16.frame" />
  return <PaintStyleIcon paint={shown ?? (style.node.fillPaints?.[0] as Paint | undefined) ?? WHITE} />
}

/** Shows "Ag" in the weight of a text style, which distinguishes headings from body text. */
function TextStyleIcon({ font = 'Medium' }: { font?: string }) {
  const { weight, italic } = parseStyleName(font)
  return (
    <span
      className="style-glyph-text"
      style={{ fontWeight: weight, fontStyle: italic ? 'italic' : undefined }}
    >
      Ag
    </span>
  )
}

const WHITE: Paint = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 } }

function PaintStyleIcon({ paint }: { paint: Paint }) {
  const url = useImageUrl(paintImageHash(paint), normalizeImageHash(paint.imageThumbnail?.hash))
  return (
    <Swatch
      shape="round"
      size={14}
      color={
        paint.type === 'SOLID' ? rgbToHex(paint.color ?? { r: 1, g: 1, b: 1 }) : paintSwatchCss(paint, url)
      }
      opacity={(paint.opacity ?? 1) * 100}
    />
  )
}
