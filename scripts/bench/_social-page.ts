// Runs in the browser. Checks a social media post with ten texts for design problems, without a graphics card.
import { createEngine } from '../../engine/index.ts'
import { checkPost } from '../../src/renderer/editor/social/checks/check-post.ts'
import { createGreyFill } from '../../src/shared/look/new-layer-defaults.ts'
import { createPostData, withPostData } from '../../src/shared/social/index.ts'

const TEXTS = 10
const LOOKS = 20

/**
 * Returns the time of each check in ms. Fails if a check doesn't find as many problems as there
 * are texts, because its time would then not be comparable.
 */
async function measurePostChecks(): Promise<number[]> {
  const canvas = document.createElement('canvas')
  canvas.style.cssText = 'width:1200px;height:800px'
  document.body.append(canvas)
  const engine = await createEngine(canvas, { gfx: 'software' })
  engine.setViewport(1200, 800, 1, 1200, 800)
  const layer = (guid: string, parent: string, position: string, more: object) => ({
    guid,
    phase: 'CREATED',
    name: guid,
    parentIndex: { guid: parent, position },
    ...more,
  })
  const at = (m02: number, m12: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 })
  const post = {
    type: 'FRAME',
    size: { x: 1080, y: 1350 },
    transform: at(0, 0),
    fillPaints: [createGreyFill(0.9)],
    pluginData: withPostData([], createPostData('instagram.post')),
  }
  // The texts are nearly as light as the background, so each one is expected to cause one finding.
  // The last one ends at 80 + 9 * 120 + 60 = 1220, within the post's height of 1350.
  const text = (i: number) => ({
    type: 'TEXT',
    size: { x: 800, y: 60 },
    transform: at(100, 80 + i * 120),
    fillPaints: [createGreyFill(1)],
    fontSize: 48,
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    textData: { characters: `Line ${i} of a post` },
  })
  // Parents come before their children. The texts get the ids 1:10 to 1:19 and single characters
  // with the codes 40 to 49 as positions, which keeps them in ascending order.
  const nodeChanges = [
    { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT', name: 'Document' },
    layer('0:1', '0:0', '!', { type: 'CANVAS' }),
    layer('1:1', '0:1', '!', post),
    ...Array.from({ length: TEXTS }, (_, i) =>
      layer(`1:${i + 10}`, '1:1', String.fromCharCode(40 + i), text(i)),
    ),
  ]
  engine.load({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges } as never)
  // wait until the fonts are loaded
  await new Promise((done) => setTimeout(done, 1000))
  return Array.from({ length: LOOKS }, (_, i) => {
    // change the post, so that no results of the previous check can be reused
    engine.setProps(['1:1'], { fillPaints: [createGreyFill(0.9 - i / 100)] })
    // The clock starts after the change, so the time covers the check but not the call that sets
    // the new background.
    const start = performance.now()
    const found = checkPost({ engine }, '1:1')
    const ms = performance.now() - start
    if (found.length !== TEXTS) throw new Error(`${found.length} of ${TEXTS} texts were found`)
    return ms
  })
}

// Makes the function reachable from outside the module under the name `check`.
Object.assign(window, { check: measurePostChecks })
