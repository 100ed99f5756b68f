/*
 * Guards the frame-to-group and frame-to-section conversions against changing which overlapping
 * child is drawn in front, with the real menu entry id run against a test editor.
 */
import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../../engine/fixture.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { applyFrameMenuEntry } from './frame-kind.ts'

test.each(['Group', 'Section'])(
  'overlapping avatars keep their stacking order when their auto layout frame becomes a %s',
  async (kind) => {
    const fillPaints = [{ type: 'SOLID' as const, color: { r: 0, g: 0, b: 0, a: 1 } }]
    const avatar = { fillPaints, size: { x: 40, y: 40 } }
    const row = {
      type: 'FRAME',
      stackMode: 'HORIZONTAL',
      stackSpacing: -20,
      stackReverseZIndex: true,
    } as const
    const ed = await createTestEditor(
      documentOf(
        layer('1:1', '0:1', '!', row),
        layer('1:2', '1:1', '!', avatar),
        layer('1:3', '1:1', '"', avatar),
      ),
    )
    // With 40 px avatars and a spacing of -20, the first covers x 0 to 40 and the second 20 to 60,
    // so x 30 lies in both.
    const inFront = () => ed.engine.hitTest(30, 20)[0]
    expect(inFront()).toBe('1:2')
    applyFrameMenuEntry(ed, [ed.engine.readNode('1:1')!], `kind:${kind}`)
    expect(ed.engine.readNode('1:1')!.stackMode ?? 'NONE').toBe('NONE')
    expect(inFront()).toBe('1:2')
  },
)
