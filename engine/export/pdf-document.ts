import { zlibSync } from 'fflate'
import type { Matrix } from '../layer.ts'

export const formatNumber = (v: number): string => {
  const text = (Math.round(v * 10_000) / 10_000 || 0).toFixed(4)
  return text.replace(/\.?0+$/, '')
}

export const formatMatrix = (m: Matrix): string =>
  [m.m00, m.m10, m.m01, m.m11, m.m02, m.m12].map(formatPrecisely).join(' ')
/**
 * Formats a matrix value with up to nine decimal places. Matrices need more of them than points do, because sizes are
 * multiplied by matrix values.
 */
const formatPrecisely = (v: number): string => (Math.abs(v) < 1e-9 ? '0' : v.toFixed(9).replace(/\.?0+$/, ''))

/** Encodes text for a PDF: UTF-16 in hexadecimal digits. */
export const toUtf16Hex = (text: string): string =>
  Array.from({ length: text.length }, (_, i) => text.charCodeAt(i).toString(16).padStart(4, '0')).join('')

const encoder = new TextEncoder()

/** Collects the objects of a PDF file. Resources with the same key are written only once. */
export class PdfDocument {
  private bodies: Uint8Array[] = []
  private resources = new Map<string, Map<string, string>>()
  /** Id of the resource dictionary that all pages and groups use. */
  readonly shared = this.reserveObjectId()

  reserveObjectId(): number {
    return this.bodies.push(new Uint8Array(0))
  }

  set(id: number, body: string | Uint8Array): void {
    this.bodies[id - 1] = typeof body === 'string' ? encoder.encode(body) : body
  }

  addObject(body: string): number {
    const id = this.reserveObjectId()
    this.set(id, body)
    return id
  }

  /**
   * Adds a data stream and returns its id. The data is compressed here, unless `isPacked` says that it already is. In
   * that case, `dictionary` must name the filter that decompresses it.
   */
  addStream(
    dictionary: string,
    data: string | Uint8Array,
    { isPacked = false, id = this.reserveObjectId() } = {},
  ): number {
    const raw = typeof data === 'string' ? encoder.encode(data) : data
    const bytes = isPacked ? raw : zlibSync(raw)
    const head = encoder.encode(
      `<<${dictionary}${isPacked ? '' : '/Filter/FlateDecode'}/Length ${bytes.length}>>\nstream\n`,
    )
    const tail = encoder.encode('\nendstream')
    const body = new Uint8Array(head.length + bytes.length + tail.length)
    body.set(head)
    body.set(bytes, head.length)
    body.set(tail, head.length + bytes.length)
    this.set(id, body)
    return id
  }

  /**
   * Returns the name by which page content refers to a resource. The resource is created by `createValue`, unless one
   * with the same `key` exists.
   */
  getOrAddResource(kind: string, prefix: string, key: string, createValue: () => string): string {
    let own = this.resources.get(kind)
    if (!own) this.resources.set(kind, (own = new Map()))
    const name = `${prefix}${key}`
    if (!own.has(name)) own.set(name, createValue())
    return name
  }

  createFile(pageIds: readonly number[], pageTreeId: number): Uint8Array {
    const kinds = [...this.resources].map(
      ([kind, entries]) =>
        `/${kind}<<${[...entries].map(([name, value]) => `/${name} ${value}`).join(' ')}>>`,
    )
    this.set(this.shared, `<<${kinds.join('')}>>`)
    this.set(
      pageTreeId,
      `<</Type/Pages/Count ${pageIds.length}/Kids[${pageIds.map((p) => `${p} 0 R`).join(' ')}]>>`,
    )
    const catalog = this.addObject(`<</Type/Catalog/Pages ${pageTreeId} 0 R>>`)
    const chunks: Uint8Array[] = [
      Uint8Array.from([...encoder.encode('%PDF-1.7\n%'), 0xe2, 0xe3, 0xcf, 0xd3, 10]),
    ]
    let at = chunks[0].length
    const push = (bytes: Uint8Array) => {
      chunks.push(bytes)
      at += bytes.length
    }
    const offsets = this.bodies.map((body, i) => {
      const offset = at
      push(encoder.encode(`${i + 1} 0 obj\n`))
      push(body)
      push(encoder.encode('\nendobj\n'))
      return offset
    })
    const start = at
    const rows = offsets.map((o) => `${String(o).padStart(10, '0')} 00000 n \n`).join('')
    push(
      encoder.encode(
        `xref\n0 ${offsets.length + 1}\n0000000000 65535 f \n${rows}trailer\n<</Size ${offsets.length + 1}/Root ${catalog} 0 R>>\nstartxref\n${start}\n%%EOF\n`,
      ),
    )
    const file = new Uint8Array(at)
    let offset = 0
    for (const chunk of chunks) {
      file.set(chunk, offset)
      offset += chunk.length
    }
    return file
  }
}
