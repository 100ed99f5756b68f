/*
 * Checks what typing into a running prototype's text fields does to the field state, the text its
 * layers show and the run's variables. Each test gets its own started player from `form`, while
 * the kit is loaded once and shared. A field has to gain focus first, by a click or Tab;
 * `presentText` then passes the whole text of the field, not just the new characters, and returns
 * what the field accepted. `words` reads what the layer shows, which can differ from the typed
 * text.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { solidPaint, startPaintingInNode } from '../look/fixture.ts'
import {
  bindEngineCalls,
  createInteraction,
  createNavigationAction,
  guid,
  startTestPlayer,
} from './fixture.ts'
import { navigateToScreen } from './navigation.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

function form() {
  // Fields are 20 high, so a click at y = 20 hits the one at 10 to 30, and y = 60 the one at 50 to
  // 70.
  const field = (id: number, y: number, prototypeTextInput: object) => ({
    type: 'TEXT' as const,
    guid: guid(id),
    x: 10,
    y,
    w: 150,
    h: 20,
    textData: { characters: 'Your words' },
    fillPaints: [solidPaint(0, 0, 0)],
    prototypeTextInput,
  })
  const play = startTestPlayer(kit, [
    {
      type: 'FRAME',
      guid: guid(1),
      w: 200,
      h: 200,
      fillPaints: [solidPaint(1, 1, 1)],
      children: [
        field(10, 10, { type: 'TEXT', maxLength: 5 }),
        field(11, 50, { type: 'PASSWORD' }),
        field(12, 90, { type: 'NUMBER' }),
      ],
      prototypeInteractions: [
        createInteraction(
          { interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [13], triggerDevice: 'KEYBOARD' } },
          createNavigationAction(2),
        ),
      ],
    },
    { type: 'FRAME', guid: guid(2), x: 400, w: 200, h: 200 },
  ])
  const engine = bindEngineCalls(play.it)
  const words = (ref: string) => engine.readNode(ref)!.textData!.characters
  play.player.start({})
  return { play, engine, words }
}

test('typed text replaces the placeholder, up to the maximum length', () => {
  const { play, engine, words } = form()
  expect(play.state.field).toBeNull()
  play.click(20, 20)
  expect(play.state.field).toMatchObject({ id: '1:10', text: '', box: [10, 10, 150, 20] })
  // Focus alone keeps the placeholder on the layer, although the field's own text is already
  // empty.
  expect(words('1:10')).toBe('Your words')
  // The limit of 5 is used up by "Ayşe " with its space, so the emoji, a single visible character
  // of several code points, is dropped whole instead of being cut apart.
  expect(engine.presentText('Ayşe 👩‍👩‍👧!', 14, 14, false)).toBe('Ayşe ')
  // a full field rejects text that is inserted in its middle
  expect(engine.presentText('AByşe ', 2, 2, false)).toBe('Ayşe ')
  expect(words('1:10')).toBe('Ayşe ')
  expect(engine.presentText('', 0, 0, false)).toBe('')
  expect(words('1:10')).toBe('Your words')
})

test('Tab moves to the next field, passwords show as dots, number fields accept digits only, and Enter ends typing', () => {
  const { play, engine, words } = form()
  play.click(20, 20)
  engine.presentText('Ada', 3, 3, false)
  expect(play.key(9)).toBe(true)
  engine.presentText('secret', 6, 6, false)
  expect(words('1:11')).toBe('••••••')
  expect(play.state.field).toMatchObject({ type: 'PASSWORD', text: 'secret' })
  // The typed password stays readable in the field state, but must not reach the run's state,
  // which is plain data that can be kept.
  expect(JSON.stringify(play.run.state)).not.toContain('secret')
  play.key(9)
  expect(engine.presentText('about 12,5 m', 12, 12, false)).toBe('12,5')
  // Enter also triggers the screen's key interaction for code 13, so one key press both closes the
  // field and navigates to screen 1:2.
  expect(play.key(13)).toBe(true)
  expect(play.state).toMatchObject({ field: null, screen: '1:2' })
  play.player.stop()
  expect([words('1:10'), words('1:11')]).toEqual(['Your words', 'Your words'])
})

test('a password shows as dots and isn’t saved with its variable', () => {
  const { play, engine, words } = form()
  play.player.stop()
  const run = (name: Parameters<typeof engine.runCommand>[0], args: Record<string, unknown>) =>
    engine.runCommand(name, args).created[0]!
  const collection = run('CREATE_VARIABLE_COLLECTION', { name: 'Form' })
  const [password, name] = ['Password', 'Name'].map((name) =>
    run('CREATE_VARIABLE', { collection, type: 'STRING', name, value: 'Hint' }),
  )
  run('BIND_VARIABLE', { refs: ['1:11'], target: 'TEXT_DATA', variable: password })
  run('BIND_VARIABLE', { refs: ['1:10'], target: 'TEXT_DATA', variable: name })
  play.player.start({})
  expect(words('1:11')).toBe('Hint')
  play.click(20, 20)
  engine.presentText('Ada', 3, 3, false)
  play.click(20, 60)
  engine.presentText('secret', 6, 6, false)
  expect([words('1:10'), words('1:11')]).toEqual(['Ada', '••••••'])
  // conditions can still read the password
  expect(play.run.state.variables).toEqual({ [password!]: 'secret', [name!]: 'Ada' })
  // Only the variable filled by the password field is left out of the save; the name typed into
  // the plain field stays.
  expect(JSON.parse(engine.presentSave()!).variables).toEqual({ [name!]: 'Ada' })
  play.player.stop()
  expect(words('1:11')).toBe('Hint')
})

test('a password is forgotten with the state of its design', () => {
  const { play, engine, words } = form()
  play.click(20, 60)
  engine.presentText('secret', 6, 6, false)
  navigateToScreen(play.run, '1:2', null)
  // Coming back with `resetStates` is what drops the typed text, so the placeholder shows again
  // and the field opens empty.
  navigateToScreen(play.run, '1:1', null, { resetStates: true })
  expect(words('1:11')).toBe('Your words')
  play.click(20, 60)
  expect(play.state.field).toMatchObject({ id: '1:11', text: '' })
})
