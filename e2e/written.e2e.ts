import { afterAll, expect, test } from 'vitest'
import { written } from '../scripts/laws/written.ts'

afterAll(() => written.end?.())

type Case = Parameters<typeof written.play>[0]
type Step = Case['steps'][number]

/** In a comment, beside a plain field of the browser. */
const play = (words: string, ...steps: (Step | string)[]) =>
  written.play({
    field: 'comment',
    words: [words],
    steps: steps.map((step) => (typeof step === 'string' ? { press: step } : step)),
    isUndone: false,
    exit: 'Tab',
  })

test('from a name that begins a line the caret goes on in that line, and to those beside it', async () => {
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
    await expect(play('one\ntwo', ...before, ...keys), keys.join(', ')).resolves.toBeUndefined()
})
