import { expect, test } from 'vitest'
import { MAX_NESTING } from '../doc/node.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'

/**
 * Creates a chain of nested components: "1:1", and further components that each contain an instance of the previous
 * one. `beside` is the number of additional components that are nested in the outermost one.
 */
const rows = (count: number, beside = 0) => [
  ...Array.from({ length: count }, (_, i) => [
    layer(`1:${i + 1}`, '0:1', '!', { type: 'SYMBOL' }),
    ...(i ? [layer(`2:${i + 1}`, `1:${i + 1}`, '!', shows(`1:${i}`))] : []),
  ]).flat(),
  ...Array.from({ length: beside }, (_, i) => [
    layer(`3:${i + 1}`, '0:1', '!', { type: 'SYMBOL' }),
    layer(`4:${i + 1}`, `1:${count}`, '!', shows(`3:${i + 1}`)),
  ]).flat(),
  layer('5:1', '0:1', '!', { type: 'SYMBOL' }),
]
const shows = (main: string) => {
  const [sessionID, localID] = main.split(':').map(Number)
  return { type: 'INSTANCE' as const, symbolData: { symbolID: { sessionID: sessionID!, localID: localID! } } }
}
/** Opens a document with an instance of the outermost component, which shows all others. */
const opened = (count: number) => {
  const icon = layer('7:1', '1:1', '!', { exportSettings: [{ imageType: 'PNG' }] })
  return testEngine(documentOf(...rows(count), icon, layer('6:1', '0:1', '~', shows(`1:${count}`))))
}
const insert = (count: number, beside?: number) =>
  testEngine(documentOf(...rows(count, beside))).runCommand('INSERT_INSTANCE', {
    main: `1:${count}`,
    parent: '5:1',
  })

test('components can’t be nested more deeply than layers', () => {
  expect(insert(MAX_NESTING - 1).status).toBe(0)
  expect(insert(MAX_NESTING).error).toEqual({ code: 'too-deep', n: MAX_NESTING })
  // many instances next to each other aren't nested deeply
  expect(insert(5, 2 * MAX_NESTING).status).toBe(0)
})

test('the innermost nested component is shown', () => {
  const listed = opened(MAX_NESTING - 1).exportList()
  expect(listed.filter(({ guid }) => /^I6:1;.*;7:1$/.test(String(guid)))).toHaveLength(1)
})

test.each(['file', ''])('components can’t be pasted at a greater depth, from the file “%s”', (fileKey) => {
  const pasted = (count: number) => {
    const engine = opened(count)
    engine.setFileKey(fileKey)
    engine.setSelection(['6:1'])
    const copied = engine.encodeSelectionKiwi()!
    engine.setSelection(['5:1'])
    return engine.pasteKiwi(copied)
  }
  expect(pasted(MAX_NESTING - 1)).toBe(1)
  expect(pasted(MAX_NESTING)).toBe(0)
})
