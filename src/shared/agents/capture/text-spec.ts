/*
 * Converts a captured text box to the description of a TEXT layer. The conversion derives the
 * layer's sizing from the box and from how it sits in its parent, then merges in the character
 * styles. The same style function serves the whole text and its parts, so the two results can be
 * compared property by property, and a range holds only what differs. Both must therefore get the
 * same line height and font resolver, or ranges would contain differences that don't exist.
 */
import { fontStyleNameFor } from '../../text/styles.ts'
import type { BoxShadow, BoxText, CaptureBox } from './box.ts'
import { cropCssLinearGradients } from './gradients.ts'
import { toPlainLayerName } from './simplify.ts'

export type LayerSpec = Record<string, unknown> & { type: string; children?: LayerSpec[] }

/**
 * Names are lowercased before the lookup, so entries here must be lower case.
 */
const GENERIC: ReadonlySet<string> = new Set([
  ...['serif', 'sans-serif', 'monospace', 'cursive', 'fantasy', 'math', 'emoji', 'inherit', 'initial'],
  ...[
    'system-ui',
    'ui-serif',
    'ui-sans-serif',
    'ui-monospace',
    'ui-rounded',
    '-apple-system',
    'blinkmacsystemfont',
  ],
])
const USUAL = new Map(
  ['Segoe UI', 'Helvetica Neue', 'Helvetica', 'Arial'].map((name) => [name.toLowerCase(), name]),
)
const MOST_FAMILY = 80
/** The name of the font axis for the weight, "wght", encoded as a number. */
const WEIGHT_AXIS = 2003265652
const CASES: Readonly<Record<string, string>> = {
  uppercase: 'UPPER',
  lowercase: 'LOWER',
  capitalize: 'TITLE',
}
const ALIGNS: Readonly<Record<string, string>> = {
  left: 'LEFT',
  start: 'LEFT',
  center: 'CENTER',
  right: 'RIGHT',
  end: 'RIGHT',
  justify: 'JUSTIFIED',
}

export const roundToHundredths = (value: number): number => Math.round(value * 100) / 100

/** Returns the first real family of a CSS `font-family` list, or "Inter" if it has only generic ones. */
export function resolveCssFontFamily(cssFontFamily = ''): string {
  // The first entry that is neither empty nor generic wins: `system-ui, "segoe ui", Roboto` gives
  // "Segoe UI".
  for (const entry of cssFontFamily.split(',')) {
    const name = entry.trim().replace(/^["']|["']$/g, '')
    if (name && !GENERIC.has(name.toLowerCase()))
      return USUAL.get(name.toLowerCase()) ?? name.slice(0, MOST_FAMILY)
  }
  return 'Inter'
}

export const shadowEffects = (shadows: readonly BoxShadow[]) =>
  shadows.map(({ x, y, blur, spread, color, inset }) => ({
    type: inset ? 'INNER_SHADOW' : 'DROP_SHADOW',
    color,
    offset: { x, y },
    radius: blur,
    spread,
  }))

/** Position and sizing of a text in its parent. */
export interface TextPositioning {
  /** Position in the parent. Empty if the parent's auto layout determines it. */
  at: { x?: number; y?: number; layoutPositioning?: string }
  fillsWidth: boolean
  /**
   * Ignored if the text hugs its width.
   */
  fillsHeight: boolean
}

/** Returns the character styles of a text or of a part of it. */
function characterStyleOf(
  { size, weight, italic = false, font: list, lh, ls, tt, td = '' }: BoxText,
  resolveFont = resolveCssFontFamily,
) {
  // Style names exist for full hundreds from 100 to 900, so 450 becomes 500 and 950 becomes 900.
  // For the whole text, `convertTextBox` adds the exact weight as a font variation.
  const named = Math.min(900, Math.max(100, Math.round(weight / 100) * 100))
  return {
    fontFamily: resolveFont(list),
    fontStyle: fontStyleNameFor(named, italic),
    fontSize: size,
    lineHeight: roundToHundredths(lh ?? 0),
    letterSpacing: roundToHundredths(ls ?? 0),
    textCase: CASES[tt ?? ''] ?? 'ORIGINAL',
    textDecoration: td.includes('line-through')
      ? 'STRIKETHROUGH'
      : td.includes('underline')
        ? 'UNDERLINE'
        : 'NONE',
  }
}

/** Returns the ranges of a text whose style differs from that of the whole text. */
function styledRangesOf(
  { parts = [], through, c }: CaptureBox,
  baseStyle: BoxText,
  resolveFont = resolveCssFontFamily,
): object[] {
  const around: Record<string, unknown> = characterStyleOf(baseStyle, resolveFont)
  return parts.flatMap(({ from, to, ts, ...ink }) => {
    // A part can only raise the line height. With a base of 24, a part with 18 gets 24 and so no
    // difference, while a part with 30 keeps 30.
    const isHigher = (ts.lh ?? 0) > (baseStyle.lh ?? 0)
    const own = characterStyleOf({ ...ts, lh: isHigher ? ts.lh : baseStyle.lh }, resolveFont)
    const looks = Object.entries(own).filter(([name, value]) => value !== around[name])
    // A part with the same colour still needs its own fill if only one of the part and the whole
    // text has `through`. A part without a colour never gets a fill.
    const isInked = ink.c?.fg !== undefined && (ink.c.fg !== c?.fg || !ink.through !== !through)
    if (looks.length === 0 && !isInked) return []
    return [
      {
        start: from,
        end: to,
        ...Object.fromEntries(looks),
        ...(isInked && { fills: [{ type: 'SOLID', color: ink.c?.fg }] }),
      },
    ]
  })
}

export function convertTextBox(
  box: CaptureBox,
  positioning: TextPositioning,
  resolveFont = resolveCssFontFamily,
): LayerSpec {
  const { at, fillsWidth } = positioning
  const { chars = '', c = {}, lines = 1, multi, fixed, boxW, vcenter, useph, sh = [], w, h } = box
  const style = box.ts ?? { size: 14, weight: 400 }
  const { weight, ell, most, wrap } = style
  const color = useph ? c.ph : c.fg
  // These fills replace the text colour. If there are none, the solid colour applies, and without
  // a colour the layer has no fill.
  const through = box.through ? cropCssLinearGradients(box, box.through.bgi, box.through) : []
  // Without a line height, the box height is shared among the lines: 48 px and 2 lines give 24.
  // The minimum of 1 prevents a division by zero.
  const lineHeight = style.lh ?? h / Math.max(1, lines)
  const isMultiline = lines > 1 || multi === true
  const hugsWidth = !fixed && !isMultiline && !boxW && !fillsWidth
  // a text that hugs its width hugs its height, too
  const fillsHeight = positioning.fillsHeight && !hugsWidth
  // A fixed single line hugs neither side and gets "NONE" with explicit sizes, unless the parent
  // determines them. A fixed text with several lines keeps its width but grows in height.
  const hugsHeight = (!fixed || isMultiline) && !fillsHeight
  const resize = hugsWidth ? 'WIDTH_AND_HEIGHT' : hugsHeight ? 'HEIGHT' : 'NONE'
  const align = ALIGNS[style.align ?? 'left'] ?? 'LEFT'
  const { textCase, textDecoration, ...letters } = characterStyleOf({ ...style, lh: lineHeight }, resolveFont)
  // Needs the derived line height as well, because `style.lh` may be undefined and each part with
  // a line height would then count as higher.
  const styledRanges = styledRangesOf(box, { ...style, lh: lineHeight }, resolveFont)
  return {
    type: 'TEXT',
    name: toPlainLayerName(chars) || 'Text',
    characters: chars,
    ...at,
    ...letters,
    fills: through.length > 0 ? through : color ? [{ type: 'SOLID', color }] : [],
    ...(weight % 100 !== 0 && {
      fontVariations: [{ axisTag: WEIGHT_AXIS, axisName: 'Weight', value: weight }],
    }),
    ...(align !== 'LEFT' && (fixed || boxW || isMultiline) && { textAlignHorizontal: align }),
    ...(textCase !== 'ORIGINAL' && { textCase }),
    ...(textDecoration !== 'NONE' && { textDecoration }),
    ...(wrap && { textWrapStyle: wrap.toUpperCase() }),
    ...(styledRanges.length > 0 && { styledRanges }),
    ...(sh.length > 0 && { effects: shadowEffects(sh) }),
    textAutoResize: resize,
    ...(resize !== 'WIDTH_AND_HEIGHT' && !fillsWidth && { width: roundToHundredths(w) }),
    ...(resize === 'NONE' && !fillsHeight && { height: roundToHundredths(h) }),
    ...(resize === 'NONE' && h > lineHeight + 1 && { textAlignVertical: vcenter ? 'CENTER' : 'TOP' }),
    ...(fillsWidth && { layoutSizingHorizontal: 'FILL' }),
    ...(fillsHeight && { layoutSizingVertical: 'FILL' }),
    // without a maximum number of lines, a web page cuts off only texts that don't wrap
    ...((most || (ell && !hugsWidth && !isMultiline)) && { textTruncation: 'ENDING', maxLines: most ?? 1 }),
  }
}
