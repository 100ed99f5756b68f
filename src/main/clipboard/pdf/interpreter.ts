/*
 * Executes PDF page content operator by operator and collects SVG elements and the definitions
 * they refer to. `run` gathers operands until an operator arrives, which then changes the graphics
 * state, extends the current path or paints it. Forms call `run` again with their own state and
 * resources. Masks and tiled patterns are examined by a second interpreter that records paths
 * instead of drawing them, and its findings become opacities or gradients here. Ids, definitions
 * and counters belong to one interpreter, while the work budget is shared through the file.
 */
import { type Matrix, multiply, type Point, transformPoint } from '../../../shared/geometry/matrix.ts'
import type { Subpath } from '../../../shared/look/paths-to-network.ts'
import type { Skipped } from '../../../shared/svg/importer.ts'
import { deviceColorSpace, MID_GREY, type PdfColorSpace, resolveColorSpace } from './colors.ts'
import { skipInlineImage } from './inline-image.ts'
import {
  isStream,
  Lexer,
  nameOf,
  operatorOf,
  type PdfEntries,
  type PdfStream,
  type PdfValue,
  textOf,
} from './lexer.ts'
import { createPathElement } from './path-element.ts'
import type { PdfFile } from './pdf-file.ts'
import { type Gradient, gradientFromShading, gradientMarkup } from './shading.ts'
import { type GraphicsState, initialState, type Paint, toMatrix } from './state.ts'
import { type ClipRecord, type PaintedElement, rgbHex, toPathData } from './svg-markup.ts'
import {
  applyGradientMask,
  asAxisAlignedRectangle,
  coversPath,
  maskGreysFromPaint,
  type TransparencyMask,
  visibleRectangle,
} from './transparency-masks.ts'

/**
 * A subpath under construction: segments can still be added, and `closed` can still change.
 */
interface OpenSubpath extends Subpath {
  segs: Subpath['segs'][number][]
  closed: boolean
}

/** Maximum number of operands before an operator. Further ones are ignored. */
const MAX_OPERANDS = 1000
/** Maximum number of graphics states that a page can save at the same time. */
const MAX_SAVED = 1000
/** Maximum nesting of page content: a page draws forms, which may draw forms themselves. */
const MAX_DEPTH = 16

/** A path that content would paint, with its colours and clips. Recorded when content is examined instead of drawn. */
interface RecordedPath {
  subpaths: readonly Subpath[]
  gs: GraphicsState
}

/** The grey that replaces patterns and shadings that can't be converted */
const UNSUPPORTED_PAINT: Paint = { rgb: MID_GREY, isUnread: true }

/**
 * Runs the drawing commands of a PDF page and converts its paths to SVG, with their colours and clips. `skipped` counts
 * the texts and images that are left out.
 */
export class Interpreter {
  /**
   * Elements in the order in which they were painted, each with the clips that apply to it
   */
  readonly painted: PaintedElement[] = []
  /**
   * Clip paths and gradients, which elements refer to by id
   */
  readonly defs: string[] = []
  readonly skipped: Skipped = { text: 0, images: 0 }
  paths = 0
  /**
   * Shared by clip paths and gradients, so a number occurs once, for example "c1" and then "g2".
   */
  nextId = 1
  /**
   * Current nesting of `run`. Interpreters that examine a mask or tile continue from the depth of
   * their creator.
   */
  depth = 0
  readonly file: PdfFile
  readonly page: { w: number; h: number }

  /**
   * Subpaths since the last painting operator. Their points have already been transformed, so a
   * later `cm` doesn't move them.
   */
  #path: OpenSubpath[] = []
  /**
   * The subpath started last, which is also the last entry of `#path`
   */
  #current: OpenSubpath | null = null
  /**
   * Whether the pending clip uses the even-odd rule, or null if no clip is pending. PDF files declare a clip before
   * painting its path, so the path becomes a clip only after it has been painted.
   */
  #pendingClip: boolean | null = null
  /**
   * The current state. Operators change it in place, so whoever needs the old values must copy it
   * first.
   */
  #gs!: GraphicsState
  #resources: PdfEntries | null = null
  readonly #spaces = new Map<PdfValue | undefined, PdfColorSpace>()
  /**
   * Null marks a stream that couldn't be decoded, so that it isn't tried again.
   */
  readonly #decoded = new Map<PdfStream, Uint8Array | null>()
  /**
   * Defined gradients by id. A paint holds just the id, but applying a mask needs the colours.
   */
  readonly #gradients = new Map<string, Gradient>()
  /**
   * The last result for each tile, valid for the base matrix stored with it
   */
  readonly #tiles = new Map<PdfValue, { base: Matrix; paint: Paint }>()
  /** If set, paths are recorded in this list instead of being drawn */
  readonly #recordedPaths: RecordedPath[] | null

  constructor(file: PdfFile, page: { w: number; h: number }, asked: RecordedPath[] | null = null) {
    this.file = file
    this.page = page
    this.#recordedPaths = asked
  }

  run(content: Uint8Array, resources: PdfEntries | null, gs: GraphicsState): void {
    // This also ends the recursion of a form that draws itself.
    if (this.depth >= MAX_DEPTH) return
    // Charge every run, because a page may draw the same content many times.
    this.file.budget.spend('work', content.length + 100)
    // A form runs in the middle of its parent's content, so the parent's state and resources are
    // put back at the end. Its unfinished path is not kept.
    const outer = [this.#gs, this.#resources] as const
    this.depth++
    this.#resources = resources
    this.#gs = gs
    this.#dropPath()
    const saved: GraphicsState[] = []
    const lexer = new Lexer(content)
    let args: PdfValue[] = []
    while (true) {
      const value = lexer.nextValue(false)
      if (value === undefined) break
      const op = operatorOf(value)
      if (op === null) {
        // Operands beyond the limit are dropped, and the first ones stay.
        if (args.length < MAX_OPERANDS) args.push(value)
        continue
      }
      if (op === 'q') {
        // A shallow copy is enough, because operators replace arrays such as `clips` and `dash`
        // instead of changing them.
        if (saved.length < MAX_SAVED) saved.push({ ...this.#gs })
      } else if (op === 'Q') this.#gs = saved.pop() ?? this.#gs
      else if (op === 'BI') {
        this.skipped.images++
        // The lexer must move past the image's bytes, or they would be read as operators.
        skipInlineImage(content, lexer)
      } else this.#runOperator(op, args)
      args = []
    }
    this.#dropPath()
    this.depth--
    ;[this.#gs, this.#resources] = outer
  }

  #runOperator(op: string, args: PdfValue[]): void {
    const gs = this.#gs
    // A missing operand, or one of another type, counts as 0.
    const n = (i: number) => (typeof args[i] === 'number' ? args[i] : 0)
    const at = (i: number) => transformPoint(gs.ctm, n(i), n(i + 1))
    switch (op) {
      case 'm':
        return this.#move(at(0))
      case 'l':
        return this.#segment(at(0))
      case 'c':
        return this.#segment(at(4), at(0), at(2))
      case 'v':
        // This curve has no first control point of its own and uses the current point. It must be
        // read before the segment is added.
        return this.#segment(at(2), this.#point() ?? at(0), at(0))
      case 'y':
        // Here the end point is also the second control point.
        return this.#segment(at(2), at(0), at(2))
      case 'h':
        return this.#close()
      case 're': {
        const [x, y, w, h] = [n(0), n(1), n(2), n(3)]
        // Corners are transformed one by one, because a matrix that rotates or skews makes the
        // rectangle a general parallelogram.
        this.#move(transformPoint(gs.ctm, x, y))
        this.#segment(transformPoint(gs.ctm, x + w, y))
        this.#segment(transformPoint(gs.ctm, x + w, y + h))
        this.#segment(transformPoint(gs.ctm, x, y + h))
        return this.#close()
      }
      case 'f':
      case 'F':
        return this.paintPath(true, false, false, false)
      case 'f*':
        return this.paintPath(true, false, true, false)
      case 'S':
        return this.paintPath(false, true, false, false)
      case 's':
        return this.paintPath(false, true, false, true)
      case 'B':
        return this.paintPath(true, true, false, false)
      case 'B*':
        return this.paintPath(true, true, true, false)
      case 'b':
        return this.paintPath(true, true, false, true)
      case 'b*':
        return this.paintPath(true, true, true, true)
      case 'n':
        // Nothing is drawn, but the call still turns the path into a pending clip and then drops
        // it.
        return this.paintPath(false, false, false, false)
      case 'W':
      case 'W*':
        this.#pendingClip = op === 'W*'
        return
      case 'cm': {
        const matrix = toMatrix(args.map((_, i) => n(i)))
        // The new matrix applies to points before the existing one: after scaling by 2, a move by
        // 10 shifts shapes by 20 on the page.
        if (matrix) gs.ctm = multiply(gs.ctm, matrix)
        return
      }
      case 'w':
        gs.lw = n(0)
        return
      case 'J':
        gs.cap = n(0)
        return
      case 'j':
        gs.join = n(0)
        return
      case 'M':
        gs.miter = n(0)
        return
      case 'd':
        gs.dash = this.file.readNumbers(args[0])
        return
      case 'gs':
        return this.#applyStateDictionary(this.#findResource('ExtGState', args[0]))
      case 'Do':
        return this.#drawObject(this.#findResource('XObject', args[0]))
      case 'sh':
        return this.#fillWithShading(this.#findResource('Shading', args[0]))
      case 'Tj':
      case "'":
      case '"':
      case 'TJ':
        // `TJ` passes an array of strings and distances, hence `flat`. An operator counts once,
        // however many strings it shows, and not at all if they are empty.
        if (args.flat().some((part) => textOf(part))) this.skipped.text++
        return
    }
    // Any other operator ends up here, and those that don't set a colour are ignored.
    this.#setColor(op, args)
  }

  #setColor(op: string, args: PdfValue[]): void {
    const gs = this.#gs
    // `1 0 0 rg` selects RGB and sets the fill to red in one step, while `cs` selects a space and
    // leaves the components to a later `sc` or `scn`.
    const device = { g: 'G', rg: 'RGB', k: 'CMYK' }[op.toLowerCase()]
    const space = device
      ? deviceColorSpace(device)
      : op.toLowerCase() === 'cs'
        ? this.#colorSpaceNamed(args[0])
        : null
    // Lower-case operators set the fill, upper-case ones the stroke.
    const fills = op === op.toLowerCase()
    if (!space && !/^(sc|scn|SC|SCN)$/.test(op)) return
    const cs = space ?? (fills ? gs.fillCs : gs.strokeCs)
    const components = args.filter((part) => typeof part === 'number')
    // Selecting a space with `cs` resets the colour to the initial one of that space. Otherwise
    // the operands are the components, and the last may name a pattern.
    const paint = device || !space ? this.#paint(cs, components, args.at(-1)) : { rgb: cs.toRgb(cs.initial) }
    if (fills) Object.assign(gs, { fillCs: cs, fill: paint })
    else Object.assign(gs, { strokeCs: cs, stroke: paint })
  }

  /**
   * Returns the colour space with this name. Colour spaces are cached, because pages switch between them often and some
   * contain large tables or programs.
   */
  #colorSpaceNamed(name: PdfValue | undefined): PdfColorSpace {
    const named = this.#findResource('ColorSpace', name)
    const known = this.#spaces.get(named)
    if (known) return known
    const space = resolveColorSpace(this.file, name, this.#resources)
    // Names without a resource, such as DeviceRGB, all give undefined here. Storing them would
    // make different spaces share one entry.
    if (typeof named === 'object' && named !== null) this.#spaces.set(named, space)
    return space
  }

  #paint(cs: PdfColorSpace, components: readonly number[], last: PdfValue | undefined): Paint {
    const name = nameOf(last)
    const pattern = name === null ? null : this.createPatternPaint(name, this.#resources, this.#gs)
    // If no pattern has this name, the numeric components still give a colour.
    return pattern ?? { rgb: cs.toRgb(components) }
  }

  #findResource(kind: string, name: PdfValue | undefined): PdfValue | undefined {
    return this.file.get(this.file.readDictionary(this.#resources?.get(kind))?.get(nameOf(name) ?? ''))
  }

  #applyStateDictionary(value: PdfValue | undefined): void {
    const gs = this.#gs
    const { file } = this
    const dict = file.readDictionary(value)
    if (!dict) return
    // Entries that the dictionary lacks leave the state unchanged.
    gs.lw = file.readNumber(dict.get('LW'), gs.lw)
    gs.cap = file.readNumber(dict.get('LC'), gs.cap)
    gs.join = file.readNumber(dict.get('LJ'), gs.join)
    gs.miter = file.readNumber(dict.get('ML'), gs.miter)
    // The entry holds the array of dashes followed by the phase, and just the array is read.
    if (dict.has('D')) gs.dash = file.readNumbers(file.readArray(dict.get('D'))[0])
    if (dict.has('ca')) gs.fillAlpha = file.readNumber(dict.get('ca'), 1)
    if (dict.has('CA')) gs.strokeAlpha = file.readNumber(dict.get('CA'), 1)
    if (dict.has('SMask')) {
      const mask = file.readDictionary(dict.get('SMask'))
      // A value without a mask dictionary sets `fade` to null, which ends an earlier mask and
      // isn't reported as a lost look.
      gs.fade = this.#readMask(mask)
      if (mask && !gs.fade) this.skipped.looks = true
    }
    // The blend mode is a name or an array of names, of which the first counts.
    const blend = nameOf(file.get(file.readArray(dict.get('BM'))[0] ?? dict.get('BM')))
    if (blend && blend !== 'Normal' && blend !== 'Compatible') this.skipped.looks = true
  }

  #readMask(mask: PdfEntries | null): TransparencyMask | null {
    const { file } = this
    const group = file.get(mask?.get('G'))
    // A transfer function would change the greys of the mask, so such masks aren't converted,
    // except for the identity.
    const turned = mask?.has('TR') && nameOf(file.get(mask.get('TR'))) !== 'Identity'
    if (!isStream(group) || turned) return null
    // The mask is placed by the matrix in force when it is set, not when a path is painted with
    // it.
    const shown = this.#ask((inner) => inner.#drawForm(group, initialState(this.#gs.ctm)))
    if (!shown?.fill) return null
    const kind = nameOf(file.get(mask?.get('S'))) === 'Alpha' ? 'Alpha' : 'Luminosity'
    return { within: shown.within, greys: maskGreysFromPaint(shown.fill, shown.alpha, kind) }
  }

  /**
   * Examines content without drawing it. If it paints exactly one rectangle, returns that rectangle with its colour and
   * opacity, otherwise null.
   */
  #ask(draw: (inner: Interpreter) => void) {
    const asked: RecordedPath[] = []
    const inner = new Interpreter(this.file, this.page, asked)
    // Without this, masks and tiles that contain each other would restart the count and never
    // reach `MAX_DEPTH`.
    inner.depth = this.depth
    // Forms without resources of their own fall back to these.
    inner.#resources = this.#resources
    draw(inner)
    const [first, ...others] = asked
    const within = first && others.length === 0 && visibleRectangle(first.subpaths, first.gs.clips)
    if (!within) return null
    // Recorded paths keep their mask unapplied, so a mask within the examined content is applied
    // here.
    const { fill, fillAlpha } = inner.#withMaskApplied(first.gs, first.subpaths, true, false)
    // Gradient ids of the inner interpreter mean nothing to the outer one, as both count from 1.
    // The gradient itself is returned, and the caller defines it again under an id of its own.
    const paint = fill && 'gradient' in fill ? inner.#gradients.get(fill.gradient) : fill
    // Group opacities are entries among the clips. A group at 0.5 around a fill at 0.8 gives 0.4.
    const alpha = first.gs.clips.reduce(
      (all, clip) => ('opacity' in clip ? all * clip.opacity : all),
      fillAlpha,
    )
    return { within, fill: paint, alpha }
  }

  #withMaskApplied(
    gs: GraphicsState,
    subpaths: readonly Subpath[],
    fill: boolean,
    stroke: boolean,
  ): GraphicsState {
    const { fade } = gs
    if (!fade) return gs
    // A mask hides what lies outside its box. If the path reaches further on the page, opacity or
    // a gradient can't express that, so the path is drawn without the mask.
    if (!coversPath(fade.within, subpaths, this.page)) {
      this.skipped.looks = true
      return gs
    }
    const { greys } = fade
    // A mask of one grey scales the opacity: grey 0.5 turns a fill opacity of 0.8 into 0.4.
    if (typeof greys === 'number')
      return { ...gs, fillAlpha: gs.fillAlpha * greys, strokeAlpha: gs.strokeAlpha * greys }
    const through = (paint: Paint | null): Paint | null => {
      const given = paint && 'gradient' in paint ? this.#gradients.get(paint.gradient) : paint
      const result = given && applyGradientMask(given, greys)
      // The result gets a new id, because other paths may still use the gradient without the mask.
      return result ? { gradient: this.#defineGradient(result) } : paint
    }
    // Paints that won't be drawn are set to null, so that no unused gradient is defined for them.
    return { ...gs, fill: fill ? through(gs.fill) : null, stroke: stroke ? through(gs.stroke) : null }
  }

  #drawObject(value: PdfValue | undefined): void {
    if (!isStream(value)) return
    const kind = nameOf(this.file.get(value.dict.get('Subtype')))
    if (kind === 'Image') this.skipped.images++
    // `#drawForm` changes the state it receives, so it gets a copy.
    if (kind === 'Form') this.#drawForm(value, { ...this.#gs })
  }

  #drawForm(value: PdfStream, gs: GraphicsState): void {
    const { file } = this
    const content = this.#contentOf(value)
    if (!content) return
    const matrix = toMatrix(file.readNumbers(value.dict.get('Matrix')))
    if (matrix) gs.ctm = multiply(gs.ctm, matrix)
    // Patterns in the form are placed relative to this matrix, whatever `cm` operators follow.
    gs.base = gs.ctm
    if (value.dict.has('Group')) {
      // The opacity applies to the group as a whole, so that overlapping shapes in it don't show through each other.
      if (gs.fillAlpha < 1) gs.clips = [...gs.clips, { opacity: gs.fillAlpha }]
      // The group now carries the opacity. Keeping it here too would apply it twice.
      gs.fillAlpha = gs.strokeAlpha = 1
    }
    const box = file.readNumbers(value.dict.get('BBox'))
    if (box.length === 4) {
      // The box is given in the form's own coordinates, so `ctm` must already include the form's
      // matrix.
      const [left, bottom, right, top] = box
      const at = (x: number, y: number) => transformPoint(gs.ctm, x, y)
      const segs = [at(right, bottom), at(right, top), at(left, top)].map((p) => ({ p }))
      this.#addClip(gs, [{ start: at(left, bottom), segs, closed: true }], false)
    }
    this.run(content, file.readDictionary(value.dict.get('Resources')) ?? this.#resources, gs)
  }

  #contentOf(stream: PdfStream): Uint8Array | null {
    let content = this.#decoded.get(stream)
    // Undefined means not decoded yet, while null is a stored failure.
    if (content === undefined) {
      content = this.file.decode(stream)
      this.#decoded.set(stream, content)
    }
    return content
  }

  /** Fills the current clip with a gradient. Without a clip, fills the whole page. */
  #fillWithShading(shading: PdfValue | undefined): void {
    const gs = this.#gs
    const id = this.defineShading(shading, gs.ctm)
    const fill = id ? { gradient: id } : UNSUPPORTED_PAINT
    const { w, h } = this.page
    const corners = [
      { x: w, y: 0 },
      { x: w, y: h },
      { x: 0, y: h },
    ]
    const whole: Subpath = { start: { x: 0, y: 0 }, segs: corners.map((p) => ({ p })), closed: true }
    const last = gs.clips.at(-1)
    // The last entry may be a group's opacity, which has no shape. In that case the whole page is
    // painted under all clips.
    const inner = last && 'paths' in last ? last : null
    // Fill the shape of the innermost clip directly, instead of clipping a rectangle to it.
    const clips = inner ? gs.clips.slice(0, -1) : gs.clips
    // The shape keeps the fill rule it had as a clip, or its holes could be filled.
    this.addPaintedPath(inner?.paths ?? [whole], { ...gs, fill, clips }, true, false, inner?.evenOdd ?? false)
  }

  #dropPath(): void {
    this.#path = []
    this.#current = null
    this.#pendingClip = null
  }

  #point(): Point | null {
    const current = this.#current
    if (!current) return null
    // Closing a subpath moves the current point back to its start.
    return current.closed ? current.start : (current.segs.at(-1)?.p ?? current.start)
  }

  #move(start: Point): void {
    this.#current = { start, segs: [], closed: false }
    this.#path.push(this.#current)
  }

  #segment(p: Point, c1?: Point, c2?: Point): void {
    this.file.budget.spend('segments')
    // A path that continues after a closed subpath starts where the closed subpath started.
    if (!this.#current || this.#current.closed) this.#move(this.#point() ?? c1 ?? p)
    // Two control points make a curve. Without them the segment is a straight line.
    this.#current?.segs.push(c1 && c2 ? { c1, c2, p } : { p })
  }

  #close(): void {
    if (this.#current) this.#current.closed = true
  }

  paintPath(fill: boolean, stroke: boolean, evenOdd: boolean, close: boolean): void {
    if (close) this.#close()
    const path = this.#path
    // A subpath that was started but has no segments draws nothing.
    const drawn = path.filter(({ segs }) => segs.length > 0)
    if (drawn.length > 0 && (fill || stroke)) this.addPaintedPath(drawn, this.#gs, fill, stroke, evenOdd)
    // The clip is added after painting, so it limits later paths but not this one.
    if (this.#pendingClip !== null && path.length > 0) this.#addClip(this.#gs, path, this.#pendingClip)
    this.#dropPath()
  }

  #addClip(gs: GraphicsState, path: readonly Subpath[], evenOdd: boolean): void {
    const record = this.defineClipPath(path, evenOdd)
    // A new array is needed, because saved states and painted elements still hold the old one.
    if (record) gs.clips = [...gs.clips, record]
  }

  defineClipPath(subpaths: readonly Subpath[], evenOdd: boolean): ClipRecord | null {
    const paths = subpaths.filter(({ segs }) => segs.length > 0)
    // A clip around the whole page hides nothing and is left out. Null therefore means that no
    // clip is needed.
    if (paths.length === 0 || this.#coversPage(paths)) return null
    const id = this.nextId++
    const rule = evenOdd ? ' clip-rule="evenodd"' : ''
    this.#addDefinition(`<clipPath id="c${id}"><path d="${toPathData(paths)}"${rule}/></clipPath>`)
    return { id, paths, evenOdd }
  }

  #coversPage(paths: readonly Subpath[]): boolean {
    const box = asAxisAlignedRectangle(paths, 0.001)
    const { w, h } = this.page
    // Half a unit of tolerance: on a page 100 wide, a box from 0.4 to 99.6 still counts as full
    // width.
    return !!box && box.left <= 0.5 && box.top <= 0.5 && box.right >= w - 0.5 && box.bottom >= h - 0.5
  }

  /** Returns the paint of the pattern with this name, or null if there is no such pattern. */
  createPatternPaint(patternName: string, resources: PdfEntries | null, gs: GraphicsState): Paint | null {
    const dict = this.file.readDictionary(
      this.file.readDictionary(resources?.get('Pattern'))?.get(patternName),
    )
    if (!dict) return null
    const matrix = toMatrix(this.file.readNumbers(dict.get('Matrix')))
    // The pattern's matrix builds on `base` instead of `ctm`, so `cm` operators don't move the
    // pattern along with the shapes.
    const m = matrix ? multiply(gs.base, matrix) : gs.base
    // Type 2 is a shading. Tiles are looked up again, because their content is needed and not just
    // their dictionary.
    if (this.file.readNumber(dict.get('PatternType')) !== 2)
      return this.#tilingPaint(
        this.file.get(this.file.readDictionary(resources?.get('Pattern'))?.get(patternName)),
        gs.base,
      )
    const id = this.defineShading(dict.get('Shading'), m)
    return id ? { gradient: id } : UNSUPPORTED_PAINT
  }

  /**
   * Returns the paint of a tiled pattern. Browsers write a gradient with transparency as one large tile, which can be
   * converted. Patterns that repeat become grey.
   */
  #tilingPaint(tile: PdfValue | undefined, base: Matrix): Paint {
    // Type 1 tiles bring their own colours. Others take the colour from the operator that selects
    // them and aren't converted.
    if (!isStream(tile) || this.file.readNumber(tile.dict.get('PaintType'), 1) !== 1) return UNSUPPORTED_PAINT
    const known = this.#tiles.get(tile)
    // Matrices are compared by identity, so a tile used under another base is examined again and
    // its entry replaced.
    if (known?.base === base) return known.paint
    const shown = this.#ask((inner) => inner.#drawForm(tile, initialState(base)))
    let paint = UNSUPPORTED_PAINT
    if (shown?.fill && shown.alpha === 1) {
      const { fill, within } = shown
      // `within` records the extent of the single tile. A path that goes beyond it would show
      // repetitions, and `#paintAttribute` paints it grey.
      paint = 'rgb' in fill ? { ...fill, within } : { gradient: this.#defineGradient(fill), within }
    }
    this.#tiles.set(tile, { base, paint })
    return paint
  }

  defineShading(shading: PdfValue | undefined, m: Matrix): string | null {
    const gradient = gradientFromShading(this.file, shading, m)
    return gradient && this.#defineGradient(gradient)
  }

  #defineGradient(gradient: Gradient): string {
    const id = `g${this.nextId++}`
    this.#gradients.set(id, gradient)
    this.#addDefinition(gradientMarkup(gradient, id))
    return id
  }

  #addDefinition(markup: string): void {
    // Definitions and elements draw on the same allowance of characters, which bounds the size of
    // the SVG.
    this.file.budget.spend('characters', markup.length)
    this.defs.push(markup)
  }

  addPaintedPath(
    subpaths: readonly Subpath[],
    state: GraphicsState,
    fill: boolean,
    stroke: boolean,
    evenOdd: boolean,
  ): void {
    if (!fill && !stroke) return
    if (this.#recordedPaths) {
      // The recorded content is only used if it is a single filled path. Record a stroked path twice, so that it
      // doesn't count as one.
      this.#recordedPaths.push({ subpaths, gs: state }, ...(stroke ? [{ subpaths, gs: state }] : []))
      return
    }
    const paintText = (paint: Paint | null) => this.#paintAttribute(paint, subpaths)
    // The mask comes before the colours are turned into text, since it may replace a gradient with
    // another one.
    const gs = this.#withMaskApplied(state, subpaths, fill, stroke)
    const el = createPathElement(subpaths, gs, {
      fill: fill ? paintText(gs.fill) : null,
      stroke: stroke ? paintText(gs.stroke) : null,
      evenOdd,
    })
    this.file.budget.spend('characters', el.length)
    this.paths++
    this.painted.push({ clips: gs.clips, el })
  }

  #paintAttribute(paint: Paint | null, subpaths: readonly Subpath[]): string {
    if (!paint) return '#000000'
    // A paint limited to a box is valid just for paths whose visible part lies within it.
    const shown = paint.within && !coversPath(paint.within, subpaths, this.page) ? UNSUPPORTED_PAINT : paint
    if (shown.isUnread) this.skipped.looks = true
    return 'gradient' in shown ? `url(#${shown.gradient})` : rgbHex(shown.rgb)
  }
}
