import type { CommandName } from '../../engine/engine.ts'
import type { TestEngine } from '../../engine/fixture.ts'
import { testEngine } from '../../engine/fixture.ts'
import { holdsDesigns, isFlow } from '../../src/shared/document/kinds.ts'
import { Chance, designOf, firstMoved, type Seen, seenIn } from './designs.ts'

const HAVE_LAYERS: CommandName[] = ['UNGROUP', 'REMOVE_AUTO_LAYOUT', 'CREATE_COMPONENT']
const FOR_ANY: CommandName[] = ['GROUP', 'FRAME_SELECTION', 'CREATE_COMPONENT']

/** Shapes, texts and photos as they are painted, back to front: what holds them may have changed. */
function picture(engine: TestEngine): Seen[] {
  return seenIn(engine, '0:1').filter(({ isLeaf }) => isLeaf)
}

/** Organising layers doesn't change the picture, and laid out twice is laid out once. */
export function playOrganising(seed: number) {
  const d = new Chance(seed)
  const { engine, refs } = designOf(d)
  const { it } = engine
  const say = (what: string, wrong: string | null) => {
    if (wrong) throw new Error(`seed ${seed}: ${what}: ${wrong}`)
  }
  const ref = d.of(refs)
  const node = it.doc.node(ref)!
  if (d.is(0.5)) {
    engine.setProps([ref], { size: { x: d.int(20, 500), y: d.int(20, 500) } })
    const before = seenIn(engine, '0:1')
    const again = testEngine()
    again.loadKiwi(engine.encodeDocumentKiwi()!)
    say(`${node.rec.name} resized, laid out again`, firstMoved(before, seenIn(again, '0:1')))
    return
  }
  const before = picture(engine)
  const parent = node.parent!
  // a flow has its own say in where things go that come into it or leave it
  if (isFlow(parent.get('stackMode'))) return
  const opens = node.nodes.length && !holdsDesigns(parent.type)
  const name = d.of(opens ? HAVE_LAYERS : FOR_ANY)
  engine.runCommand(name, { refs: [ref] })
  say(`${name} of ${node.rec.name}`, firstMoved(before, picture(engine)))
}
