/*
 * Plays a page in a second engine that was loaded from an editor's engine, where the page holds an
 * instance and its component lies on another page. The setup builds both pages in the editor; the
 * test copies one page over, paints it, then forwards the editor's change events as bytes and
 * paints again.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { loadPageFrom } from '../calls/writes.ts'
import { createTestCards, solidFill } from '../components/fixture.ts'
import { EngineInstance } from '../instance.ts'
import { createTestEngine, startPaintingInNode } from '../look/fixture.ts'
import { bindEngineCalls, startTestPlayer } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

/** Creates a page with instances whose components are on another page. */
function library() {
  const editor = createTestEngine(kit, [])
  const engine = bindEngineCalls(editor)
  const cards = createTestCards(engine)
  engine.runCommand('CREATE_PAGE')
  const page = engine.pages().at(-1)!.guid
  engine.setCurrentPage(page)
  const { created } = engine.runCommand('INSERT_INSTANCE', { main: cards.card, x: 0, y: 0 })
  // The setup's events are taken here, so that the test later forwards just the recolouring.
  editor.takeEvents()
  return { editor, engine, cards, page, card: created[0]! }
}

test('a page loaded from the editor shows components of other pages, and follows their changes', () => {
  const { editor, engine, cards, page, card } = library()
  const it = new EngineInstance({ sessionID: 1, theme: 'DARK', wire: 'kiwi' }, kit)
  it.doc.isSubset = true
  expect(loadPageFrom(it, editor, page)).toBe(0)
  const play = startTestPlayer(kit, it, 300, 200)
  play.player.start({})
  expect(play.state.screen).toBe(card)
  expect(play.frame([150, 60])).toEqual(['#ffffff'])
  // The component is changed in the editor alone; the player's engine learns of it through the
  // forwarded bytes.
  engine.setProps([cards.card], { fillPaints: solidFill(1, 0, 0) })
  for (const event of editor.takeEvents())
    if (event.type === 'DOCUMENT_CHANGED') bindEngineCalls(it).applyChangesKiwi(event.bytes, 'remote')
  expect(play.frame([150, 60])).toEqual(['#ff0000'])
  expect(it.doc.takeNewMissingIds()).toEqual([])
})
