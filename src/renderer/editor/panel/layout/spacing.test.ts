/*
 * Checks that drags work from the state at their start, even though the group around the layers
 * moves or resizes while its children are written. Each test sends several live changes and one
 * final change, then compares positions with values worked out from the starting layout.
 */
import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer } from '../../../../../engine/fixture.ts'
import { startTextInNode } from '../../../../../engine/text/fixture.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { translation } from '../../../../shared/geometry/matrix.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { createNumberFieldHandlers } from '../handlers.ts'
import { positionInFrame, transformAfterMoveTo } from '../position/layer-position.ts'
import { writeSpacing } from './spacing.ts'

beforeAll(startTextInNode)

const live: ChangeInfo = { final: false, source: 'scrub' }
const done: ChangeInfo = { final: true, source: 'scrub' }

/**
 * The children cover 0 to 20 and 80 to 100 inside the group, which leaves a gap of 60. With the
 * group at x = 100, they start at 100 and 180.
 */
const grouped = () =>
  createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'FRAME',
        resizeToFit: true,
        transform: translation(100, 50),
        size: { x: 100, y: 20 },
      }),
      layer('1:2', '1:1', '!', { transform: translation(0, 0), size: { x: 20, y: 20 } }),
      layer('1:3', '1:1', '"', { transform: translation(80, 0), size: { x: 20, y: 20 } }),
    ),
  )

test('dragging the position of two layers moves them by the same distance, although their group moves too', async () => {
  const ed = await grouped()
  const refs = ['1:2', '1:3']
  const places = () => refs.map((ref) => positionInFrame(ed, ed.engine.readNode(ref)!, 'x'))
  const field = createNumberFieldHandlers(
    ed,
    'X-position',
    refs,
    (node) => positionInFrame(ed, node, 'x'),
    (node, value) => transformAfterMoveTo(ed, node, 'x', value),
  )
  // Each offset counts from the start of the drag. If offsets added up, the layers would move by
  // 55 instead of 10.
  for (let by = 1; by <= 10; by++) field.onScrubBy(by, live)
  field.onScrubBy(10, done)
  expect(places()).toEqual([110, 190])
  field.onStep(1)
  expect(places()).toEqual([111, 191])
})

test('dragging the spacing far and back leaves the group in place', async () => {
  const ed = await grouped()
  // At -70 the second layer starts at 20 - 70 = -50, left of the first one, so the group's own
  // origin has to shift. The last gap equals the original 60, so everything must return exactly.
  for (const gap of [20, -70, -300, 20, 60]) writeSpacing(ed, ['1:1'], 'x', gap, live)
  writeSpacing(ed, ['1:1'], 'x', 60, done)
  expect(ed.engine.readNode('1:1')!.transform).toMatchObject({ m02: 100, m12: 50 })
  expect(ed.engine.readNode('1:3')!.transform).toMatchObject({ m02: 80 })
})
