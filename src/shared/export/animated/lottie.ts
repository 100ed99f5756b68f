/*
 * Writes a sampled scene as the JSON of one Lottie document. `writeLottie` puts the root below a
 * layer that scales everything, and `LottieWriter` then descends recursively: siblings are split
 * at masks, each layer is written directly or as a composition, and its children are siblings
 * again. Lists are filled from back to front and reversed only when a composition or the document
 * is complete, so whatever is pushed later ends up on top. The writer shares one layer counter and
 * one list of compositions across the recursion, so the assets can be collected only after all
 * layers are written. Values without keyframes become fixed ones.
 */
import {
  EMPTY_PATH_TEXT,
  type GradientPosition,
  type SceneLayerSample,
  type ScenePath,
} from '../../motion/vector-scene.ts'
import type { Effect } from '../../schema/index.ts'
import { effectsAt, hasBlendModeInside, hasOpaqueFill, isBlur, separateBlendedLayers } from './effects.ts'
import { type EllipticalGradient, ellipticalGradientOf, toGradientSpace } from './elliptical-gradients.ts'
import {
  animatedValue,
  blendNumber,
  createLottieEffect,
  createPathProperties,
  fixedNumbers,
  fixedValue,
  gradientTypeAndColors,
  type Json,
  round,
  strokeOptions,
} from './lottie-parts.ts'
import {
  alphaAt,
  clipPathOverTime,
  colorAt,
  gradientPositions,
  pathDataOverTime,
  type Scene,
  SceneKeyframes,
  type SceneLayer,
  splitTransforms,
  TOLERANCES,
  type TransformParts,
  weightAt,
} from './scene.ts'

/** An image of a layer, as listed in the `assets` of a Lottie document. */
export interface LottieImage extends Json {
  id: string
  /**
   * The width of the image itself. The drawn width is divided by it to get the layer's scale, so
   * it must not be 0.
   */
  w: number
}

/**
 * Degrees per radian: an angle in radians is multiplied by this to get degrees.
 */
const RADIANS = 180 / Math.PI
/**
 * Scale and opacity are percentages, so 100 leaves them unchanged. This object is shared by many
 * layers: spread it into a new one to change a property.
 */
const IDENTITY_TRANSFORM: Json = {
  a: fixedValue([0, 0]),
  p: fixedValue([0, 0]),
  r: fixedValue(0),
  s: fixedValue([100, 100]),
  sk: fixedValue(0),
  sa: fixedValue(0),
  o: fixedValue(100),
}
/**
 * The numbers of Lottie's matte modes: 1 uses the alpha of the mask, 3 its brightness.
 */
const MATTES = { ALPHA: 1, OUTLINE: 1, LUMINANCE: 3 }

/**
 * Writes the layers of a scene. In Lottie, the first layer is on top, and a layer's opacity doesn't apply to its
 * children. If the children should fade with their layer, all of them are put into a composition.
 */
class LottieWriter {
  /**
   * A composition is added once its content is complete, so nested ones come before the one that
   * contains them.
   */
  readonly compositions: Json[] = []
  readonly #keys: SceneKeyframes
  readonly #fps: number
  readonly #end: number
  /**
   * The number given to the latest layer. It continues across compositions, so no two layers of
   * the document share an `ind`.
   */
  #last = 0

  constructor(
    readonly scene: Scene,
    readonly images: ReadonlyMap<string, LottieImage>,
  ) {
    this.#keys = new SceneKeyframes(scene)
    this.#fps = scene.plan.fps
    this.#end = scene.plan.frames
  }

  /** Returns a Lottie layer with default values, changed by `overrides`. */
  entry(
    name: string,
    layerType: number,
    parentIndex: number | null,
    overrides: Json,
  ): Json & { ind: number } {
    // Each layer lasts for the whole animation. `overrides` is spread last in the result, so it
    // can replace any of these defaults and also `ks`.
    const common = { ddd: 0, ty: layerType, nm: name, sr: 1, ao: 0, bm: 0, ip: 0, op: this.#end, st: 0 }
    return {
      ...common,
      ind: ++this.#last,
      ...(parentIndex !== null && { parent: parentIndex }),
      ks: IDENTITY_TRANSFORM,
      ...overrides,
    }
  }

  /** Writes layers from back to front. Layers that follow a mask are visible only within the mask's shape. */
  writeSiblings(layers: readonly SceneLayer[], parentIndex: number, output: Json[]) {
    // A copy, because the loop removes layers from it. For example, with A, mask M, B, C, mask N,
    // D, A is written as it is, M applies to B and C, and N to D.
    const rest = [...layers]
    for (let layer = rest.shift(); layer; layer = rest.shift()) {
      const { mask, name } = layer.shape
      if (!mask) {
        this.#layer(layer, parentIndex, output)
        continue
      }
      const next = rest.findIndex(({ shape }) => shape.mask)
      const shown = rest.splice(0, next < 0 ? rest.length : next)
      // A mask that no layer follows isn't drawn at all.
      if (!shown.length) continue
      const through = this.#createComposition(name, layer, (inner, origin) =>
        this.writeSiblings(shown, origin, inner),
      )
      // The mask is written with `#layer`, since `writeSiblings` would treat it as a mask again
      // and, with nothing after it, drop it.
      const shape = this.#createComposition(name, layer, (inner, origin) => this.#layer(layer, origin, inner))
      // The matte is pushed second. After the list is reversed, it is directly above the layer
      // that uses it, which is where players look for it.
      output.push(this.entry(name, 0, parentIndex, { ...through.look, tt: MATTES[mask] }))
      output.push(this.entry(name, 0, parentIndex, { ...shape.look, td: 1 }))
    }
  }

  #layer(layer: SceneLayer, parent: number, out: Json[]) {
    const { shape, samples, children } = layer
    const places = splitTransforms(layer)
    const opacity = this.#number(layer, ({ o }) => o, TOLERANCES.share, 100)
    const laid = shape.blend ? { bm: blendNumber(shape.blend) } : {}
    const ef = this.#effects(layer)
    // These effects apply to the layer and its children as one picture. Effects with `isOutline`
    // are given to the layer's own content instead.
    const isWhole = shape.effects && !shape.effects.isOutline
    const reach = blurExtent(layer)
    // If a layer is opaque at all times and has nothing that must treat it and its children as one
    // picture, its children can be written without a composition. An opacity of 0.9995 still
    // counts as opaque.
    const isPlain = samples.every(({ o }) => o > 0.999) && !isWhole && !shape.blend && !shape.isolates
    if (!children.length || isPlain)
      return this.#writeLayerContent(layer, this.#transform(layer, places), opacity, parent, out, {
        ...laid,
        ...ef,
      })
    // in a composition, the children fade, blend and cast a shadow together with their layer
    const all = this.#createComposition(shape.name, layer, (inner, origin) => {
      // Pushed first, so it is behind everything else in the composition.
      if (isWhole)
        inner.push(this.entry(shape.name, 4, origin, { shapes: [createInvisibleBox(shape, reach)] }))
      // Transform and opacity stay neutral here because the layer that shows the composition has
      // them. Effects are also left out if that layer has them, otherwise they would be applied
      // twice.
      this.#writeLayerContent(layer, IDENTITY_TRANSFORM, fixedValue(100), origin, inner, isWhole ? {} : ef)
    })
    // The content is displaced by `all.shift` inside the composition, so the anchor has to move by
    // the same distance. This `ks` replaces the one in `all.look`.
    const ks = { ...this.#transform(layer, places, all.shift), o: opacity }
    out.push(this.entry(shape.name, 0, parent, { ...all.look, ks, ...laid, ...(isWhole && ef) }))
  }

  /** Writes the paints and the image of a layer, and its children. */
  #writeLayerContent(
    layer: SceneLayer,
    ks: Json,
    opacity: Json,
    parent: number,
    out: Json[],
    laid: Json = {},
  ) {
    const { shape, children } = layer
    // a frame's strokes are drawn above its children
    const isOver = ({ source }: ScenePath) => children.length > 0 && source === 'strokes'
    // The first shape is on top in Lottie, so the groups are reversed. This happens after `#group`
    // has received each path's original index, which it needs to find the sampled values.
    const groups = (over: boolean): Json[] =>
      shape.paths
        .flatMap((path, i): Json[] => (isOver(path) === over ? [this.#group(layer, path, i)] : []))
        .reverse()
    // An empty layer that holds only the transform. The content and the children have it as their
    // parent, while the opacity is set on the content alone.
    const origin = this.entry(shape.name, 3, parent, { ks })
    const put = (shapes: Json[], into: Json[], from: number) => {
      if (shapes.length)
        into.push(
          this.entry(shape.name, 4, from, { ks: { ...IDENTITY_TRANSFORM, o: opacity }, shapes, ...laid }),
        )
    }
    const ground = groups(false)
    const reach = blurExtent(layer)
    // Content that is small compared to its blur gets more room. Without a blur, this concerns
    // only layers that are less than 1 px wide or high.
    if (laid.ef && ground.length && Math.min(shape.width, shape.height) < Math.max(1, reach))
      ground.push(createInvisibleBox(shape, reach))
    const clip = children.length ? clipPathOverTime(layer) : null
    // The layer's own fills then go into the same composition as the children, so that blend modes
    // inside have these fills to blend with.
    const isGrounded = clip !== null && hasBlendModeInside(layer) && hasOpaqueFill(layer)
    // Without children or an image, one shape layer is enough. It takes over the number of
    // `origin`, which isn't written in this case.
    if (!children.length && ground.length && !shape.raster) {
      const own = { ks: { ...ks, o: opacity }, shapes: ground, ...laid }
      return void out.push({ ...origin, ty: 4, ...own })
    }
    out.push(origin)
    if (!isGrounded) put(ground, out, origin.ind)
    const image = this.images.get(shape.node)
    if (shape.raster && image) {
      const { width, transform } = shape.raster
      // In percent: an image 400 px wide that is drawn 200 px wide gets a scale of 50.
      const scale = (100 * width) / image.w
      const place = {
        p: fixedNumbers([transform[4], transform[5]]),
        s: fixedNumbers([scale, scale]),
        o: opacity,
      }
      const picture = { refId: image.id, ks: { ...IDENTITY_TRANSFORM, ...place }, ...laid }
      out.push(this.entry(shape.name, 2, origin.ind, picture))
    }
    if (!clip) this.writeSiblings(children, origin.ind, out)
    // Clipped children go into compositions that carry the mask. Each part from
    // `separateBlendedLayers` gets its own, with its blend mode on the outside, whereas a grounded
    // layer needs just one for all children.
    for (const part of clip ? (isGrounded ? [{ layers: children }] : separateBlendedLayers(children)) : []) {
      const cut = this.#createComposition(shape.name, layer, (inner, from) => {
        if (isGrounded) put(ground, inner, from)
        this.writeSiblings(part.layers, from, inner)
      })
      // Only `shift` is read from `cut`. It moves the clip path to where the content is within the
      // composition.
      const masks = createPathProperties(clip!, this.#keys.paths(layer, clip!), this.#fps, cut).map((pt) => ({
        inv: false,
        mode: 'a',
        pt,
        o: fixedValue(100),
        x: fixedValue(0),
      }))
      const how = 'blend' in part && part.blend ? { bm: blendNumber(part.blend) } : {}
      out.push(
        this.entry(shape.name, 0, origin.ind, { ...cut.look, hasMask: true, masksProperties: masks, ...how }),
      )
    }
    // Pushed last, so these strokes cover the children and aren't clipped.
    put(groups(true), out, origin.ind)
  }

  /** Returns a layer's shadows and blurs as Lottie effects. */
  #effects(layer: SceneLayer): Json {
    const { effects } = layer.shape
    if (!effects) return {}
    return {
      ef: effects.list.map((effect, i) => {
        // Effect `i` is looked up in each sample, so `effectsAt` has to return the effects in the
        // order of `effects.list`.
        const value = (read: (effect: Effect) => readonly number[]) => {
          const at = (sample: SceneLayerSample) => read(effectsAt(layer.shape, sample)[i]!)
          const keys = this.#keys.forValue(layer, at, TOLERANCES.share)
          return keys
            ? animatedValue(keys, this.#fps, (key) => key.value.map(round))
            : fixedNumbers(at(layer.samples[0]!))
        }
        return createLottieEffect(effect, value, i + 1, layer.shape)
      }),
    }
  }

  /**
   * Puts layers into a composition of their own. Players cut off everything outside a composition, so it is made much
   * larger than the visible area.
   */
  #createComposition(name: string, { shape }: SceneLayer, fill: (inner: Json[], origin: number) => void) {
    const { width, height } = this.scene.root.shape
    // The origin is placed one `shift` from the left and top of a square three times as long. For
    // example, a 400 × 300 scene with a layer of 500 × 100 gives a shift of 500 and a composition
    // of 1500 × 1500.
    const shift = Math.ceil(Math.max(width, height, shape.width, shape.height))
    const origin = this.entry(name, 3, null, { ks: { ...IDENTITY_TRANSFORM, p: fixedValue([shift, shift]) } })
    const inner: Json[] = [origin]
    fill(inner, origin.ind)
    // Read after `fill`, which may add nested compositions. An id chosen earlier would be the same
    // as that of the first nested one.
    const refId = `comp_${this.compositions.length}`
    this.compositions.push({ id: refId, nm: name, layers: inner.reverse() })
    // The anchor cancels the displacement of the origin, so the content appears where it would be
    // without a composition.
    const ks = { ...IDENTITY_TRANSFORM, a: fixedValue([shift, shift]) }
    return { shift, look: { refId, w: 3 * shift, h: 3 * shift, ks } }
  }

  /**
   * `miss` applies before the multiplication by `times`: a tolerance of 0.002 for an opacity is
   * 0.2 in the percentages that are written.
   */
  #number(layer: SceneLayer, read: (sample: SceneLayerSample) => number, miss: number, times = 1): Json {
    const keys = this.#keys.forValue(layer, (sample) => [read(sample)], miss)
    if (!keys) return fixedValue(round(read(layer.samples[0]!) * times))
    return animatedValue(keys, this.#fps, ({ value }) => [round(value[0]! * times)])
  }

  #transform(layer: SceneLayer, places: readonly TransformParts[], shift = 0): Json {
    const list = (read: (placed: TransformParts) => readonly number[], miss: number, times = 1) => {
      const values = places.map(read)
      const keys = this.#keys.series(layer, values, miss)
      const out = (value: readonly number[]) => value.map((one) => round(one * times))
      return keys ? animatedValue(keys, this.#fps, ({ value }) => out(value)) : fixedValue(out(values[0]!))
    }
    // A fixed value has to be a plain number, so it is taken out of its list. Keyframes keep lists
    // of one number.
    const scalar = (read: (placed: TransformParts) => number) => {
      const { a, k } = list((placed) => [read(placed)], TOLERANCES.turn)
      return a ? { a, k } : fixedValue((k as number[])[0])
    }
    // The skew has the opposite sign in Lottie: a `slant` of 1 becomes -45°. The opacity is a
    // default that callers replace if needed.
    return {
      a: fixedNumbers(layer.shape.anchor.map((value) => value + shift)),
      p: list(({ place }) => place, TOLERANCES.place),
      r: scalar(({ turn }) => turn),
      s: list(({ scale }) => scale, TOLERANCES.scale, 100),
      sk: scalar(({ slant }) => -Math.atan(slant) * RADIANS),
      sa: fixedValue(0),
      o: fixedValue(100),
    }
  }

  #group(layer: SceneLayer, path: ScenePath, index: number): Json {
    const ovals = ellipticalGradientOf(layer, path, index)
    const own = pathDataOverTime(layer, path, index)
    // The path is converted to the space where the gradient is circular, and the group's transform
    // at the end of `it` stretches both back.
    const data = ovals ? toGradientSpace(own, ovals) : own
    const paths = createPathProperties(data, this.#keys.paths(layer, data), this.#fps, {
      isLine: !!path.stroke,
    })
    const shapes = paths.map((ks, i) => ({ ty: 'sh', nm: `Path ${i + 1}`, ks }))
    const nm = `${path.stroke ? 'Stroke' : 'Fill'} ${index + 1}`
    // A circle around the origin of the gradient's space. Within this method, the name hides the
    // imported rounding function.
    const round = ovals && { from: { x: 0, y: 0 }, to: { x: ovals.radius, y: 0 } }
    // The order matters: the trim and the paint apply to the paths before them, and the transform
    // comes last in a group.
    const it = [
      ...shapes,
      ...this.#trim(layer, path),
      this.#style(layer, path, index, round ? [round] : gradientPositions(layer, index)),
      { ty: 'tr', ...(ovals ? this.#ovalPlace(layer, ovals) : IDENTITY_TRANSFORM) },
    ]
    return { ty: 'gr', nm, it }
  }

  #ovalPlace(layer: SceneLayer, { places }: EllipticalGradient): Json {
    // The anchor is set to 0 so that the position is just the gradient's centre. `turns` is still
    // the same array, so the keyframe positions cached for it are reused.
    const shape = { ...layer.shape, anchor: [0, 0] as const }
    return this.#transform(
      { ...layer, shape },
      splitTransforms({ shape, samples: places.map((t) => ({ t })) }),
    )
  }

  #trim(layer: SceneLayer, { stroke }: ScenePath): Json[] {
    const trims = layer.samples.map(({ trim }) => trim ?? [0, 1])
    if (!stroke || trims.every(([start, end]) => start === 0 && end === 1)) return []
    // A line that continues beyond its end appears again at its start. Only an offset can express this.
    const runsOn = trims.some(([, end]) => end > 1)
    const part = (read: (trim: readonly number[]) => number, times: number) =>
      this.#number(layer, ({ trim }) => read(trim ?? [0, 1]), TOLERANCES.share, times)
    // For example, a trim from 0.75 to 1.25 becomes a length of 50 % with an offset of 270°. The
    // choice is made once for all samples, since the two forms can't be mixed in one animation.
    const range = runsOn
      ? { s: fixedValue(0), e: part(([start, end]) => end! - start!, 100), o: part(([start]) => start!, 360) }
      : { s: part(([start]) => start!, 100), e: part(([, end]) => end!, 100), o: fixedValue(0) }
    return [{ ty: 'tm', nm: 'Trim', ...range, m: 1 }]
  }

  #style(
    layer: SceneLayer,
    path: ScenePath,
    index: number,
    places: readonly GradientPosition[] | null,
  ): Json {
    const { paint, stroke, evenOdd } = path
    const line = stroke && {
      ...strokeOptions(stroke),
      w: this.#number(layer, (at) => weightAt(path, at), TOLERANCES.place),
    }
    // Strokes get their line options, fills their rule: 2 is even-odd, 1 is nonzero.
    const how = line ?? { r: evenOdd ? 2 : 1 }
    // a line of length zero would be visible as a dot if it has round ends, so its opacity is set to 0
    const isGone = ({ paths }: SceneLayerSample) =>
      !!stroke && (paths?.[index] ?? path.data) === EMPTY_PATH_TEXT
    const o = this.#number(
      layer,
      (sample) => (isGone(sample) ? 0 : alphaAt(path, sample)),
      TOLERANCES.share,
      100,
    )
    if (paint.type !== 'SOLID') {
      const end = (which: 'from' | 'to') => {
        // Without `places`, the list has only the paint's own position, for which `series` returns
        // null, so a fixed value is written.
        const values = (places ?? [paint]).map(({ [which]: { x, y } }) => [x, y])
        const keys = this.#keys.series(layer, values, TOLERANCES.place)
        return keys
          ? animatedValue(keys, this.#fps, ({ value }) => value.map(round))
          : fixedNumbers(values[0]!)
      }
      return {
        ty: stroke ? 'gs' : 'gf',
        ...gradientTypeAndColors(paint),
        s: end('from'),
        e: end('to'),
        o,
        ...how,
      }
    }
    // The alpha is left out because it is already part of the opacity `o`.
    const colors = (sample: SceneLayerSample) => {
      const { r, g, b } = colorAt(path, sample)
      return [r, g, b]
    }
    const keys = this.#keys.forValue(layer, colors, TOLERANCES.share)
    return {
      ty: stroke ? 'st' : 'fl',
      c: keys
        ? animatedValue(keys, this.#fps, ({ value }) => value.map(round))
        : fixedNumbers(colors(layer.samples[0]!)),
      o,
      ...how,
    }
  }
}

/** Returns how far a layer's blur extends beyond the layer at most. */
function blurExtent({ shape, samples }: SceneLayer): number {
  const radius = (sample: SceneLayerSample) =>
    shape.effects ? effectsAt(shape, sample).map((effect) => (isBlur(effect) ? (effect.radius ?? 0) : 0)) : []
  const most = Math.max(0, ...samples.flatMap(radius))
  // Returns 0 if there is no blur, whatever the stroke weight. A blur radius of 10 with a stroke
  // weight of 2 gives 17.
  return most && 1.5 * most + Math.max(...samples.map(({ sw }) => sw))
}

/**
 * Returns an invisible rectangle that is larger than a layer by `margin` on each side. It makes room for effects, which
 * players cut off at the edge of the layer's content. It also has at least 1 px in each direction, because players
 * don't show effects on content without height, such as a horizontal line.
 */
function createInvisibleBox({ width, height }: SceneLayer['shape'], margin: number): Json {
  const [left, right, bottom] = [-margin, Math.max(1, width) + margin, Math.max(1, height) + margin]
  const edge = `M${left} ${left}L${right} ${left}L${right} ${bottom}L${left} ${bottom}Z`
  const box = createPathProperties([edge], null, 0).map((ks) => ({ ty: 'sh', nm: 'Room', ks }))
  const clear = { ty: 'fl', c: fixedNumbers([0, 0, 0]), o: fixedValue(0), r: 1 }
  return { ty: 'gr', nm: 'Room', it: [...box, clear, { ty: 'tr', ...IDENTITY_TRANSFORM }] }
}

/** Converts a scene to a Lottie document. `images` contains the images of layers, by layer id. */
export function writeLottie(
  scene: Scene,
  name: string,
  scale: number,
  images: ReadonlyMap<string, LottieImage>,
): Json {
  const writer = new LottieWriter(scene, images)
  const { plan, root } = scene
  // Rounded to whole pixels, and at least 1. Only the document's size is converted here, since the
  // layers keep their coordinates and are enlarged by `scaled`.
  const size = (length: number) => Math.max(1, Math.round(length * scale))
  const scaled = writer.entry('Scale', 3, null, {
    ks: { ...IDENTITY_TRANSFORM, s: fixedNumbers([100 * scale, 100 * scale]) },
  })
  const layers: Json[] = [scaled]
  // Has to run before the result is put together, because it fills `writer.compositions`.
  writer.writeSiblings([root], scaled.ind, layers)
  return {
    v: '5.7.0',
    fr: plan.fps,
    ip: 0,
    op: plan.frames,
    w: size(root.shape.width),
    h: size(root.shape.height),
    nm: name,
    ddd: 0,
    assets: [...images.values(), ...writer.compositions],
    layers: layers.reverse(),
    markers: [],
  }
}
