import type { Box } from '../../src/shared/geometry/matrix.ts'
import { PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'

/**
 * Calls the text shaping library directly. Its JavaScript wrapper creates an object per glyph, which costs more than
 * the shaping itself. All lengths that callers pass or receive are in em.
 */

/** Internal units per em to which fonts are scaled, fine enough that rounding isn't visible. */
const SCALE = 65536

/**
 * Size in bytes of the buffers that hold the results of shaping. They are small because a buffer can't be freed while
 * any text in it is still shown.
 */
const BUFFER_SIZE = 16 << 10

/** Combining marks above, below and through letters, as used in formulas. */
const COMBINING_MARKS = /[\u0300-\u036f\u20d0-\u20f0]/
/** Distance in em between a letter and a combining mark that was moved to avoid overlapping it. */
const MARK_GAP = 0.06
/** A combining mark that is entirely higher than this, in em, belongs above its letter. */
const MIN_HEIGHT_ABOVE = 0.45

const LTR = 4
const RTL = 5

interface Exports {
  memory: WebAssembly.Memory
  __wasm_call_ctors(): void
  __indirect_function_table: WebAssembly.Table
  malloc(size: number): number
  free(at: number): void
  hb_blob_create(at: number, length: number, mode: number, user: number, destroy: number): number
  hb_blob_destroy(blob: number): void
  hb_face_create(blob: number, index: number): number
  hb_face_destroy(face: number): void
  hb_face_get_upem(face: number): number
  hb_font_create(face: number): number
  hb_font_set_scale(font: number, x: number, y: number): void
  hb_font_set_variations(font: number, at: number, count: number): void
  hb_font_get_nominal_glyph(font: number, codePoint: number, out: number): number
  hb_font_draw_glyph(font: number, glyph: number, funcs: number, data: number): void
  hb_buffer_create(): number
  hb_buffer_clear_contents(buffer: number): void
  hb_buffer_add_utf16(buffer: number, at: number, length: number, from: number, count: number): void
  hb_buffer_set_direction(buffer: number, direction: number): void
  hb_buffer_set_flags(buffer: number, flags: number): void
  hb_buffer_guess_segment_properties(buffer: number): void
  hb_buffer_get_length(buffer: number): number
  hb_buffer_get_glyph_infos(buffer: number, count: number): number
  hb_buffer_get_glyph_positions(buffer: number, count: number): number
  hb_shape(font: number, buffer: number, features: number, count: number): void
  hb_draw_funcs_create(): number
  hb_draw_funcs_set_move_to_func(funcs: number, f: number, user: number, destroy: number): void
  hb_draw_funcs_set_line_to_func(funcs: number, f: number, user: number, destroy: number): void
  hb_draw_funcs_set_quadratic_to_func(funcs: number, f: number, user: number, destroy: number): void
  hb_draw_funcs_set_cubic_to_func(funcs: number, f: number, user: number, destroy: number): void
  hb_draw_funcs_set_close_path_func(funcs: number, f: number, user: number, destroy: number): void
  hb_ot_layout_table_get_feature_tags(
    face: number,
    table: number,
    from: number,
    count: number,
    out: number,
  ): number
  hb_font_get_glyph_extents(font: number, glyph: number, out: number): number
  hb_blob_get_length(blob: number): number
  hb_ot_color_has_layers(face: number): number
  hb_ot_color_has_paint(face: number): number
  hb_ot_color_has_png(face: number): number
  hb_ot_color_glyph_get_layers(face: number, glyph: number, from: number, count: number, out: number): number
  hb_ot_color_glyph_has_paint(face: number, glyph: number): number
  hb_ot_color_glyph_reference_png(font: number, glyph: number): number
  hb_ot_layout_get_ligature_carets(
    font: number,
    direction: number,
    glyph: number,
    from: number,
    count: number,
    out: number,
  ): number
}

/** The glyphs for a piece of text, in visual order. Lengths are in em. */
export interface Shaped {
  ids: Uint16Array
  advances: Float32Array
  /**
   * Offset of each glyph from the pen position, as x, y, x, y..., with y pointing down. Null if no glyph has an offset.
   */
  offsets: Float32Array | null
  /** For each glyph: index of the UTF-16 unit in the shaped text at which its cluster starts. */
  clusters: Uint32Array
  /**
   * For each glyph: 1 if the text must be shaped again when a line breaks before its cluster. Null if that is never
   * necessary.
   */
  unsafe: Uint8Array | null
  width: number
}

export interface Feature {
  tag: string
  value: number
}

export class HarfBuzz {
  private scratch: number
  private scratchSize = 4096
  private buffer: number
  private drawFuncs = 0
  private slab = new ArrayBuffer(0)
  private used = 0
  private pen = new PathBuilder()
  private u8!: Uint8Array
  private u16!: Uint16Array
  private u32!: Uint32Array
  private i32!: Int32Array
  private f32!: Float32Array
  /** Number of texts shaped so far, for benchmarks and tests. */
  shapings = 0

  private constructor(private readonly lib: Exports) {
    lib.__wasm_call_ctors()
    this.scratch = lib.malloc(this.scratchSize)
    this.buffer = lib.hb_buffer_create()
  }

  static async load(wasm: BufferSource | WebAssembly.Module | Response): Promise<HarfBuzz> {
    let lib!: Exports
    const imports = {
      env: {
        _emscripten_runtime_keepalive_clear() {},
        _abort_js() {
          throw new WebAssembly.RuntimeError('text shaping ran out of memory')
        },
        _setitimer_js: () => 0,
        emscripten_resize_heap(size: number) {
          try {
            const missing = (size >>> 0) - lib.memory.buffer.byteLength
            lib.memory.grow(Math.max(0, Math.ceil(missing / 65536)))
            return 1
          } catch {
            return 0
          }
        },
      },
      wasi_snapshot_preview1: { proc_exit() {} },
    }
    const module =
      wasm instanceof WebAssembly.Module
        ? wasm
        : typeof Response !== 'undefined' && wasm instanceof Response
          ? await WebAssembly.compile(await wasm.arrayBuffer())
          : await WebAssembly.compile(wasm as BufferSource)
    lib = (await WebAssembly.instantiate(module, imports)).exports as unknown as Exports
    return new HarfBuzz(lib)
  }

  /**
   * Returns the typed views of the library's memory. Call this before each use, because the memory moves when it grows.
   */
  private views() {
    // Views become empty when the memory has moved
    if (!this.u8?.length) {
      const { buffer } = this.lib.memory
      this.u8 = new Uint8Array(buffer)
      this.u16 = new Uint16Array(buffer)
      this.u32 = new Uint32Array(buffer)
      this.i32 = new Int32Array(buffer)
      this.f32 = new Float32Array(buffer)
    }
    return this
  }

  private room(bytes: number): number {
    if (bytes > this.scratchSize) {
      this.lib.free(this.scratch)
      this.scratchSize = bytes * 2
      this.scratch = this.lib.malloc(this.scratchSize)
      if (!this.scratch) throw new WebAssembly.RuntimeError('text shaping ran out of memory')
    }
    return this.scratch
  }

  createFace(bytes: Uint8Array, index: number): number {
    const at = this.lib.malloc(bytes.length)
    if (!at) throw new WebAssembly.RuntimeError('text shaping ran out of memory')
    this.views().u8.set(bytes, at)
    const blob = this.lib.hb_blob_create(at, bytes.length, 2, 0, 0)
    const face = this.lib.hb_face_create(blob, index)
    this.lib.hb_blob_destroy(blob)
    return face
  }

  createFont(face: number, axes: readonly { tag: string }[], values: readonly number[]): number {
    const font = this.lib.hb_font_create(face)
    this.lib.hb_font_set_scale(font, SCALE, SCALE)
    if (axes.length) {
      const at = this.room(axes.length * 8)
      const { u32, f32 } = this.views()
      for (let i = 0; i < axes.length; i++) {
        u32[at / 4 + i * 2] = tagNumber(axes[i].tag)
        f32[at / 4 + i * 2 + 1] = values[i]
      }
      this.lib.hb_font_set_variations(font, at, axes.length)
    }
    return font
  }

  /** Returns the glyph index of a character, or 0 if the font doesn't have it. */
  glyphOfCharacter(font: number, codePoint: number): number {
    const at = this.room(4)
    return this.lib.hb_font_get_nominal_glyph(font, codePoint, at) ? this.views().u32[at / 4] : 0
  }

  featureTags(face: number): string[] {
    const tags = new Set<string>()
    for (const table of ['GSUB', 'GPOS']) {
      for (let from = 0; ; from += 128) {
        const at = this.room(4 + 128 * 4)
        this.views().u32[at / 4] = 128
        this.lib.hb_ot_layout_table_get_feature_tags(face, tagNumber(table), from, at, at + 4)
        const count = this.views().u32[at / 4]
        for (let i = 0; i < count; i++) tags.add(tagText(this.u32[at / 4 + 1 + i]))
        if (count < 128) break
      }
    }
    return [...tags]
  }

  shape(font: number, text: string, rtl: boolean, features: readonly Feature[]): Shaped {
    this.shapings++
    const lib = this.lib
    const length = text.length
    const featuresAt = (length * 2 + 3) & ~3
    const at = this.room(featuresAt + features.length * 16)
    const { u16, u32 } = this.views()
    for (let i = 0, o = at / 2; i < length; i++) u16[o + i] = text.charCodeAt(i)
    for (let i = 0, o = (at + featuresAt) / 4; i < features.length; i++, o += 4) {
      u32[o] = tagNumber(features[i].tag)
      u32[o + 1] = features[i].value
      u32[o + 2] = 0
      u32[o + 3] = 0xffffffff
    }
    lib.hb_buffer_clear_contents(this.buffer)
    lib.hb_buffer_add_utf16(this.buffer, at, length, 0, length)
    lib.hb_buffer_set_direction(this.buffer, rtl ? RTL : LTR)
    lib.hb_buffer_guess_segment_properties(this.buffer)
    lib.hb_shape(font, this.buffer, features.length ? at + featuresAt : 0, features.length)
    const shaped = this.read()
    if (!rtl && COMBINING_MARKS.test(text)) this.placeCombiningMarks(font, shaped)
    return shaped
  }

  /**
   * Places combining marks over or under their letters if the font doesn't. Many fonts do so only for Latin letters:
   * the circumflex of a sigma, for example, would appear on the next letter.
   */
  private placeCombiningMarks(font: number, shaped: Shaped): void {
    const { ids, advances, clusters } = shaped
    let letter: Box | null = null
    let advance = 0
    for (let i = 0; i < ids.length; i++) {
      if (advances[i] || clusters[i] !== clusters[i - 1]) {
        letter = this.glyphBounds(font, ids[i])
        advance = advances[i]
        continue
      }
      const sign = this.glyphBounds(font, ids[i])
      const isPlaced = shaped.offsets?.[i * 2] || shaped.offsets?.[i * 2 + 1]
      // Marks with a negative x are already drawn back over the preceding letter
      if (!letter?.width || !sign?.width || isPlaced || sign.x < 0) continue
      const above = letter.y - MARK_GAP - (sign.y + sign.height)
      const below = letter.y + letter.height + MARK_GAP - sign.y
      const dy =
        sign.y + sign.height < -MIN_HEIGHT_ABOVE ? Math.min(0, above) : sign.y > 0 ? Math.max(0, below) : 0
      shaped.offsets ??= new Float32Array(ids.length * 2)
      shaped.offsets[i * 2] = letter.x + letter.width / 2 - (sign.x + sign.width / 2) - advance
      shaped.offsets[i * 2 + 1] = dy
      const top = Math.min(letter.y, sign.y + dy)
      const bottom = Math.max(letter.y + letter.height, sign.y + sign.height + dy)
      letter = { x: letter.x, y: top, width: letter.width, height: bottom - top }
    }
  }

  /**
   * Reserves space for a result of shaping in a shared buffer. Creating a buffer for each short text would take as long
   * as shaping it.
   */
  private reserveBuffer(bytes: number): number {
    if (this.used + bytes > this.slab.byteLength) {
      this.slab = new ArrayBuffer(Math.max(BUFFER_SIZE, bytes))
      this.used = 0
    }
    const at = this.used
    this.used = (at + bytes + 3) & ~3
    return at
  }

  private read(): Shaped {
    const count = this.lib.hb_buffer_get_length(this.buffer)
    const infos = this.lib.hb_buffer_get_glyph_infos(this.buffer, 0) / 4
    const places = this.lib.hb_buffer_get_glyph_positions(this.buffer, 0) / 4
    const { u32, i32 } = this.views()
    const at = this.reserveBuffer(count * 11)
    const { slab } = this
    const advances = new Float32Array(slab, at, count)
    const clusters = new Uint32Array(slab, at + count * 4, count)
    const ids = new Uint16Array(slab, at + count * 8, count)
    let offsets: Float32Array | null = null
    let unsafe: Uint8Array | null = null
    let width = 0
    for (let i = 0, o = 0; i < count; i++, o += 5) {
      ids[i] = u32[infos + o]
      clusters[i] = u32[infos + o + 2]
      if (u32[infos + o + 1] & 1) {
        unsafe ??= new Uint8Array(slab, at + count * 10, count)
        unsafe[i] = 1
      }
      width += i32[places + o]
      advances[i] = i32[places + o] / SCALE
      const dx = i32[places + o + 2]
      const dy = i32[places + o + 3]
      if (dx || dy) {
        offsets ??= new Float32Array(count * 2)
        offsets[i * 2] = dx / SCALE
        offsets[i * 2 + 1] = -dy / SCALE
      }
    }
    return { ids, advances, offsets, clusters, unsafe, width: width / SCALE }
  }

  /**
   * Returns the caret positions inside a ligature, in em from its left edge, or none if the font doesn't define them.
   */
  ligatureCarets(font: number, glyph: number, rtl: boolean): number[] {
    const at = this.room(4 + 16 * 4)
    this.views().u32[at / 4] = 16
    this.lib.hb_ot_layout_get_ligature_carets(font, rtl ? RTL : LTR, glyph, 0, at, at + 4)
    const { i32 } = this.views()
    return Array.from({ length: Math.min(16, i32[at / 4]) }, (_, i) => i32[at / 4 + 1 + i] / SCALE)
  }

  /** Whether a font has glyphs with their own colours, such as emoji. */
  hasColoredGlyphs(face: number): boolean {
    const { lib } = this
    return !!(
      lib.hb_ot_color_has_png(face) ||
      lib.hb_ot_color_has_layers(face) ||
      lib.hb_ot_color_has_paint(face)
    )
  }

  isColoredGlyph(face: number, font: number, glyph: number): boolean {
    const { lib } = this
    if (lib.hb_ot_color_glyph_get_layers(face, glyph, 0, 0, 0) > 0) return true
    if (lib.hb_ot_color_glyph_has_paint(face, glyph)) return true
    const picture = lib.hb_ot_color_glyph_reference_png(font, glyph)
    const length = lib.hb_blob_get_length(picture)
    lib.hb_blob_destroy(picture)
    return length > 0
  }

  /**
   * Returns the bounding box of a glyph's visible part in em, with y pointing down, or null if the font doesn't provide
   * it.
   */
  glyphBounds(font: number, glyph: number): Box | null {
    const at = this.room(16)
    if (!this.lib.hb_font_get_glyph_extents(font, glyph, at)) return null
    const [x, top, width, height] = this.views().i32.subarray(at / 4, at / 4 + 4)
    return { x: x / SCALE, y: -top / SCALE, width: width / SCALE, height: -height / SCALE }
  }

  /** Returns a glyph's outline in em, with y pointing down. */
  outline(font: number, glyph: number): PathData {
    this.drawFuncs ||= this.createDrawFuncs()
    this.pen = new PathBuilder()
    this.lib.hb_font_draw_glyph(font, glyph, this.drawFuncs, 0)
    return this.pen.path()
  }

  private createDrawFuncs(): number {
    const lib = this.lib
    const funcs = lib.hb_draw_funcs_create()
    const s = 1 / SCALE
    const add = (floats: number, f: (...args: number[]) => void) => this.addCallback(floats, f)
    lib.hb_draw_funcs_set_move_to_func(
      funcs,
      add(2, (x, y) => this.pen.moveTo(x * s, -y * s)),
      0,
      0,
    )
    lib.hb_draw_funcs_set_line_to_func(
      funcs,
      add(2, (x, y) => this.pen.lineTo(x * s, -y * s)),
      0,
      0,
    )
    lib.hb_draw_funcs_set_quadratic_to_func(
      funcs,
      add(4, (a, b, x, y) => this.pen.quadTo(a * s, -b * s, x * s, -y * s)),
      0,
      0,
    )
    lib.hb_draw_funcs_set_cubic_to_func(
      funcs,
      add(6, (a, b, c, d, x, y) => this.pen.cubicTo(a * s, -b * s, c * s, -d * s, x * s, -y * s)),
      0,
      0,
    )
    lib.hb_draw_funcs_set_close_path_func(
      funcs,
      add(0, () => this.pen.close()),
      0,
      0,
    )
    return funcs
  }

  /**
   * Makes a JavaScript function callable by the library and returns its index in the library's function table. The
   * table only accepts WebAssembly functions, so the function is imported into a tiny module that exports it again.
   */
  private addCallback(floats: number, f: (...args: number[]) => void): number {
    const I32 = 0x7f
    const F32 = 0x7d
    const params = [I32, I32, I32, ...Array(floats).fill(F32), I32]
    const type = [0x60, params.length, ...params, 0]
    const bytes = [
      ...[0, 0x61, 0x73, 0x6d, 1, 0, 0, 0],
      ...[1, type.length + 1, 1, ...type],
      ...[2, 7, 1, 1, 0x65, 1, 0x66, 0, 0],
      ...[7, 5, 1, 1, 0x66, 0, 0],
    ]
    const wrapped = new WebAssembly.Instance(new WebAssembly.Module(new Uint8Array(bytes)), {
      e: { f: (...args: number[]) => f(...args.slice(3, 3 + floats)) },
    }).exports.f
    const table = this.lib.__indirect_function_table
    const index = table.grow(1)
    table.set(index, wrapped)
    return index
  }
}

/** Converts a four-character OpenType tag to a big-endian number. */
export function tagNumber(tag: string): number {
  return (
    ((tag.charCodeAt(0) << 24) | (tag.charCodeAt(1) << 16) | (tag.charCodeAt(2) << 8) | tag.charCodeAt(3)) >>>
    0
  )
}

export function tagText(tag: number): string {
  return String.fromCharCode((tag >>> 24) & 255, (tag >>> 16) & 255, (tag >>> 8) & 255, tag & 255)
}
