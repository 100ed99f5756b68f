import { documentOf } from '../../engine/fixture.ts'
import type { NodeRecord } from '../../engine/index.ts'
import { testEditor } from '../../src/renderer/editor/controller/fixture.ts'
import { resizeOne } from '../../src/renderer/editor/panel/layout/resize.ts'
import { moveTo, positionOf } from '../../src/renderer/editor/panel/position/place.ts'
import { isFlow, isSizedByContent } from '../../src/shared/document/kinds.ts'
import { Chance, designOf } from './designs.ts'

/** What is typed into the panel stands there and on the canvas. */
export async function playPanels(seed: number) {
  const d = new Chance(seed)
  const { engine, refs } = designOf(d)
  const ed = await testEditor(documentOf())
  ed.engine.loadKiwi(engine.encodeDocumentKiwi()!)
  const read = (ref: string) => ed.engine.readNode(ref)!
  const ref = d.of(refs)
  const node = read(ref)
  const parent = read(node.parentIndex!.guid)
  const axis = d.of(['x', 'y'] as const)
  const value = d.int(20, 400)
  const say = (what: string, shown: number) => {
    if (Math.abs(shown - value) > 0.02)
      throw new Error(
        `seed ${seed}: ${what} of ${node.name} in ${parent.name}: ${value} typed, ${Math.round(shown * 100) / 100} shown`,
      )
  }
  // the flow says where these lie, and how large they are together
  const inFlow = (each: NodeRecord): boolean => {
    const up = read(each.parentIndex!.guid)
    return (
      (isFlow(up.stackMode) && each.stackPositioning !== 'ABSOLUTE') || (isSizedByContent(up) && inFlow(up))
    )
  }
  const isPlaced = inFlow(node)
  if (!isPlaced && d.is(0.5)) {
    ed.setProps([ref], moveTo(ed, node, axis, value), 'Position')
    return say(axis, positionOf(ed, read(ref), axis))
  }
  // a group may be too small for what keeps its size in it
  const isTied = isSizedByContent(node) && (isPlaced || node.transform!.m01 !== 0 || value < node.size![axis])
  if (node.minSize || isTied || (isPlaced && isSizedByContent(parent))) return
  ed.batch('Size', () => resizeOne(ed, node, parent, axis, value))
  say(axis === 'x' ? 'W' : 'H', read(ref).size![axis])
}
