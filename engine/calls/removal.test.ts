/*
 * Checks what removing layers does to components with instances, library copies, guides and the
 * document's root. Each test builds a small document, sends changes or a command, and reads the
 * layers back.
 */
import { expect, test } from 'vitest'
import { E_INVALID, E_READONLY, OK } from '../engine.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'

const change = (...nodeChanges: object[]) =>
  ({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges }) as Parameters<
    ReturnType<typeof testEngine>['applyChanges']
  >[0]
const gone = (guid: string) => ({ guid, phase: 'REMOVED' })

test('removing a component that still has instances only hides it', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  // Counts the instance and its inner layers. The expected 2 shows that the instance still
  // displays `1:2` after its component was removed.
  const shown = () => engine.readNodes(['1:3'], { subtree: true }).length
  expect(engine.applyChanges(change(gone('1:2'), gone('1:1')), 'user')).toBe(OK)
  expect(shown()).toBe(2)
  expect(engine.readNode('1:1')).toMatchObject({ isSoftDeleted: true, parentIndex: { guid: '0:2' } })
  engine.undo()
  expect(engine.readNode('1:1')?.parentIndex?.guid).toBe('0:1')
  // deleted together with its only instance, the component is really removed
  engine.applyChanges(change(gone('1:3'), gone('1:2'), gone('1:1')), 'user')
  expect(engine.readNode('1:1')).toBeNull()
})

test('copies of library assets can’t be changed by programs', () => {
  const copy = layer('1:1', '0:2', '!', { type: 'SYMBOL', sourceLibraryKey: 'library' })
  const engine = testEngine(documentOf(copy, layer('1:2', '1:1', '!')))
  // Tries a removal, a rename and an insertion. The last two reach the library copy only through
  // its child or as a new child, as `1:2` has no library key of its own.
  for (const each of [gone('1:1'), { guid: '1:2', name: 'Mine' }, layer('1:3', '1:1', '"')])
    expect(engine.applyChanges(change(each), 'user')).toBe(E_READONLY)
  expect(engine.readNode('1:2')?.name).toBe('1:2')
})

test('DELETE with an explicit list of layers ignores the selected guide', () => {
  const guides = [{ axis: 'X' as const, offset: 10, guid: '5:7' }]
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!')))
  engine.setProps(['0:1'], { guides })
  engine.it.guide = { sessionID: 5, localID: 7 }
  // An empty list still counts as explicit, so the command finds nothing to delete. Without
  // `refs`, it falls back to the selected guide.
  expect(engine.runCommand('DELETE', { refs: [] })).toMatchObject({
    status: E_INVALID,
    error: { code: 'nothing-selected' },
  })
  expect(engine.readNode('0:1')?.guides).toEqual(guides)
  expect(engine.runCommand('DELETE').status).toBe(OK)
  expect(engine.readNode('0:1')?.guides ?? []).toEqual([])
})

test('a change can’t remove the document’s root', () => {
  const engine = testEngine()
  const { length } = engine.pages()
  // One message both removes and retypes the root. The unchanged number of pages shows that
  // neither broke the document.
  engine.applyChanges(change(gone('0:0'), { guid: '0:0', type: 'FRAME' }), 'remote')
  expect(engine.pages()).toHaveLength(length)
})
