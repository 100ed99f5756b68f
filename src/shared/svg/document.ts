import type { Matrix } from '../geometry/matrix.ts'
import type { ImportBudget } from './budget.ts'
import { type CssRule, type Declarations, parseCss, parseDeclarations } from './css.ts'
import { parseLength, parseTransform, parseViewBox, printScale, type Size } from './values.ts'
import type { XmlElement } from './xml.ts'

/** Attributes that are also CSS properties, so style sheets can override them. */
const PRESENTATION_ATTRIBUTES = new Set(
  `fill fill-opacity fill-rule stroke stroke-opacity stroke-width stroke-linecap stroke-linejoin stroke-miterlimit
  stroke-dasharray stroke-dashoffset color visibility display opacity clip-path clip-rule stop-color stop-opacity transform
  mask filter marker-start marker-mid marker-end`.split(/\s+/),
)

/** The cost of reading an element, which counts towards the limit `work`. The length of its attributes is added. */
const ELEMENT_WORK = 200
/** The cost of reading a style rule or an attribute, which counts towards the limit `work`. Its length is added. */
const RULE_WORK = 20
const MAX_NAME_LENGTH = 200

export interface ReadOptions {
  /** Whether the colours are imported into a document with the Display P3 colour profile. */
  wide?: boolean
  /**
   * Whether an element without a size gets the size of its parent, as in browsers. Otherwise it gets the size of its
   * view box, which drawing programs use to position its contents.
   */
  asShown?: boolean
}

/** An SVG file with the information that its elements need: their ids, the style sheets and the size. */
export class SvgDocument {
  /** The width and height of the drawing, in units of layers. */
  readonly size: Size
  /** Whether the contents of the view box are scaled to `size`. */
  readonly isViewBoxScaled: boolean
  /**
   * The factor for a drawing whose size is given in centimetres, inches or similar units. It is applied before the view
   * box is scaled.
   */
  readonly scale: number
  readonly wide: boolean
  readonly asShown: boolean
  #viewport: Size
  /** Whether any fill or stroke had to be simplified, because layers can't represent it. */
  hasSimplifiedPaint = false
  readonly #byId = new Map<string, XmlElement>()
  /**
   * Style rules by the id, first class or tag name in their selector. This way, only a few rules have to be checked for
   * each element.
   */
  readonly #rules = new Map<string, CssRule[]>()

  constructor(
    readonly root: XmlElement,
    readonly budget: ImportBudget,
    { wide = false, asShown = false }: ReadOptions = {},
  ) {
    this.wide = wide
    this.asShown = asShown
    const [, , w = 0, h = 0] = parseViewBox(root.attrs.get('viewBox')) ?? []
    const [across, down] = [root.attrs.get('width'), root.attrs.get('height')]
    // if only the width or the height is given, the other follows from the proportions of the view box
    const [width, height] =
      asShown && w > 0
        ? [
            parseLength(across, (parseLength(down, h) * w) / h),
            parseLength(down, (parseLength(across, w) * h) / w),
          ]
        : [parseLength(across, w), parseLength(down, h)]
    this.isViewBoxScaled = (across !== undefined && down !== undefined) || (asShown && w > 0)
    this.scale = this.isViewBoxScaled ? printScale(across, down) : 1
    this.size = { width: width * this.scale, height: height * this.scale }
    this.#viewport = w > 0 ? { width: w, height: h } : { width, height }
    const order = { n: 0 }
    const waiting = [root]
    for (let element = waiting.pop(); element; element = waiting.pop()) {
      const id = element.attrs.get('id')
      if (id && !this.#byId.has(id)) this.#byId.set(id, element)
      if (element.name === 'style') this.#addStyleSheet(element.text, order)
      for (let i = element.children.length - 1; i >= 0; i--) waiting.push(element.children[i])
    }
  }

  /** The size to which percentages refer. */
  get viewport(): Size {
    return this.#viewport
  }

  /** Calls `read` for a nested part of the drawing, in which percentages refer to the size `viewport`. */
  withViewport<T>(viewport: Size, read: () => T): T {
    const around = this.#viewport
    this.#viewport = viewport
    try {
      return read()
    } finally {
      this.#viewport = around
    }
  }

  #addStyleSheet(text: string, order: { n: number }): void {
    // Count the rules before creating them, so that a huge style sheet is rejected early. Each selector becomes a rule,
    // and each of these characters may end a selector.
    for (const _ of text.matchAll(/[,}]/g)) this.budget.spend('elements')
    for (const rule of parseCss(text, order)) {
      const { id, classes, tag = '' } = rule.selector
      const key = id ? `#${id}` : classes.length > 0 ? `.${classes[0]}` : tag
      const known = this.#rules.get(key)
      if (known) known.push(rule)
      else this.#rules.set(key, [rule])
    }
  }

  byId(id: string | null | undefined): XmlElement | undefined {
    return id ? this.#byId.get(id) : undefined
  }

  /** Returns the element to which another one refers, for example the symbol that a `use` element shows. */
  referencedElement({ attrs }: XmlElement): XmlElement | undefined {
    return this.byId((attrs.get('href') ?? attrs.get('xlink:href'))?.replace(/^#/, ''))
  }

  /** Counts the attributes of an element towards the limit `work`. Call this whenever they are read. */
  spendAttributeBudget(element: XmlElement): void {
    this.budget.spend('work', ELEMENT_WORK)
    for (const [name, value] of element.attrs) {
      // the data of embedded images isn't read
      const unread = element.name === 'image' && name.endsWith('href')
      this.budget.spend('work', RULE_WORK + (unread ? 0 : value.length))
    }
  }

  /**
   * Returns an element's own properties. Style sheets override its attributes, and its `style` attribute overrides
   * both.
   */
  declaredPropertiesOf(element: XmlElement): Declarations {
    const own: Declarations = new Map()
    this.spendAttributeBudget(element)
    for (const [name, value] of element.attrs)
      if (PRESENTATION_ATTRIBUTES.has(name)) own.set(name, value.trim())
    const sources = this.#matchingRules(element).map(({ decls }) => decls)
    for (const decls of [...sources, parseDeclarations(element.attrs.get('style') ?? '')])
      for (const [property, value] of decls) {
        this.budget.spend('work', RULE_WORK + value.length)
        own.set(property, value)
      }
    return own
  }

  #matchingRules({ name, attrs }: XmlElement): CssRule[] {
    if (this.#rules.size === 0) return []
    const id = attrs.get('id')
    const classes = new Set(attrs.get('class')?.split(/\s+/))
    const keys = ['', name, `#${id ?? ''}`, ...[...classes].map((each) => `.${each}`)]
    return keys
      .flatMap((key) => this.#rules.get(key) ?? [])
      .filter(({ selector }) => {
        this.budget.spend('work', RULE_WORK * (1 + selector.classes.length))
        return (
          (!selector.tag || selector.tag === name) &&
          (!selector.id || selector.id === id) &&
          selector.classes.every((each) => classes.has(each))
        )
      })
      .sort((a, b) => a.specificity - b.specificity || a.order - b.order)
  }
}

/** Returns the name that an element has in the file, in a form that is valid for layers. */
export const layerNameOf = ({ attrs }: XmlElement): string | undefined =>
  (attrs.get('data-name') || attrs.get('id'))?.slice(0, MAX_NAME_LENGTH).replace(/[\0-\x1f]/g, ' ') ||
  undefined

export const transformOf = ({ attrs }: XmlElement, declared: Declarations): Matrix =>
  parseTransform(attrs.get('transform') ?? declared.get('transform'))
