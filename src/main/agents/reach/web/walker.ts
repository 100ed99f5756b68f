import type { CaptureBox } from '../../../../shared/agents/capture/index.ts'

export interface Walked {
  /** Null when nothing of it can be seen. */
  tree: CaptureBox | null
  title: string
  /** Of the page, as "#RRGGBBAA". */
  bg: string
}

/**
 * Runs in the page, and so knows nothing from outside: writes down the boxes and texts of one part as they stand.
 * Null when the selector finds nothing.
 */
export function walkPage(selector: string, mostBoxes: number): Walked | null {
  type Sides = [number, number, number, number]
  const PICTURES: Record<string, CaptureBox['kind']> = {
    ...{ img: 'img', picture: 'img', video: 'raster', canvas: 'raster', iframe: 'raster', svg: 'svg' },
    ...{ object: 'raster', embed: 'raster' },
  }
  const SKIPPED = new Set([
    'script',
    'style',
    'noscript',
    'template',
    'head',
    'link',
    'meta',
    'br',
    'wbr',
    'source',
  ])
  let boxes = 0

  // the page paints its colours itself, in whatever way they were written
  const brush = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
  const known = new Map<string, string>()
  const hex = (color: string): string => {
    const before = known.get(color)
    if (before !== undefined) return before
    brush.clearRect(0, 0, 1, 1)
    brush.fillStyle = '#000'
    brush.fillStyle = color
    brush.fillRect(0, 0, 1, 1)
    const [r = 0, g = 0, b = 0, a = 0] = brush.getImageData(0, 0, 1, 1).data
    const digits = [r, g, b, ...(a < 255 ? [a] : [])].map((byte) => byte.toString(16).padStart(2, '0'))
    const found = `#${digits.join('')}`.toUpperCase()
    known.set(color, found)
    return found
  }
  const seen = (color: string): string | undefined => {
    const found = hex(color)
    return found.length === 9 && found.endsWith('00') ? undefined : found
  }
  const px = (text: string): number => Number.parseFloat(text) || 0
  const rounded = (value: number): number => Math.round(value * 100) / 100

  const shadows = (text: string): CaptureBox['sh'] =>
    text === 'none'
      ? []
      : text.split(/,(?![^(]*\))/).map((one) => {
          const color = /(?:[a-z-]+\([^)]*\)|#[\da-f]+)/i.exec(one)?.[0] ?? '#000'
          const [x = 0, y = 0, blur = 0, spread = 0] =
            one
              .replace(color, '')
              .match(/-?[\d.]+px/g)
              ?.map(px) ?? []
          return { x, y, blur, spread, color: hex(color), ...(one.includes('inset') && { inset: true }) }
        })

  const place = (rect: DOMRect) => ({
    ...{ x: rounded(rect.x + scrollX), y: rounded(rect.y + scrollY) },
    ...{ w: rounded(rect.width), h: rounded(rect.height) },
  })
  const textStyle = (style: CSSStyleDeclaration): CaptureBox['ts'] => ({
    ...{ size: px(style.fontSize), weight: px(style.fontWeight), font: style.fontFamily },
    ...(style.fontStyle !== 'normal' && { italic: true }),
    ...(style.lineHeight !== 'normal' && { lh: px(style.lineHeight) }),
    ...{ ls: px(style.letterSpacing), align: style.textAlign, tt: style.textTransform },
    ...{ td: style.textDecorationLine, ell: style.textOverflow === 'ellipsis' },
  })

  /** How a box looks and lays out its children. */
  function look(style: CSSStyleDeclaration, of: DOMRect): Partial<CaptureBox> {
    const four = (name: (side: string) => string) =>
      ['top', 'right', 'bottom', 'left'].map((side) => px(style.getPropertyValue(name(side)))) as Sides
    const border = (side: string) =>
      px(style.getPropertyValue(`border-${side}-width`)) > 0
        ? seen(style.getPropertyValue(`border-${side}-color`))
        : undefined
    const corner = (name: string) => {
      const [radius = '0'] = style.getPropertyValue(`border-${name}-radius`).split(' ')
      const value = radius.endsWith('%') ? (px(radius) / 100) * of.width : px(radius)
      return rounded(Math.min(value, of.width / 2, of.height / 2))
    }
    const colors = {
      ...{ bg: seen(style.backgroundColor), fg: seen(style.color) },
      ...{ bt: border('top'), br: border('right'), bb: border('bottom'), bl: border('left') },
    }
    return {
      ...{ d: style.display, pos: style.position, fd: style.flexDirection, fw: style.flexWrap },
      ...{ jc: style.justifyContent, ai: style.alignItems, as: style.alignSelf, fg: px(style.flexGrow) },
      ...{ pad: four((side) => `padding-${side}`), mar: four((side) => `margin-${side}`) },
      ...{ bw: four((side) => `border-${side}-width`), gap: [px(style.rowGap), px(style.columnGap)] },
      radius: [corner('top-left'), corner('top-right'), corner('bottom-right'), corner('bottom-left')],
      ...{ c: colors, sh: shadows(style.boxShadow), opacity: px(style.opacity) },
      ...(style.backgroundImage !== 'none' && { bgi: style.backgroundImage }),
      clip: style.overflowX !== 'visible',
    }
  }

  /** One layer for each run of text between elements, where its lines stand. */
  function textBox(node: Text, style: CSSStyleDeclaration): CaptureBox | null {
    const isKept = style.whiteSpace.startsWith('pre')
    const chars = isKept ? node.data.replace(/\n$/, '') : node.data.replace(/\s+/g, ' ').trim()
    if (!chars.trim()) return null
    const range = document.createRange()
    range.selectNodeContents(node)
    const rect = range.getBoundingClientRect()
    if (rect.width < 1 || rect.height < 1) return null
    const tops = new Set([...range.getClientRects()].map(({ top }) => Math.round(top)))
    const size = px(style.fontSize)
    const lh = px(style.lineHeight) || size * 1.2
    const lines = tops.size
    const at = place(rect)
    // a line is higher than its letters, and a layer's text stands in the middle of it
    const height = rounded(lh * lines)
    return {
      ...{ kind: 'text', tag: '#text', ...at, y: rounded(at.y + (at.h - height) / 2), h: height },
      ...{ chars, lines, multi: lines > 1, c: { fg: hex(style.color) } },
      ts: { ...textStyle(style)!, lh: rounded(lh) },
    }
  }

  function pseudo(element: Element, which: '::before' | '::after', of: DOMRect): CaptureBox | null {
    const style = getComputedStyle(element, which)
    if (style.content === 'none' || style.content === 'normal' || style.display === 'none') return null
    if (style.position !== 'absolute') return null
    const [w, h] = [px(style.width), px(style.height)]
    if (w < 1 || h < 1) return null
    const x = of.x + px(getComputedStyle(element).borderLeftWidth) + px(style.left)
    const y = of.y + px(getComputedStyle(element).borderTopWidth) + px(style.top)
    return {
      kind: 'box',
      tag: which,
      ...look(style, new DOMRect(x, y, w, h)),
      ...place(new DOMRect(x, y, w, h)),
    }
  }

  /** From the back to the front. */
  const order = (style: CSSStyleDeclaration): number => {
    const z = Number(style.zIndex)
    if (Number.isFinite(z) && style.zIndex !== 'auto') return z === 0 ? 0.5 : z
    return style.position === 'static' ? 0 : 0.5
  }

  function within(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
    const nodes = [...(element.shadowRoot ?? element).childNodes].flatMap((node) =>
      node instanceof HTMLSlotElement
        ? node.assignedNodes().length
          ? node.assignedNodes()
          : [...node.childNodes]
        : [node],
    )
    const found = nodes.flatMap((node): { box: CaptureBox; z: number }[] => {
      if (node instanceof Text) {
        const box = textBox(node, style)
        return box ? [{ box, z: 0 }] : []
      }
      if (!(node instanceof Element)) return []
      const own = getComputedStyle(node)
      return walk(node, own).map((box) => ({ box, z: order(own) }))
    })
    return found.sort((a, b) => a.z - b.z).map(({ box }) => box)
  }

  function walk(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
    const tag = element.localName
    if (SKIPPED.has(tag) || style.display === 'none' || Number(style.opacity) === 0) return []
    if (boxes >= mostBoxes) return []
    if (style.display === 'contents') return within(element, style)
    const rect = element.getBoundingClientRect()
    const isHidden = style.visibility !== 'visible'
    const kind = PICTURES[tag] ?? 'box'
    if (kind !== 'box') {
      if (isHidden || rect.width < 1 || rect.height < 1) return []
      boxes++
      return [{ kind, tag, ...place(rect), ...look(style, rect) }]
    }
    const children = within(element, style)
    const field =
      element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement ? element : null
    const typed =
      field && !/^(?:checkbox|radio|range|color|file|hidden|image)$/.test(field.type) ? field : null
    if (typed && (typed.value || typed.placeholder)) children.push(fieldText(typed, style, rect))
    // a box without a size may still hold what stands out of it
    if (rect.width < 1 || rect.height < 1 || isHidden) return children
    boxes++
    const before = pseudo(element, '::before', rect)
    const after = pseudo(element, '::after', rect)
    return [
      {
        ...{ kind, tag, ...place(rect), ...look(style, rect), ts: textStyle(style) },
        cls: [...element.classList].slice(0, 3),
        children: [...(before ? [before] : []), ...children, ...(after ? [after] : [])],
      },
    ]
  }

  function fieldText(
    field: HTMLInputElement | HTMLTextAreaElement,
    style: CSSStyleDeclaration,
    rect: DOMRect,
  ): CaptureBox {
    const lh = px(style.lineHeight) || px(style.fontSize) * 1.2
    const [left, right] = [px(style.paddingLeft) + px(style.borderLeftWidth), px(style.paddingRight)]
    const isTall = field.localName === 'textarea'
    const y = isTall ? rect.y + px(style.paddingTop) : rect.y + (rect.height - lh) / 2
    const isSecret = field.type === 'password'
    const useph = !field.value
    return {
      ...{ kind: 'text', tag: '#text', fixed: true, lines: 1, useph },
      ...place(new DOMRect(rect.x + left, y, Math.max(1, rect.width - left - right), lh)),
      chars: isSecret && field.value ? '•'.repeat(field.value.length) : field.value || field.placeholder,
      c: { fg: hex(style.color), ph: hex(getComputedStyle(field, '::placeholder').color) },
      ts: { ...textStyle(style)!, lh: rounded(lh) },
    }
  }

  let root: Element | null = null
  try {
    root = document.querySelector(selector)
  } catch {
    // no selector at all finds nothing either
  }
  if (!root) return null
  const [tree = null] = walk(root, getComputedStyle(root))
  const back = [document.body, document.documentElement].map(
    (one) => one && seen(getComputedStyle(one).backgroundColor),
  )
  return { tree, title: document.title.slice(0, 300), bg: back.find(Boolean) ?? '#FFFFFF' }
}
