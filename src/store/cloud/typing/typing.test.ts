import { beforeAll, expect, test } from 'vitest'
import { startTextInNode } from '../../../../engine/text/fixture.ts'
import type { TextData } from '../../../shared/schema/index.ts'
import { Room, seeded } from '../fixture.ts'
import { articleOf, Typist } from './fixture.ts'

beforeAll(startTextInNode)

const PARAGRAPH = 'Boats leave at noon from the old pier and come back before it gets dark.\n'

const PLAIN: TextData = { characters: PARAGRAPH.repeat(6) }
const STYLED: TextData = {
  ...PLAIN,
  characterStyleIDs: Array.from(PLAIN.characters!, (_, at) => (at >> 4) % 3),
  styleOverrideTable: [
    { styleID: 1, fontSize: 20 },
    { styleID: 2, fontSize: 11 },
  ],
  lines: PLAIN.characters!.split('\n').map(() => ({ lineType: 'UNORDERED_LIST', indentationLevel: 1 })),
}

/** MIRELO_SEEDS=100 tries so many. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 4) }, (_, i) => i)

test.each([
  ['plain', PLAIN],
  ['styled', STYLED],
])(
  'what five people type in one %s text is all there, each one’s in one piece, however late they hear',
  async (_, text) => {
    for (const seed of SEEDS) {
      const random = seeded(seed)
      const below = (count: number) => Math.floor(random() * count)
      const room = new Room()
      const start = articleOf(text)
      const people = [1, 2, 3, 4, 5].map(
        (number) => new Typist(room, number, start, number * PARAGRAPH.length - 20),
      )
      const typed = people.map(() => '')
      for (const person of people) await person.join()
      // one of them is away for long
      const [away, from] = [below(people.length), below(40)]
      for (let step = 0; step < 400; step++) {
        const who = below(people.length)
        const person = people[who]!
        const isAway = who === away && step >= from && step < from + 200
        const what = random()
        if (what < 0.5) {
          const letter = 'abcde'[who]! + (below(6) ? '' : ' ')
          person.type(letter)
          typed[who] += letter
          await person.keepUp()
        } else if (what < 0.75 && !isAway) person.tell()
        else if (!isAway) {
          await person.hear(1 + below(12))
          await person.keepUp()
        }
      }
      for (let round = 0; people.some(({ isBusy }) => isBusy); round++) {
        expect(round).toBeLessThan(100)
        for (const person of people) {
          person.tell()
          await person.hear()
          await person.keepUp()
        }
      }
      const [first, ...others] = people.flatMap(({ texts }) => texts)
      const said = `seed ${seed}`
      for (const other of others) expect(other, said).toEqual(first)
      expect(first!.characters, said).toHaveLength(text.characters!.length + typed.join('').length)
      expect(
        typed.filter((own) => !first!.characters!.includes(own)),
        said,
      ).toEqual([])
      for (const person of people) person.close()
    }
  },
  2_000_000,
)
