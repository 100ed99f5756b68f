/*
 * Lets the changes of two or three people cross and checks that everybody ends with the same
 * document. `room` opens the editors, `does` changes one person's engine, `send` and
 * `receiveChange` move changes along by hand, and `settled` completes the exchange and returns the
 * engines to compare. Where a test calls `send` itself, it picks whose change the store sees
 * first, which can decide a conflict. The last test leaves the order to a seeded generator.
 */
import { afterEach, expect, test } from 'vitest'
import { documentOf, layer, page, random, type TestEngine } from '../../../../engine/fixture.ts'
import type { GuidText } from '../../../shared/schema/index.ts'
import { replaceTextRange } from '../../../shared/text/edit-text.ts'
import {
  createRandomTreeEditor,
  createTestEditors,
  deleteLayer,
  drawLayer,
  findTreeFaults,
  type SendingEditor,
  savedNodesOf,
} from './fixture.ts'

let close: () => void
afterEach(() => close())

/**
 * The number in the guid also gives the position among siblings: 1:1 gets the character with code
 * 41 and 1:2 that with code 42, so frames start in the order of their numbers.
 */
const frame = (guid: string, parent: string, more: object = {}) =>
  layer(guid, parent, String.fromCharCode(40 + Number(guid.split(':')[1])), { type: 'FRAME', ...more })

async function room(count: number, ...layers: ReturnType<typeof layer>[]) {
  const made = await createTestEditors(count, documentOf(page('0:5', 'Page 2', '"'), ...layers))
  close = made.close
  return made
}

/** Returns all layers of all pages, including those inside instances, with their parents. */
function shown(engine: TestEngine) {
  const pages = engine.pages().map(({ guid }) => guid)
  const nodes = engine.readNodes(pages, { subtree: true, childIds: true })
  // files store numbers with single precision
  return nodes.map(({ editInfo, size, ...node }) => ({
    ...node,
    size: size && [size.x, size.y].map(Math.fround),
  }))
}

const names = (engine: TestEngine, ref: GuidText) =>
  engine.readNodes(engine.readNode(ref, { childIds: true })!.childIds!).map(({ name }) => name)

test('if two people move two frames into each other, one of the moves applies', async () => {
  // The offset of 70 shows whether a frame keeps its place on the page when its parent changes:
  // 1:1 must stay at x = 0 inside a parent that starts at 70.
  const transform = { m00: 1, m01: 0, m02: 70, m10: 0, m11: 1, m12: 70 }
  const apart = [frame('1:1', '0:1'), frame('1:2', '0:1', { transform }), frame('1:3', '0:1')]
  const { sessions, settled } = await room(2, ...apart)
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  ada.does((engine) => engine.moveNodes(['1:1'], '1:2', 0))
  ben.does((engine) => engine.moveNodes(['1:2'], '1:1', 0))
  // layers stay visible until the store has decided between the conflicting changes
  await ada.send()
  ben.receiveChange()
  // Ben has put 1:2 into 1:1, so applying Ada's move as well would make a cycle. Until the
  // conflict is decided, his engine keeps 1:1 on the page.
  expect(ben.engine.readNode('1:1')).toMatchObject({ parentIndex: { guid: '0:1' } })
  for (const engine of await settled()) {
    expect([names(engine, '0:1'), names(engine, '1:2')]).toEqual([['1:2', '1:3'], ['1:1']])
    expect([engine.pageBox(['1:1']), engine.pageBox(['1:2'])]).toMatchObject([{ x: 0 }, { x: 70, y: 70 }])
  }
  // Ben's rejected move must not come back once Ada's is gone, so all three frames are on the page
  // again.
  ada.does((engine) => engine.undo())
  for (const engine of await settled()) expect(names(engine, '0:1')).toEqual(['1:1', '1:2', '1:3'])
})

test.each([
  ['a frame', 'the deletion'],
  ['a frame', 'the drawing'],
  ['a row', 'the deletion'],
  ['a row', 'the drawing'],
  ['a page', 'the deletion'],
  ['a page', 'the drawing'],
])(
  'a layer drawn in %s that another person deletes stays visible, and returns into it when the deletion is undone (%s first)',
  async (what, first) => {
    const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
    const { sessions, settled } = await room(
      2,
      frame('1:1', '0:5', at(100, 40)),
      frame('1:2', '1:1', { ...at(10, 10), ...(what === 'a row' && { stackMode: 'HORIZONTAL' }) }),
      frame('1:3', '1:1'),
    )
    const [ada, ben] = sessions as [SendingEditor, SendingEditor]
    ada.does((engine) => engine.setCurrentPage('0:5'))
    ada.does(drawLayer('1:2', { name: 'Mine', ...at(1, 2) }))
    // Measured before the deletion, as the place that the layer must keep under any parent. In a
    // plain frame the offsets add up to x = 100 + 10 + 1 = 111 and y = 40 + 10 + 2 = 52, whereas a
    // row may place the layer itself.
    const { x, y } = ada.engine.pageBox([ada.engine.readNode('1:2', { childIds: true })!.childIds![0]!])!
    // `||` goes on to the deletion only because `setCurrentPage` returns something falsy here.
    ben.does(
      what === 'a page'
        ? (engine) => engine.setCurrentPage('0:5') || engine.runCommand('DELETE_PAGE')
        : deleteLayer('1:1'),
    )
    await (first === 'the drawing' ? ada : ben).send()
    // layers stay visible until the store has decided between the conflicting changes
    for (let i = 0; i < 3; i++) ada.receiveChange()
    expect(ada.engine.getSelection().pageId).toBe('0:5')
    // The page on which the layer has to turn up: its own page if only the frame around it goes,
    // otherwise the page that is left.
    const home = what === 'a page' ? '0:1' : '0:5'
    const isWhole = async (...layers: string[]) => {
      for (const engine of await settled()) {
        const found = engine.readNodes(engine.readNode(home, { childIds: true })!.childIds!)
        expect(found.map(({ name }) => name).sort()).toEqual(layers)
        const mine = found.find(({ name }) => name === 'Mine')
        if (mine) expect(engine.pageBox([mine.guid])).toMatchObject({ x, y })
      }
    }
    await isWhole('Mine')
    // Once the deletion is undone, the layer is back inside 1:2 and no longer a direct child of
    // `home`. That leaves 1:1 on page 0:5, or nothing on page 0:1 if the page itself was deleted.
    const around = what === 'a page' ? [] : ['1:1']
    ben.does((engine) => engine.undo())
    await isWhole(...around)
    for (const engine of await settled()) {
      expect([names(engine, '1:1'), names(engine, '1:2')]).toEqual([['1:2', '1:3'], ['Mine']])
      expect(engine.pageBox(engine.readNode('1:2', { childIds: true })!.childIds!)).toMatchObject({ x, y })
    }
    ben.does((engine) => engine.redo())
    await isWhole('Mine')
    // Ada takes back the drawing itself while the deletion still applies, so neither her layer nor
    // the frame may remain.
    ada.does((engine) => engine.undo())
    await isWhole()
    ada.does((engine) => engine.redo())
    await isWhole('Mine')
  },
)

test('a new layer keeps a page although two other people delete the last two pages', async () => {
  const { sessions, settled } = await room(3)
  const [ada, ben, cleo] = sessions as [SendingEditor, SendingEditor, SendingEditor]
  const removePage = (page: GuidText) => (engine: TestEngine) =>
    engine.setCurrentPage(page) || engine.runCommand('DELETE_PAGE')
  // Only 0:1 and 0:5 are left after this. Ben and Cleo then each delete one of them while their
  // own engine still has the other, so both deletions are valid alone but would together leave no
  // page.
  ben.does(removePage('0:3'))
  await settled()
  ada.does(drawLayer('0:1', { name: 'Mine' }))
  ben.does(removePage('0:1'))
  cleo.does(removePage('0:5'))
  for (const engine of await settled()) {
    // The test leaves open which page survives, so it asks each engine for its first one.
    const [page] = engine.pages()
    expect(names(engine, page!.guid)).toEqual(['Mine'])
  }
  cleo.does((engine) => engine.undo())
  for (const engine of await settled()) {
    expect(engine.pages()).toHaveLength(2)
    expect(names(engine, '0:1')).toEqual(['Mine'])
  }
})

test.each(['deletes', 'takes back'])(
  'an instance still shows its component after another person %s it',
  async (what) => {
    const { sessions, settled } = await room(2, frame('1:1', '0:1'), frame('1:2', '1:1'))
    const [ada, ben] = sessions as [SendingEditor, SendingEditor]
    ben.does((engine) => {
      engine.setSelection(['1:1'])
      engine.runCommand('CREATE_COMPONENT')
    })
    await settled()
    const main = ben.engine.getSelection().refs[0]!
    // Looked up in Ada's document, which has the component only because `settled` ran before.
    const { guid } = ada.engine.it.doc.node(main)!
    ada.does(drawLayer('0:5', { type: 'INSTANCE', symbolData: { symbolID: guid } }))
    ben.does(what === 'deletes' ? deleteLayer(main) : (engine) => engine.undo())
    for (const engine of await settled()) {
      const copy = engine.readNode('0:5', { childIds: true })!.childIds![0]!
      expect(names(engine, copy)).toEqual(['1:2'])
      expect(names(engine, '0:1')).toEqual(what === 'deletes' ? [] : ['1:1'])
    }
    // Here Ben's undo has already turned the component back into a frame, so there is no deletion
    // to undo and redo.
    if (what === 'takes back') return
    // deleting a component that has instances only hides it, so undo can bring it back
    ben.does((engine) => engine.undo())
    for (const engine of await settled()) expect(names(engine, '0:1')).toEqual(['1:1'])
    ben.does((engine) => engine.redo())
    for (const engine of await settled()) expect(names(engine, '0:1')).toEqual([])
  },
)

/**
 * Inserts the letter after the first character by replacing the empty range from 1 to 1. Typing A
 * and then B into "()" gives "(A)" and then "(BA)", so a person's newest letter stands furthest
 * left.
 */
const type =
  (ref: string, letter: string) =>
  (engine: TestEngine): unknown => {
    const { textData } = engine.readNode(ref)!
    return engine.setProps([ref], { textData: replaceTextRange(textData!, 1, 1, letter) })
  }

const textsIn = (engines: TestEngine[], ref: string) =>
  engines.map((engine) => engine.readNode(ref)!.textData!.characters)

test('keeps characters that another person types while an own change waits to be sent', async () => {
  const { sessions, settled } = await room(
    2,
    layer('1:1', '0:1', '!', { type: 'TEXT', textData: { characters: '()' } }),
  )
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  // Brings Ben's letter to Ada but none of hers to him, so he types into "(x)" and then "(yx)".
  // Ada's text goes from "(A)" over "(Ax)", "(yAx)" and "(ByAx)" to "(BzyAx)": z lands next to y,
  // behind the B she has just typed.
  const hear = async (letter: string) => {
    ben.does(type('1:1', letter))
    await ben.send()
    while (ada.waitingCount()) ada.receiveChange()
  }
  ada.does(type('1:1', 'A'))
  ada.does((engine) => engine.setProps(['1:1'], { opacity: 0.5 }))
  await hear('x')
  await ada.send()
  await hear('y')
  ada.does(type('1:1', 'B'))
  await hear('z')
  // `settled` returns one engine more than there are people, hence three texts for two editors.
  expect(textsIn(await settled(), '1:1')).toEqual(Array(3).fill('(BzyAx)'))
})

test('renames a text layer after its remaining text when one person’s typing is undone', async () => {
  const { sessions, settled } = await room(
    2,
    layer('1:1', '0:1', '!', { type: 'TEXT', autoRename: true, textData: { characters: '()' } }),
  )
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  ada.does(type('1:1', 'A'))
  await settled()
  ben.does(type('1:1', 'b'))
  await settled()
  // The text was "(bA)" by now, and the undo may remove only the A.
  ada.does((engine) => engine.undo())
  for (const engine of await settled())
    expect(engine.readNode('1:1')).toMatchObject({ name: '(b)', textData: { characters: '(b)' } })
})

/**
 * The text layer 1:2 as shown in the instance 1:3. Typing here overrides the text of the instance,
 * while typing in 1:2 changes the component.
 */
const OWN = 'I1:3;1:2'
const shownText = [
  frame('1:1', '0:1', { type: 'SYMBOL' }),
  layer('1:2', '1:1', '!', { type: 'TEXT', autoRename: true, textData: { characters: '()' } }),
  layer('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
]
// Each case gives the text that must remain, the index of the person who sends next (0 is Ada, 1
// is Ben) and Ben's second change. His b is already in the store by then, but Ada typed her A
// without having seen it.
test.each([
  ['renames the layer later', '(Ab)', 0, (engine: TestEngine) => engine.setProps([OWN], { name: 'Mine' })],
  ['takes an own letter back before', '(A)', 1, (engine: TestEngine) => engine.undo()],
])('keeps what two people type in an instance’s text when one of them %s', async (_, left, first, then) => {
  const { sessions, settled } = await room(2, ...shownText)
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  ben.does(type(OWN, 'b'))
  await ben.send()
  ada.does(type(OWN, 'A'))
  ben.does(then)
  await sessions[first]!.send()
  expect(textsIn(await settled(), OWN)).toEqual(Array(3).fill(left))
})

test('two people who override an instance’s text see the same, although the component’s text changes as well', async () => {
  const { sessions, settled } = await room(2, ...shownText)
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  ben.does(type(OWN, 'b'))
  ada.does(type('1:2', 'x'))
  // The instance already shows Ada's x from the component, so her override turns "(x)" into
  // "(Ax)", while Ben's started from "()". Merged, the x must appear once and neither typed letter
  // may be lost.
  ada.does(type(OWN, 'A'))
  for (let i = 0; i < 2; i++) await ada.send()
  const engines = await settled()
  expect(textsIn(engines, OWN)).toEqual(Array(3).fill('(bAx)'))
  // the layer is named after its text, so its name has all characters too
  expect(engines.map((engine) => engine.readNode(OWN)!.name)).toEqual(Array(3).fill('(bAx)'))
})

/** Numbers of the random runs. `MIRELO_SEEDS=1000` plays 1000 of them. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 12) }, (_, i) => i + 1)

test.each(SEEDS)(
  'everybody ends with the same valid layer tree, in whatever order changes arrive (%i)',
  async (seed) => {
    const next = random(seed)
    const below = (count: number) => Math.floor(next() * count)
    const start = Array.from({ length: 12 }, (_, i) =>
      frame(`1:${i + 1}`, i < 4 ? '0:1' : `1:${1 + below(i)}`),
    )
    // Even seeds play with two people, odd ones with three.
    const { sessions, settled, stored } = await room(2 + (seed % 2), ...start)
    const act = createRandomTreeEditor(next)
    for (let turn = 0; turn < 150; turn++) {
      const session = sessions[below(sessions.length)]!
      const luck = next()
      if (luck < 0.25) await session.send()
      else if (luck < 0.6) session.receiveChange()
      else session.does(act)
    }
    const engines = await settled()
    expect(findTreeFaults(await stored())).toEqual([])
    // The last engine serves as the reference for both comparisons. Saved records alone wouldn't
    // reveal engines that derive different layers inside instances from the same data, so the
    // visible layers are compared too.
    const [records, seen] = [savedNodesOf(engines.at(-1)!), shown(engines.at(-1)!)]
    for (const engine of engines) {
      expect(savedNodesOf(engine)).toEqual(records)
      expect(shown(engine)).toEqual(seen)
    }
  },
)
