/*
 * Plays a randomly built prototype in one engine instance while a second one edits its own copy of
 * the same document. Edits flow one way, from the editor to the viewer, as encoded remote changes.
 * During the run, the picture is compared with a full repaint. At the end, a third instance
 * restores the saved run, and the viewer's document must equal the editor's. The choices draw from
 * one generator created from the seed, so an added or reordered draw changes what follows.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import {
  decodeMessage,
  encodeMessage,
  type Message,
  type NodeChange,
  type PrototypeAction,
  type PrototypeInteraction,
  parseGuid,
  type TransitionType,
} from '../../src/shared/schema/index.ts'
import { createTestCards } from '../components/fixture.ts'
import { random } from '../fixture.ts'
import { EngineInstance } from '../instance.ts'
import { createTestEngine, startPaintingInNode } from '../look/fixture.ts'
import { bindEngineCalls, createInteraction, startTestPlayer } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const MOVES: TransitionType[] = [
  'INSTANT_TRANSITION',
  'DISSOLVE',
  'SMART_ANIMATE',
  'PUSH_FROM_LEFT',
  'MOVE_OUT_TO_TOP',
]

/**
 * Creates a prototype with buttons that switch variants, cards that link to each other, a counter and texts in two
 * languages.
 */
function prototype(pick: <T>(list: readonly T[]) => T) {
  const it = createTestEngine(kit, [])
  const engine = bindEngineCalls(it)
  const cards = createTestCards(engine)
  const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Words' }).created as [string]
  const [second] = engine.runCommand('ADD_VARIABLE_MODE', { collection }).created as [string]
  const [words] = engine.runCommand('CREATE_VARIABLE', { collection, type: 'STRING', value: 'One' })
    .created as [string]
  // The title reads "One" in the first mode and "Two" in this one, so an action that only switches
  // the mode can still change the picture.
  engine.runCommand('SET_VARIABLE_VALUE', { variable: words, mode: second, value: 'Two' })
  const title = it.doc.node(cards.card)!.nodes.find(({ type }) => type === 'TEXT')!
  engine.runCommand('BIND_VARIABLE', { refs: [title.key], target: 'TEXT_DATA', variable: words })
  const alias = {
    dataType: 'ALIAS',
    resolvedDataType: 'STRING',
    value: { alias: { guid: parseGuid(words) } },
  } as const
  const variants = Object.values(cards.variants)
  const lead = (target: string, navigationType: PrototypeAction['navigationType']): PrototypeAction => ({
    connectionType: 'INTERNAL_NODE',
    navigationType,
    transitionNodeID: parseGuid(target),
    transitionType: pick(MOVES),
    transitionDuration: 0.1,
    transitionResetInteractiveComponents: pick([true, false, false, false]),
  })
  // The entries are functions so that each interaction draws its own target and transition.
  // `SWAP_STATE` is listed twice and gets two of nine picks. The ternary ends with the variable
  // itself, so it yields either a literal text or the value that the variable already has.
  const actions: (() => PrototypeAction)[] = [
    () => lead(pick(variants), 'SWAP_STATE'),
    () => lead(pick(variants), 'SWAP_STATE'),
    () => lead(pick(cards.cards), 'NAVIGATE'),
    () => lead(pick([cards.card, ...cards.cards]), 'OVERLAY'),
    () => lead(pick(cards.cards), 'SWAP'),
    () => ({ connectionType: 'BACK' }),
    () => ({ connectionType: 'CLOSE', transitionType: pick(MOVES) }),
    () => ({
      connectionType: 'SET_VARIABLE',
      targetVariable: { id: { guid: parseGuid(words) } },
      targetVariableData: {
        dataType: 'EXPRESSION',
        resolvedDataType: 'STRING',
        value: {
          expressionValue: {
            expressionFunction: 'TERNARY',
            expressionArguments: [
              alias,
              { dataType: 'STRING', value: { textValue: pick(['', 'Three', 'Four']) } },
              alias,
            ],
          },
        },
      },
    }),
    () => ({
      connectionType: 'SET_VARIABLE_MODE',
      targetVariableSetID: { guid: parseGuid(collection) },
      targetVariableModeID: pick([parseGuid(second), it.doc.node(collection)!.rec.variableSetModes![0]!.id!]),
    }),
  ]
  const triggers = ['ON_CLICK', 'ON_HOVER', 'ON_PRESS', 'MOUSE_ENTER', 'MOUSE_DOWN'] as const
  const interact = (ref: string) => {
    const list: PrototypeInteraction[] = [1, 2].map(() => createInteraction(pick(triggers), pick(actions)()))
    it.steps.run('', (write) => write.set(it.doc.node(ref)!, { prototypeInteractions: list }))
  }
  for (const ref of [...variants, cards.card, ...cards.cards]) interact(ref)
  return { bytes: encodeMessage(it.encode()), start: cards.cards[0]! }
}

const opened = (bytes: Uint8Array) => {
  const it = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  expect(bindEngineCalls(it).loadKiwi(bytes)).toBe(0)
  return it
}

/**
 * `JSON.stringify` throws on a bigint, so `plain` turns bigints into text before two documents are
 * compared.
 */
const records = (it: EngineInstance) =>
  Object.fromEntries([...it.doc.all()].map(({ key, rec }) => [key, plain(rec)]).sort())
/** Returns a record without undefined fields, for comparison. */
const plain = (rec: Readonly<NodeChange>) =>
  JSON.parse(JSON.stringify(rec, (_, value) => (typeof value === 'bigint' ? String(value) : value)))

test.each([1, 2, 3, 4])(
  'after random input by a viewer and a designer, the run can be saved and only the designer’s changes remain (seed %i)',
  (seed) => {
    const next = random(seed)
    const pick = <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!
    const { bytes, start } = prototype(pick)
    // in the smaller canvases, designs have to be scrolled
    const canvas = [pick([260, 180]), pick([200, 70])] as const
    const [viewer, editor] = [opened(bytes), opened(bytes)]
    const play = startTestPlayer(kit, viewer, ...canvas)
    play.player.start({ node: start })
    const engine = bindEngineCalls(editor)
    // The keys are collected once, before the first edit. Duplicates made later are therefore not
    // picked, while the key of a deleted layer still can be.
    const layers = [...editor.doc.pages[0]!.nodes.flatMap((node) => [node, ...node.nodes])].map(
      ({ key }) => key,
    )
    const place = () => {
      // mostly choose a point on a layer that may have an interaction
      const layers = play.run.visibleScreens.flatMap(({ node }) => [
        node,
        ...node.children,
        ...node.children.flatMap((each) => each.children),
      ])
      const layer = pick(layers)
      // One point in five ignores the layers. It can lie up to 240 across and 180 down, so it may
      // miss a canvas of 180 by 70.
      if (next() < 0.2) return [20 + next() * 220, 20 + next() * 160] as const
      // The position is in canvas pixels but the laid-out size is in document units, so the size
      // needs the scale: a layer 50 wide at scale 2 spans 100 pixels.
      const { x, y } = play.run.canvasPositionOf(layer)
      const { size } = layer.laid
      return [x + size.x * next() * play.run.area.scale, y + size.y * next() * play.run.area.scale] as const
    }
    const viewerDoes = [
      () => play.move(...place()),
      () => play.click(...place()),
      () => play.click(...place()),
      () => play.key(27),
      () => play.wheel(...place(), pick([-40, 30, 90])),
      () => play.wait(pick([16, 60, 200])),
    ]
    const color = () => [{ type: 'SOLID' as const, color: { r: next(), g: next(), b: next(), a: 1 } }]
    // Deletion depends on a second draw and so stays rare: about 22 of 150 steps are edits, a
    // sixth of them pick it and a fifth of those go through, which is less than one per run on
    // average.
    const designerDoes = [
      () => engine.setProps([pick(layers)], { fillPaints: color() as never }),
      () => engine.setProps([pick(layers)], { opacity: 0.5 + next() / 2 }),
      () => engine.setProps([pick(layers)], { cornerRadius: Math.round(next() * 20) }),
      () => engine.runCommand('DUPLICATE', { refs: [pick(layers)] }),
      () => next() < 0.2 && engine.runCommand('DELETE', { refs: [pick(layers)] }),
      () => engine.undo(),
    ]
    /**
     * Counts the pixels that differ clearly from a full repaint. Edges of repainted areas may be smoothed slightly
     * differently.
     */
    const patched = () => {
      const [shown, painted] = [play.pixels(), play.painted()]
      // A difference counts from 25 upwards: 100 against 124 is ignored, 100 against 125 is
      // counted.
      return shown.reduce((count, value, i) => count + Number(Math.abs(value - painted[i]!) > 24), 0)
    }
    for (let i = 0; i < 150; i++) {
      // The check comes before the input of every fifth step, so step 0 tests the untouched start
      // screen, and a later failure points to the five steps since the last check.
      if (i % 5 === 0) expect(patched(), `frame ${i}`).toBeLessThan(30)
      if (next() < 0.85) pick(viewerDoes)()
      else {
        pick(designerDoes)()
        // Events are passed on right after each edit, so the viewer gets the changes in order and
        // while its run still overrides values in the document.
        for (const event of editor.takeEvents())
          if (event.type === 'DOCUMENT_CHANGED')
            expect(bindEngineCalls(viewer).applyChangesKiwi(event.bytes, 'remote')).toBe(0)
      }
    }
    // release the pointer and let all animations end
    bindEngineCalls(viewer).presentPointer(5, 0, 0, 0, 0)
    // The saved state has no place for a half-finished transition, so the picture must be at rest
    // before it is compared with a restored run.
    play.wait(600)
    // The third instance loads the editor's document, which doesn't contain the run's own writes.
    // Changed variants, texts and variable values can therefore only come from the restored state.
    const again = startTestPlayer(
      kit,
      opened(encodeMessage(decodeMessage(bindEngineCalls(editor).encodeDocumentKiwi()) as Message)),
      ...canvas,
    )
    again.player.start({ node: start })
    expect(bindEngineCalls(again.it).presentRestore(bindEngineCalls(viewer).presentSave()!)).toBe(0)
    expect(again.state).toMatchObject({ screen: play.state.screen, overlays: play.state.overlays })
    // Both pictures are full repaints, so they must match byte for byte, without the tolerance
    // used in `patched`.
    expect(Buffer.from(again.painted()).equals(Buffer.from(play.painted()))).toBe(true)
    play.player.stop()
    // This has to follow the stop, because the run's writes stay in the viewer's document until
    // the run ends.
    expect(records(viewer)).toEqual(records(editor))
  },
)
