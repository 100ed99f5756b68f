/*
 * Replaces the look of a layer with editable vector shapes, in a new frame placed right after that
 * layer in the same parent. Beginning opens one undo step, creates the empty frame and stores both
 * with the image as the engine's session. Each update traces the image again and swaps the frame's
 * children, so options can be changed repeatedly within the same undo step. Ending either commits
 * the step and selects the frame or cancels the step. Updating or ending without an open step
 * returns null.
 */
import { boundsOfLayer, translation } from '../../src/shared/geometry/matrix.ts'
import { VECTORIZE_DEFAULTS } from '../../src/shared/look/option-ranges.ts'
import { transformPath } from '../../src/shared/look/path-data.ts'
import type { BlendMode } from '../../src/shared/schema/index.ts'
import { transformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { E_NOT_FOUND, type EnginePixels, type TracedShapes, type TraceOptions } from '../engine.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { positionFieldsInFrontOf } from '../layout/position-fields.ts'
import { mixesWithBackground } from '../look/blend.ts'
import { isVisiblePaint } from '../look/paints.ts'
import { GestureUndoStep } from './edit/gesture.ts'
import { networkFromPath, networkLayerFields } from './network.ts'
import { indexInParent } from './target-layers.ts'
import { maxOpacityOf, tracePixels } from './trace.ts'

/** Returns the blend mode for the traced shapes: the layer's own or, if it has none, that of its only visible fill. */
function effectiveBlendMode(node: DocNode): BlendMode {
  const own = node.get('blendMode')
  const fills = node.get('fillPaints').filter(isVisiblePaint)
  // A single visible fill without a blend mode of its own falls through to the layer's mode, as do
  // several visible fills.
  return (!mixesWithBackground(own) && fills.length === 1 && fills[0].blendMode) || own
}

interface Session {
  step: GestureUndoStep
  frame: DocNode
  image: EnginePixels
}
/**
 * Holds at most one session per engine. The weak key lets an engine be collected even if its
 * session was never closed.
 */
const sessions = new WeakMap<EngineInstance, Session>()

function parseTraceOptions(input: Record<string, unknown>): TraceOptions {
  // Values outside the range are clamped, so 100 colours become 32, while NaN, infinities and
  // numeric strings give the default. Fractions pass through, because the tracer rounds the
  // palette size itself.
  const number = (v: unknown, low: number, high: number, otherwise: number) =>
    typeof v === 'number' && Number.isFinite(v) ? Math.min(high, Math.max(low, v)) : otherwise
  const { mode, colors, grays, threshold } = VECTORIZE_DEFAULTS
  return {
    mode: input.mode === 'GRAYSCALE' || input.mode === 'BLACK_WHITE' ? input.mode : mode,
    colors: number(input.colors, 2, 32, colors),
    grays: number(input.grays, 2, 32, grays),
    threshold: number(input.threshold, 0, 1, threshold),
  }
}

function replaceTracedLayers(
  engine: EngineInstance,
  { step, frame, image }: Session,
  { layers, exceeded }: TracedShapes,
) {
  const { x: w, y: h } = frame.laid.size
  // Scales from image pixels to the frame's size: an image 400 pixels wide in a frame 200 wide
  // gives `m00` = 0.5. This also holds if the limits were exceeded, because `tracePixels` scales
  // its points back to full resolution.
  const place = { m00: w / image.width, m01: 0, m02: 0, m10: 0, m11: h / image.height, m12: 0 }
  for (const old of [...frame.nodes]) step.write.remove(old)
  for (const { color, path } of layers) {
    const [r, g, b] = color.map((v) => v / 255)
    step.write.create(frame, {
      type: 'VECTOR',
      name: 'Vector',
      ...networkLayerFields(engine.doc, networkFromPath(transformPath(path, place)), {
        m00: 1,
        m01: 0,
        m02: 0,
        m10: 0,
        m11: 1,
        m12: 0,
      }),
      fillPaints: [{ type: 'SOLID', color: { r, g, b, a: 1 } }],
    })
  }
  engine.redraw()
  return { layers: layers.length, exceeded }
}

function closeSession(engine: EngineInstance, shouldCommit: boolean): string | null {
  const session = sessions.get(engine)
  // The session is forgotten before the step ends, so a nested call made while cancelling or
  // committing finds nothing and returns null.
  sessions.delete(engine)
  if (!session?.step.isOpen) return null
  if (!shouldCommit) {
    session.step.cancel()
    return null
  }
  engine.select([session.frame.key])
  session.step.commit()
  return session.frame.key
}

export const vectorizeCalls = {
  vectorizeBegin(engine, ref, image) {
    const node = engine.doc.node(ref)
    if (!node?.parent || !image.width || !image.height) return { status: 'error', code: E_NOT_FOUND }
    const step = engine.busy
      ? null
      : GestureUndoStep.begin(engine, 'Vectorize', () => closeSession(engine, false))
    if (!step) return { status: 'busy' }
    // The image shows the layer as it appears on the page, including rotation and mirroring. So the new frame isn't
    // rotated and covers the layer's bounds on the page.
    const { x, y, width, height } = boundsOfLayer(engine.doc.pageMatrix(node), node.laid.size)
    // The tracer raises the strongest pixel to full opacity, so the frame has to carry the
    // original strength: a highest alpha of 128 gives 0.5. A value that rounds to 0 becomes 1.
    const frame = step.write.create(
      node.parent,
      {
        ...positionFieldsInFrontOf(node),
        type: 'FRAME',
        name: node.get('name') || 'Vectorized',
        size: { x: width, y: height },
        transform: transformInParent(node.parent, translation(x, y)),
        fillPaints: [],
        opacity: Math.round(maxOpacityOf(image) * 100) / 100 || 1,
        blendMode: effectiveBlendMode(node),
      },
      indexInParent(node) + 1,
    )
    engine.updateDerivedState()
    sessions.set(engine, { step, frame, image })
    return { status: 'ok', frame: frame.key }
  },
  // If `traced` is given, `options` are ignored and nothing is traced here. Its paths must use the
  // pixel coordinates of the session's image, because they are scaled by that image's size.
  vectorizeUpdate(engine, options, traced) {
    const session = sessions.get(engine)
    if (!session?.step.isOpen) return null
    return replaceTracedLayers(
      engine,
      session,
      traced ?? tracePixels(session.image, parseTraceOptions(options)),
    )
  },
  vectorizeEnd: closeSession,
} satisfies Hooks['calls']

export function installVectorize(hooks: Hooks): void {
  Object.assign(hooks.calls, vectorizeCalls)
}
