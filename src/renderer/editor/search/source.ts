/** What an open file offers to searching. */
import type { EnginePixels, NodeRecord } from '../../../../engine/index.ts'
import { isComponent, isComponentSet, isPlainFrame } from '../../../shared/document/kinds.ts'
import type { SearchKind } from '../../../shared/store/index.ts'
import { componentsOf } from '../components/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { nextTask, sliced } from '../session/idle.ts'
import { isEmptyCover } from '../session/thumbnail.ts'
import { ContentHash, canonical } from './hash.ts'

export interface SearchTarget {
  nodeId: string
  kind: SearchKind
  name: string
  pageId: string
  pageName: string
  width: number
  height: number
}

export interface SearchSource {
  readonly fileKey: string
  /** As it is called now. */
  readonly fileName: string
  /** Nothing can be read any more, which is no reason to forget anything. */
  readonly closed: boolean
  /** Read in pieces. */
  targets(): Promise<SearchTarget[]>
  /** A hash of all that the layer holds. Reads a large one in pieces. */
  version(nodeId: string): Promise<string>
  /** Its name, its description and its words. */
  text(nodeId: string): Promise<string>
  /**
   * Drawn in pieces. `allowPending`: with the pictures and fonts that are there. Null when there is nothing to draw.
   */
  pixels(nodeId: string, size: number, allowPending?: boolean): Promise<EnginePixels | 'busy' | null>
  /** The layers and all that they lie in. */
  chain(nodeIds: Iterable<string>): Set<string>
}

/** px of a drawing's long side. */
export const DRAWING_SIZE = 320
/** Layers read at once. */
const PIECE = 100
/** Rows of pixels drawn at once, at least: a screen full of words takes a few frames. */
const ROWS = 20
/** Four times as many where that took less: most of it is going through the whole design, again for each piece. */
const QUICK_MS = 6
/** The index keeps no more of a text. */
const MOST_TEXT = 2000
const DEEPEST = 256

const FIELDS = ['name', 'size', 'resizeToFit', 'isStateGroup', 'visible', 'isSoftDeleted']

const kindOf = (node: NodeRecord): SearchKind | null => {
  if (isComponent(node)) return 'component'
  if (isComponentSet(node)) return 'componentSet'
  return isPlainFrame(node) ? 'frame' : null
}

export function editorSearchSource(
  ed: Pick<EditorController, 'engine' | 'store' | 'source'>,
  fileKey: string,
): SearchSource {
  const { engine } = ed
  const sizeOf = ({ size }: NodeRecord) => ({ width: size?.x ?? 0, height: size?.y ?? 0 })

  /** Designs side by side on a page and in its sections; what lies in them belongs to them. */
  async function* designsOn(
    page: { guid: string; name: string },
    rest: () => Promise<void> | undefined,
  ): AsyncGenerator<SearchTarget> {
    let ids = engine.readNode(page.guid, { fields: [], childIds: true })?.childIds ?? []
    while (ids.length > 0) {
      const inSections: string[] = []
      for (let at = 0; at < ids.length; at += PIECE) {
        await rest()
        if (engine.destroyed) return
        const read = { fields: FIELDS, childIds: true, rough: true }
        for (const node of engine.readNodes(ids.slice(at, at + PIECE), read)) {
          if (node.visible === false || node.isSoftDeleted || isEmptyCover(node)) continue
          if (node.type === 'SECTION') for (const id of node.childIds ?? []) inSections.push(id)
          const kind = kindOf(node)
          if (!kind) continue
          const { guid: nodeId, name = '' } = node
          yield { nodeId, kind, name, pageId: page.guid, pageName: page.name, ...sizeOf(node) }
        }
      }
      ids = inSections
    }
  }

  /** All layers in one, in pieces, so that nobody waits for a large design. */
  async function* layersIn(nodeId: string, fields?: string[]): AsyncGenerator<NodeRecord> {
    if (engine.destroyed) return
    const ids = engine
      .readNodes([nodeId], { fields: [], subtree: true, glance: true })
      .map(({ guid }) => guid)
    const rest = sliced()
    for (let at = 0; at < ids.length; at += PIECE) {
      await rest()
      if (engine.destroyed) return
      yield* engine.readNodes(ids.slice(at, at + PIECE), { fields, glance: true, rough: true })
    }
  }

  return {
    fileKey,
    get fileName() {
      return ed.source.fileName
    },
    get closed() {
      return engine.destroyed
    },

    async targets() {
      if (engine.destroyed) return []
      const found: SearchTarget[] = []
      const rest = sliced()
      for (const page of engine.pages()) for await (const design of designsOn(page, rest)) found.push(design)
      const known = new Set(found.map(({ nodeId }) => nodeId))
      const inside = (await componentsOf(ed).listed()).filter(({ id }) => !known.has(id))
      if (engine.destroyed) return []
      const sizes = new Map(
        engine
          .readNodes(
            inside.map(({ id }) => id),
            { fields: ['size'], rough: true },
          )
          .map((node) => [node.guid, sizeOf(node)]),
      )
      for (const { id, kind, name, page, pageName } of inside) {
        const size = sizes.get(id) ?? { width: 0, height: 0 }
        const about = { nodeId: id, name, pageId: page, pageName, ...size }
        found.push({ ...about, kind: kind === 'set' ? 'componentSet' : 'component' })
      }
      return found
    },

    async version(nodeId) {
      const hash = new ContentHash()
      let between = '['
      for await (const node of layersIn(nodeId)) {
        hash.add(between + canonical(node))
        between = ','
      }
      return between === '[' ? '' : hash.add(']').digits()
    },

    async text(nodeId) {
      const parts: string[] = []
      let length = 0
      for await (const node of layersIn(nodeId, ['name', 'description', 'textData'])) {
        const own = node.guid === nodeId ? [node.name, node.description] : []
        for (const part of [...own, node.textData?.characters]) {
          if (!part?.trim()) continue
          parts.push(part)
          length += part.length + 1
        }
        if (length > MOST_TEXT) break
      }
      return parts.join('\n').slice(0, MOST_TEXT)
    },

    async pixels(nodeId, size, allowPending = false) {
      if (engine.destroyed) return null
      const node = engine.readNode(nodeId, { fields: ['size'] })
      const box = node ? sizeOf(node) : { width: 0, height: 0 }
      if (!(box.width > 0 && box.height > 0)) return null
      const type = box.width >= box.height ? 'CONTENT_WIDTH' : 'CONTENT_HEIGHT'
      const settings = { imageType: 'PNG', constraint: { type, value: size } }
      const whole = engine.exportInfo([nodeId], settings)?.targets[0]
      if (!whole) return null
      const { width, height } = whole
      const pixels = new Uint8ClampedArray(width * height * 4)
      let count = ROWS
      for (let top = 0; top < height; ) {
        if (top > 0) await nextTask()
        if (engine.destroyed) return null
        const start = performance.now()
        const end = Math.min(top + count, height)
        const options = { allowPending: allowPending || top > 0, rows: [top, end] as const }
        const drawn = engine.exportNodes([nodeId], settings, options)
        if (drawn.status === 'busy') return 'busy'
        if (drawn.status !== 'ok' || !('pixels' in drawn)) return null
        // somebody gave it another size meanwhile
        if (drawn.pixels.width !== width || drawn.pixels.height !== end - top) return 'busy'
        pixels.set(drawn.pixels.pixels, top * width * 4)
        top = end
        count = performance.now() - start < QUICK_MS ? count * 4 : ROWS
      }
      return { pixels, width, height }
    },

    chain(nodeIds) {
      const all = new Set<string>()
      let level = [...nodeIds]
      for (let depth = 0; level.length > 0 && depth < DEEPEST && !engine.destroyed; depth++) {
        for (const id of level) all.add(id)
        const rows = engine.readNodes(level, { fields: ['parentIndex'], glance: true, rough: true })
        const parents = new Set(rows.flatMap(({ parentIndex }) => parentIndex?.guid || []))
        level = [...parents].filter((id) => !all.has(id))
      }
      return all
    },
  }
}
