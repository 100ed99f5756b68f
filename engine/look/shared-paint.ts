import type { ColorSpace, Paint as NativePaint, Shader } from 'canvaskit-wasm'
import type { Color } from '../../src/shared/schema/index.ts'
import { nativeBlendMode } from './blend.ts'
import { kit } from './kit.ts'

/**
 * The drawing module's paint object that all fills and strokes share. It remembers the present settings and passes on
 * only changes. A page of plain boxes then needs one call per box instead of four.
 */
export class SharedPaint {
  readonly native: NativePaint
  private blend: string | undefined = 'NORMAL'
  private shaded = false

  constructor() {
    this.native = new (kit().Paint)()
    this.native.setAntiAlias(true)
    this.native.setDither(false)
  }

  private mode(blend: string | undefined): void {
    if (blend === this.blend) return
    this.blend = blend
    this.native.setBlendMode(nativeBlendMode(blend))
  }

  setColor(c: Color, opacity: number, colorSpace: ColorSpace, blendMode: string | undefined): void {
    this.mode(blendMode)
    if (this.shaded) this.removeShader()
    this.native.setColorComponents(c.r, c.g, c.b, (c.a ?? 1) * opacity, colorSpace)
  }

  setShader(shader: Shader, opacity: number, blendMode: string | undefined): void {
    this.mode(blendMode)
    this.shaded = true
    this.native.setColorComponents(0, 0, 0, opacity)
    this.native.setShader(shader)
  }

  /** Removes the shader from the paint object, because the shader is deleted after the layer has been painted. */
  removeShader(): void {
    if (!this.shaded) return
    this.shaded = false
    this.native.setShader(null)
  }
}

let shared: SharedPaint | null = null
export function sharedPaint(): SharedPaint {
  shared ??= new SharedPaint()
  return shared
}
