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
    progress: 'raster',
    meter: 'raster',
    audio: 'raster',
  }
  const DRAWN = /^(?:checkbox|radio|range|color|file|date|datetime-local|month|week|time)$/
  /** What the browser draws itself, and so is known by its picture alone. */
  const isDrawn = (element: Element, style: CSSStyleDeclaration): boolean =>
    isCutOut(element, style) ||
    (element instanceof HTMLInputElement
      ? DRAWN.test(element.type)
      : element instanceof HTMLSelectElement
        ? style.appearance !== 'none' && !style.backgroundImage.includes('url(')
        : /^(?:progress|meter|audio)$/.test(element.localName))
  /** A colour in the shape of a sign, as pages have their icons, and arrows that are nothing but borders. */
  const isCutOut = (element: Element, { clipPath, maskImage, width, height }: CSSStyleDeclaration): boolean =>
    (maskImage !== 'none' || clipPath !== 'none' || (width === '0px' && height === '0px')) &&
    element.localName !== 'svg' &&
    element.childElementCount === 0 &&
    !element.textContent?.trim()
  /** Layers have straight gradients over all of a box. What else is painted there is known by its picture alone. */
  const isPainted = (style: CSSStyleDeclaration): boolean => {
    const { backgroundImage: image, backgroundSize: size, backgroundClip: clip } = style
    if (image === 'none' || isBehindLetters(style)) return false
    const isTiled = /\d/.test(size.replaceAll('100%', ''))
    const areClipped = new Set(clip.split(', ')).size > 1
    return /url\(|radial-|conic-|repeating-|\dpx/.test(image) || isTiled || areClipped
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
  const MOST_TURNED = 300
  const MOST_LOOKED = 20_000
  let [boxes, made, unmade, pictures, turned] = [0, 0, 0, 0, 0]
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
    // where a line starts is up to its direction
    align: style.textAlign.replace(/^(?:start|end)$/, (side) =>
      (side === 'end') === (style.direction === 'rtl') ? 'left' : 'right',
    ),
    tt: style.textTransform,
    td: style.textDecorationLine,
    ell: style.textOverflow === 'ellipsis',
  })

  /** What a page clips to its letters shows through them, and nowhere else. */
  const isBehindLetters = (style: CSSStyleDeclaration): boolean =>
    /^text(?:, text)*$/.test(style.backgroundClip)
  let behind: (Required<CaptureBox>['through'] & { color: string }) | null = null
  function lettersOver(style: CSSStyleDeclaration, of: DOMRect): NonNullable<typeof behind> {
    const [some] = /(?:[a-z]+\([^()]*\d[^()]*\))/.exec(style.backgroundImage) ?? []
    return {
      bgi: style.backgroundImage,
      ...place(of),
      // for what no layer can show as it is
      color: hex(some ?? style.backgroundColor),
    }
  }
  function inked(style: CSSStyleDeclaration): Pick<CaptureBox, 'c' | 'through'> {
    const own = style.getPropertyValue('-webkit-text-fill-color')
    if (!behind || seen(own)) return { c: { fg: hex(own) } }
    const { color, ...through } = behind
    return { c: { fg: color }, through }
  }

  /** How a box looks and lays out its children. */
  function look(style: CSSStyleDeclaration, of: DOMRect): Partial<CaptureBox> {
    const four = (name: (side: string) => string) =>
      ['top', 'right', 'bottom', 'left'].map((side) => px(style.getPropertyValue(name(side)))) as Sides
    // the browser's own fields and buttons have a thin grey line, whatever they say
    const isOwn = /^(?:inset|outset)$/.test(style.borderTopStyle)
    const border = (side: string) =>
      px(style.getPropertyValue(`border-${side}-width`)) > 0
        ? seen(isOwn ? '#767676' : style.getPropertyValue(`border-${side}-color`))
        : undefined
    const [blur] = /(?<=\bblur\()[\d.]+/.exec(style.filter) ?? []
    const corner = (name: string) => {
      const [radius = '0'] = style.getPropertyValue(`border-${name}-radius`).split(' ')
      const value = radius.endsWith('%') ? (px(radius) / 100) * of.width : px(radius)
      return rounded(Math.min(value, of.width / 2, of.height / 2))
    }
    const colors = {
      bg: isBehindLetters(style) ? undefined : seen(style.backgroundColor),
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
      bw: isOwn ? [1, 1, 1, 1] : four((side) => `border-${side}-width`),
      ...(/^(?:dashed|dotted)$/.test(style.borderTopStyle) && {
        bs: style.borderTopStyle as CaptureBox['bs'],
      }),
      gap: [px(style.rowGap), px(style.columnGap)],
      radius: [corner('top-left'), corner('top-right'), corner('bottom-right'), corner('bottom-left')],
      c: colors,
      sh: shadows(style.boxShadow),
      ...(blur && { blur: px(blur) }),
      opacity: px(style.opacity),
      ...(style.backgroundImage !== 'none' && !isBehindLetters(style) && { bgi: style.backgroundImage }),
      clip: style.overflowX !== 'visible',
    }
  }

  /** Cells without a gap share the line between them: it belongs to the one on its right, or below it. */
  function linesOfCell(cell: HTMLTableCellElement, [top, right, bottom, left]: Sides): Sides {
    const has = (other: Element | null | undefined, side: string) =>
      !!other && px(getComputedStyle(other).getPropertyValue(`border-${side}-width`)) > 0
    const row = cell.closest('tr')
    const below = row && cell.closest('table')?.rows[row.rowIndex + cell.rowSpan]?.cells[0]
    const isRtl = getComputedStyle(cell).direction === 'rtl'
    const after = has(cell.nextElementSibling, isRtl ? 'right' : 'left')
    return [top, after && !isRtl ? 0 : right, has(below, 'top') ? 0 : bottom, after && isRtl ? 0 : left]
  }

  /** Lines that begin below this aren't shown: a teaser ends after a few. In px of the window. */
  let lastLine = Number.POSITIVE_INFINITY

  const isHidden = (style: CSSStyleDeclaration): boolean => style.visibility !== 'visible'
  /** What closed answers and menus are kept in, and words for those who hear the page: a box that leaves them no room. */
  let shut: Element | null = null
  const isShut = (element: Element, rect: DOMRect, style: CSSStyleDeclaration): boolean =>
    ((rect.width <= 1 && style.overflowX !== 'visible') ||
      (rect.height <= 1 && style.overflowY !== 'visible')) &&
    style.display !== 'inline' &&
    // where a notice keeps the page from scrolling, these have no height themselves
    element !== document.body &&
    element !== document.documentElement
  const holds = (outer: Element, inner: Element | null | undefined): boolean =>
    !!inner && (outer.contains(inner) || holds(outer, (inner.getRootNode() as ShadowRoot).host))
  /** What a box further out places isn't cut off with those around it, such as a fixed header. */
  const isPlacedOutside = (element: Element, { position }: CSSStyleDeclaration, of: Element): boolean =>
    /absolute|fixed/.test(position) && element instanceof HTMLElement && !holds(of, element.offsetParent)
  const fitsInto = (element: Element, outer: Element): boolean => {
    const [a, b] = [element.getBoundingClientRect(), outer.getBoundingClientRect()]
    const [across, down] = [a.left >= b.left && a.right <= b.right, a.top >= b.top && a.bottom <= b.bottom]
    return across && down
  }

  /** A text that has its element for itself is one layer with lines; beside others each of its lines is one. */
  function textBoxes(node: Text, style: CSSStyleDeclaration): CaptureBox[] {
    const isKept = style.whiteSpace.startsWith('pre')
    const chars = isKept ? node.data.replace(/\n$/, '') : node.data.replace(/\s+/g, ' ').trim()
    if (!chars.trim() || shut || isHidden(style)) return []
    const range = document.createRange()
    range.selectNodeContents(node)
    // the space after what stands before the words is no part of them
    if (!isKept) range.setStart(node, node.data.search(/\S/))
    const rect = range.getBoundingClientRect()
    if (rect.width < 1 || rect.height < 1 || isOff(rect)) return []
    const all = [...new Set([...range.getClientRects()].map(({ top }) => Math.round(top)))]
    const lines = all.filter((top) => top < lastLine).length
    if (lines === 0) return []
    if (all.length === 1) return [lineBox(chars, rect, 1, style)]
    const element = node.parentElement
    const isAlone = element?.textContent?.trim() === node.data.trim() && !style.display.startsWith('inline')
    if (!element || !isAlone) return linesOf(node, range, style)
    // as wide as its lines might have become: they break where they broke
    const room = element.getBoundingClientRect()
    const left = room.left + px(style.borderLeftWidth) + px(style.paddingLeft)
    const right = room.right - px(style.borderRightWidth) - px(style.paddingRight)
    const height = (rect.height / all.length) * lines
    const box = lineBox(chars, new DOMRect(left, rect.y, Math.max(1, right - left), height), lines, style)
    return [lines < all.length ? { ...box, multi: true, ts: { ...box.ts!, most: lines } } : box]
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
    const shown = found.filter(({ top }) => top < lastLine)
    return shown.map(({ from, to }) => {
      range.setStart(node, from)
      range.setEnd(node, to)
      const isLast = to === shown.at(-1)!.to && shown.length < found.length
      const words = node.data.slice(from, to).replace(isLast ? /\s+\S+$/ : /$^/, '…')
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
      ...inked(style),
      sh: shadows(style.textShadow),
      ts: { ...textStyle(style)!, lh: rounded(lh) },
    }
  }

  /** What the browser puts before an item of a list, beside the first line of its words. */
  function signBox(item: Element, style: CSSStyleDeclaration, rect: DOMRect): CaptureBox[] {
    const sign = item.getAttribute('data-mirelo-sign')
    if (!sign || shut || isHidden(style)) return []
    const marker = getComputedStyle(item, '::marker')
    const size = px(marker.fontSize)
    brush.font = `${marker.fontStyle} ${marker.fontWeight} ${size}px ${marker.fontFamily}`
    const { width } = brush.measureText(sign)
    const isPoint = /^[•◦▪]$/.test(sign)
    // as browsers place them
    const gap = isPoint ? size / 2 + 8 - width / 2 : brush.measureText(' ').width
    const isInside = style.listStylePosition === 'inside' || item.localName === 'summary'
    const before = isInside ? 0 : width + gap
    const x =
      style.direction === 'rtl'
        ? rect.right - px(style.borderRightWidth) - px(style.paddingRight) + before - width
        : rect.left + px(style.borderLeftWidth) + px(style.paddingLeft) - before
    const { y, height } = firstLine(item) ?? new DOMRect(x, rect.y, width, px(style.lineHeight) || size)
    const at = new DOMRect(x, y, width, height)
    return isOff(at) ? [] : [lineBox(sign, at, 1, marker)]
  }

  function firstLine(within: Element): DOMRect | undefined {
    const range = document.createRange()
    const texts = document.createTreeWalker(within, NodeFilter.SHOW_TEXT)
    for (let node = texts.nextNode(); node; node = texts.nextNode()) {
      if (!node.nodeValue?.trim()) continue
      range.selectNodeContents(node)
      const [line] = range.getClientRects()
      if (line) return line
    }
    return undefined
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
    const isClosed = element instanceof HTMLDetailsElement && !element.open
    const shown = isClosed ? element.querySelectorAll(':scope > summary') : element.childNodes
    const nodes = [...(element.shadowRoot?.childNodes ?? shown)].flatMap((node) =>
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

  /** Background and borders are in the picture already. */
  const BARE: Partial<CaptureBox> = { c: {}, bw: [0, 0, 0, 0], bgi: undefined, ds: true }

  function walk(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
    const tag = element.localName
    if (SKIPPED.has(tag) || style.display === 'none' || Number(style.opacity) === 0) return []
    if (boxes >= mostBoxes) {
      isCut = true
      return []
    }
    if (style.display === 'contents') return within(element, style)
    if (onTop && element !== root && element.matches(onTop)) {
      above.push(...shadeBehind(element), ...alone(() => standing(element, style)))
      return []
    }
    if (shut && isPlacedOutside(element, style, shut)) return alone(() => walk(element, style))
    if (shut && !fitsInto(element, shut)) return tag in PICTURES ? [] : within(element, style)
    const canTurn = 'style' in element && (style.display !== 'inline' || element.localName in PICTURES)
    const turn = canTurn && turnOf(style)
    return turn && turned < MOST_TURNED ? uprightBoxes(element, style, turn) : standing(element, style)
  }

  /** Nothing that is around it cuts off what is read here. */
  function alone(read: () => CaptureBox[]): CaptureBox[] {
    const outside = { behind, lastLine, shut }
    ;[behind, lastLine, shut] = [null, Number.POSITIVE_INFINITY, null]
    const found = read()
    ;({ behind, lastLine, shut } = outside)
    return found
  }

  /** Dialogs and popovers, which browsers show above the whole page wherever they stand in it. */
  const onTop = [':modal', ':popover-open'].filter((one) => CSS.supports(`selector(${one})`)).join()
  const above: CaptureBox[] = []
  function shadeBehind(dialog: Element): CaptureBox[] {
    const style = getComputedStyle(dialog, '::backdrop')
    const rect = new DOMRect(0, 0, innerWidth, innerHeight)
    const looks = look(style, rect)
    if (isPainted(style)) looks.bgi = undefined
    return looks.c?.bg || looks.bgi ? [{ kind: 'box', tag: '::backdrop', ...place(rect), ...looks }] : []
  }

  /** One box around others, which have none themselves. */
  function around(tag: string, children: CaptureBox[]): CaptureBox {
    const [x, y] = [Math.min(...children.map((box) => box.x)), Math.min(...children.map((box) => box.y))]
    const w = Math.max(...children.map((box) => box.x + box.w)) - x
    const h = Math.max(...children.map((box) => box.y + box.h)) - y
    return { kind: 'box', tag, x, y, w, h, children }
  }

  /** By how many degrees an element is turned, and all that its style does to its shape; null when it stands upright. */
  function turnOf({ transform, rotate }: CSSStyleDeclaration): { by: number; whole: DOMMatrix } | null {
    const [, own = '0'] = /^(-?[\d.]+)deg$/.exec(rotate) ?? []
    if (transform === 'none' && own === '0') return null
    const whole = new DOMMatrix().rotate(Number(own)).multiply(new DOMMatrix(transform))
    const by = rounded((Math.atan2(whole.b, whole.a) * 180) / Math.PI)
    // mirrored and leaning boxes are known by the room that they take
    const isPlain = whole.is2D && whole.a * whole.d - whole.b * whole.c > 0
    return isPlain && Math.abs(by) >= 0.1 ? { by, whole } : null
  }

  /** The sides of a turned box can't be measured: it stands upright meanwhile, and so does all in it. */
  function uprightBoxes(
    element: Element,
    style: CSSStyleDeclaration,
    { by, whole }: { by: number; whole: DOMMatrix },
  ): CaptureBox[] {
    turned++
    const { style: own } = element as HTMLElement
    const before = own.cssText
    const set = (name: string, value: string) => own.setProperty(name, value, 'important')
    set('transition', 'none')
    set('rotate', 'none')
    set('transform', 'none')
    const { x, y } = place(element.getBoundingClientRect())
    const [across = 0, down = 0] = style.transformOrigin.split(' ').map(px)
    const upright = `${new DOMMatrix().rotate(-by).multiply(whole)}`
    set('transform', upright)
    const found = standing(element, style)
    own.cssText = before
    set('transition', 'none')
    // for its pictures, which are taken of it upright
    set('--mirelo-upright', upright)
    element.setAttribute('data-mirelo-turned', '')
    const turn = { by, x: rounded(x + across), y: rounded(y + down) }
    if (!found.some((box) => box.turn)) return found.map((box) => ({ ...box, turn }))
    // what stands out of a box without a size is turned with that first, and then by itself: it needs one around it
    return [{ ...around(element.localName, found), turn }]
  }

  function standing(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
    const tag = element.localName
    const rect = element.getBoundingClientRect()
    const drawn = isDrawn(element, style)
    if (drawn) element.setAttribute('data-mirelo-drawn', '')
    const isPicture = drawn && tag !== 'select'
    const kind = PICTURES[tag] ?? (isPicture ? 'raster' : style.content.startsWith('url(') ? 'img' : 'box')
    if (kind !== 'box') {
      if (isHidden(style) || rect.width < 1 || rect.height < 1 || isOff(rect)) return []
      boxes++
      return [{ kind, tag, ...place(rect), ...look(style, rect), ...(drawn && BARE), pic: numbered(element) }]
    }
    const outside = { behind, lastLine, shut }
    const isClosed = isShut(element, rect, style)
    if (isClosed) shut = element
    if (isBehindLetters(style)) behind = lettersOver(style, rect)
    if (style.webkitLineClamp !== 'none' && style.overflowY !== 'visible')
      lastLine = Math.min(lastLine, rect.bottom - px(style.borderBottomWidth) - px(style.paddingBottom) - 1)
    const children = [...signBox(element, style, rect), ...within(element, style)]
    ;({ behind, lastLine, shut } = outside)
    const field =
      element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement ? element : null
    if (
      field &&
      !isHidden(style) &&
      !/^(?:hidden|image)$/.test(field.type) &&
      (field.value || field.placeholder)
    )
      children.push(fieldText(field, field.value || field.placeholder, style, rect))
    if (element instanceof HTMLSelectElement && !isHidden(style) && !element.multiple && element.size < 2) {
      const [chosen] = element.selectedOptions
      if (chosen) children.push(fieldText(element, chosen.label, style, rect))
    }
    // a box without a size may still hold what stands out of it
    if (rect.width < 1 || rect.height < 1 || isHidden(style) || isOff(rect)) return children
    const looks = look(style, rect)
    const { bg, bt, br, bb, bl } = looks.c!
    // a dividing line; what it doesn't cut off lies above it
    const isLine = !element.textContent?.trim() && (bg ?? bt ?? br ?? bb ?? bl ?? looks.bgi) !== undefined
    if (isClosed && !isLine) return children
    boxes++
    const parts = [...element.getClientRects()]
    if (element instanceof HTMLTableCellElement && style.borderCollapse === 'collapse')
      looks.bw = linesOfCell(element, looks.bw!)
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
        ...looks,
        ts: textStyle(style),
        cls: [...element.classList].slice(0, 3),
        // its window scrolls in its place
        ...((isClosed || element === document.body) && { clip: false }),
        ...(drawn && BARE),
        ...((drawn || isPainted(style)) && { pic: numbered(element) }),
        children: isClosed ? [] : children,
      },
      ...(isClosed ? children : []),
    ]
  }

  function fieldText(
    field: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement,
    words: string,
    style: CSSStyleDeclaration,
    rect: DOMRect,
  ): CaptureBox {
    const lh = px(style.lineHeight) || px(style.fontSize) * 1.2
    // a menu's words keep away from its edge by themselves
    const ownSide = isDrawn(field, style) ? 4 : 0
    const [left, right] = [
      px(style.paddingLeft) + px(style.borderLeftWidth) + ownSide,
      px(style.paddingRight),
    ]
    const isTall = field.localName === 'textarea'
    const y = isTall ? rect.y + px(style.paddingTop) : rect.y + (rect.height - lh) / 2
    const isSecret = field.type === 'password' && field.value !== ''
    const useph = !field.value && field.localName !== 'select'
    return {
      kind: 'text',
      tag: '#text',
      fixed: true,
      lines: 1,
      useph,
      ...place(new DOMRect(rect.x + left, y, Math.max(1, rect.width - left - right), lh)),
      chars: isSecret ? '•'.repeat(words.length) : words,
      c: {
        fg: hex(style.getPropertyValue('-webkit-text-fill-color')),
        ph: hex(getComputedStyle(field, '::placeholder').color),
      },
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
  const found = walk(root, getComputedStyle(root))
  const [own, ...others] = found
  const hasBox = own?.tag === root.localName && others.length === 0
  const all = hasBox ? [...(own.children ?? []), ...above] : [...found, ...above]
  const tree = hasBox ? { ...own, children: all } : all.length > 0 ? around(root.localName, all) : null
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
    // what a layer has for itself isn't in its picture as well, and what the browser draws has its borders there alone
    const drawn = '[data-mirelo-drawn]'
    sheet.replaceSync(`${all}, ${all} body { background: none !important } ${all} * { visibility: hidden !important }
      ${one}, ${one}:is(svg, picture) * { visibility: visible !important }
      ${all} [data-mirelo-turned] { transform: var(--mirelo-upright) !important; rotate: none !important }
      ${one} { box-shadow: none !important; opacity: 1 !important }
      ${one}:not(${drawn}) { border-color: #0000 !important }
      ${one}:not(svg, video, ${drawn}) { color: #0000 !important }
      ${one}:not(svg, video, audio, input${drawn}) { -webkit-text-fill-color: #0000 !important }`)
    document.adoptedStyleSheets.push(sheet)
  }
  document.querySelector('[data-mirelo-shown]')?.removeAttribute('data-mirelo-shown')
  const found = picture === null ? null : document.querySelector(`[data-mirelo-picture="${picture}"]`)
  found?.setAttribute('data-mirelo-shown', '')
  root.toggleAttribute('data-mirelo-alone', found !== null)
}
