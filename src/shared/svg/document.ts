import type { Matrix } from '../geometry/matrix.ts'
import type { Budget } from './budget.ts'
import { type CssRule, type Declarations, parseCss, parseDecls } from './css.ts'
import { num, parseTransform, parseViewBox, printScale, type Size } from './values.ts'
import type { XmlElement } from './xml.ts'

/** Attributes that are properties too, and so can be overruled by style sheets. */
const PRESENTATION = new Set(
  `fill fill-opacity fill-rule stroke stroke-opacity stroke-width stroke-linecap stroke-linejoin stroke-miterlimit
  stroke-dasharray stroke-dashoffset color visibility display opacity clip-path clip-rule stop-color stop-opacity transform
  mask filter marker-start marker-mid marker-end`.split(/\s+/),
)

/** What looking at an element or a rule costs beside its characters. */
const ELEMENT_WORK = 200
const RULE_WORK = 20
const LONGEST_NAME = 200

/** How a drawing is read */
export interface Reading {
  /** Its colours go into a document of the Display P3 profile */
  wide?: boolean
  /**
   * As browsers show it: what has no size takes that of what is around it. Programs that make drawings place them by the
   * numbers in their view boxes.
   */
  asShown?: boolean
}

/** A drawing as all its elements see it: their ids, its style sheets, its size. */
export class SvgDocument {
  /** Its width and height, as its layers have them */
  readonly size: Size
  /** Its view box is fitted into that. */
  readonly isFitted: boolean
  /** Of its pixels, before a view box is fitted into them */
  readonly scale: number
  readonly wide: boolean
  readonly asShown: boolean
  #viewport: Size
  /** Something in it is painted another way than it says: no layer can show that. */
  isChanged = false
  readonly #byId = new Map<string, XmlElement>()
  /** By one part of their selector, so that an element meets only rules that may be its own */
  readonly #rules = new Map<string, CssRule[]>()

  constructor(
    readonly root: XmlElement,
    readonly budget: Budget,
    { wide = false, asShown = false }: Reading = {},
  ) {
    this.wide = wide
    this.asShown = asShown
    const [, , w = 0, h = 0] = parseViewBox(root.attrs.get('viewBox')) ?? []
    const [across, down] = [root.attrs.get('width'), root.attrs.get('height')]
    // a side alone brings the other along
    const [width, height] =
      asShown && w > 0
        ? [num(across, (num(down, h) * w) / h), num(down, (num(across, w) * h) / w)]
        : [num(across, w), num(down, h)]
    this.isFitted = (across !== undefined && down !== undefined) || (asShown && w > 0)
    this.scale = this.isFitted ? printScale(across, down) : 1
    this.size = { width: width * this.scale, height: height * this.scale }
    this.#viewport = w > 0 ? { width: w, height: h } : { width, height }
    const order = { n: 0 }
    const waiting = [root]
    for (let element = waiting.pop(); element; element = waiting.pop()) {
      const id = element.attrs.get('id')
      if (id && !this.#byId.has(id)) this.#byId.set(id, element)
      if (element.name === 'style') this.#addSheet(element.text, order)
      for (let i = element.children.length - 1; i >= 0; i--) waiting.push(element.children[i])
    }
  }

  /** What percentages refer to */
  get viewport(): Size {
    return this.#viewport
  }

  /** Reads a part whose percentages refer to a size of its own. */
  within<T>(viewport: Size, read: () => T): T {
    const around = this.#viewport
    this.#viewport = viewport
    try {
      return read()
    } finally {
      this.#viewport = around
    }
  }

  #addSheet(text: string, order: { n: number }): void {
    // counted before they are made: each of these signs may end a rule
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

  /** The element that another one refers to. */
  linked({ attrs }: XmlElement): XmlElement | undefined {
    return this.byId((attrs.get('href') ?? attrs.get('xlink:href'))?.replace(/^#/, ''))
  }

  /** Counts one more reading of an element's attributes. */
  charge(element: XmlElement): void {
    this.budget.spend('work', ELEMENT_WORK)
    for (const [name, value] of element.attrs) {
      // the bytes of a picture are never read
      const unread = element.name === 'image' && name.endsWith('href')
      this.budget.spend('work', RULE_WORK + (unread ? 0 : value.length))
    }
  }

  /** An element's own properties: style sheets beat its attributes, its style attribute beats both. */
  declared(element: XmlElement): Declarations {
    const own: Declarations = new Map()
    this.charge(element)
    for (const [name, value] of element.attrs) if (PRESENTATION.has(name)) own.set(name, value.trim())
    const sources = this.#matching(element).map(({ decls }) => decls)
    for (const decls of [...sources, parseDecls(element.attrs.get('style') ?? '')])
      for (const [property, value] of decls) {
        this.budget.spend('work', RULE_WORK + value.length)
        own.set(property, value)
      }
    return own
  }

  #matching({ name, attrs }: XmlElement): CssRule[] {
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

/** What people called an element, fit to be a layer's name. */
export const nameOf = ({ attrs }: XmlElement): string | undefined =>
  (attrs.get('data-name') || attrs.get('id'))?.slice(0, LONGEST_NAME).replace(/[\0-\x1f]/g, ' ') || undefined

export const transformOf = ({ attrs }: XmlElement, declared: Declarations): Matrix =>
  parseTransform(attrs.get('transform') ?? declared.get('transform'))
