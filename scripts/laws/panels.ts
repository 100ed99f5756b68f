import { documentOf } from '../../engine/fixture.ts'
import type { NodeRecord } from '../../engine/index.ts'
import { createTestEditor } from '../../src/renderer/editor/controller/fixture.ts'
import { resizeLayer } from '../../src/renderer/editor/panel/layout/resize.ts'
import {
  positionInFrame,
  transformAfterMoveTo,
} from '../../src/renderer/editor/panel/position/layer-position.ts'
import { isAutoLayoutMode, isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import { hugsContent } from '../../src/shared/geometry/sizing.ts'
import { Fault, type PropertyTest } from './law.ts'
import { type Design, openDesign, randomDesign } from './random-designs.ts'

interface Case extends Design {
  ref: string
  axis: 'x' | 'y'
  value: number
  /** Whether to type a position instead of a size. Layers in auto layout always get a size. */
  isPlace: boolean
}

/** Types a position or size into the panel. Panel and canvas must then show that value. */
export const layoutPanelInput: PropertyTest<Case> = {
  generateCase(d) {
    const design = randomDesign(d)
    return {
      ...design,
      ref: d.of(design.layers).guid as unknown as string,
      axis: d.of(['x', 'y'] as const),
      value: d.int(20, 400),
      isPlace: d.is(0.5),
    }
  },
  async checkCase({ ref, axis, value, isPlace, ...design }) {
    const { engine, refs } = openDesign(design)
    if (!refs.includes(ref)) return
    const ed = await createTestEditor(documentOf())
    ed.engine.loadKiwi(engine.encodeDocumentKiwi()!)
    const read = (each: string) => ed.engine.readNode(each)!
    const node = read(ref)
    const parent = read(node.parentIndex!.guid)
    const expectValue = (what: string, shown: number) => {
      if (Math.abs(shown - value) <= 0.02) return
      const now = Math.round(shown * 100) / 100
      throw new Fault(`${what} of ${node.name} in ${parent.name}: ${value} typed, ${now} shown`)
    }
    // Whether auto layout determines the layer's position, directly or through the groups that contain it.
    const inFlow = (each: NodeRecord): boolean => {
      const up = read(each.parentIndex!.guid)
      return (
        (isAutoLayoutMode(up.stackMode) && each.stackPositioning !== 'ABSOLUTE') ||
        (isSizedByContent(up) && inFlow(up))
      )
    }
    const isPlaced = inFlow(node)
    if (!isPlaced && isPlace) {
      ed.setProps([ref], transformAfterMoveTo(ed, node, axis, value), 'Position')
      return expectValue(axis, positionInFrame(ed, read(ref), axis))
    }
    const isLabel = (each: NodeRecord): boolean => {
      const inside = ed.engine.readNodes([each.guid], { subtree: true }).slice(1)
      const [only, ...others] = inside.filter(({ parentIndex }) => parentIndex!.guid === each.guid)
      return !!only && !others.length && (hugsContent(only, axis) || design.bound.includes(only.guid))
    }
    // The size of a group depends on its children, so not every value is possible: a child may keep its size, hug its
    // text or have a width bound to a variable.
    const isTied =
      isSizedByContent(node) &&
      (isPlaced || node.transform!.m01 !== 0 || value < node.size![axis] || isLabel(node))
    if (node.minSize || isTied || (isPlaced && isSizedByContent(parent))) return
    ed.batch('Size', () => resizeLayer(ed, node, parent, axis, value))
    expectValue(axis === 'x' ? 'W' : 'H', read(ref).size![axis])
  },
}
