// Measures how much processor time each page needs for a typed character while several people type in the same article.
// Compares twelve people with two. Aim: a ratio of at most 1, so that pages don't fall behind when more people join.
import { startTextInNode } from '../../engine/text/fixture.ts'
import type { TextData } from '../../src/shared/schema/index.ts'
import { Room } from '../../src/store/cloud/fixture.ts'
import { createArticleDocument, Typist } from '../../src/store/cloud/typing/fixture.ts'

const LENGTH = 5000
/** The number of characters that each person types before and during the measurement. */
const [WARM_UP, ROUNDS] = [5, 25]
/** How late each page receives the changes of the other people, in typed characters. */
const DELAY = 3

await startTextInNode()

const words = 'boats leave at noon from the old pier and come back before it gets dark and cold '
const characters = Array.from({ length: Math.ceil(LENGTH / words.length) }, (_, i) =>
  i % 3 ? words : words.trimEnd(),
)
  .join('\n')
  .slice(0, LENGTH)
const TEXTS: Record<string, TextData> = {
  plain: { characters },
  styled: {
    characters,
    characterStyleIDs: Array.from(characters, (_, at) => Math.floor(at / 40) % 4),
    styleOverrideTable: [1, 2, 3].map((styleID) => ({ styleID, fontSize: 11 + styleID })),
    lines: characters.split('\n').map(() => ({ lineType: 'UNORDERED_LIST', indentationLevel: 1 })),
  },
}

/** Returns the processor time that each page needs for one typed character, in ms. */
async function measureTypingCost(typistCount: number, text: TextData): Promise<number> {
  const room = new Room()
  const start = createArticleDocument(text)
  const people = Array.from(
    { length: typistCount },
    (_, i) => new Typist(room, i + 1, start, Math.floor(((i + 0.5) * LENGTH) / typistCount)),
  )
  for (const person of people) await person.join()
  let before = process.cpuUsage()
  for (let round = 0; round < WARM_UP + ROUNDS; round++) {
    if (round === WARM_UP) before = process.cpuUsage()
    for (const person of people) {
      person.engine.textInput('abcdefghijkl'[round % 12]!)
      await person.syncPageWithJournal()
      person.tell()
    }
    for (const person of people) {
      await person.hear(Math.max(0, person.waiting - DELAY * typistCount))
      await person.syncPageWithJournal()
    }
  }
  const { user, system } = process.cpuUsage(before)
  for (const person of people) person.close()
  return (user + system) / 1000 / (ROUNDS * typistCount * typistCount)
}

for (const [name, text] of Object.entries(TEXTS)) {
  const two = await measureTypingCost(2, text)
  const twelve = await measureTypingCost(12, text)
  console.log(`typing.${name} ${(twelve / two).toFixed(2)} ratio`)
  if (process.env.VERBOSE) console.error(`2 people: ${two.toFixed(2)} ms, 12 people: ${twelve.toFixed(2)} ms`)
}
