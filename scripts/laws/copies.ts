import type { PointerInput } from '../../engine/core-interfaces.ts'
import { type TestEngine, testEngine } from '../../engine/fixture.ts'
import { MoveLayers } from '../../engine/input/gestures/move.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  type Design,
  expectSameBoxes,
  type LayerBox,
  layerBoxesIn,
  openDesign,
  randomDesign,
} from './random-designs.ts'

const dragLayer = (engine: TestEngine, ref: string, alt: boolean) => {
  const point = (x: number) => ({ x, y: 5000, page: { x, y: 5000 }, alt, ctrl: true }) as PointerInput
  const moving = new MoveLayers(engine.it, point(0), [ref])
  for (const x of [5, 4000]) moving.move(point(x))
  moving.finish()
  engine.it.steps.commit()
  return engine.getSelection().refs[0]
}

/** Ways to copy a layer, each with the expected result: `like` lists the name and box of every layer in the copy. */
const COPY_METHODS: Record<
  string,
  (engine: TestEngine, ref: string) => { copy: string | null | undefined; like: LayerBox[] }
> = {
  duplicate(engine, ref) {
    const like = layerBoxesIn(engine, ref)
    return { copy: engine.runCommand('DUPLICATE', { refs: [ref] }).created[0], like }
  },
  paste(engine, ref) {
    // Move the layer to the page first, where the copy will be pasted, and use its boxes there for the comparison.
    const isTop = engine.it.doc.node(ref)!.parent!.type === 'CANVAS'
    if (!isTop) engine.moveNodes([ref], '0:1', 0)
    const like = layerBoxesIn(engine, ref)
    if (!isTop) engine.undo()
    engine.setSelection([ref])
    const copied = engine.encodeSelectionKiwi()!
    engine.setSelection([])
    engine.pasteKiwi(copied)
    return { copy: engine.getSelection().refs[0], like }
  },
  drag(engine, ref) {
    engine.setSelection([ref])
    dragLayer(engine, ref, false)
    const like = layerBoxesIn(engine, ref)
    engine.undo()
    return { copy: dragLayer(engine, ref, true), like }
  },
}

interface Case extends Design {
  way: string
  ref: string
}

/**
 * Duplicates, pastes or drags a copy of a layer. The copy must look like the original, and no other layer may change.
 */
export const copies: PropertyTest<Case> = {
  generateCase(d) {
    const design = randomDesign(d)
    const way = d.of(Object.keys(COPY_METHODS))
    // Duplicate only layers directly on the page: in auto layout or a group, a duplicate moves or resizes other layers.
    const from = design.layers.filter(
      ({ parentIndex }) => way !== 'duplicate' || (parentIndex!.guid as unknown as string) === '0:1',
    )
    return { ...design, way, ref: d.of(from).guid as unknown as string }
  },
  checkCase({ way, ref, ...design }) {
    const { engine, refs } = openDesign(design)
    const tops = refs.filter((each) => engine.it.doc.node(each)!.parent!.type === 'CANVAS')
    const seenOf = (each: TestEngine) => tops.flatMap((top) => layerBoxesIn(each, top))
    const before = seenOf(engine)
    const reopened = testEngine()
    reopened.loadKiwi(engine.encodeDocumentKiwi()!)
    expectSameBoxes('opened again', before, seenOf(reopened))
    if (!refs.includes(ref)) return
    const { copy, like } = COPY_METHODS[way]!(engine, ref)
    if (!copy) throw new Fault(`${way} of ${ref}: no copy`)
    expectSameBoxes(`${way} of ${ref}`, like, layerBoxesIn(engine, copy))
    expectSameBoxes(`${way} of ${ref}, what was there`, before, seenOf(engine))
  },
}
