/** Reads the designs and components of the open file for the search index. */
import type { EnginePixels, NodeRecord } from '../../../../engine/index.ts'
import { isComponent, isComponentSet, isPlainFrame } from '../../../shared/document/layer-kinds.ts'
import type { SearchKind } from '../../../shared/store/index.ts'
import { componentIndexOf } from '../components/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { createYielder, nextTask } from '../session/scheduling.ts'
import { isEmptyCover } from '../session/thumbnail.ts'
import { ContentHash, stableStringify } from './content-hash.ts'

/** A design or component that the search can find. */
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
  /** The file's current name. */
  readonly fileName: string
  /** Whether the file was closed. Nothing can be read then, but the index must keep its entries. */
  readonly closed: boolean
  /** Lists all designs and components of the file, in short steps so that the page stays responsive. */
  listTargets(): Promise<SearchTarget[]>
  /** Returns a hash of everything in the layer. Large layers are read in short steps. */
  contentHash(nodeId: string): Promise<string>
  /** Returns the layer's name, its description and all text in it. */
  text(nodeId: string): Promise<string>
  /**
   * Draws the layer, in short steps. Returns null if there is nothing to draw, and "busy" while its images or fonts are
   * still loading. With `allowPending` it is drawn without them.
   */
  pixels(nodeId: string, size: number, allowPending?: boolean): Promise<EnginePixels | 'busy' | null>
  /** Returns the given layers and all their ancestors. */
  withAncestors(nodeIds: Iterable<string>): Set<string>
}

/** Length of the longer side of a design's image, in px. */
export const DRAWING_SIZE = 320
/** Number of layers to read before other tasks of the page can run. */
const LAYERS_PER_STEP = 100
/**
 * Minimum number of pixel rows drawn at once. Longer steps would block the page: a screen full of text takes several
 * frames.
 */
const MIN_ROWS_PER_STEP = 20
/**
 * If a step took less than this time, in ms, the next one draws four times as many rows. Fewer steps are faster in
 * total, because each of them has to go through the whole design.
 */
const QUICK_STEP_MS = 6
/** Maximum length of a design's text in the index, in characters. */
const MAX_TEXT_LENGTH = 2000
/** Maximum number of ancestors to follow from a layer. */
const MAX_ANCESTORS = 256

const FIELDS = ['name', 'size', 'resizeToFit', 'isStateGroup', 'visible', 'isSoftDeleted']

const searchKindOf = (node: NodeRecord): SearchKind | null => {
  if (isComponent(node)) return 'component'
  if (isComponentSet(node)) return 'componentSet'
  return isPlainFrame(node) ? 'frame' : null
}

export function createEditorSearchSource(
  ed: Pick<EditorController, 'engine' | 'store' | 'source'>,
  fileKey: string,
): SearchSource {
  const { engine } = ed
  const sizeOf = ({ size }: NodeRecord) => ({ width: size?.x ?? 0, height: size?.y ?? 0 })

  /** Lists the designs directly on a page or in its sections. Frames inside a design belong to that design. */
  async function* designsOn(
    page: { guid: string; name: string },
    rest: () => Promise<void> | undefined,
  ): AsyncGenerator<SearchTarget> {
    let ids = engine.readNode(page.guid, { fields: [], childIds: true })?.childIds ?? []
    while (ids.length > 0) {
      const inSections: string[] = []
      for (let at = 0; at < ids.length; at += LAYERS_PER_STEP) {
        await rest()
        if (engine.destroyed) return
        const read = { fields: FIELDS, childIds: true, rough: true }
        for (const node of engine.readNodes(ids.slice(at, at + LAYERS_PER_STEP), read)) {
          if (node.visible === false || node.isSoftDeleted || isEmptyCover(node)) continue
          if (node.type === 'SECTION') for (const id of node.childIds ?? []) inSections.push(id)
          const kind = searchKindOf(node)
          if (!kind) continue
          const { guid: nodeId, name = '' } = node
          yield { nodeId, kind, name, pageId: page.guid, pageName: page.name, ...sizeOf(node) }
        }
      }
      ids = inSections
    }
  }

  /** Reads a layer and all its descendants, in short steps so that the page stays responsive. */
  async function* layersIn(nodeId: string, fields?: string[]): AsyncGenerator<NodeRecord> {
    if (engine.destroyed) return
    const ids = engine
      .readNodes([nodeId], { fields: [], subtree: true, glance: true })
      .map(({ guid }) => guid)
    const rest = createYielder()
    for (let at = 0; at < ids.length; at += LAYERS_PER_STEP) {
      await rest()
      if (engine.destroyed) return
      yield* engine.readNodes(ids.slice(at, at + LAYERS_PER_STEP), { fields, glance: true, rough: true })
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

    async listTargets() {
      if (engine.destroyed) return []
      const found: SearchTarget[] = []
      const rest = createYielder()
      for (const page of engine.pages()) for await (const design of designsOn(page, rest)) found.push(design)
      const known = new Set(found.map(({ nodeId }) => nodeId))
      const inside = (await componentIndexOf(ed).loadAssets()).filter(({ id }) => !known.has(id))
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

    async contentHash(nodeId) {
      const hash = new ContentHash()
      let between = '['
      for await (const node of layersIn(nodeId)) {
        hash.update(between + stableStringify(node))
        between = ','
      }
      return between === '[' ? '' : hash.update(']').hexDigits()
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
        if (length > MAX_TEXT_LENGTH) break
      }
      return parts.join('\n').slice(0, MAX_TEXT_LENGTH)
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
      let count = MIN_ROWS_PER_STEP
      for (let top = 0; top < height; ) {
        if (top > 0) await nextTask()
        if (engine.destroyed) return null
        const start = performance.now()
        const end = Math.min(top + count, height)
        const options = { allowPending: allowPending || top > 0, rows: [top, end] as const }
        const drawn = engine.exportNodes([nodeId], settings, options)
        if (drawn.status === 'busy') return 'busy'
        if (drawn.status !== 'ok' || !('pixels' in drawn)) return null
        // the layer was resized while it was being drawn, so it has to be drawn again later
        if (drawn.pixels.width !== width || drawn.pixels.height !== end - top) return 'busy'
        pixels.set(drawn.pixels.pixels, top * width * 4)
        top = end
        count = performance.now() - start < QUICK_STEP_MS ? count * 4 : MIN_ROWS_PER_STEP
      }
      return { pixels, width, height }
    },

    withAncestors(nodeIds) {
      const all = new Set<string>()
      let level = [...nodeIds]
      for (let depth = 0; level.length > 0 && depth < MAX_ANCESTORS && !engine.destroyed; depth++) {
        for (const id of level) all.add(id)
        const rows = engine.readNodes(level, { fields: ['parentIndex'], glance: true, rough: true })
        const parents = new Set(rows.flatMap(({ parentIndex }) => parentIndex?.guid || []))
        level = [...parents].filter((id) => !all.has(id))
      }
      return all
    },
  }
}
