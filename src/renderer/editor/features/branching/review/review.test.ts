import { expect, it } from 'vitest'
import { steppedTimeAgo } from '../../../../../shared/i18n/times.ts'
import type { MergeChunk } from '../../../../../shared/merge/index.ts'
import { createTestDocument } from '../../../../../shared/merge/test-documents.ts'
import { encodeMessage } from '../../../../../shared/schema/index.ts'
import type { MergePreview } from '../../../../../shared/store/index.ts'
import { describeLayerChange, groupChangesByPage, hasSameConflicts } from './changes.ts'
import { MergeDocuments } from './sides.ts'

const HEADS = { previewId: 'p', mainHeadSeq: 1, branchHeadSeq: 2 }

function docs() {
  let opened = 0
  const openSide = async () => {
    opened++
    return { snapshot: encodeMessage(createTestDocument().toMessage()) } as never
  }
  return { docs: new MergeDocuments({ openSide }, async () => null), opened: () => opened }
}

it('loads each document once, even for a second preview of unchanged files, and destroys its engine with the window', async () => {
  const { docs: sides, opened } = docs()
  const [first, second] = await Promise.all([sides.side(HEADS, 'main'), sides.side(HEADS, 'main')])
  const later = await sides.side({ ...HEADS, previewId: 'q' }, 'main')
  expect([second, later, opened()]).toEqual([first, first, 1])
  sides.destroy()
  await Promise.resolve()
  expect(first.engine.destroyed).toBe(true)
})

it('leaves no engine running if the window closes while a document loads', async () => {
  const { docs: sides } = docs()
  const opening = sides.side(HEADS, 'base')
  sides.destroy()
  await expect(opening).rejects.toThrow('closed')
})

it('groups changes by page, with assets last, and lists each changed property once', () => {
  const chunk = (canvasId: string, canvasName = '', canvasIsInternal = false) =>
    ({ canvasId, canvasName, canvasIsInternal }) as MergeChunk
  const groups = groupChangesByPage([chunk(''), chunk('0:1', 'Home'), chunk('0:2', 'x', true), chunk('0:3')])
  expect(groups.map(({ name, chunks }) => [name, chunks.length])).toEqual([
    ['Home', 1],
    ['Page', 1],
    ['Assets', 2],
  ])
  const fields = ['gridRows', 'gridRowSizes', 'fillPaints'].map((field) => ({
    field,
    change: 'changed' as const,
  }))
  expect(describeLayerChange({ guid: '1:1', name: '', type: '', phase: 'updated', fields })).toEqual([
    'Rows changed',
    'Fill changed',
  ])
})

it('rounds a time to minutes first, and then those to hours and days', () => {
  const cases: [number, string][] = [
    [59.4, 'Just now'],
    [59.6, '1 minute ago'],
    [90, '2 minutes ago'],
    [3570, '1 hour ago'],
    [400 * 86_400, '400 days ago'],
  ]
  for (const [seconds, text] of cases) expect(steppedTimeAgo(0, seconds * 1000)).toBe(text)
})

it('accepts a newer preview as the reviewed one only if the branch and the conflicts are unchanged', () => {
  const preview = (main: string, mainHeadSeq: number, branchHeadSeq = 2) => {
    const conflict = { id: 'field:1:2:name', base: null, main: { value: main }, branch: null }
    return { conflicts: [conflict], mainHeadSeq, branchHeadSeq } as unknown as MergePreview
  }
  const seen = preview('Title', 1)
  const later = [preview('Title', 9), preview('Headline', 9), preview('Title', 1, 3)]
  expect(later.map((now) => hasSameConflicts(seen, now))).toEqual([true, false, false])
})
