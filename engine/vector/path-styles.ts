import { canBeOpenPath } from '../../src/shared/document/layer-kinds.ts'
import {
  decodeNetwork,
  emptyNetwork,
  encodeNetwork,
  type VectorNetwork,
} from '../../src/shared/look/network.ts'
import type { NodeChange, StrokeCap } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { unbranchedLines } from '../geom/network-lines.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { outlineOf } from '../look/outline.ts'

/** Returns the vector network as stored in a layer, not scaled to the layer's current size. */
function storedNetwork(layer: Layer): VectorNetwork | null {
  const index = layer.get('vectorData')?.vectorNetworkBlob
  const bytes = index === undefined ? null : layer.node.doc.blob(index)
  return bytes && decodeNetwork(bytes)
}

/**
 * Returns the network of a path. A plain LINE has none stored, so one with its two ends is created. Returns null for
 * other layers without a network.
 */
export function editableNetwork(layer: Layer): VectorNetwork | null {
  const stored = storedNetwork(layer)
  if (stored || layer.get('type') !== 'LINE') return stored
  const net = emptyNetwork()
  net.vertices.push({ x: 0, y: 0, style: 0 }, { x: layer.laid.size.x, y: 0, style: 0 })
  net.segments.push({ a: 0, b: 1, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })
  return net
}

/** The styles that a path's vertices and regions refer to by number. Each combination of fields is stored only once. */
export class StyleTable {
  readonly entries: NodeChange[]

  constructor(layer: Layer | null) {
    this.entries = (layer?.get('vectorData')?.styleOverrideTable ?? []).map((e) => ({ ...e }))
  }

  entry(style: number): NodeChange | undefined {
    return style ? this.entries.find((e) => e.styleID === style) : undefined
  }

  /**
   * Returns the number of the style that results from changing some fields of an existing style. Adds this style to the
   * table if it is new. A field set to undefined is removed. Number 0 means no style.
   */
  findOrAddStyle(baseStyleId: number, changes: Partial<NodeChange>): number {
    const next: Record<string, unknown> = { ...this.entry(baseStyleId), ...changes }
    delete next.styleID
    for (const key of Object.keys(next)) if (next[key] === undefined) delete next[key]
    if (Object.keys(next).length === 0) return 0
    const text = JSON.stringify(next)
    const known = this.entries.find((e) => {
      const { styleID: _, ...rest } = e
      return JSON.stringify(rest) === text
    })
    if (known) return known.styleID ?? 0
    const styleID = Math.max(0, ...this.entries.map((e) => e.styleID ?? 0)) + 1
    this.entries.push({ styleID, ...next })
    return styleID
  }

  /** Returns the styles that the network still refers to. */
  usedStyles(net: VectorNetwork): NodeChange[] {
    const styles = new Set([...net.vertices, ...net.regions].map((s) => s.style))
    return this.entries.filter((e) => styles.has(e.styleID ?? 0))
  }
}

/** Returns the fields that store a changed network without changing the layer's size or position. */
export function networkFieldsKeepingBox(
  engine: EngineInstance,
  layer: Layer,
  net: VectorNetwork,
  table: StyleTable,
): Partial<NodeChange> {
  const styles = table.usedStyles(net)
  const size = layer.get('vectorData')?.normalizedSize ?? layer.laid.size
  return {
    vectorData: {
      vectorNetworkBlob: engine.doc.addPathShape(encodeNetwork(net)),
      normalizedSize: size,
      ...(styles.length ? { styleOverrideTable: styles } : {}),
    },
  }
}

/**
 * Returns the path data for a plain line with a cap, such as an arrowhead, only at its end. The data scales with the
 * line's length.
 */
export function lineFieldsWithEndCap(doc: Doc, strokeCap: StrokeCap): Pick<NodeChange, 'vectorData'> {
  const net = emptyNetwork()
  net.vertices.push({ x: 0, y: 0, style: 0 }, { x: 100, y: 0, style: 1 })
  net.segments.push({ a: 0, b: 1, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })
  return {
    vectorData: {
      vectorNetworkBlob: doc.addPathShape(encodeNetwork(net)),
      normalizedSize: { x: 100, y: 0 },
      styleOverrideTable: [{ styleID: 1, strokeCap }],
    },
  }
}

export interface Caps {
  start: string
  end: string
}

/** Returns the caps at the start and end of an open, unbranched path; null for other layers. */
export function strokeCapsOf(layer: Layer): Caps | null {
  const type = layer.get('type')
  if (!canBeOpenPath(type)) return null
  const net = editableNetwork(layer)
  const chains = net && unbranchedLines(net)
  if (!chains || chains.length !== 1 || chains[0].closed) return null
  const own = layer.get('strokeCap') ?? 'NONE'
  const ends = outlineOf(layer).ends?.[0]
  return { start: ends?.start ?? own, end: ends?.end ?? own }
}
