import { truncateText } from '../../../../../shared/text/truncate.ts'
import type { FontRole } from './kits.ts'
import type { BlockProps } from './plan.ts'
import type { DraftTheme } from './theme.ts'

/** The description of a layer, from which `createNodes` creates it. Blocks are built from these. */
export type LayerSpec = Record<string, unknown>

export type TextRole = 'display' | 'title' | 'heading' | 'body' | 'label' | 'small'
type Sizing = number | 'FILL' | 'HUG'

const FONT_SIZES: Readonly<Record<'web' | 'app', Readonly<Record<TextRole, number>>>> = {
  web: { display: 64, title: 40, heading: 22, body: 16, label: 16, small: 13 },
  app: { display: 34, title: 28, heading: 17, body: 15, label: 15, small: 12 },
}
const FONT_ROLES: Readonly<Record<TextRole, FontRole>> = {
  display: 'title',
  title: 'title',
  heading: 'title',
  body: 'body',
  label: 'label',
  small: 'body',
}
const LARGE_ROLES: readonly TextRole[] = ['display', 'title']
/** The padding of a section in px: [vertical, horizontal]. */
const SECTION_PADDING = { web: [80, 120], app: [16, 16] } as const
const MAX_NAME_LENGTH = 60

export const fontSizeOf = (theme: DraftTheme, role: TextRole): number =>
  FONT_SIZES[theme.web ? 'web' : 'app'][role]
/** Returns the width of a section's content, without its padding. */
export const sectionContentWidth = (theme: DraftTheme): number =>
  theme.width - 2 * SECTION_PADDING[theme.web ? 'web' : 'app'][1]
export const clipName = (words: string): string => truncateText(words, MAX_NAME_LENGTH)

export interface TextOptions {
  name?: string
  color?: string
  align?: 'LEFT' | 'CENTER' | 'RIGHT'
  /** Whether the text is as wide as its parent and wraps. Otherwise it is as wide as its longest line. */
  fill?: boolean
}

export function createText(
  theme: DraftTheme,
  role: TextRole,
  characters: string,
  { name, color, align, fill }: TextOptions = {},
): LayerSpec {
  const { family, style } = theme.f[FONT_ROLES[role]]
  const isLarge = LARGE_ROLES.includes(role)
  return {
    type: 'TEXT',
    name: name ?? (truncateText(characters, 40) || 'Text'),
    characters,
    fontFamily: family,
    fontStyle: style,
    fontSize: fontSizeOf(theme, role),
    lineHeight: isLarge ? '112%' : role === 'body' ? '150%' : '135%',
    ...(isLarge && { letterSpacing: '-2%' }),
    fills: color ?? (role === 'small' ? theme.p.muted : theme.p.text),
    ...(align && { textAlignHorizontal: align }),
    // balance the lines, so that the last line doesn't contain just a single word
    ...(fill && (isLarge || align === 'CENTER') && { textWrapStyle: 'BALANCE' }),
    ...(fill
      ? { textAutoResize: 'HEIGHT', layoutSizingHorizontal: 'FILL' }
      : { textAutoResize: 'WIDTH_AND_HEIGHT' }),
  }
}

export interface BoxOptions {
  gap?: number
  /** The fill colour. */
  fill?: string
  /** The padding in px: one value for all sides, [vertical, horizontal] or [top, right, bottom, left]. */
  pad?: number | readonly number[]
  radius?: number
  /** The colour of the stroke. */
  stroke?: string
  align?: 'MIN' | 'CENTER' | 'MAX'
  justify?: 'MIN' | 'CENTER' | 'MAX' | 'SPACE_BETWEEN'
  wrap?: boolean
  width?: Sizing
  height?: Sizing
  clip?: boolean
}

const sizingFields = (side: 'width' | 'height', sizing: Sizing): LayerSpec => {
  const name = side === 'width' ? 'layoutSizingHorizontal' : 'layoutSizingVertical'
  return typeof sizing === 'number' ? { [side]: sizing, [name]: 'FIXED' } : { [name]: sizing }
}

export function createFrame(
  name: string,
  direction: 'HORIZONTAL' | 'VERTICAL',
  children: LayerSpec[],
  options: BoxOptions = {},
): LayerSpec {
  const { gap = 0, fill, pad, radius, stroke, align, justify, wrap, width = 'FILL', height = 'HUG' } = options
  return {
    type: 'FRAME',
    name: clipName(name) || 'Frame',
    layoutMode: direction,
    itemSpacing: gap,
    fills: fill ?? [],
    children,
    clipsContent: options.clip ?? false,
    ...(pad !== undefined && { padding: pad }),
    ...(radius !== undefined && { cornerRadius: radius }),
    ...(stroke && { strokes: stroke, strokeWeight: 1, strokeAlign: 'INSIDE' }),
    ...(align && { counterAxisAlignItems: align }),
    ...(justify && { primaryAxisAlignItems: justify }),
    ...(wrap && { layoutWrap: 'WRAP', counterAxisSpacing: gap }),
    ...sizingFields('width', width),
    ...sizingFields('height', height),
  }
}

export const createRow = (name: string, children: LayerSpec[], options?: BoxOptions): LayerSpec =>
  createFrame(name, 'HORIZONTAL', children, options)
export const createColumn = (name: string, children: LayerSpec[], options?: BoxOptions): LayerSpec =>
  createFrame(name, 'VERTICAL', children, options)

export interface ShapeOptions {
  radius?: number
  /** The width in px. If absent, the shape is as wide as its parent. */
  width?: number
}

export const createRectangle = (
  name: string,
  fillHex: string,
  height: number,
  { radius, width }: ShapeOptions = {},
): LayerSpec => ({
  type: 'RECTANGLE',
  name,
  fills: fillHex,
  height,
  ...(width ? { width } : { layoutSizingHorizontal: 'FILL' }),
  ...(radius !== undefined && { cornerRadius: radius }),
})

/** Mixes two hexadecimal colours. `ratio` is the part of the second colour, from 0 to 1. */
function mixHexColors(fromHex: string, toHex: string, ratio: number): string {
  const channels = [1, 3, 5].map((at) => {
    const [a, b] = [fromHex, toHex].map((hex) => Number.parseInt(hex.slice(at, at + 2), 16)) as [
      number,
      number,
    ]
    return Math.round(a + (b - a) * ratio)
      .toString(16)
      .padStart(2, '0')
  })
  return `#${channels.join('')}`
}

/** Returns a placeholder for an image that shows `description`. In wireframes it is a crossed box. */
export function createImagePlaceholder(
  theme: DraftTheme,
  description: string,
  width: number,
  height: number,
  radius = theme.r,
  name = 'Image',
): LayerSpec {
  const called = clipName(description) || name
  if (!theme.wire) {
    const stops = [
      { color: theme.p.placeholder, position: 0 },
      { color: mixHexColors(theme.p.placeholder, theme.p.primary, 0.3), position: 1 },
    ]
    return {
      ...createRectangle(called, theme.p.placeholder, height, { radius, width }),
      fills: [{ type: 'GRADIENT_LINEAR', stops }],
    }
  }
  const [w, h] = [width, height]
  const lines = `M0.5 0.5H${w - 0.5}V${h - 0.5}H0.5ZM0.5 0.5L${w - 0.5} ${h - 0.5}M${w - 0.5} 0.5L0.5 ${h - 0.5}`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="0 0 ${w} ${h}"><path d="${lines}" fill="none" stroke="${theme.p.border}"/></svg>`
  return { svg, name: called, fills: theme.p.placeholder }
}

export function createButton(
  theme: DraftTheme,
  label: string,
  kind: 'primary' | 'secondary' = 'primary',
  fillWidth = false,
): LayerSpec {
  const isPrimary = kind === 'primary'
  const color = isPrimary ? theme.p.onPrimary : theme.p.text
  const words = createText(theme, 'label', label, {
    name: 'Label',
    color,
    ...(fillWidth && { fill: fillWidth, align: 'CENTER' }),
  })
  return createRow(`${label} button`, [words], {
    pad: theme.web ? [14, 24] : [12, 20],
    radius: theme.r,
    align: 'CENTER',
    justify: 'CENTER',
    ...(isPrimary ? { fill: theme.p.primary } : { stroke: theme.p.border }),
    width: fillWidth ? 'FILL' : 'HUG',
  })
}

export function createSection(
  theme: DraftTheme,
  name: string,
  children: LayerSpec[],
  options: BoxOptions = {},
): LayerSpec {
  const pad = SECTION_PADDING[theme.web ? 'web' : 'app']
  return createColumn(name, children, { pad, gap: theme.web ? 4 * theme.s : 2 * theme.s, ...options })
}

/** Returns a text for the end of a row. A long text wraps and shares the row's width with the text before it. */
export const createTrailingText = (
  theme: DraftTheme,
  role: TextRole,
  characters: string,
  options: TextOptions = {},
): LayerSpec =>
  createText(
    theme,
    role,
    characters,
    characters.length > 12 ? { ...options, fill: true, align: 'RIGHT' } : options,
  )

// ---------------------------------------------------------------- reading the properties of a planned block

const LINE_BREAK = /\r?\n/
const LIST_SEPARATOR = /;|,(?!\d)/

/** Returns a property of a block as text, or `fallback` if the plan doesn't contain it. */
export function readText(props: BlockProps, name: string, fallback = ''): string {
  const value = props[name]
  return (Array.isArray(value) ? value.join(' ') : String(value ?? '')).trim() || fallback
}

/**
 * Returns a property of a block as a list. If the model wrote it as one text, it is split into lines, or else at commas
 * and semicolons.
 */
export function readList(
  props: BlockProps,
  name: string,
  fallback: readonly string[] = [],
  separator: RegExp = LIST_SEPARATOR,
): readonly string[] {
  const value = props[name]
  const words = String(value ?? '')
  const all = Array.isArray(value)
    ? (value as string[])
    : words.split(LINE_BREAK.test(words) ? LINE_BREAK : separator)
  const items = all.map((item) => item.trim())
  return items.some(Boolean) ? items : fallback
}

/**
 * Returns the list's entry at `index`, or `fallback` if the list is too short. For lists that belong together, such as
 * questions and answers, because the model may return fewer answers.
 */
export const entryOr = (list: readonly string[], index: number, fallback = ''): string =>
  list[index] || fallback

export interface FormTexts {
  title: string
  fields: readonly string[]
  placeholders: readonly string[]
  submit: string
}

/** Returns a form with its fields in a column. It has a button if `submit` contains a label for it. */
export function createForm(
  theme: DraftTheme,
  name: string,
  { title, fields, placeholders, submit }: FormTexts,
): LayerSpec {
  const input = (words: string) =>
    createRow(
      'Input',
      [createText(theme, 'body', words, { name: 'Placeholder', color: theme.p.muted, fill: true })],
      {
        pad: [12, 14],
        radius: theme.r,
        stroke: theme.p.border,
        fill: theme.p.background,
        align: 'CENTER',
        height: theme.web ? 48 : 44,
      },
    )
  return createSection(
    theme,
    name,
    [
      ...(title ? [createText(theme, 'title', title, { name: 'Title', fill: true })] : []),
      ...fields.map((field, i) =>
        createColumn(
          field,
          [createText(theme, 'label', field, { name: 'Label', fill: true }), input(entryOr(placeholders, i))],
          {
            gap: 0.75 * theme.s,
          },
        ),
      ),
      ...(submit ? [createButton(theme, submit, 'primary', !theme.web)] : []),
    ],
    { gap: 2 * theme.s },
  )
}
