import { IDENTITY_MATRIX } from '../../../src/shared/geometry/matrix.ts'
import {
  DRAW_WEIGHT_RANGE,
  DYNAMIC_STROKE_DEFAULTS,
  type DynamicStroke,
} from '../../../src/shared/look/option-ranges.ts'
import type { Color, NodeChange } from '../../../src/shared/schema/index.ts'
import { nextLayerName } from '../../commands/free-name.ts'
import type { ChromePen, InputMode, KeyInput, PointerInput } from '../../core-interfaces.ts'
import { transformInParent } from '../../doc/layer-tree.ts'
import { PointerType } from '../../engine.ts'
import { pathFromContours } from '../../geom/contour.ts'
import { fitCurves } from '../../geom/fit-curves.ts'
import type { Point } from '../../geom/smooth-curve.ts'
import type { EngineInstance } from '../../instance.ts'
import { hasStroke } from '../../look/stroke.ts'
import { pageSceneOf } from '../../scene/page-scenes.ts'
import { contrastingFillAt } from '../../text/default-fill.ts'
import { networkFromPath, networkLayerFields } from '../network.ts'
import { containerAt } from './edited-path.ts'
import { GestureUndoStep } from './gesture.ts'
import { StrokePreview } from './stroke-preview.ts'

interface DrawSettings {
  color?: Color
  opacity?: number
  weight?: number
  kind?: 'BASIC' | 'DYNAMIC'
  dynamic?: Partial<DynamicStroke>
  /** Id of the BRUSH node whose artwork follows the stroke */
  brush?: string | null
}
export type DrawTool = 'PENCIL' | 'BRUSH'

const settings = new WeakMap<EngineInstance, { pencil?: DrawSettings; brush?: DrawSettings }>()

export function setDrawSettings(engine: EngineInstance, given: Record<string, unknown>): void {
  settings.set(engine, { ...settings.get(engine), ...given })
}

/** Returns the stroke fields for a new drawing. `defaultColor` is used if the user hasn't chosen a colour. */
function newStrokeFields(engine: EngineInstance, tool: DrawTool, defaultColor: Color): Partial<NodeChange> {
  const own = settings.get(engine)?.[tool === 'PENCIL' ? 'pencil' : 'brush'] ?? {}
  const [low, high] = DRAW_WEIGHT_RANGE
  const weight = Math.min(high, Math.max(low, own.weight ?? (tool === 'PENCIL' ? 1 : 10)))
  const brush = tool === 'BRUSH' ? engine.doc.node(own.brush) : null
  const color = own.color ?? defaultColor
  return {
    fillPaints: [],
    strokePaints: [{ type: 'SOLID', color: { ...color, a: 1 }, opacity: own.opacity ?? 1 }],
    strokeWeight: weight,
    strokeAlign: 'CENTER',
    strokeCap: 'ROUND',
    strokeJoin: 'ROUND',
    ...(own.kind === 'DYNAMIC'
      ? { dynamicStrokeSettings: { ...DYNAMIC_STROKE_DEFAULTS, ...own.dynamic } }
      : {}),
    ...(brush?.type === 'BRUSH' ? { strokeBrush: brush.guid } : {}),
  }
}

/** Largest distance in CSS pixels between the drawn points and the curves that are fitted to them. */
const ERROR = 2
/** A stroke is closed if its ends are less than this many CSS pixels apart. */
const CLOSING = 8
/** How close to an existing stroke an Alt+click must be to copy its settings, in CSS pixels. */
const REACH = 4

/** Edit mode of the pencil and the brush. Each stroke drawn by the user becomes a separate vector layer. */
export class Freehand implements InputMode {
  private points: Point[] = []
  private ink: Color = { r: 0, g: 0, b: 0, a: 1 }
  private step: GestureUndoStep | null = null
  private readonly live = new StrokePreview()

  constructor(
    private readonly it: EngineInstance,
    private readonly tool: DrawTool,
  ) {}

  get busy(): boolean {
    return this.step !== null
  }

  handlePointer(e: PointerInput): boolean {
    if (e.type === PointerType.DOWN && e.button === 0) {
      if (e.alt) return this.copyStrokeSettings(e)
      this.step = GestureUndoStep.begin(this.it, this.tool === 'PENCIL' ? 'Pencil' : 'Brush')
      this.points = [[e.page.x, e.page.y]]
      this.ink = contrastingFillAt(this.it, e.page)[0]?.color ?? this.ink
      return true
    }
    if (!this.step) return false
    if (e.type === PointerType.MOVE) {
      this.points.push([e.page.x, e.page.y])
      this.it.redraw()
    } else if (e.type === PointerType.UP) this.finish()
    else if (e.type === PointerType.CANCEL) this.discardStroke()
    return true
  }

  private finish(): void {
    const { step, points, it } = this
    this.step = null
    this.points = []
    this.live.end()
    if (!step) return
    const unit = 1 / it.camera.zoom
    const curves = fitCurves(points, ERROR * unit)
    const [first, last] = [points[0], points[points.length - 1]]
    const parent = containerAt(it, { x: first[0], y: first[1] })
    if (curves.length === 0 || !parent) return step.cancel()
    const closed = points.length > 8 && Math.hypot(first[0] - last[0], first[1] - last[1]) < CLOSING * unit
    if (closed) {
      const end = curves[curves.length - 1]
      Object.assign(end, {
        x2: end.x2 + first[0] - end.x3,
        y2: end.y2 + first[1] - end.y3,
        x3: first[0],
        y3: first[1],
      })
    }
    const path = pathFromContours([{ curves, closed, x: first[0], y: first[1] }])
    const node = step.write.create(parent, {
      type: 'VECTOR',
      name: nextLayerName(it, 'Vector'),
      ...networkLayerFields(
        it.doc,
        networkFromPath(path, closed),
        transformInParent(parent, IDENTITY_MATRIX),
      ),
      ...newStrokeFields(it, this.tool, this.ink),
    })
    it.select([node.key])
    step.commit()
  }

  /** Copies the settings of the stroke under the pointer (colour, width, brush) to the drawing tool, for Alt+click. */
  private copyStrokeSettings(e: PointerInput): boolean {
    const it = this.it
    const under = it.shownPage
      ? pageSceneOf(it, it.shownPage).layersAtPoint(e.page.x, e.page.y, REACH / it.camera.zoom)
      : []
    const found = under.find(hasStroke)
    const paint = found?.get('strokePaints').find((p) => p.visible !== false && p.color)
    if (found && paint) {
      const dynamic = found.get('dynamicStrokeSettings')
      const brush = this.it.doc.node(found.get('strokeBrush'))
      this.it.emit({
        type: 'DRAW_TOOL_SAMPLED',
        tool: this.tool,
        color: paint.color,
        opacity: paint.opacity ?? 1,
        weight: found.get('strokeWeight'),
        kind: dynamic ? 'DYNAMIC' : 'BASIC',
        ...(dynamic ? { dynamic } : {}),
        ...(brush ? { brush: brush.key } : {}),
      })
    }
    return true
  }

  handleKey(e: KeyInput): boolean {
    if (e.key !== 'Escape' || e.phase === 'up') return false
    if (this.step) this.discardStroke()
    else {
      const it = this.it
      it.setMode(null)
      it.setTool('MOVE')
    }
    return true
  }

  cursor() {
    return { kind: this.tool }
  }

  draw(pen: ChromePen): void {
    const look = newStrokeFields(this.it, this.tool, this.ink)
    this.live.draw(pen, this.points, look, ERROR / this.it.camera.zoom)
  }

  private discardStroke(): void {
    this.step?.cancel()
    this.step = null
    this.points = []
    this.live.end()
  }

  /**
   * When the window loses focus, keeps the unfinished stroke instead of discarding it: a freehand line can't be drawn
   * the same way again.
   */
  blur(): void {
    this.finish()
  }

  end(): void {
    this.discardStroke()
  }
}
