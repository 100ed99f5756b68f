/*
 * Checks that component instances switch variants during a run through hovers, clicks and
 * timeouts, and that stopping restores the document. A new engine with a set of cards is made
 * before each test; tests add interactions to the variants, start a player on that same engine,
 * and read an instance's `Tone` to see its state. Interactions have to be in place before the
 * records are copied, because the copy is what the document is compared with after the stop.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { type PrototypeAction, type PrototypeInteraction, parseGuid } from '../../src/shared/schema/index.ts'
import { type CardsScene, createTestCards } from '../components/fixture.ts'
import type { EngineCalls } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { createTestEngine, startPaintingInNode } from '../look/fixture.ts'
import { bindEngineCalls, createInteraction, startTestPlayer } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

let it: EngineInstance
let engine: EngineCalls
let cards: CardsScene
// Tests write interactions into the variants themselves, so a shared document would carry them
// over into the next test.
beforeEach(() => {
  it = createTestEngine(kit, [])
  engine = bindEngineCalls(it)
  cards = createTestCards(engine)
})

/**
 * Swaps the state of the instance that was interacted with, instead of opening another screen.
 */
const changeTo = (variant: string): PrototypeAction => ({
  connectionType: 'INTERNAL_NODE',
  navigationType: 'SWAP_STATE',
  transitionNodeID: parseGuid(variant),
})
const interact = (ref: string, ...list: PrototypeInteraction[]) =>
  it.steps.run('', (write) => write.set(it.doc.node(ref)!, { prototypeInteractions: list }))
const tone = (ref: string) => engine.componentInfo(ref)?.variantProperties?.Tone
const records = () => Object.fromEntries([...it.doc.all()].map(({ key, rec }) => [key, rec]))

describe('states of components', () => {
  const start = () => {
    const { variants } = cards
    // Green is reached only by hovering over Blue, and Red only by clicking on Green. A button
    // that turns red has therefore gone through both.
    interact(variants['Small Blue'], createInteraction('ON_HOVER', changeTo(variants['Small Green'])))
    interact(variants['Small Green'], createInteraction('ON_CLICK', changeTo(variants['Small Red'])))
    const before = records()
    const play = startTestPlayer(kit, it, 300, 200)
    // the screen is a frame with two equal cards
    play.player.start({ node: cards.cards[0] })
    const [card] = play.run.visibleScreens
    // The id of this nested button contains the id of its card, so replacing that part gives the
    // same button on the other card.
    const button = card!.node.children.find(({ node }) => node.type === 'INSTANCE')!
    // The 5 pixels added to each coordinate move the pointer from the button's corner to its
    // inside.
    const { x, y } = play.run.canvasPositionOf(button)
    return { play, before, button: button.id, at: [x + 5, y + 5] as const }
  }

  test('end with the hover that caused them, except for changes by a click meanwhile', () => {
    const { play, before, button, at } = start()
    play.move(...at)
    expect(tone(button)).toBe('Green')
    play.move(1, 1)
    expect(tone(button)).toBe('Blue')
    // Clicking also brings the pointer over the button: it turns green first, and the click then
    // makes it red. Moving away must not undo this second change.
    play.click(...at)
    play.move(1, 1)
    expect(tone(button)).toBe('Red')
    // the buttons on the other card are unchanged
    expect(tone(button.replace(cards.cards[0]!, cards.cards[1]!))).toBe('Blue')
    play.player.stop()
    expect(records()).toEqual(before)
  })

  test('also work if the component got its hover interaction after the instance got its own link', () => {
    const { variants } = cards
    const card = engine.runCommand('INSERT_INSTANCE', { main: variants['Small Blue'], x: 2000, y: 0 })
      .created[0]!
    const screen = engine.runCommand('ADD_AUTO_LAYOUT', { refs: [card] }).created[0]!
    const own = {
      id: '90:1',
      event: { interactionType: 'ON_CLICK' as const },
      actions: [{ connectionType: 'BACK' as const }],
    }
    // The instance has to get its own list before the main component gets the hover. This order
    // checks that the own list doesn't hide what is added to the component later.
    engine.setProps([card], { prototypeInteractions: [own] })
    interact(variants['Small Blue'], createInteraction('ON_HOVER', changeTo(variants['Small Green'])))
    const play = startTestPlayer(kit, it, 300, 200)
    play.player.start({ node: screen })
    const { x, y } = play.run.canvasPositionOf(it.doc.node(card)!)
    play.move(x + 5, y + 5)
    expect(tone(card)).toBe('Green')
    // The change of variant must also keep the instance's own link.
    expect(engine.readNode(card)!.prototypeInteractions).toContainEqual(
      expect.objectContaining({ id: '90:1' }),
    )
    play.player.stop()
  })

  test('change only a temporary instance if a main component is shown itself', () => {
    const { play, before } = start()
    // Starts again with a variant as the screen. The state names the variant's id, while the layer
    // painted is a different node.
    play.player.start({ node: cards.variants['Small Green'] })
    expect(play.state.screen).toBe(cards.variants['Small Green'])
    // The middle of the 300 by 200 canvas, where a smaller screen is centred.
    play.click(150, 100)
    const [shown] = play.run.visibleScreens
    expect(tone(shown!.node.id)).toBe('Red')
    // Compares identity, not content: the main component's record must not even have been replaced
    // by an equal one.
    expect(it.doc.node(cards.variants['Small Green'])!.rec).toBe(before[cards.variants['Small Green']])
    play.player.stop()
    expect(records()).toEqual(before)
  })

  test.each(['a frame', 'an instance'])('that change for hours in %s are reverted quickly', (where) => {
    const { variants } = cards
    const round = [variants['Small Blue'], variants['Large Green'], variants['Small Red']] as const
    const timeout = { interactionType: 'AFTER_TIMEOUT' as const, transitionTimeout: 0.1 }
    // The remainder closes the circle: Small Blue, Large Green, Small Red, then index 3 % 3 = 0,
    // Small Blue again.
    for (const [i, ref] of round.entries())
      interact(ref, createInteraction(timeout, changeTo(round[(i + 1) % 3]!)))
    const command = (name: Parameters<EngineCalls['runCommand']>[0], args: Record<string, unknown>) =>
      engine.runCommand(name, args).created[0]!
    // two instances in an auto-layout frame that hugs them
    const buttons = [0, 1].map(() => command('INSERT_INSTANCE', { main: round[0], x: 2000, y: 0 }))
    let screen = command('ADD_AUTO_LAYOUT', { refs: buttons })
    // In this case the buttons lie inside an instance of a component, so their states are changes
    // within that instance.
    if (where === 'an instance')
      screen = command('INSERT_INSTANCE', {
        main: command('CREATE_COMPONENT', { refs: [screen] }),
        x: 2000,
        y: 500,
      })
    const before = records()
    const play = startTestPlayer(kit, it, 400, 200)
    play.player.start({ node: screen })
    // One change every 0.1 seconds makes 50 in 5 seconds. Since 50 % 3 = 2, both buttons end at
    // the third variant, Small Red.
    play.wait(5000)
    const tones = play.run.visibleScreens[0]!.node.children.map(({ id }) => tone(id))
    expect(tones).toEqual(['Red', 'Red'])
    // Installed only now, so it counts just the calls made while stopping. Two buttons with 50
    // changes each must not need 100 of them; the limit stays at two however long the run was.
    const takeBack = vi.spyOn(it.steps, 'revertPrototypeWrite')
    play.player.stop()
    expect(takeBack.mock.calls.length).toBeLessThanOrEqual(2)
    // the run may leave out an empty list of overrides
    expect(before).toMatchObject(records())
  })
})
