import {
  type InlineSegment,
  type InlineStyle,
  isListSegment,
  isMentionSegment,
  type MessageSegment,
  type TextSegment,
} from '../../../../shared/comments/records.ts'
import { isCommentLink } from '../../../../shared/comments/text.ts'

// What stands in the composer's field, as segments and back.

/** What reading asks of the page's nodes. */
export interface FieldNode {
  /** Upper case for elements, "#text" for text. */
  readonly nodeName: string
  readonly textContent: string | null
  readonly childNodes: ArrayLike<FieldNode>
  getAttribute?(name: string): string | null
}

export const MENTION = 'data-mention'
/** Holds a mention. */
export const AROUND = 'data-around'

const STYLE_OF: Record<string, InlineStyle> = {
  B: 'b',
  STRONG: 'b',
  I: 'i',
  EM: 'i',
  S: 's',
  STRIKE: 's',
  DEL: 's',
}
const BLOCKS = new Set(['DIV', 'P', 'LI'])
const LISTS: Record<string, 'ol' | 'ul'> = { OL: 'ol', UL: 'ul' }

type Look = Omit<TextSegment, 't'>

export function readSegments(field: FieldNode): MessageSegment[] {
  const all: MessageSegment[] = []
  let run: InlineSegment[] = []
  const endRun = () => {
    all.push(...withoutLastBreaks(run))
    run = []
  }
  const readLines = (nodes: FieldNode['childNodes']) => {
    for (const node of Array.from(nodes)) {
      const kind = LISTS[node.nodeName]
      if (kind) {
        endRun()
        all.push({ styles: [kind] as ['ol'] | ['ul'], children: readItems(node) })
      } else if (holdsList(node)) {
        if (BLOCKS.has(node.nodeName)) breakLine(run)
        readLines(node.childNodes)
      } else readInline(node, {}, run)
    }
  }
  readLines(field.childNodes)
  endRun()
  return all
}

/** The browser puts each line but the first into a block, and a list that is made there with it; or into a span. */
const holdsList = ({ childNodes }: FieldNode): boolean =>
  Array.from(childNodes).some((child) => child.nodeName in LISTS || holdsList(child))

const readItems = ({ childNodes }: FieldNode) =>
  Array.from(childNodes)
    .filter(({ nodeName }) => nodeName !== '#text')
    .map((item) => {
      const children: InlineSegment[] = []
      for (const each of Array.from(item.childNodes)) readInline(each, {}, children)
      return { children }
    })

function withoutLastBreaks(run: readonly InlineSegment[]): readonly InlineSegment[] {
  const last = run.at(-1)
  if (!last || isMentionSegment(last)) return run
  const t = last.t.replace(/\n+$/, '')
  return t ? [...run.slice(0, -1), { ...last, t }] : run.slice(0, -1)
}

function readInline(node: FieldNode, look: Look, out: InlineSegment[]): void {
  const { nodeName } = node
  const text = (node.textContent ?? '').replaceAll('\u00a0', ' ')
  if (nodeName === '#text') return add(out, { t: text, ...look })
  const person = node.getAttribute?.(MENTION)
  if (person != null) return void out.push({ t: text, user_id: person })
  const { styles = [], link } = look
  if (nodeName === 'BR') return add(out, { t: '\n', ...(styles.length > 0 && { styles }) })
  if (BLOCKS.has(nodeName)) breakLine(out)
  const style = STYLE_OF[nodeName]
  const within = style && !styles.includes(style) ? [...styles, style] : styles
  const target = nodeName === 'A' ? node.getAttribute?.('href') : link
  const inner = { ...(within.length > 0 && { styles: within }), ...(target && { link: target }) }
  for (const child of Array.from(node.childNodes)) readInline(child, inner, out)
}

/** Blocks begin a line of their own. */
function breakLine(out: InlineSegment[]): void {
  const last = out.at(-1)
  if (last && !last.t.endsWith('\n')) add(out, { t: '\n' })
}

function add(out: InlineSegment[], segment: TextSegment): void {
  if (!segment.t) return
  const last = out.at(-1)
  const joins =
    last &&
    !isMentionSegment(last) &&
    last.link === segment.link &&
    String(last.styles ?? '') === String(segment.styles ?? '')
  if (joins) out[out.length - 1] = { ...last, t: last.t + segment.t }
  else out.push(segment)
}

/** A piece of the field, for whoever makes the page's nodes. */
export type Markup = string | { tag: string; attributes?: Record<string, string>; children: Markup[] }

/** What the field holds for a text: reading it gives the same segments. */
export const markupOf = (segments: readonly MessageSegment[]): Markup[] =>
  segments.flatMap((segment): Markup[] => {
    if (!isListSegment(segment)) return [inlineMarkup(segment)].flat()
    const items = segment.children.map(({ children }) => ({
      tag: 'li',
      children: children.flatMap((each) => inlineMarkup(each)),
    }))
    return [{ tag: segment.styles[0], children: items }]
  })

function inlineMarkup(segment: InlineSegment): Markup[] {
  if (isMentionSegment(segment)) {
    const name = { tag: 'data', attributes: { [MENTION]: segment.user_id }, children: [segment.t] }
    // else the caret finds no place before a name that begins a line, and jumps to the line above
    return [{ tag: 'span', attributes: { [AROUND]: '' }, children: [name] }]
  }
  let inside = segment.t
    .split('\n')
    .flatMap((line, at): Markup[] => [...(at ? [{ tag: 'br', children: [] }] : []), ...(line ? [line] : [])])
  // the first outermost, as they are read
  for (const style of [...(segment.styles ?? [])].reverse()) inside = [{ tag: style, children: inside }]
  return isCommentLink(segment.link)
    ? [{ tag: 'a', attributes: { href: segment.link }, children: inside }]
    : inside
}

/** Whether the plain text would lose something. */
export const isRich = (segments: readonly MessageSegment[]): boolean =>
  segments.some(
    (segment) =>
      isListSegment(segment) ||
      (!isMentionSegment(segment) && Boolean(segment.styles?.length || segment.link)),
  )
