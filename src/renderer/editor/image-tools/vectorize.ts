/**
 * Converts an image to vector shapes. The canvas shows a preview while the user changes the settings. Applying the
 * preview is a single undo step.
 */
import type { EnginePixels, TracedShapes, TraceOptions } from '../../../../engine/index.ts'
import { creditsFor } from '../../../shared/ai/actions.ts'
import { AiRunError } from '../../../shared/ai/errors.ts'
import {
  boundsOfLayer,
  invert,
  type Matrix,
  type Point,
  transformPoint,
} from '../../../shared/geometry/matrix.ts'
import { t } from '../../../shared/i18n/index.ts'
import {
  MAX_DETECTED_COLORS,
  VECTORIZE_DEFAULTS,
  VECTORIZE_RENDER_SIZE,
} from '../../../shared/look/option-ranges.ts'
import type { EditorController } from '../controller/controller.ts'
import { layerToPageTransform } from '../controller/geometry.ts'
import type { ImageToolEnv } from './tool-env.ts'
import { assertWritableWhenFree } from './write-images.ts'

type ModeId = TraceOptions['mode']
export interface VectorizeMode {
  id: ModeId
  label: string
  setting: 'colors' | 'grays' | 'threshold'
  settingLabel: string
  min: number
  max: number
  step: number
  bigStep: number
}

export const VECTORIZE_MODES: readonly VectorizeMode[] = [
  {
    id: 'FULL_COLOR',
    label: 'Color',
    setting: 'colors',
    settingLabel: 'Colors',
    min: 2,
    max: MAX_DETECTED_COLORS,
    step: 1,
    bigStep: 4,
  },
  {
    id: 'GRAYSCALE',
    label: 'Grayscale',
    setting: 'grays',
    settingLabel: 'Grays',
    min: 2,
    max: MAX_DETECTED_COLORS,
    step: 1,
    bigStep: 4,
  },
  {
    id: 'BLACK_WHITE',
    label: 'Black and white',
    setting: 'threshold',
    settingLabel: 'Threshold',
    min: 0,
    max: 1,
    step: 0.01,
    bigStep: 0.1,
  },
]

const DEBOUNCE_MS = 120
/** The longest side of the image that is traced, in px. */
const MAX_TRACED_SIDE = 1024
const LOADING_RETRY_MS = 100
const MAX_LOADING_RETRIES = 20

/** Returns the size at which a layer is converted to shapes. Throws an error if the layer is too large or too small. */
export function tracedSizeOf({ x, y }: { x: number; y: number }): { width: number; height: number } {
  const { min, max, area } = VECTORIZE_RENDER_SIZE
  const [long, short] = [Math.max(x, y), Math.min(x, y)]
  const ratio = long > max ? max / long : short < min ? min / short : 1
  const [width, height] = [x * ratio, y * ratio]
  const fail = (message: string) => new AiRunError('unsupported', message)
  // Tolerance for rounding errors, because a side may just have been scaled to exactly this limit.
  const hair = 1e-6
  if (Math.max(width, height) > max + hair) throw fail(t('This layer is too large to vectorize.'))
  if (Math.min(width, height) < min - hair) throw fail(t('This layer is too small to vectorize.'))
  if (width * height > area) throw fail(t('This layer is too large to vectorize.'))
  return { width, height }
}

/**
 * Makes the pixels outside a rotated layer transparent. The image shows the layer's whole bounding box, and parts of
 * outer strokes may be visible in its corners.
 */
function clearOutsideLayer(
  { pixels, width, height }: EnginePixels,
  layerToPage: Matrix,
  layerSize: Point,
): void {
  if (layerToPage.m01 === 0 && layerToPage.m10 === 0) return
  const box = boundsOfLayer(layerToPage, layerSize)
  const back = invert(layerToPage)
  const [stepX, stepY] = [box.width / width, box.height / height]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = transformPoint(back, box.x + (x + 0.5) * stepX, box.y + (y + 0.5) * stepY)
      if (at.x < 0 || at.y < 0 || at.x > layerSize.x || at.y > layerSize.y)
        pixels[(y * width + x) * 4 + 3] = 0
    }
  }
}

/** Draws only the given layer, without the layers around it. Waits until its images have loaded. */
async function drawLayerAlone(
  ed: Pick<EditorController, 'engine' | 'store'>,
  id: string,
  maxAttempts = MAX_LOADING_RETRIES,
): Promise<EnginePixels> {
  const { engine } = ed
  const size = engine.readNode(id, { fields: ['size'] })?.size
  const scale = Math.min(2, MAX_TRACED_SIDE / Math.max(1, size?.x ?? 1, size?.y ?? 1))
  const settings = {
    imageType: 'PNG',
    contentsOnly: true,
    // Leave out outer strokes. They would make the image larger, and the shapes would be squeezed into the layer.
    useAbsoluteBounds: true,
    constraint: { type: 'CONTENT_SCALE', value: scale },
  }
  for (let attempt = 0; attempt < maxAttempts && !engine.destroyed; attempt++) {
    // Leave out the layer's shadow. It is visible in round corners, and would become a shape.
    const answer = engine.exportNodes([id], settings, { shadowless: true })
    if (answer.status === 'error') throw new AiRunError('unsupported', t("This layer couldn't be read."))
    if (answer.status === 'ok' && 'pixels' in answer) {
      if (size) clearOutsideLayer(answer.pixels, layerToPageTransform(ed, id), size)
      return answer.pixels
    }
    await new Promise((done) => setTimeout(done, LOADING_RETRY_MS))
  }
  throw new AiRunError('unsupported', t("This layer's image hasn't loaded yet."))
}

interface BeginOptions {
  pixels?: EnginePixels
  debounceMs?: number
  /** Returns whether the user has closed the tool while the preview was being prepared. */
  left?: () => boolean
}

type Settings = TraceOptions

export class VectorizeSession {
  settings: Settings = { ...VECTORIZE_DEFAULTS }
  stats: { layers: number; exceeded: boolean } | null = null
  /** The number of colours found when the layer was first traced. The user can't choose more. */
  detectedColors: number = MAX_DETECTED_COLORS
  readonly #listeners = new Set<() => void>()
  #version = 0
  #open = true
  #timer: ReturnType<typeof setTimeout> | undefined
  /** The trace that is running, if any. */
  #tracing: Promise<void> | null = null
  /** Whether the settings have changed since the running trace began. */
  #hasNewSettings = false
  readonly #off: () => void

  private constructor(
    readonly env: Pick<ImageToolEnv, 'ed' | 'hooks' | 'pictures'>,
    readonly layer: string,
    readonly frame: string,
    private readonly pixels: EnginePixels,
    private readonly debounceMs: number,
  ) {
    const { engine } = env.ed
    this.#off = engine.on('STRUCTURE_CHANGED', ({ gone }) => {
      // The preview was removed by undo or deleted by a colleague, so end the session.
      if (gone.includes(frame) && !engine.readNode(frame, { fields: [] })) this.#end()
    })
  }

  /** Traces a layer and shows the preview. Resolves to null if the user has closed the tool in the meantime. */
  static async begin(
    env: Pick<ImageToolEnv, 'ed' | 'hooks' | 'pictures'>,
    layer: string,
    { pixels, debounceMs = DEBOUNCE_MS, left = () => false }: BeginOptions = {},
  ): Promise<VectorizeSession | null> {
    const { ed, hooks } = env
    const size = ed.engine.readNode(layer, { fields: ['size'] })?.size
    if (size) tracedSizeOf(size)
    await assertWritableWhenFree(ed, null)
    await hooks.checkCredits('vectorize')
    const image = pixels ?? (await drawLayerAlone(ed, layer))
    const first = await env.pictures('trace', {
      image: toPixelImage(image),
      options: { ...VECTORIZE_DEFAULTS },
    })
    if (left() || ed.engine.destroyed) return null
    const begun = ed.engine.vectorizeBegin(layer, image)
    if (begun.status !== 'ok')
      throw new AiRunError(
        'unsupported',
        begun.status === 'busy'
          ? t("Finish what you're doing on the canvas first, then try again.")
          : t("This layer can't be vectorized."),
      )
    const session = new VectorizeSession(env, layer, begun.frame, image, debounceMs)
    session.#show(first)
    const { exceeded, layers } = session.stats ?? { exceeded: false, layers: 1 }
    session.detectedColors = exceeded ? MAX_DETECTED_COLORS : Math.max(1, layers)
    const { detectedColors } = session
    session.settings = { ...session.settings, colors: detectedColors, grays: Math.min(16, detectedColors) }
    return session
  }

  get active(): boolean {
    return this.#open
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
  readonly version = (): number => this.#version

  #notifyListeners() {
    this.#version++
    for (const listener of [...this.#listeners]) listener()
  }

  /** Ends the session. The preview isn't updated any more. */
  #end() {
    if (!this.#open) return
    this.#open = false
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#off()
    this.#notifyListeners()
  }

  settingRange(modeId: ModeId): Pick<VectorizeMode, 'min' | 'max' | 'step' | 'bigStep'> {
    const { min, max, step, bigStep, setting } = VECTORIZE_MODES.find((mode) => mode.id === modeId)!
    const most = setting === 'threshold' ? max : Math.max(min, Math.min(max, this.detectedColors))
    return { min, max: most, step, bigStep }
  }

  updateSettingsAndRetrace(patch: Partial<Settings>): void {
    if (!this.#open) return
    this.settings = { ...this.settings, ...patch }
    this.#notifyListeners()
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.trace(), this.debounceMs)
  }

  get pending(): boolean {
    return this.#timer !== undefined || this.#tracing !== null
  }

  /**
   * Updates the preview to the current settings. If the settings change while a trace is running, another trace
   * follows.
   */
  async trace(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#hasNewSettings = true
    this.#tracing ??= this.#traceUntilCurrent().finally(() => {
      this.#tracing = null
    })
    return this.#tracing
  }

  async #traceUntilCurrent() {
    while (this.#hasNewSettings && this.#open) {
      this.#hasNewSettings = false
      const traced = await this.env.pictures('trace', {
        image: toPixelImage(this.pixels),
        options: this.settings,
      })
      if (this.#open && !this.env.ed.engine.destroyed) this.#show(traced)
    }
  }

  #show(traced: TracedShapes) {
    this.stats = this.env.ed.engine.vectorizeUpdate({}, traced)
    // The engine returns nothing if it has already ended the preview for another reason.
    if (this.stats) this.#notifyListeners()
    else this.#end()
  }

  /** Turns the preview into normal layers, and returns the id of the frame that contains them. */
  async apply(): Promise<string | null> {
    if (!this.#open) return null
    if (this.pending) await this.trace()
    if (!this.#open) return null
    this.#end()
    const frame = this.env.ed.engine.vectorizeEnd(true)
    const { mode, colors, grays } = this.settings
    const counted = mode === 'FULL_COLOR' ? colors : mode === 'GRAYSCALE' ? grays : 2
    this.env.hooks.record({
      action: 'vectorize',
      providerId: 'local',
      model: 'engine-trace',
      images: 1,
      credits: creditsFor('vectorize', { colors: counted }),
      local: true,
      ok: frame !== null,
    })
    return frame
  }

  cancel(): void {
    if (!this.#open) return
    this.#end()
    if (!this.env.ed.engine.destroyed) this.env.ed.engine.vectorizeEnd(false)
  }
}

const toPixelImage = ({ pixels, width, height }: EnginePixels) => ({ data: pixels, width, height })
