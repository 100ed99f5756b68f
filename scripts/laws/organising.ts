import type { CommandName } from '../../engine/engine.ts'
import type { TestEngine } from '../../engine/fixture.ts'
import { testEngine } from '../../engine/fixture.ts'
import {
  canContainDesigns,
  isAutoLayoutMode,
  isSizedByContent,
} from '../../src/shared/document/layer-kinds.ts'
import type { PropertyTest } from './law.ts'
import {
  type Design,
  expectSameBoxes,
  type LayerBox,
  layerBoxesIn,
  openDesign,
  randomDesign,
} from './random-designs.ts'

const HAVE_LAYERS: CommandName[] = ['UNGROUP', 'REMOVE_AUTO_LAYOUT', 'CREATE_COMPONENT']
const FOR_ANY: CommandName[] = ['GROUP', 'FRAME_SELECTION', 'CREATE_COMPONENT']

/**
 * Returns the boxes of all layers without children, in paint order. Only these can be compared before and after an
 * edit, because the edit adds or removes parents.
 */
function leafBoxes(engine: TestEngine): LayerBox[] {
  return layerBoxesIn(engine, '0:1').filter(({ isLeaf }) => isLeaf)
}

interface Case extends Design {
  ref: string
  /** If set, the layer is resized instead of being grouped, framed or made a component. */
  size: { x: number; y: number } | null
  pick: number
}

/**
 * Groups, frames and ungroups layers, which must not move anything on the canvas. After a resize, saving and opening
 * the document must not change its layout.
 */
export const layoutPreservation: PropertyTest<Case> = {
  generateCase(d) {
    const design = randomDesign(d)
    return {
      ...design,
      ref: d.of(design.layers).guid as unknown as string,
      size: d.is(0.5) ? { x: d.int(20, 500), y: d.int(20, 500) } : null,
      pick: d.int(0, 5),
    }
  },
  checkCase({ ref, size, pick, ...design }) {
    const { engine } = openDesign(design)
    const node = engine.it.doc.node(ref)
    if (!node) return
    if (size) {
      engine.setProps([ref], { size })
      const before = layerBoxesIn(engine, '0:1')
      const again = testEngine()
      again.loadKiwi(engine.encodeDocumentKiwi()!)
      return expectSameBoxes(`${node.rec.name} resized, laid out again`, before, layerBoxesIn(again, '0:1'))
    }
    const before = leafBoxes(engine)
    const parent = node.parent!
    // Auto layout moves layers that are added to it or removed from it, so skip those cases.
    let around = parent
    while (isSizedByContent(around)) around = around.parent!
    if (isAutoLayoutMode(around.get('stackMode'))) return
    const names = node.nodes.length && !canContainDesigns(parent.type) ? HAVE_LAYERS : FOR_ANY
    const name = names[pick % names.length]!
    // Skip auto-layout frames that override the width of a child although it is bound to a variable. Once the auto
    // layout is removed, the variable sets the width again.
    const isFreed = node.nodes.some(
      (child) => design.bound.includes(child.key) && child.get('size').x !== child.laid.size.x,
    )
    if (isFreed && isAutoLayoutMode(node.get('stackMode')) && name !== 'CREATE_COMPONENT') return
    engine.runCommand(name, { refs: [ref] })
    expectSameBoxes(`${name} of ${node.rec.name}`, before, leafBoxes(engine))
  },
}
