import { type Engine, OK } from '../../../../engine/index.ts'

/**
 * Tells the engine how much of the canvas is covered by panels, so that it centres content in the visible part.
 * Continues to do so when sizes change, until the returned function is called.
 */
export function syncViewportInsets(
  engine: Engine,
  canvas: HTMLElement,
  visibleArea: HTMLElement,
): () => void {
  let sent: readonly number[] = []
  const send = () => {
    if (engine.destroyed) return
    const [whole, seen] = [canvas.getBoundingClientRect(), visibleArea.getBoundingClientRect()]
    const insets = [
      seen.left - whole.left,
      seen.top - whole.top,
      whole.right - seen.right,
      whole.bottom - seen.bottom,
    ].map((inset) => Math.max(0, Math.round(inset))) as [number, number, number, number]
    if (insets.every((inset, side) => inset === sent[side])) return
    engine.setViewportInsets(...insets)
    // a panel has become smaller, so paint the part of the canvas that it covered until now
    if (insets.some((inset, side) => inset < sent[side]!)) engine.frameNow()
    sent = insets
  }
  send()
  const observer = new ResizeObserver(send)
  observer.observe(visibleArea)
  observer.observe(canvas)
  return () => observer.disconnect()
}

/** Shows handles for editing a gradient on the canvas. Returns null if the engine can't show them. */
export function startGradientEdit(
  engine: Engine,
  layerId: string,
  field: 'fillPaints' | 'strokePaints',
  paintIndex: number,
): { setStop(stop: number): void; end(): void } | null {
  if (engine.startPaintEdit(layerId, { paints: field, index: paintIndex }) !== OK) return null
  return {
    setStop: (stop) => engine.setPaintEditStop(stop),
    end: () => engine.endPaintEdit(),
  }
}

/**
 * Whether two values from the engine are equal. Small rounding errors are ignored, and a field that is undefined counts
 * as missing.
 */
export function isEquivalentEngineValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) < 1e-6
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  if (Array.isArray(a))
    return (
      a.length === (b as unknown[]).length &&
      a.every((item, i) => isEquivalentEngineValue(item, (b as unknown[])[i]))
    )
  const [left, right] = [a, b] as [Record<string, unknown>, Record<string, unknown>]
  for (const key in left)
    if (left[key] != null && !isEquivalentEngineValue(left[key], right[key])) return false
  for (const key in right) if (right[key] != null && left[key] == null) return false
  return true
}
