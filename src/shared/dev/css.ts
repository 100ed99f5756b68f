/*
 * Turns the declarations of a layer into titled sections of code. `generateCssSnippet` sorts them
 * and deals them out by topic, and `generateCssCode` formats these groups, leaves out empty ones,
 * and appends pseudo-elements and SVG markup. Names of styles travel beside the declarations and
 * become comments at the end, in `formatDeclarations`.
 */
import { isText } from '../document/layer-kinds.ts'
import { clipsContents, isVectorClass, layerCssDeclarations } from './css-layer.ts'
import { cssGroupOf, sortCssDeclarations } from './css-order.ts'
import { createPseudoElements } from './css-pseudo-elements.ts'
import { styledTextRuns } from './css-typography.ts'
import {
  type CodeLine,
  type CodeSection,
  type CssDecl,
  type CssSnippet,
  type InspectInput,
  VISIBLE_SECTION_LINES,
} from './inspection.ts'

/** Returns the CSS declarations of a layer, grouped by topic. */
export function generateCssSnippet(input: InspectInput): CssSnippet {
  const text = isText(input.node.type)
  // The keys have to cover the groups that `cssGroupOf` returns. The cast hides a missing one from
  // the type checker, and `push` would throw on it.
  const buckets = {
    layout: [],
    position: [],
    other: [],
    typography: [],
    shadow: [],
    font: [],
    style: [],
    effect: [],
  } as Record<string, CssDecl[]>
  // Sorting comes before the split, so each group keeps the sorted order.
  const decls = sortCssDeclarations(layerCssDeclarations(input))
  for (const decl of decls) {
    const { property } = decl
    const group = property === 'text-shadow' ? 'shadow' : cssGroupOf(property)
    const typed = group === 'shadow' || group === 'font' || group === 'typography'
    // Leaves out positions other than absolute, and text properties on layers that aren't text.
    if ((property === 'position' && decl.value !== 'absolute') || (typed && !text)) continue
    buckets[group ?? 'other'].push(decl)
  }
  const { layout, position, other, typography, shadow, font, style, effect } = buckets
  return {
    layout,
    position,
    other,
    typography: [...typography, ...shadow, ...font],
    style: [...style, ...effect],
    runs: styledTextRuns(input),
    inner:
      text || isVectorClass(input.node)
        ? []
        : createPseudoElements(input, clipsContents(input.node), position.length > 0),
    ...(text && input.styles.text && { textStyle: input.styles.text }),
    ...(input.styles.effect && { effectStyle: input.styles.effect }),
  }
}

/** Converts declarations to rows with readable names, for a list instead of code. */
export const cssDeclarationRows = (decls: readonly CssDecl[]) =>
  decls.map(({ property, value }) => {
    // For example, "-webkit-line-clamp" becomes "Line clamp".
    const words = property.replace(/^-webkit-/, '').replaceAll('-', ' ')
    return { label: words[0].toUpperCase() + words.slice(1), value }
  })

/**
 * Style names are free text: a comment end inside one would close the comment early and turn the
 * rest into code.
 */
export const cssComment = (text: string) => `/* ${text.replace(/\s+/g, ' ').replaceAll('*/', '* /')} */`

/**
 * Formats declarations as lines of code. Declarations that come from a style are placed below a comment with the
 * style's name.
 */
export function formatDeclarations(
  decls: readonly CssDecl[],
  styleNames: { font?: string; effect?: string },
): CodeLine[] {
  const lines: CodeLine[] = []
  let before: CssDecl['part']
  for (const { property, value, comment, hint, part } of decls) {
    // Parts other than "font" take the name of the effect style; declarations without a part get
    // none.
    const style = part === 'font' ? styleNames.font : part && styleNames.effect
    // A name is written where the part changes. Going from shadow to effect is no change, as both
    // belong to the same style.
    if (style && part !== before && !(before === 'shadow' && part === 'effect')) {
      if (lines.length) lines.push({ code: '', indent: 0 })
      lines.push({ code: cssComment(style), indent: 0 })
    }
    const code = `${property}: ${value};${comment ? ` /* ${comment} */` : ''}`
    lines.push({ code, indent: 0, ...(hint && { hint }) })
    before = part
  }
  return lines
}

export function generateCssCode(input: InspectInput): CodeSection[] {
  const { layout, position, other, typography, style, runs, inner, textStyle, effectStyle } =
    generateCssSnippet(input)
  // Runs are numbered before empty sections are filtered out, so the second run stays `.run-2`
  // even if the first has no declarations.
  const parts: [name: string, decls: readonly CssDecl[], selector?: string][] = [
    ['Layout', layout],
    ['Position', position],
    ['Other', other],
    ['Typography', typography],
    ['Style', style],
    ...runs.map(({ name, decls }, i): [string, CssDecl[], string] => [name, decls, `.run-${i + 1}`]),
  ]
  const sections = parts
    .filter(([, decls]) => decls.length)
    .map(
      ([name, decls, selector]): CodeSection => ({
        name,
        language: 'css',
        lines: formatDeclarations(decls, { font: textStyle, effect: effectStyle }),
        collapseAfterIndex: VISIBLE_SECTION_LINES,
        ...(selector && { selector }),
      }),
    )
  for (const { name, decls, selector } of inner) {
    // No style names are passed, so these rules get no comments.
    const within = formatDeclarations(decls, {}).map((line) => ({ ...line, indent: 1 }))
    const lines = [{ code: `${selector} {`, indent: 0 }, ...within, { code: '}', indent: 0 }]
    sections.push({ name, language: 'css', lines, collapseAfterIndex: VISIBLE_SECTION_LINES })
  }
  if (input.svg && isVectorClass(input.node))
    sections.push(createSvgSection(input.svg.markup, input.svg.transformed))
  return sections
}

export function createSvgSection(markup: string, includesTransform: boolean): CodeSection {
  const lines: CodeLine[] = []
  let depth = 0
  for (const code of markup.split(/\r\n?|\n/).map((line) => line.trim())) {
    if (!code) continue
    const closing = code.startsWith('</')
    // Stays at 0 if the markup closes more tags than it opened.
    if (closing) depth = Math.max(0, depth - 1)
    lines.push({ code, indent: depth })
    // Deepens after a line that leaves its tag open. `<path/>` and `<text>a</text>` are complete
    // and don't count.
    if (code.startsWith('<') && !closing && !code.endsWith('/>') && !/<\/[^<>]*>$/.test(code)) depth++
  }
  // Empty markup has no first line to carry the hint.
  if (includesTransform && lines[0]) lines[0].hint = { id: 'transform_included_in_svg' }
  return { name: 'SVG', language: 'html', lines, collapseAfterIndex: VISIBLE_SECTION_LINES }
}
