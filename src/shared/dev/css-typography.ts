/*
 * Turns the settings of a text layer into CSS declarations, and lists the parts of the text that
 * look different from the rest. Declarations leave through a `set` callback, so the caller decides
 * how they are collected, and values that a variable may supply pass through `variableOrLiteral`
 * first. To find the differing parts, the same declarations are built for the layer and for the
 * layer merged with a style's overrides, and the two sets are compared. Truncation, vertical
 * alignment and word breaking depend on the layer's box, so they are written separately and are
 * not part of that comparison.
 */
import { isText } from '../document/layer-kinds.ts'
import type { EngineNodeChange } from '../schema/index.ts'
import { sortCssDeclarations } from './css-order.ts'
import { backgroundCss, paintAsCssColor } from './css-paints.ts'
import { type CssDecl, type CssRun, type InspectInput, layerSize, type VariableWriter } from './inspection.ts'
import { formatPercent, formatPixels } from './numbers.ts'
import { firstSolidPaint, formatCssColor, visiblePaints } from './paints.ts'
import { lineHeightOf, typographyOf } from './type-info.ts'

type SetDeclaration = (decl: CssDecl) => void
type Length = { value: number; units?: string }
/**
 * The comment holds the same length in the other unit, for example pixels beside a percentage.
 */
type ValueWithComment = Pick<CssDecl, 'value' | 'comment'>

/** Writes the declarations for a text's font and style, by calling `set` for each of them. */
export function addTypographyDeclarations(
  node: EngineNodeChange,
  input: Pick<InspectInput, 'variables'>,
  set: SetDeclaration,
  variableOrLiteral: VariableWriter,
) {
  // A text without a visible fill gets no colour declaration at all.
  addTextColorDeclarations(node, input, set)
  const type = typographyOf(node)
  if (type.align !== 'LEFT')
    set({ property: 'text-align', value: type.align === 'JUSTIFIED' ? 'justify' : type.align.toLowerCase() })
  // By default, browsers show several spaces or line breaks as a single space.
  if (/ {2}|\n/.test(node.textData?.characters ?? '')) set({ property: 'white-space', value: 'pre-wrap' })
  if (node.textWrapStyle === 'BALANCE' || node.textWrapStyle === 'PRETTY')
    set({ property: 'text-wrap-style', value: node.textWrapStyle.toLowerCase() })
  if (node.leadingTrim === 'CAP_HEIGHT') {
    const hint = { id: 'leading_trim' }
    set({ property: 'leading-trim', value: 'both', hint })
    set({ property: 'text-edge', value: 'cap', hint })
  }
  addFontFeatureDeclarations(node, set)

  // Marks a declaration as belonging to the font. `written` is either a bare value or a value that
  // brings its own comment.
  const font = (property: string, written: string | ValueWithComment) =>
    set({ property, ...(typeof written === 'string' ? { value: written } : written), part: 'font' })
  font('font-family', variableOrLiteral('FONT_FAMILY', familyCss(type.family)))
  font('font-size', variableOrLiteral('FONT_SIZE', formatPixels(type.size)))
  font('font-style', type.italic ? 'italic' : 'normal')
  font('font-weight', variableOrLiteral('FONT_STYLE', String(type.weight)))
  font('line-height', cssLineHeight(node, variableOrLiteral))
  if (type.textCase === 'SMALL_CAPS') font('font-variant', 'small-caps')
  if (type.textCase === 'SMALL_CAPS_FORCED') font('font-variant', 'all-small-caps')
  font('letter-spacing', variableOrLiteral('LETTER_SPACING', formatPixels(type.letterSpacingPx)))
  if (type.decoration === 'UNDERLINE') {
    font('text-decoration-line', 'underline')
    font('text-decoration-style', (node.textDecorationStyle ?? 'SOLID').toLowerCase())
    font('text-decoration-skip-ink', node.textDecorationSkipInk === false ? 'none' : 'auto')
    // Paints without a colour are dropped first, because the colour is read below without a check.
    // If none is left, the declaration is omitted and browsers draw the line in the colour of the
    // text.
    const paint = firstSolidPaint(node.textDecorationFillPaints?.filter((each) => each.color))
    if (paint) font('text-decoration-color', formatCssColor(paint.color!, paint.opacity))
    font('text-decoration-thickness', cssDecorationLength(node.textDecorationThickness, type.size))
    font('text-underline-offset', cssDecorationLength(node.textUnderlineOffset, type.size))
    font('text-underline-position', 'from-font')
  }
  if (type.decoration === 'STRIKETHROUGH') font('text-decoration-line', 'line-through')
  // Small caps have no entry in the table, since `font-variant` has already expressed them above.
  const transform = TRANSFORMS[type.textCase]
  if (transform) font('text-transform', transform)
}

/** Writes the declarations for the vertical alignment of a text in its box, and for truncating it. */
export function addTextBoxDeclarations(
  node: EngineNodeChange,
  hasFixedHeight: boolean,
  set: (property: string, value: string) => void,
) {
  const { textAlignVertical: place, textAutoResize = 'NONE', textTruncation, maxLines = 0 } = node
  if (textTruncation === 'ENDING') {
    const line = lineHeightOf(typographyOf(node))
    // The number of whole lines that fit into the box, but at least one. The 0.01 absorbs
    // rounding: a height of 59.9 with lines of 20 gives 2.995, which must still count as 3 lines.
    const room = Math.max(1, Math.floor(layerSize(node).y / line + 0.01))
    // With a fixed height, the line limit can't exceed what fits: a limit of 5 in a box for 3
    // lines gives 3. Otherwise the limit applies as it is. A limit of 0 means that there is none,
    // so the box decides.
    const lines = maxLines && hasFixedHeight ? Math.min(maxLines, room) : maxLines || room
    if (lines === 1 && node.textAlignHorizontal === 'RIGHT') {
      // In right-aligned text, browsers would put the ellipsis outside the box.
      set('white-space', 'nowrap')
      set('text-overflow', 'ellipsis')
    } else {
      set('display', '-webkit-box')
      set('-webkit-box-orient', 'vertical')
      set('-webkit-line-clamp', String(lines))
    }
    set('overflow', 'hidden')
    // A height of 50 with lines of 20 shows 2 lines and leaves 10, which becomes one border of
    // 10px, or two of 5px if the text is centred. The result is negative if the box is lower than
    // a single line, and then no border is written.
    const rest = hasFixedHeight ? layerSize(node).y - lines * line : 0
    if (rest >= 0.5) {
      // If the height isn't a multiple of the line height, a part of the next line would be visible. A transparent
      // border covers the remaining space.
      const [above, below] =
        place === 'BOTTOM' ? [rest, 0] : place === 'CENTER' ? [rest / 2, rest / 2] : [0, rest]
      if (above) set('border-top', `${formatPixels(above)} solid transparent`)
      if (below) set('border-bottom', `${formatPixels(below)} solid transparent`)
      // Makes the borders part of the layer's height. Otherwise they would be added to it, and the
      // box would grow.
      set('box-sizing', 'border-box')
    }
  }
  // Browsers only truncate a long word with an ellipsis if the word may be broken, and the box can become narrower than
  // the word.
  if (textAutoResize !== 'WIDTH_AND_HEIGHT' && (textTruncation === 'ENDING' || mayContainTooWideWord(node)))
    set('overflow-wrap', 'anywhere')
  if (textAutoResize === 'NONE' && place && place !== 'TOP')
    set('align-content', place === 'CENTER' ? 'center' : 'end')
}

/** Estimated maximum width of characters, relative to the font size. The first matching entry applies. */
const LETTER_WIDTHS: readonly [letters: RegExp, width: number][] = [
  [/[fijlrtI.,:;'!|()]/, 0.45],
  [/[mwMW@%—]/, 1.05],
  [/\p{Lu}/u, 0.85],
  [/./u, 0.7],
]
/** Characters after which browsers can always start a new line. */
const BREAKS = /[\s\u2028-]|\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}/u

/**
 * Whether the text may contain a word that is wider than its box. The canvas breaks such a word, whereas browsers let
 * it overflow by default.
 */
function mayContainTooWideWord(node: EngineNodeChange): boolean {
  // Adds up estimated letter widths and letter spacing, word by word, and stops as soon as a word
  // exceeds the box. At size 20 without spacing, "Willow" counts as (1.05 + 3 × 0.45 + 0.7 + 1.05)
  // × 20 = 83, so it is too wide for a box of 80.
  const { size, letterSpacingPx } = typographyOf(node)
  const widthOf = (letter: string) => LETTER_WIDTHS.find(([letters]) => letters.test(letter))?.[1] ?? 0
  const most = layerSize(node).x
  return (node.textData?.characters ?? '').split(BREAKS).some((word) => {
    let width = 0
    for (const letter of word) {
      width += widthOf(letter) * size + letterSpacingPx
      if (width > most) return true
    }
    return false
  })
}

const TRANSFORMS: Partial<Record<string, string>> = {
  UPPER: 'uppercase',
  LOWER: 'lowercase',
  TITLE: 'capitalize',
}

/**
 * Only a name that is a single identifier stays unquoted, such as Inter. Names with spaces or a
 * leading digit are quoted, and quotes and backslashes in them are escaped so that they can't end
 * the string early.
 */
const familyCss = (family: string) =>
  /^[\p{L}_-][\p{L}\p{N}_-]*$/u.test(family) ? family : `"${family.replace(/["\\]/g, '\\$&')}"`

function addTextColorDeclarations(
  node: EngineNodeChange,
  input: Pick<InspectInput, 'variables'>,
  set: SetDeclaration,
) {
  const fills = visiblePaints(node.fillPaints)
  const [paint] = fills
  if (!paint) return
  // Variables are bound to positions in the complete list, which includes hidden fills, so the
  // index must not come from the filtered one.
  const index = node.fillPaints!.indexOf(paint)
  // Spread last into the declaration, so this hint replaces one that came with the colour. With a
  // single fill, `false` is spread, which adds nothing.
  const single = fills.length > 1 && { hint: { id: 'single_paint' } }
  if (paint.type === 'SOLID') {
    set({ property: 'color', ...paintAsCssColor(paint, input, 'fillPaints', index), ...single })
    return
  }
  // CSS can't use a gradient or an image as a text colour. It is therefore painted as a
  // background, cut to the shape of the letters, and seen through their transparent fill. The
  // `background` shorthand resets `background-clip`, so it is set before it.
  const value = backgroundCss(paint, input, index, layerSize(node), false)
  if (value === null) return
  set({ property: 'background', value, ...single })
  set({ property: 'background-clip', value: 'text' })
  set({ property: '-webkit-background-clip', value: 'text' })
  set({ property: '-webkit-text-fill-color', value: 'transparent' })
}

/** Font features for which CSS has a keyword. */
const NUMERIC: Partial<Record<string, string>> = {
  LNUM: 'lining-nums',
  ONUM: 'oldstyle-nums',
  PNUM: 'proportional-nums',
  TNUM: 'tabular-nums',
  FRAC: 'diagonal-fractions',
  AFRC: 'stacked-fractions',
  ORDN: 'ordinal',
  ZERO: 'slashed-zero',
}

/**
 * Sorts each feature into one of three places: kerning has its own property, features with a
 * keyword go to `font-variant-numeric`, and the others are written by tag. A feature that has a
 * keyword but is turned off writes nothing. One that is both toggled on and chosen by a variant
 * field, such as TNUM, is still listed once.
 */
function addFontFeatureDeclarations(node: EngineNodeChange, set: SetDeclaration) {
  const features: [tag: string, on: boolean][] = [
    ...(node.toggledOnOTFeatures ?? []).map((tag): [string, boolean] => [tag, true]),
    ...(node.toggledOffOTFeatures ?? []).map((tag): [string, boolean] => [tag, false]),
  ]
  const wanted: [tag: string, on: unknown][] = [
    ['LNUM', node.fontVariantNumericFigure === 'LINING'],
    ['ONUM', node.fontVariantNumericFigure === 'OLDSTYLE'],
    ['TNUM', node.fontVariantNumericSpacing === 'TABULAR'],
    ['PNUM', node.fontVariantNumericSpacing === 'PROPORTIONAL'],
    ['FRAC', node.fontVariantNumericFraction === 'DIAGONAL'],
    ['ORDN', node.fontVariantOrdinal],
    ['ZERO', node.fontVariantSlashedZero],
  ]
  for (const [tag, on] of wanted) if (on) features.push([tag, true])

  const numeric: string[] = []
  const settings: string[] = []
  for (const [tag, on] of features) {
    const word = NUMERIC[tag]
    if (tag === 'KERN') set({ property: 'font-kerning', value: on ? 'normal' : 'none' })
    else if (!word) settings.push(`'${tag.toLowerCase()}' ${on ? 'on' : 'off'}`)
    else if (on && !numeric.includes(word)) numeric.push(word)
  }
  if (numeric.length) set({ property: 'font-variant-numeric', value: numeric.join(' ') })
  if (settings.length) set({ property: 'font-feature-settings', value: settings.join(', ') })
}

/**
 * The unit chosen in the layer decides which measure becomes the value, and the other one becomes
 * the comment. A percentage must be present whenever the pixels are, as it is read without a
 * check.
 */
function cssLineHeight(node: EngineNodeChange, variableOrLiteral: VariableWriter): ValueWithComment {
  const { lineHeightPx, lineHeightPercent, lineHeightUnit } = typographyOf(node)
  if (lineHeightPx === null) return { value: 'normal' }
  const [pixels, share] = [formatPixels(lineHeightPx), formatPercent(lineHeightPercent!)]
  return lineHeightUnit === 'PIXELS'
    ? { value: variableOrLiteral('LINE_HEIGHT', pixels), comment: share }
    : { value: variableOrLiteral('LINE_HEIGHT', share), comment: pixels }
}

/**
 * Without a length, or with an unknown unit, the browser decides. At a font size of 20, 5 percent
 * gets a comment of 1 pixel, and 2 pixels get one of 10 percent. A font size of 0 leaves out the
 * percentage, which would need a division by zero.
 */
function cssDecorationLength(length: Length | undefined, fontSize: number): ValueWithComment {
  if (length?.units === 'PERCENT')
    return { value: formatPercent(length.value), comment: formatPixels((length.value / 100) * fontSize) }
  if (length?.units !== 'PIXELS') return { value: 'auto' }
  return {
    value: formatPixels(length.value),
    ...(fontSize && { comment: formatPercent((length.value / fontSize) * 100) }),
  }
}

const NAME_LENGTH = 10

const shownLine = (node: EngineNodeChange): number => lineHeightOf(typographyOf(node))

/**
 * Whether a style in a text only applies to whole lines, so that no line also contains characters with another style.
 */
function coversWholeLines({ textData }: EngineNodeChange, styleId: number): boolean {
  const { characters = '', characterStyleIDs: ids = [] } = textData ?? {}
  // Each character only looks at its direct neighbours: on both sides there must be the same
  // style, a line break or the end of the text. Checked for every character, this reaches the
  // edges of the line. In "ab", a style on "b" alone fails because "a" has another one. Line
  // breaks themselves may have any style.
  return ids.every((id, at) => {
    if (id !== styleId || characters[at] === '\n') return true
    const begins = at === 0 || characters[at - 1] === '\n' || ids[at - 1] === styleId
    return begins && (at + 1 >= characters.length || characters[at + 1] === '\n' || ids[at + 1] === styleId)
  })
}

/** Returns the CSS for the parts of a text that are styled differently from the rest. Each style is listed once. */
export function styledTextRuns({ node }: Pick<InspectInput, 'node'>): CssRun[] {
  const { characters = '', characterStyleIDs: ids = [], styleOverrideTable: table = [] } = node.textData ?? {}
  if (!isText(node.type) || !ids.length || !table.length) return []
  // Collects the declarations by property, with literal values instead of variables, so that two
  // styles can be compared by value.
  const declsOf = (styled: EngineNodeChange) => {
    const decls = new Map<string, CssDecl>()
    addTypographyDeclarations(
      styled,
      { variables: {} },
      ({ part, ...decl }) => decls.set(decl.property, decl),
      (_, literal) => literal,
    )
    return decls
  }
  const own = declsOf(node)
  // The styles handled so far, in order of appearance. `null` marks a style that looks like the
  // layer itself, so that it isn't examined again.
  const taken = new Map<number, CssRun | null>()
  for (let from = 0, to = 0; from < ids.length; from = to) {
    const id = ids[from]
    while (to < ids.length && ids[to] === id) to++
    const text = characters.slice(from, to)
    // Skips id 0, styles already handled and ids without an entry in the table. A run of mere
    // whitespace is skipped without being recorded, so a later run of the same style can still
    // supply the name.
    const style = id && !taken.has(id) && text.trim() && table.find((entry) => entry.styleID === id)
    if (!style) continue
    // Overrides win over the layer's own fields, except for its identity and type.
    const styled = { ...node, ...style, guid: node.guid, type: node.type }
    const decls = declsOf(styled)
    // Without this, lines with smaller text would be as high as the lines of the surrounding text.
    if (shownLine(styled) < shownLine(node) && node.textTruncation !== 'ENDING' && coversWholeLines(node, id))
      decls.set('display', { property: 'display', value: 'block' })
    // Compares in both directions. If the layer is underlined and the run isn't, all declarations
    // of the run may match, and only the missing `text-decoration-line` reveals the difference.
    // Hints and comments don't count.
    const differs =
      [...decls].some(([property, { value }]) => own.get(property)?.value !== value) ||
      [...own.keys()].some((property) => !decls.has(property))
    const name = text.length > NAME_LENGTH ? `${text.slice(0, NAME_LENGTH)}...` : text
    taken.set(id, differs ? { name, decls: sortCssDeclarations([...decls.values()]) } : null)
  }
  return [...taken.values()].filter((run) => run !== null)
}
