/*
 * Simulates several people who type in one shared text through a room, and checks that their pages
 * and copies end up with the same characters. `meet` draws a random interleaving of editing,
 * sending and receiving from a seed, then exchanges messages until nobody has any left. Two tests
 * run it with different actions, while the last one scripts its steps to look at a page that falls
 * behind.
 */
import { beforeAll, expect, test } from 'vitest'
import type { TextEdit } from '../../../../engine/text/edit/text-edit.ts'
import { startTextInNode } from '../../../../engine/text/fixture.ts'
import type { TextData } from '../../../shared/schema/index.ts'
import { Room, seeded } from '../fixture.ts'
import { createArticleDocument, Typist } from './fixture.ts'

beforeAll(startTextInNode)

const PARAGRAPH = 'Boats leave at noon from the old pier and come back before it gets dark.\n'

const PLAIN: TextData = { characters: PARAGRAPH.repeat(6) }
/**
 * Style IDs change every 16 characters in the cycle 0, 1, 2. The split yields 7 lines for 6
 * paragraphs, as the text ends with a line break.
 */
const STYLED: TextData = {
  ...PLAIN,
  characterStyleIDs: Array.from(PLAIN.characters!, (_, at) => (at >> 4) % 3),
  styleOverrideTable: [
    { styleID: 1, fontSize: 20 },
    { styleID: 2, fontSize: 11 },
  ],
  lines: PLAIN.characters!.split('\n').map(() => ({ lineType: 'UNORDERED_LIST', indentationLevel: 1 })),
}

/** MIRELO_SEEDS sets how many random sessions run. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 3) }, (_, i) => i)

/**
 * Runs a random session of five people in one text, one of whom is offline for half of the `steps`. Returns the final
 * text.
 */
async function meet(
  seed: number,
  text: TextData,
  steps: number,
  act: (person: Typist, who: number, below: (count: number) => number) => void,
) {
  // All random choices come from this generator, so a seed repeats the same session as long as the
  // draws keep their order.
  const random = seeded(seed)
  const below = (count: number) => Math.floor(random() * count)
  const room = new Room()
  const start = createArticleDocument(text)
  const people = [1, 2, 3, 4, 5].map(
    (number) => new Typist(room, number, start, number * PARAGRAPH.length - 20),
  )
  for (const person of people) await person.join()
  // With 400 steps, the absence begins at one of steps 0 to 39 and lasts 200. The absent person
  // goes on editing but neither sends nor hears.
  const [away, from] = [below(people.length), below(steps / 10)]
  for (let step = 0; step < steps; step++) {
    const who = below(people.length)
    const person = people[who]!
    const isAway = who === away && step >= from && step < from + steps / 2
    const what = random()
    if (what < 0.5) {
      act(person, who, below)
      await person.syncPageWithJournal()
    } else if (what < 0.75 && !isAway) person.tell()
    else if (!isAway) {
      await person.hear(1 + below(12))
      await person.syncPageWithJournal()
    }
  }
  // Everybody is back online here; the limit makes an exchange that doesn't settle fail instead of
  // running on.
  for (let round = 0; people.some(({ isBusy }) => isBusy); round++) {
    expect(round, `seed ${seed}`).toBeLessThan(100)
    for (const person of people) {
      person.tell()
      await person.hear()
      await person.syncPageWithJournal()
    }
  }
  // Each person adds two texts, the page's and the copy's, so ten are compared.
  const [first, ...others] = people.flatMap(({ texts }) => texts)
  for (const other of others) expect(other, `seed ${seed}`).toEqual(first)
  for (const person of people) person.close()
  return first!.characters!
}

test.each([
  ['plain', PLAIN],
  ['styled', STYLED],
])(
  'what five people type in one %s text is all there, each one’s in one piece, however late they hear',
  async (_, text) => {
    for (const seed of SEEDS) {
      const typed = ['', '', '', '', '']
      const characters = await meet(seed, text, 400, (person, who, below) => {
        const letter = 'abcde'[who]! + (below(6) ? '' : ' ')
        person.engine.textInput(letter)
        typed[who] += letter
      })
      // The length rules out lost or doubled characters; the search below rules out that others'
      // letters split someone's.
      expect(characters, `seed ${seed}`).toHaveLength(text.characters!.length + typed.join('').length)
      expect(
        typed.filter((own) => !characters.includes(own)),
        `seed ${seed}`,
      ).toEqual([])
    }
  },
  2_000_000,
)

test('whatever five people do in one text at once, all read the same in the end', async () => {
  const words = ['a', 'one ', '12', '.50', ' €', '\n', '']
  for (const seed of SEEDS)
    await meet(seed, seed % 2 ? STYLED : PLAIN, 300, ({ engine }, _, below) => {
      const edit = engine.it.mode as TextEdit
      // An empty text gives 0 here, and one of 10 characters a position from 0 to 8.
      const at = below((edit.text.length || 1) - 1)
      if (below(6) === 0) edit.selectRange(at, Math.min(edit.text.length, at + below(30)))
      if (below(12) === 0) edit.undoOrRedo(below(2) === 0)
      else if (below(12) === 0) engine.setProps(['1:2'], { fontSize: 10 + below(9) })
      else engine.textInput(words[below(words.length)]!)
    })
}, 2_000_000)

test('a page that only reads along takes all that came while it was busy in one go', async () => {
  const room = new Room()
  const start = createArticleDocument(STYLED)
  const [reader, ...typists] = [1, 2, 3].map((number) => new Typist(room, number, start, 100 * number))
  for (const person of [reader!, ...typists]) await person.join()
  for (let i = 0; i < 30; i++)
    for (const person of typists) {
      person.engine.textInput('x')
      await person.syncPageWithJournal()
      person.tell()
      await person.hear()
    }
  // The reader has heard nothing since joining, and the 60 characters typed meanwhile add one
  // journal entry.
  const before = reader!.entries
  await reader!.hear()
  await reader!.syncPageWithJournal()
  expect(reader!.entries).toBe(before + 1)
  const [typist] = typists
  // The first typist hasn't heard the last character of the second yet.
  await typist!.hear()
  await typist!.syncPageWithJournal()
  expect(reader!.texts).toEqual(typist!.texts)
  expect(reader!.texts[0]!.styleOverrideTable).toHaveLength(2)
})
