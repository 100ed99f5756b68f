import { afterAll, expect, test } from 'vitest'
import { appTextFields } from '../scripts/laws/written.ts'

afterAll(() => appTextFields.end?.())

type Case = Parameters<typeof appTextFields.checkCase>[0]
type Step = Case['steps'][number]

/** Plays the steps both in a comment field and in a plain text field of the browser, and compares the results. */
const compareWithPlainField = (words: string, ...steps: (Step | string)[]) =>
  appTextFields.checkCase({
    field: 'comment',
    words: [words],
    steps: steps.map((step) => (typeof step === 'string' ? { press: step } : step)),
    isUndone: false,
    exit: 'Tab',
  })

test('from a mention at the start of a line, the caret moves within the line and to the adjacent ones', async () => {
  const before: (Step | string)[] = [
    'Control+End',
    { mention: 'Ann Lee', isOnNewLine: true },
    { write: 'and\nthe others\nend' },
    ...['Control+Home', 'End', 'ArrowRight', 'End', 'ArrowRight'],
  ]
  for (const keys of [
    ['Home', 'Home'],
    ['End'],
    ['ArrowUp'],
    ['ArrowDown'],
    ['Shift+End', 'Delete'],
    ['Shift+ArrowUp', 'Delete'],
    ['Shift+ArrowDown', 'Delete'],
    ['ArrowRight', 'Home'],
    ['ArrowRight', 'Shift+End', 'Delete'],
  ])
    await expect(
      compareWithPlainField('one\ntwo', ...before, ...keys),
      keys.join(', '),
    ).resolves.toBeUndefined()
})

test('lists, dragged words and text pasted before a mention keep all words in the right order', async () => {
  const cases: [words: string, ...steps: (Step | string)[]][] = [
    // the list doesn't include the line above it
    [
      'one\ntwo\nthree',
      ...['Control+End', 'Control+Shift+Digit7', 'ArrowUp', 'Control+Shift+Digit7', 'Control+Shift+Digit8'],
    ],
    // the caret is before a mention
    ['', { mention: 'Bo' }, 'Home', 'Control+Shift+Digit8', { write: 'one\ntwo' }, { paste: 'x\ny' }],
    ['', { mention: 'Bo' }, 'Home', 'Delete', { paste: 'x\ny', isTakenBack: true }, { write: 'z' }],
    [
      'one two\nthree',
      {
        move: [
          [10, 10],
          [20, 30],
        ],
      },
      { write: 'x' },
    ],
  ]
  for (const [words, ...steps] of cases)
    await expect(compareWithPlainField(words, ...steps), JSON.stringify(steps)).resolves.toBeUndefined()
})
