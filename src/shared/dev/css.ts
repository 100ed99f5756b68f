import { isText } from '../document/kinds.ts'
import { innerBoxes } from './css-inner.ts'
import { clips, declsOf, isVectorClass } from './css-layer.ts'
import { groupOf, sortDecls } from './css-order.ts'
import { runsOf } from './css-typography.ts'
import {
  COLLAPSE_AFTER,
  type CodeLine,
  type CodeSection,
  type CssDecl,
  type CssSnippet,
  type InspectInput,
} from './inspection.ts'

/** Returns the CSS declarations of a layer, grouped by topic. */
export function cssSnippet(input: InspectInput): CssSnippet {
  const text = isText(input.node.type)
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
  const decls = sortDecls(declsOf(input))
  for (const decl of decls) {
    const { property } = decl
    const group = property === 'text-shadow' ? 'shadow' : groupOf(property)
    const typed = group === 'shadow' || group === 'font' || group === 'typography'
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
    runs: runsOf(input),
    inner: text || isVectorClass(input.node) ? [] : innerBoxes(input, clips(input.node), position.length > 0),
    ...(text && input.styles.text && { textStyle: input.styles.text }),
    ...(input.styles.effect && { effectStyle: input.styles.effect }),
  }
}

/** Converts declarations to rows with readable names, for a list instead of code. */
export const listRows = (decls: readonly CssDecl[]) =>
  decls.map(({ property, value }) => {
    const words = property.replace(/^-webkit-/, '').replaceAll('-', ' ')
    return { label: words[0].toUpperCase() + words.slice(1), value }
  })

export const cssComment = (text: string) => `/* ${text.replace(/\s+/g, ' ').replaceAll('*/', '* /')} */`

/** Formats declarations as lines of code. Those that come from a style are placed below a comment with its name. */
export function groupLines(
  decls: readonly CssDecl[],
  styles: { font?: string; effect?: string },
): CodeLine[] {
  const lines: CodeLine[] = []
  let before: CssDecl['part']
  for (const { property, value, comment, hint, part } of decls) {
    const style = part === 'font' ? styles.font : part && styles.effect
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

export function cssSections(input: InspectInput): CodeSection[] {
  const { layout, position, other, typography, style, runs, inner, textStyle, effectStyle } =
    cssSnippet(input)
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
        lines: groupLines(decls, { font: textStyle, effect: effectStyle }),
        collapseAfterIndex: COLLAPSE_AFTER,
        ...(selector && { selector }),
      }),
    )
  for (const { name, decls, selector } of inner) {
    const within = groupLines(decls, {}).map((line) => ({ ...line, indent: 1 }))
    const lines = [{ code: `${selector} {`, indent: 0 }, ...within, { code: '}', indent: 0 }]
    sections.push({ name, language: 'css', lines, collapseAfterIndex: COLLAPSE_AFTER })
  }
  if (input.svg && isVectorClass(input.node))
    sections.push(svgSection(input.svg.markup, input.svg.transformed))
  return sections
}

export function svgSection(markup: string, transformed: boolean): CodeSection {
  const lines: CodeLine[] = []
  let depth = 0
  for (const code of markup.split(/\r\n?|\n/).map((line) => line.trim())) {
    if (!code) continue
    const closing = code.startsWith('</')
    if (closing) depth = Math.max(0, depth - 1)
    lines.push({ code, indent: depth })
    if (code.startsWith('<') && !closing && !code.endsWith('/>') && !/<\/[^<>]*>$/.test(code)) depth++
  }
  if (transformed && lines[0]) lines[0].hint = { id: 'transform_included_in_svg' }
  return { name: 'SVG', language: 'html', lines, collapseAfterIndex: COLLAPSE_AFTER }
}
