/*
 * Turns a sampled scene into the text of one SVG document that moves by CSS keyframes. Layers are
 * written recursively: siblings lead to a layer, the layer to its content and place, and the
 * content to paths, shadows, an image and the children. On the way, the writer gathers keyframe
 * rules and shared definitions in two lists, which are put in front of the body at the end, so the
 * body must be written before they are read. Values at the first sample become plain attributes or
 * fixed styles, and an animation is added on top when the keyframe search finds a change. One
 * counter numbers all definitions and animations.
 */
import { IDENTITY_MATRIX } from '../../geometry/matrix.ts'
import { createSvgFilterElements } from '../../look/svg-filter.ts'
import {
  type GradientPosition,
  isLinearOrCircularGradient,
  type Rgba,
  type SceneLayerSample,
  type ScenePath,
  type SceneShadow,
  type SvgMatrix,
} from '../../motion/vector-scene.ts'
import type { Effect } from '../../schema/index.ts'
import {
  effectsAt,
  effectValues,
  hasBlendModeInside,
  hasOpaqueFill,
  keepsOutlineAndEffects,
  separateBlendedLayers,
} from './effects.ts'
import type { ValueKeyframe } from './keyframe-reduction.ts'
import {
  alphaAt,
  clipPathOverTime,
  colorAt,
  gradientPositions,
  isIdentity,
  pathDataOverTime,
  type Scene,
  SceneKeyframes,
  type SceneLayer,
  splitTransforms,
  TOLERANCES,
  weightAt,
} from './scene.ts'

/** A layer that is exported as an image: its data URL, and its size in pixels. */
export interface SvgImage {
  /**
   * Written into the image element without escaping, so it must already be valid inside a quoted
   * attribute.
   */
  href: string
  /**
   * These pixels may be more or fewer than the layer's units, since the image is scaled to the
   * layer's width when it is drawn.
   */
  width: number
  height: number
}

/**
 * Rounds to three decimals, so 1.23456 becomes "1.235". The fallback turns NaN into "0", which
 * keeps the attribute readable.
 */
const formatNumber = (value: number) => String(Math.round(value * 1000) / 1000 || 0)
/**
 * Keeps five decimals, for numbers where a small error shows: factors, opacities and the
 * percentages of keyframes.
 */
const formatPreciseNumber = (value: number) => String(Math.round(value * 1e5) / 1e5 || 0)
/**
 * The first four numbers are factors that multiply coordinates, so they need more decimals than
 * the two offsets. An error of 0.0005 in a factor would already move a point at 2000 by a whole
 * unit.
 */
const matrix = (m: SvgMatrix) =>
  `matrix(${m.map((value, i) => (i < 4 ? formatPreciseNumber : formatNumber)(value)).join(',')})`
/**
 * Clamps before it scales, so 1.2 gives 255 and 0.5 gives 128.
 */
const channel = (value: number) => Math.round(Math.min(1, Math.max(0, value)) * 255)
const rgb = ([r, g, b]: readonly number[]) => `rgb(${channel(r!)},${channel(g!)},${channel(b!)})`
const colorParts = ({ r, g, b }: Rgba) => [r, g, b]
/**
 * CSS spells the modes in lower case with hyphens, so COLOR_DODGE becomes color-dodge.
 */
const blendStyle = (mode: string) => `mix-blend-mode:${mode.toLowerCase().replaceAll('_', '-')}`
/**
 * CSS blurs by a standard deviation, which is half the radius here: a radius of 8 becomes
 * blur(4px). An effect of a type other than FOREGROUND_BLUR is written as a drop shadow, so
 * callers must pass a list for which that holds.
 */
const cssEffect = ({ type, color, offset, radius = 0 }: Effect) => {
  if (type === 'FOREGROUND_BLUR') return `blur(${formatNumber(radius / 2)}px)`
  // A shadow without a colour is black with a quarter of full opacity.
  const { r = 0, g = 0, b = 0, a = 0.25 } = color ?? {}
  const [x, y] = [offset?.x ?? 0, offset?.y ?? 0]
  return `drop-shadow(${formatNumber(x)}px ${formatNumber(y)}px ${formatNumber(radius / 2)}px rgba(${[r, g, b].map(channel).join()},${formatPreciseNumber(a)}))`
}
/**
 * Attributes are written in double quotes, so a single quote needs no escape. Elements take their
 * values as they are, which means that free text such as a layer's name has to be escaped before
 * it is passed on.
 */
const ESCAPED: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
// control characters aren't allowed in XML, even if they are escaped
const escapeXml = (text: string) =>
  text.replace(/[&<>"]/g, (letter) => ESCAPED[letter]!).replace(/\p{Cc}/gu, ' ')

const xmlElement = (
  name: string,
  attributes: Readonly<Record<string, string | null | undefined>>,
  content?: string,
) => {
  // Leaves out attributes that are null, undefined or an empty string, which lets callers pass
  // null for a default. A zero has to arrive as the text "0", which is kept.
  const own = Object.entries(attributes).flatMap(([key, value]) => (value ? ` ${key}="${value}"` : []))
  return content === undefined ? `<${name}${own.join('')}/>` : `<${name}${own.join('')}>${content}</${name}>`
}

/** Collects the CSS of one element: fixed properties and animations. */
class ElementStyle {
  /**
   * Complete values for the CSS animation property, one for each animated property of the element.
   */
  readonly animations: string[] = []
  readonly still: string[] = []
  get style(): string | null {
    // All animations go into a single declaration, because a second animation property would
    // replace the first. Null for an empty style makes the whole attribute disappear.
    const all = [...this.still, ...(this.animations.length ? [`animation:${this.animations.join()}`] : [])]
    return all.join(';') || null
  }
}

/** Writes a scene as SVG elements. They are animated with CSS, which browsers play without a script. */
class SvgWriter {
  /**
   * Keyframe rules, which end up in one style element for the whole document.
   */
  readonly rules: string[] = []
  /**
   * Masks, clip paths, filters and gradients, which the body refers to by id.
   */
  readonly defs: string[] = []
  readonly #keys: SceneKeyframes
  /**
   * Shared by all prefixes, so a mask, a clip path and an animation made in this order get m0, c1
   * and k2.
   */
  #last = 0

  constructor(
    readonly scene: Scene,
    readonly images: ReadonlyMap<string, SvgImage>,
  ) {
    this.#keys = new SceneKeyframes(scene)
  }

  #id = (prefix: string) => `${prefix}${this.#last++}`

  /** Adds an animation of one CSS property to an element. `css` returns the property's value at a keyframe. */
  #addAnimation(
    motion: ElementStyle,
    property: string,
    keys: readonly ValueKeyframe[],
    css: (key: ValueKeyframe) => string,
  ) {
    // All animations last the whole range of the plan, even if a property changes only briefly.
    // That keeps them in step with each other when they repeat.
    const { rangeUs, playback } = this.scene.plan
    const name = this.#id('k')
    // A held key jumps at the next one, a curve becomes a cubic-bezier, and a key without either
    // falls back to the linear timing of the animation itself. With a range of 2,000,000 µs, a key
    // at 500,000 µs is written at 25%.
    const steps = keys.map((key) => {
      const way =
        key.way === 'HOLD'
          ? 'steps(1,end)'
          : key.way && `cubic-bezier(${key.way.map(formatPreciseNumber).join(',')})`
      const timing = way ? `;animation-timing-function:${way}` : ''
      return `${formatPreciseNumber((key.timeUs / rangeUs) * 100)}%{${property}:${css(key)}${timing}}`
    })
    this.rules.push(`@keyframes ${name}{${steps.join('')}}`)
    // A timeline that plays back and forth also repeats endlessly, since its range already
    // contains the way back.
    const often = playback === 'ONCE' ? '1' : 'infinite'
    // The range is in microseconds, so 2,000,000 becomes 2000ms. The word "both" keeps the last
    // value on screen after an animation that plays once.
    motion.animations.push(`${name} ${formatNumber(rangeUs / 1000)}ms linear ${often} both`)
  }

  /** Animates a CSS property if its value changes during the animation. Returns false if the value stays the same. */
  #number(
    motion: ElementStyle,
    layer: SceneLayer,
    property: string,
    read: (sample: SceneLayerSample) => readonly number[],
    miss: number,
    css: (value: readonly number[]) => string = ([value]) => formatPreciseNumber(value!),
  ): boolean {
    // The keys are null if the value stays within `miss`. Callers then rely on the attribute that
    // they write for the first sample.
    const keys = this.#keys.forValue(layer, read, miss)
    if (keys) this.#addAnimation(motion, property, keys, ({ value }) => css(value))
    return keys !== null
  }

  /** Returns a path's data at the start of the animation. If the path changes later, an animation is added. */
  #data(motion: ElementStyle, layer: SceneLayer, data: readonly string[]): string {
    // The keys point to samples by index, and the path text is looked up there. `data` therefore
    // needs one entry for each sample, and at least one.
    const keys = this.#keys.paths(layer, data)
    if (keys) this.#addAnimation(motion, 'd', keys, ({ at }) => `path('${data[at]!}')`)
    return data[0]!
  }

  /**
   * A mask applies to the siblings after it, up to the next mask. In the list a, M1, b, c, M2, d,
   * the layer a is drawn plainly, b and c are masked by M1, and d by M2.
   */
  writeSiblings(layers: readonly SceneLayer[]): string {
    // Works on a copy, because taking layers from the list would otherwise change the scene's own
    // list of children.
    const rest = [...layers]
    let text = ''
    for (let layer = rest.shift(); layer; layer = rest.shift()) {
      const { mask } = layer.shape
      if (!mask) {
        text += this.#layer(layer)
        continue
      }
      // Without another mask, the index is -1 and the mask takes all remaining siblings. What is
      // taken contains no mask, so the recursive call below draws those layers directly.
      const next = rest.findIndex(({ shape }) => shape.mask)
      const shown = rest.splice(0, next < 0 ? rest.length : next)
      // A mask with nothing after it is left out completely, since it must not be drawn as a layer
      // itself.
      if (!shown.length) continue
      const id = this.#id('m')
      // By default, a mask covers only the bounds of the masked group and a small margin. This
      // huge area keeps it from cutting off layers that move far away.
      const far = { x: '-100000', y: '-100000', width: '200000', height: '200000' }
      const style = `mask-type:${mask === 'LUMINANCE' ? 'luminance' : 'alpha'}`
      this.defs.push(
        xmlElement('mask', { id, maskUnits: 'userSpaceOnUse', ...far, style }, this.#layer(layer)),
      )
      text += xmlElement('g', { mask: `url(#${id})` }, this.writeSiblings(shown))
    }
    return text
  }

  /**
   * Content and place are worked out before the style is read, because placing a layer still adds
   * animations to the same style.
   */
  #layer(layer: SceneLayer): string {
    const { shape, samples } = layer
    const motion = new ElementStyle()
    if (shape.blend) motion.still.push(blendStyle(shape.blend))
    // At the root, isolation keeps blended layers from mixing with the page on which the SVG is
    // shown.
    if (shape.isolates || (shape.parent === null && hasBlendModeInside(layer)))
      motion.still.push('isolation:isolate')
    // An animated opacity needs no attribute, as the animation sets it for the whole duration.
    const fades = this.#number(motion, layer, 'opacity', ({ o }) => [o], TOLERANCES.share)
    const { o } = samples[0]!
    // Other characters than letters, digits, underscores and hyphens become underscores, so a node
    // 1:23 gets the id l1_23. The letter in front allows ids that start with a digit, and differs
    // from the prefixes of the numbered ids.
    const common = {
      id: `l${shape.node.replace(/[^\w-]/g, '_')}`,
      'data-name': escapeXml(shape.name),
      opacity: fades || o >= 1 ? null : formatPreciseNumber(o),
    }
    const content = this.#content(layer)
    const placed = this.#place(layer, motion)
    return xmlElement('g', { ...common, transform: placed.still, style: motion.style }, placed.wrap(content))
  }

  /**
   * Chooses between three ways to place a layer: an animated matrix, a fixed matrix, or separate
   * CSS properties for position, turn and size. `still` is the transform attribute, and `wrap`
   * adds what the content needs around it.
   */
  #place(
    layer: SceneLayer,
    motion: ElementStyle,
  ): { still: string | null; wrap: (content: string) => string } {
    const { samples, shape } = layer
    const first = samples[0]!.t
    const same = (content: string) => content
    const places = splitTransforms(layer)
    const keys = {
      translate: this.#keys.series(
        layer,
        places.map(({ place }) => place),
        TOLERANCES.place,
      ),
      rotate: this.#keys.series(
        layer,
        places.map(({ turn }) => [turn]),
        TOLERANCES.turn,
      ),
      scale: this.#keys.series(
        layer,
        places.map(({ scale }) => scale),
        TOLERANCES.scale,
      ),
    }
    // Position, turn and size can't express a slant. If just one sample has one, the whole matrix
    // is animated instead, so that the layer doesn't switch between two ways of moving.
    const isSlanted = places.some(({ slant }) => slant !== 0)
    if (isSlanted) {
      const all = this.#keys.series(
        layer,
        samples.map(({ t }) => t),
        TOLERANCES.scale,
      )
      if (all)
        this.#addAnimation(motion, 'transform', all, ({ value }) => matrix(value as unknown as SvgMatrix))
      return { still: all || isIdentity(first) ? null : matrix(first), wrap: same }
    }
    // Nothing moves, so the first matrix is enough and the content needs no group around it.
    if (!keys.translate && !keys.rotate && !keys.scale)
      return { still: isIdentity(first) ? null : matrix(first), wrap: same }
    // CSS applies these three properties in this order, around the anchor point.
    const css = {
      translate: ([x, y]: readonly number[]) => `${formatNumber(x!)}px ${formatNumber(y!)}px`,
      rotate: ([turn]: readonly number[]) => `${formatNumber(turn!)}deg`,
      scale: ([x, y]: readonly number[]) => `${formatPreciseNumber(x!)} ${formatPreciseNumber(y!)}`,
    }
    // As soon as one of the three properties is animated, there is no transform attribute any
    // more. The other two must then be written as fixed styles, or the layer would lose its turn
    // or size.
    const start = { translate: places[0]!.place, rotate: [places[0]!.turn], scale: places[0]!.scale }
    for (const name of ['translate', 'rotate', 'scale'] as const) {
      const own = keys[name]
      if (own) this.#addAnimation(motion, name, own, ({ value }) => css[name](value))
      else motion.still.push(`${name}:${css[name](start[name])}`)
    }
    // Turn and size work around the origin of the group, so the content is shifted until the
    // anchor lies there. With an anchor of 10,10, a square of 20 by 20 turns around its middle.
    const [x, y] = shape.anchor
    const back = `translate(${formatNumber(-x)},${formatNumber(-y)})`
    return {
      still: null,
      wrap: (content) => (x || y ? xmlElement('g', { transform: back }, content) : content),
    }
  }

  #content(layer: SceneLayer): string {
    const { shape, children } = layer
    // a frame's strokes are drawn above its children
    const shadows = keepsOutlineAndEffects(layer) ? shape.effects?.shadows : undefined
    // Strokes move to the top only if there is something to cover, which is a child or a
    // separately drawn shadow. Otherwise the paths keep their order in the shape.
    const isOver = ({ source }: ScenePath) => (children.length > 0 || !!shadows) && source === 'strokes'
    // Goes through all paths and skips the wrong ones instead of filtering first, because the
    // index must still be the path's place in the shape when its data and gradient positions are
    // looked up.
    const draw = (over: boolean) =>
      shape.paths.map((path, i) => (isOver(path) === over ? this.#path(layer, path, i) : '')).join('')
    // Shadows that are drawn as shapes need no filter around the layer. From back to front come
    // outer shadows, fills, image, inner shadows, children and strokes.
    if (shadows) {
      const cast = (inner: boolean) =>
        shadows.map((each) => (each.isInner === inner ? this.#shadow(layer, each) : '')).join('')
      const own = cast(false) + draw(false) + this.#image(layer) + cast(true)
      return this.#writeChildren(layer, own) + draw(true)
    }
    // With this flag, the filter covers just the layer's own fills and image, so children and the
    // strokes above them stay outside. Without it, the filter covers everything.
    const ownEffects = shape.effects?.isOutline
    const ground = draw(false) + this.#image(layer)
    const own = ownEffects ? this.#filtered(layer, ground) : ground
    const all = this.#writeChildren(layer, own) + draw(true)
    return shape.effects && !ownEffects ? this.#filtered(layer, all) : all
  }

  /** Returns a layer's own elements (`own`), followed by its children. The children are clipped if necessary. */
  #writeChildren(layer: SceneLayer, own: string): string {
    const { children } = layer
    const clip = children.length ? clipPathOverTime(layer) : null
    if (!clip) return own + this.writeSiblings(children)
    const id = this.#id('c')
    const motion = new ElementStyle()
    const d = this.#data(motion, layer, clip)
    this.defs.push(xmlElement('clipPath', { id }, xmlElement('path', { d, style: motion.style })))
    const cut = { 'clip-path': `url(#${id})` }
    // A clipped group is blended as a unit, so a layer inside can't mix with what lies behind the
    // group. If an opaque fill hides all of that anyway, the fill can join the children in one
    // group, and the blending only has to reach the fill.
    if (hasBlendModeInside(layer) && !layer.shape.effects && hasOpaqueFill(layer))
      return xmlElement('g', cut, own + this.writeSiblings(children))
    // Here the blended children must still mix with what is behind the frame. They get clipped
    // groups of their own, and the blend mode is set on the group.
    const parts = separateBlendedLayers(children).map(({ layers, blend }) =>
      xmlElement('g', { ...cut, style: blend && blendStyle(blend) }, this.writeSiblings(layers)),
    )
    return own + parts.join('')
  }

  #filtered(layer: SceneLayer, content: string): string {
    const { shape, samples } = layer
    const effects = shape.effects!
    // Effects that change are written as CSS filter functions, which can be animated as one
    // property. Effects that stay the same use a filter element.
    if (samples.some((sample) => sample.effects)) {
      const motion = new ElementStyle()
      const lists = samples.map((sample) => effectsAt(shape, sample))
      // The search for keyframes compares plain numbers, so the effects of each sample are
      // flattened into one row. The CSS is then made from the original list at the sample that a
      // key points to.
      const values = lists.map((list) => list.flatMap(effectValues))
      const keys = this.#keys.series(layer, values, TOLERANCES.share)
      const css = (at: number) => lists[at]!.map(cssEffect).join(' ')
      if (keys) this.#addAnimation(motion, 'filter', keys, ({ at }) => css(at))
      else motion.still.push(`filter:${css(0)}`)
      return xmlElement('g', { style: motion.style }, content)
    }
    const filter = this.#filter(layer, effects.list)
    // this invisible path prevents a black spot, which browsers draw for a filtered group if everything in it is
    // transparent
    const corner = xmlElement('path', { d: 'M0 0H1V1H0Z', fill: '#000', 'fill-opacity': '0' })
    return xmlElement('g', { filter }, (effects.isOutline ? '' : corner) + content)
  }

  /**
   * The caller passes the effects to draw, because a single blurred shadow uses this too. The
   * shape must have effects of its own, as they are read here in any case.
   */
  #filter({ shape }: SceneLayer, list: readonly Effect[]): string {
    const id = this.#id('f')
    const { width, height } = this.scene.root.shape
    // The region extends beyond the layer on each side by the largest side of scene or layer, so
    // blurs aren't cut off. A layer of 20 by 20 in a scene of 200 by 100 gets a region from -200
    // to 220 in both directions.
    const far = Math.max(width, height, shape.width, shape.height)
    const region = {
      x: formatNumber(-far),
      y: formatNumber(-far),
      width: formatNumber(far * 2 + shape.width),
      height: formatNumber(far * 2 + shape.height),
      filterUnits: 'userSpaceOnUse',
      'color-interpolation-filters': 'sRGB',
    }
    this.defs.push(
      xmlElement(
        'filter',
        { id, ...region },
        createSvgFilterElements(list, shape.effects!, IDENTITY_MATRIX).join(''),
      ),
    )
    return `url(#${id})`
  }

  /**
   * Draws a shadow as a shape that is blurred and clipped. A filter can't clip it precisely, since it can't distinguish
   * the edge of a semi-transparent layer from its inside.
   */
  #shadow(layer: SceneLayer, { area, clip, color, radius }: SceneShadow): string {
    // An empty area casts no shadow, and returning early avoids definitions that nothing uses.
    if (!area.data) return ''
    const look = {
      fill: rgb(colorParts(color)),
      'fill-opacity': color.a < 1 ? formatPreciseNumber(color.a) : null,
    }
    const path = xmlElement('path', { d: area.data, 'fill-rule': area.evenOdd ? 'evenodd' : null, ...look })
    // A shadow without a radius has sharp edges and gets no filter.
    const filter = radius > 0 ? this.#filter(layer, [{ type: 'FOREGROUND_BLUR', radius }]) : null
    const id = clip && this.#id('c')
    if (clip) {
      const edge = { d: clip.data, 'clip-rule': clip.evenOdd ? 'evenodd' : null }
      this.defs.push(xmlElement('clipPath', { id }, xmlElement('path', edge)))
    }
    const cut = { 'clip-path': id && `url(#${id})`, 'data-vuzir-skip-parse': 'true' }
    // The clip is on the outer group and cuts the shadow after it was blurred. In the opposite
    // order, the blur would soften the cut edge as well.
    return xmlElement('g', cut, xmlElement('g', { filter }, path))
  }

  #image({ shape: { raster, node } }: SceneLayer): string {
    const image = this.images.get(node)
    if (!raster || !image) return ''
    // One factor serves both directions, so the image must have the proportions of the area. An
    // image of 400 pixels for a width of 200 is drawn at 0.5.
    const scale = raster.width / image.width
    const [, , , , x, y] = raster.transform
    return xmlElement('image', {
      width: formatNumber(image.width),
      height: formatNumber(image.height),
      transform: matrix([scale, 0, 0, scale, x, y]),
      href: image.href,
    })
  }

  #path(layer: SceneLayer, path: ScenePath, index: number): string {
    const { samples } = layer
    const { paint, stroke, evenOdd } = path
    const motion = new ElementStyle()
    const d = this.#data(motion, layer, pathDataOverTime(layer, path, index))
    const kind = stroke ? 'stroke' : 'fill'
    let color = ''
    if (paint.type === 'SOLID') {
      // The attribute holds the colour of the first sample, and a CSS animation overrides it where
      // there is one. Only red, green and blue are compared here, since the opacity is animated as
      // its own property.
      color = rgb(colorParts(colorAt(path, samples[0]!)))
      this.#number(motion, layer, kind, (sample) => colorParts(colorAt(path, sample)), TOLERANCES.share, rgb)
    } else color = this.#gradient(paint, gradientPositions(layer, index), kind, motion)
    const alpha = alphaAt(path, samples[0]!)
    this.#number(motion, layer, `${kind}-opacity`, (sample) => [alphaAt(path, sample)], TOLERANCES.share)
    const opacity = { [`${kind}-opacity`]: alpha < 1 ? formatPreciseNumber(alpha) : null }
    const look = stroke
      ? { fill: 'none', stroke: color, ...this.#line(layer, path, motion) }
      : { fill: color, 'fill-rule': evenOdd ? 'evenodd' : null }
    return xmlElement('path', { d, ...look, ...opacity, style: motion.style })
  }

  /**
   * Returns the attributes for the start of the animation, and adds animations for the width and
   * the visible part to the path's style.
   */
  #line(layer: SceneLayer, path: ScenePath, motion: ElementStyle) {
    const { cap, join, miterLimit, dashes } = path.stroke!
    const { samples } = layer
    this.#number(
      motion,
      layer,
      'stroke-width',
      (sample) => [weightAt(path, sample)],
      TOLERANCES.place,
      ([w]) => `${formatNumber(w!)}px`,
    )
    // A sample without a trim shows the whole line.
    const trimOf = ({ trim }: SceneLayerSample) => trim ?? [0, 1]
    const isTrimmed = samples.some((sample) => trimOf(sample)[0] > 0 || trimOf(sample)[1] < 1)
    // The visible part of the line is drawn as a dash, and the whole path has the length 1. If the visible part can run
    // past the end, the pattern repeats after 1, so that the line continues at its start. Otherwise it repeats after 2,
    // so that the round cap of the next dash doesn't show at the end.
    const period = samples.some((sample) => trimOf(sample)[1] > 1) ? 1 : 2
    // Dash and gap add up to the period. A line from 0.25 to 0.75 with period 2 gives a dash of
    // 0.5 and a gap of 1.5. One from 0.8 to 1.3 has period 1, so its dash of 0.5 covers 0.8 to 1
    // and then 0 to 0.3.
    const dash = (sample: SceneLayerSample) => {
      const [start, end] = trimOf(sample)
      return [end - start, period - end + start]
    }
    const dashText = (list: readonly number[]) => list.map(formatPreciseNumber).join(' ')
    // The dash pattern is taken by the trim, so a trimmed line is drawn without its own dashes.
    if (isTrimmed) {
      this.#number(motion, layer, 'stroke-dasharray', dash, TOLERANCES.share, dashText)
      // A negative offset moves the dash forward to the start of the visible part.
      this.#number(motion, layer, 'stroke-dashoffset', (sample) => [-trimOf(sample)[0]], TOLERANCES.share)
    }
    return {
      'stroke-width': formatNumber(weightAt(path, samples[0]!)),
      'stroke-linecap': cap === 'NONE' ? null : cap.toLowerCase(),
      'stroke-linejoin': join === 'MITER' ? null : join.toLowerCase(),
      'stroke-miterlimit': join === 'MITER' && miterLimit !== 4 ? formatNumber(miterLimit) : null,
      pathLength: isTrimmed ? '1' : null,
      'stroke-dasharray': isTrimmed ? dashText(dash(samples[0]!)) : dashes.map(formatNumber).join(' '),
      'stroke-dashoffset': isTrimmed ? formatPreciseNumber(-trimOf(samples[0]!)[0]) : null,
    }
  }

  /**
   * Adds a gradient to the document and returns the reference to it. Not all browsers can animate a gradient's
   * position, so a moving one becomes several gradients that share their stops.
   */
  #gradient(
    { type, stops, ...place }: Gradient,
    places: readonly GradientPosition[] | null,
    kind: string,
    motion: ElementStyle,
  ): string {
    const name = type === 'GRADIENT_LINEAR' ? 'linearGradient' : 'radialGradient'
    const each = stops.map(({ position, color }) =>
      xmlElement('stop', {
        offset: formatPreciseNumber(position) || '0',
        'stop-color': rgb(colorParts(color)),
        'stop-opacity': color.a < 1 ? formatPreciseNumber(color.a) : null,
      }),
    )
    // Gradients by their attributes, so samples with the same rounded position share one
    // definition.
    const made = new Map<string, string>()
    // All gradients refer to the first one and inherit every attribute that they don't set, even a matrix. So all of
    // them must set the same attributes.
    const isCircle = type === 'GRADIENT_RADIAL' && (places ?? [place]).every(isLinearOrCircularGradient)
    const put = (at: GradientPosition): string => {
      const lies = gradientAttributes(type, at, isCircle)
      const key = JSON.stringify(lies)
      const known = made.get(key)
      if (known) return known
      const id = this.#id('g')
      // A map keeps the order of insertion, so this is the gradient that was made first. It is
      // undefined while that one is being made, which is why only the first gradient contains the
      // stops.
      const [first] = made.values()
      const common = { id, gradientUnits: 'userSpaceOnUse', href: first && `#${first}` }
      this.defs.push(xmlElement(name, { ...common, ...lies }, first ? undefined : each.join('')))
      made.set(key, id)
      return id
    }
    // One id for each sample, or a single one if the gradient doesn't move.
    const ids = (places ?? [place]).map(put)
    // References can't be blended into each other, so the keys are chosen for values that jump
    // from one gradient to the next.
    const keys = this.#keys.forDiscreteValues(ids)
    if (keys) this.#addAnimation(motion, kind, keys, ({ at }) => `url(#${ids[at]})`)
    return `url(#${ids[0]})`
  }
}

type Gradient = Exclude<ScenePath['paint'], { type: 'SOLID' }>

function gradientAttributes(
  type: Gradient['type'],
  { from, to, side = to }: GradientPosition,
  isCircle: boolean,
): Record<string, string> {
  if (type === 'GRADIENT_LINEAR')
    return {
      x1: formatNumber(from.x),
      y1: formatNumber(from.y),
      x2: formatNumber(to.x),
      y2: formatNumber(to.y),
    }
  if (isCircle)
    return {
      cx: formatNumber(from.x),
      cy: formatNumber(from.y),
      r: formatNumber(Math.hypot(to.x - from.x, to.y - from.y)),
    }
  // Draws an ellipse as a circle of radius 1 that a matrix stretches: its axes run from the centre
  // to `to` and to `side`. A centre of 10,10 with `to` at 30,10 and `side` at 10,20 gives
  // matrix(20,0,0,10,10,10).
  const [u, v] = [to, side].map(({ x, y }) => [x - from.x, y - from.y] as const) as [Pair, Pair]
  return { cx: '0', cy: '0', r: '1', gradientTransform: matrix([...u, ...v, from.x, from.y]) }
}
type Pair = readonly [number, number]

/** Converts an animated scene to an SVG document. `images` contains the images of layers, by layer id. */
export function writeAnimatedSvg(scene: Scene, scale: number, images: ReadonlyMap<string, SvgImage>): string {
  const { width, height } = scene.root.shape
  const writer = new SvgWriter(scene, images)
  // Writing the body fills the rules and definitions, so it has to come before both are joined
  // below.
  const body = writer.writeSiblings([scene.root])
  const { rules, defs } = writer
  const inner = [
    rules.length ? xmlElement('style', {}, rules.join('\n')) : '',
    defs.length ? xmlElement('defs', {}, defs.join('')) : '',
    body,
  ]
  // Only the outer size is scaled, while the view box keeps the scene's units. A scene of 200 by
  // 100 at scale 2 is 400 by 200 large, and its coordinates and animations stay as they are.
  const size = {
    width: formatNumber(width * scale),
    height: formatNumber(height * scale),
    viewBox: `0 0 ${formatNumber(width)} ${formatNumber(height)}`,
  }
  return `${xmlElement('svg', { xmlns: 'http://www.w3.org/2000/svg', ...size, fill: 'none' }, inner.join(''))}\n`
}
