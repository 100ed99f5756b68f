/**
 * A vector path with branches. It consists of vertices, straight or curved segments between them, and filled regions
 * that they enclose. `style` refers to an entry in the layer's `styleOverrideTable`, or is 0 for none.
 */
export interface VectorNetwork {
  vertices: Vertex[]
  segments: Segment[]
  regions: Region[]
}

export interface Vertex {
  x: number
  y: number
  style: number
}

/**
 * A segment between the vertices `a` and `b`. Its handles, `ax`, `ay` and `bx`, `by`, are relative to these vertices.
 * If all are 0, the segment is straight.
 */
export interface Segment {
  a: number
  b: number
  ax: number
  ay: number
  bx: number
  by: number
  style: number
}

export interface Region {
  evenOdd: boolean
  style: number
  /** Indices of the segments in each closed loop, in order. */
  loops: number[][]
}

export const emptyNetwork = (): VectorNetwork => ({ vertices: [], segments: [], regions: [] })

export function encodeNetwork(net: VectorNetwork): Uint8Array {
  let size = 12 + net.vertices.length * 12 + net.segments.length * 28
  for (const r of net.regions) size += 8 + r.loops.reduce((sum, l) => sum + 4 + l.length * 4, 0)
  const bytes = new Uint8Array(size)
  const view = new DataView(bytes.buffer)
  let at = 0
  const u32 = (v: number) => {
    view.setUint32(at, v, true)
    at += 4
  }
  const f32 = (v: number) => {
    view.setFloat32(at, v, true)
    at += 4
  }
  u32(net.vertices.length)
  u32(net.segments.length)
  u32(net.regions.length)
  for (const v of net.vertices) {
    u32(v.style)
    f32(v.x)
    f32(v.y)
  }
  for (const s of net.segments) {
    u32(s.style)
    u32(s.a)
    f32(s.ax)
    f32(s.ay)
    u32(s.b)
    f32(s.bx)
    f32(s.by)
  }
  for (const r of net.regions) {
    u32(r.style * 2 + (r.evenOdd ? 0 : 1))
    u32(r.loops.length)
    for (const loop of r.loops) {
      u32(loop.length)
      for (const i of loop) u32(i)
    }
  }
  return bytes
}

/**
 * Decodes a stored vector network. Returns null if the data is incomplete. Segments without vertices and loops without
 * segments are kept, although they aren't drawn, so that edits of other parts don't delete them.
 */
export function decodeNetwork(bytes: Uint8Array): VectorNetwork | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (bytes.length < 12) return null
  let at = 0
  const u32 = () => {
    at += 4
    return view.getUint32(at - 4, true)
  }
  const f32 = () => {
    at += 4
    const v = view.getFloat32(at - 4, true)
    return Number.isFinite(v) ? v : 0
  }
  const vertexCount = u32()
  const segmentCount = u32()
  const regionCount = u32()
  if (12 + vertexCount * 12 + segmentCount * 28 + regionCount * 8 > bytes.length) return null
  const net = emptyNetwork()
  for (let i = 0; i < vertexCount; i++) net.vertices.push({ style: u32(), x: f32(), y: f32() })
  for (let i = 0; i < segmentCount; i++) {
    net.segments.push({ style: u32(), a: u32(), ax: f32(), ay: f32(), b: u32(), bx: f32(), by: f32() })
  }
  for (let i = 0; i < regionCount; i++) {
    if (at + 8 > bytes.length) return null
    const word = u32()
    const loopCount = u32()
    if (at + loopCount * 4 > bytes.length) return null
    const loops: number[][] = []
    for (let j = 0; j < loopCount; j++) {
      if (at + 4 > bytes.length) return null
      const length = u32()
      if (at + length * 4 > bytes.length) return null
      loops.push(Array.from({ length }, u32))
    }
    net.regions.push({ evenOdd: (word & 1) === 0, style: word >>> 1, loops })
  }
  return net
}
