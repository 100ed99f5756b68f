/*
 * Tests two people typing in the same text at once. `writing` opens one document in two connected
 * sessions, `type` alternates their keystrokes and exchanges the changes, and `seen` checks that
 * both sessions end with the same text. The cases then undo and redo on either side.
 */
import { afterEach, beforeAll, expect, test } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { hooks } from '../../../../engine/parts.ts'
import { startTextInNode } from '../../../../engine/text/fixture.ts'
import { createTestEditors, type SendingEditor } from './fixture.ts'

beforeAll(startTextInNode)
/**
 * Set by `writing`, so each test has to call it before `afterEach` closes the sessions.
 */
let close: () => void
afterEach(() => close())

/** Opens a text for editing by two people. For each, either all of it is selected or the caret is at its end. */
async function writing(characters: string, ...places: ('all' | 'end')[]) {
  const text = { type: 'TEXT', fontSize: 16, textAutoResize: 'WIDTH_AND_HEIGHT', textData: { characters } }
  const room = await createTestEditors(2, documentOf(layer('1:2', '0:1', '!', text)))
  close = room.close
  const [ada, ben] = room.sessions as [SendingEditor, SendingEditor]
  for (const [i, { engine }] of room.sessions.entries()) {
    const { it } = engine
    // Null selects the whole text, while a point far beyond the text puts the caret at its end.
    it.setMode(hooks.edit(it, it.doc.node('1:2')!, places[i] === 'all' ? null : { x: 1e6, y: 1e6 }))
  }
  const seen = async () => {
    const texts = (await room.settled()).map((engine) => engine.readNode('1:2')!.textData!.characters)
    expect(new Set(texts).size).toBe(1)
    return texts[0]
  }
  /** Lets both people type one character in turn. Each receives the other's before typing the next. */
  const type = async (first: string, second: string) => {
    // The longer string sets the number of turns; whoever has finished typing still sends and
    // receives.
    for (let i = 0; i < Math.max(first.length, second.length); i++) {
      if (first[i]) ada.does((engine) => engine.textInput(first[i]!))
      await ada.send()
      if (second[i]) ben.does((engine) => engine.textInput(second[i]!))
      await ben.send()
      for (const session of [ada, ben]) while (session.waitingCount()) session.receiveChange()
    }
    return seen()
  }
  return { ada, ben, seen, type }
}

// Either order of the two pieces is accepted, but letters mixed between them are not.
test.each([
  [
    'write a headline anew',
    'Hello there',
    ['all', 'all'],
    'Summer sale',
    'Winter fair',
    /^(Summer saleWinter fair|Winter fairSummer sale)$/,
  ],
  ['write at one end', 'Hello', ['end', 'end'], ' dear', ', all', /^Hello( dear, all|, all dear)$/],
  [
    'write anew and go on at the end',
    'Hello',
    ['all', 'end'],
    'Welcome',
    ' to all',
    /^(Welcome to all| to allWelcome)$/,
  ],
] as const)(
  'keeps what each of two people types in one piece when they %s, and undoes it in one step',
  async (_, text, places, first, second, is) => {
    const { ada, ben, seen, type } = await writing(text, ...places)
    expect(await type(first, second)).toMatch(is)
    ada.does((engine) => engine.undo())
    // Ada's undo brings the original text back beside Ben's piece: "Hello, all" without "Hello"
    // leaves ", all".
    expect((await seen())!.replace(text, '')).toBe(second)
    ada.does((engine) => engine.redo())
    expect(await seen()).toContain(first)
    // Ben's undo must take back only his own typing, so Ada's piece stays.
    ben.does((engine) => engine.undo())
    expect(await seen()).toContain(first)
    ada.does((engine) => engine.undo())
    expect(await seen()).toContain(text)
  },
)
