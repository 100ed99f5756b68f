/*
 * Lets two editors repair the same stray layer before either has received the other's change, then
 * checks both engines and one that opens the file later. A second round checks that a repeated
 * repair leaves a layer alone once it is on a page.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, page } from '../../../../engine/fixture.ts'
import { createTestEditors } from './fixture.ts'
import { moveLostLayersToPage } from './lost-layers.ts'

test('moves layers outside all pages to the first page, once, even if two editors do it', async () => {
  const document = documentOf(
    page('0:3', 'Thumbnail', ' '),
    page('0:5', 'Page 2', '"'),
    layer('1:1', '0:1', 'a'),
    layer('1:2', '0:0', 'b', { type: 'FRAME' }),
    layer('1:3', '1:2', 'a'),
  )
  const { sessions, settled, close } = await createTestEditors(2, document)
  for (const session of sessions) session.does(moveLostLayersToPage)
  for (const engine of await settled()) {
    expect(engine.readNode('0:1', { childIds: true })!.childIds).toEqual(['1:1', '1:2'])
    expect(engine.readNode('1:2', { childIds: true })!.childIds).toEqual(['1:3'])
  }
  // if a user has moved the layer since, it stays there, and undo doesn't hide it again
  sessions[0]!.does((engine) => engine.moveNodes(['1:2'], '0:5', 0))
  // Both editors must know the move before they repair again, otherwise the second one would still
  // see 1:2 where the first repair put it.
  await settled()
  for (const session of sessions) session.does(moveLostLayersToPage)
  sessions[1]!.does((engine) => engine.undo())
  for (const engine of await settled())
    expect(engine.readNode('0:5', { childIds: true })!.childIds).toEqual(['1:2'])
  close()
})
