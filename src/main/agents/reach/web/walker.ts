import type { CaptureBox } from '../../../../shared/agents/capture/index.ts'

export interface Walked {
  /** Null when nothing of it can be seen. */
  tree: CaptureBox | null
  title: string
  /** Of the page, as "#RRGGBBAA". */
  bg: string
  /** Of the whole page, in px. */
  height: number
  /** There were more boxes than may be read: some of the page is missing. */
  isCut: boolean
  /** How many of the marks that style sheets put before and after elements are missing. */
  unmade: number
}

/**
 * Runs in the page, and so knows nothing from outside: writes down the boxes and texts of one part as they stand.
 * Null when the selector finds nothing.
 */
export function walkPage(selector: string, mostBoxes: number): Walked | null {
  type Sides = [number, number, number, number]
  const PICTURES: Record<string, CaptureBox['kind']> = {
    img: 'img',
    picture: 'img',
    video: 'raster',
    canvas: 'raster',
    iframe: 'raster',
    svg: 'svg',
    object: 'raster',
    embed: 'raster',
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
  const MOST_MADE = 300
  const MOST_LOOKED = 20_000
  let [boxes, made, unmade, pictures] = [0, 0, 0, 0]
  let isCut = false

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
    x: rounded(rect.x + scrollX),
    y: rounded(rect.y + scrollY),
    w: rounded(rect.width),
    h: rounded(rect.height),
  })
  const textStyle = (style: CSSStyleDeclaration): CaptureBox['ts'] => ({
    size: px(style.fontSize),
    weight: px(style.fontWeight),
    font: style.fontFamily,
    ...(style.fontStyle !== 'normal' && { italic: true }),
    ...(style.lineHeight !== 'normal' && { lh: px(style.lineHeight) }),
    ls: px(style.letterSpacing),
    align: style.textAlign,
    tt: style.textTransform,
    td: style.textDecorationLine,
    ell: style.textOverflow === 'ellipsis',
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
      bg: seen(style.backgroundColor),
      fg: seen(style.color),
      bt: border('top'),
      br: border('right'),
      bb: border('bottom'),
      bl: border('left'),
    }
    return {
      d: style.display,
      pos: style.position,
      fd: style.flexDirection,
      fw: style.flexWrap,
      jc: style.justifyContent,
      ai: style.alignItems,
      as: style.alignSelf,
      fg: px(style.flexGrow),
      pad: four((side) => `padding-${side}`),
      mar: four((side) => `margin-${side}`),
      bw: four((side) => `border-${side}-width`),
      gap: [px(style.rowGap), px(style.columnGap)],
      radius: [corner('top-left'), corner('top-right'), corner('bottom-right'), corner('bottom-left')],
      c: colors,
      sh: shadows(style.boxShadow),
      opacity: px(style.opacity),
      ...(style.backgroundImage !== 'none' && { bgi: style.backgroundImage }),
      clip: style.overflowX !== 'visible',
    }
  }

  /** A text that has its element for itself is one layer with lines; beside others each of its lines is one. */
  function textBoxes(node: Text, style: CSSStyleDeclaration): CaptureBox[] {
    const isKept = style.whiteSpace.startsWith('pre')
    const chars = isKept ? node.data.replace(/\n$/, '') : node.data.replace(/\s+/g, ' ').trim()
    if (!chars.trim()) return []
    const range = document.createRange()
    range.selectNodeContents(node)
    const rect = range.getBoundingClientRect()
    if (rect.width < 1 || rect.height < 1 || isOff(rect)) return []
    const lines = new Set([...range.getClientRects()].map(({ top }) => Math.round(top))).size
    if (lines === 1) return [lineBox(chars, rect, 1, style)]
    const element = node.parentElement
    const isAlone = element?.textContent?.trim() === node.data.trim() && !style.display.startsWith('inline')
    if (!element || !isAlone) return linesOf(node, range, style)
    // as wide as its lines might have become: they break where they broke
    const room = element.getBoundingClientRect()
    const left = room.left + px(style.borderLeftWidth) + px(style.paddingLeft)
    const right = room.right - px(style.borderRightWidth) - px(style.paddingRight)
    return [lineBox(chars, new DOMRect(left, rect.y, Math.max(1, right - left), rect.height), lines, style)]
  }

  function linesOf(node: Text, range: Range, style: CSSStyleDeclaration): CaptureBox[] {
    const found: { top: number; from: number; to: number }[] = []
    const add = (from: number, to: number) => {
      range.setStart(node, from)
      range.setEnd(node, to)
      const [first, ...others] = range.getClientRects()
      // a long word may break itself
      if (others.length > 0 && to - from > 1) for (let at = from; at < to; at++) add(at, at + 1)
      else {
        const top = first?.top ?? 0
        const line = found.at(-1)
        if (line && Math.abs(line.top - top) < 2) line.to = to
        else found.push({ top, from, to })
      }
    }
    for (const { index, 0: word } of node.data.matchAll(/\S+/g)) add(index, index + word.length)
    return found.map(({ from, to }) => {
      range.setStart(node, from)
      range.setEnd(node, to)
      const words = node.data.slice(from, to)
      const chars = style.whiteSpace.startsWith('pre') ? words : words.replace(/\s+/g, ' ')
      return lineBox(chars, range.getBoundingClientRect(), 1, style)
    })
  }

  function lineBox(chars: string, rect: DOMRect, lines: number, style: CSSStyleDeclaration): CaptureBox {
    const lh = px(style.lineHeight) || rect.height / lines
    const at = place(rect)
    // a line is higher than its letters, and a layer's text stands in the middle of it
    const height = rounded(lh * lines)
    return {
      kind: 'text',
      tag: '#text',
      ...at,
      y: rounded(at.y + (at.h - height) / 2),
      h: height,
      chars,
      lines,
      multi: lines > 1,
      c: { fg: hex(style.color) },
      ts: { ...textStyle(style)!, lh: rounded(lh) },
    }
  }

  /**
   * What style sheets put before and after an element can't be measured: an element that looks the same takes its place.
   * Nobody else sees this page.
   */
  function makeReal(element: Element, which: 'before' | 'after'): void {
    const style = getComputedStyle(element, `::${which}`)
    const { content, display, position } = style
    if (display === 'none' || !/^(?:"|url\()/.test(content)) return
    if (made >= MOST_MADE) return void unmade++
    const real = document.createElement('span')
    const isMoving = (name: string) => /^(?:animation|transition|content$)/.test(name)
    for (const name of style) if (!isMoving(name)) real.style.setProperty(name, style.getPropertyValue(name))
    if (content.startsWith('url(')) real.style.content = content
    else real.textContent = content.replace(/^"|"(?: \/.*)?$/g, '').replace(/\\(.)/g, '$1')
    const places = () =>
      // a form's fields hide its own properties, and many ask how many children come along
      [element, ...element.querySelectorAll(':scope > *')]
        .filter((one) => one !== real)
        .map((one) => {
          const { x, y, width, height } = one.getBoundingClientRect()
          return [x, y, width, height].map(Math.round).join()
        })
        .join(' ')
    const before = places()
    const ways = which === 'before' ? (['prepend', 'append'] as const) : (['append'] as const)
    element.setAttribute(`data-mirelo-${which}`, '')
    // a style sheet may count an element's children: then they would move
    for (const way of position === 'absolute' ? ways : ways.slice(0, 1)) {
      element[way](real)
      if (places() === before) return void made++
    }
    real.remove()
    element.removeAttribute(`data-mirelo-${which}`)
  }
  function makeAllReal(within: Document | ShadowRoot): void {
    const sheet = new CSSStyleSheet()
    const rules = ['before', 'after'].map((which) => `[data-mirelo-${which}]::${which}`)
    sheet.replaceSync(`${rules.join()} { content: none !important }`)
    within.adoptedStyleSheets.push(sheet)
    for (const element of [...within.querySelectorAll(within === document ? 'body, body *' : '*')].slice(
      0,
      MOST_LOOKED,
    )) {
      if (!element.matches('input, textarea, select, svg, svg *, img, br')) {
        makeReal(element, 'before')
        makeReal(element, 'after')
      }
      if (element.shadowRoot) makeAllReal(element.shadowRoot)
    }
  }

  /** From the back to the front. */
  const order = (style: CSSStyleDeclaration, parent: CSSStyleDeclaration): number => {
    const isFlex = /flex|grid/.test(parent.display)
    const isStatic = style.position === 'static'
    const z = isStatic && !isFlex ? 0 : Number(style.zIndex)
    if (z) return z
    // boxes in a row don't lie on each other, and their order is that of their layout
    return isStatic || (isFlex && /relative|sticky/.test(style.position)) ? 0 : 0.5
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
      if (node instanceof Text) return textBoxes(node, style).map((box) => ({ box, z: 0 }))
      if (!(node instanceof Element)) return []
      const own = getComputedStyle(node)
      return walk(node, own).map((box) => ({ box, z: order(own, style) }))
    })
    return found.sort((a, b) => a.z - b.z).map(({ box }) => box)
  }

  /** Nobody can scroll to what lies above or left of the page: there are hints for those who hear it. */
  const isOff = (rect: DOMRect): boolean => rect.right + scrollX <= 0 || rect.bottom + scrollY <= 0

  const numbered = (element: Element): number => {
    element.setAttribute('data-mirelo-picture', `${++pictures}`)
    return pictures
  }

  function walk(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
    const tag = element.localName
    if (SKIPPED.has(tag) || style.display === 'none' || Number(style.opacity) === 0) return []
    if (boxes >= mostBoxes) {
      isCut = true
      return []
    }
    if (style.display === 'contents') return within(element, style)
    const rect = element.getBoundingClientRect()
    const isHidden = style.visibility !== 'visible'
    const kind = PICTURES[tag] ?? (style.content.startsWith('url(') ? 'img' : 'box')
    if (kind !== 'box') {
      if (isHidden || rect.width < 1 || rect.height < 1 || isOff(rect)) return []
      boxes++
      return [{ kind, tag, ...place(rect), ...look(style, rect), pic: numbered(element) }]
    }
    // words for those who hear the page are often kept in a box of no size
    if (rect.width <= 1 && rect.height <= 1 && style.overflowX !== 'visible') return []
    const children = within(element, style)
    const field =
      element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement ? element : null
    const typed =
      field && !/^(?:checkbox|radio|range|color|file|hidden|image)$/.test(field.type) ? field : null
    if (typed && (typed.value || typed.placeholder)) children.push(fieldText(typed, style, rect))
    // a box without a size may still hold what stands out of it
    if (rect.width < 1 || rect.height < 1 || isHidden || isOff(rect)) return children
    boxes++
    const parts = [...element.getClientRects()]
    if (style.display === 'inline' && parts.length > 1)
      // one that goes on in the next line is a box in each, and what it holds lies above them
      return [
        ...parts.map((part) => ({ kind, tag, ...place(part), ...look(style, part), children: [] })),
        ...children,
      ]
    return [
      {
        kind,
        tag,
        ...place(rect),
        ...look(style, rect),
        ts: textStyle(style),
        cls: [...element.classList].slice(0, 3),
        // its window scrolls in its place
        ...(element === document.body && { clip: false }),
        ...(style.backgroundImage.includes('url(') && { pic: numbered(element) }),
        children,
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
      kind: 'text',
      tag: '#text',
      fixed: true,
      lines: 1,
      useph,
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
  // fields hide what their form and the document can do under the same name: a search may have one called "matches"
  for (const field of document.querySelectorAll('[name]')) {
    const name = field.getAttribute('name')!
    if (name in HTMLFormElement.prototype || name in Document.prototype) field.removeAttribute('name')
  }
  makeAllReal(document)
  const [tree = null] = walk(root, getComputedStyle(root))
  const back = [document.body, document.documentElement].map(
    (one) => one && seen(getComputedStyle(one).backgroundColor),
  )
  return {
    tree,
    title: (document.querySelector('title')?.textContent ?? '').trim().slice(0, 300),
    bg: back.find(Boolean) ?? '#FFFFFF',
    height: (document.scrollingElement ?? document.documentElement).scrollHeight,
    isCut,
    unmade,
  }
}

/** Runs in the page: of all that is there only one numbered picture shows, without what lies in it; null shows all again. */
export function showAlone(picture: number | null): void {
  const root = document.documentElement
  const all = ':root[data-mirelo-alone]'
  const one = `${all} [data-mirelo-picture][data-mirelo-shown]`
  if (!root.hasAttribute('data-mirelo-alone')) {
    const sheet = new CSSStyleSheet()
    // what a layer has for itself isn't in its picture as well
    const bare = 'border-color: #0000 !important; box-shadow: none !important; opacity: 1 !important'
    sheet.replaceSync(`${all}, ${all} body { background: none !important } ${all} * { visibility: hidden !important }
      ${one}, ${one}:is(svg, picture) * { visibility: visible !important } ${one} { ${bare} }
      ${one}:not(svg) { color: #0000 !important; -webkit-text-fill-color: #0000 !important }`)
    document.adoptedStyleSheets.push(sheet)
  }
  document.querySelector('[data-mirelo-shown]')?.removeAttribute('data-mirelo-shown')
  const found = picture === null ? null : document.querySelector(`[data-mirelo-picture="${picture}"]`)
  found?.setAttribute('data-mirelo-shown', '')
  root.toggleAttribute('data-mirelo-alone', found !== null)
}
