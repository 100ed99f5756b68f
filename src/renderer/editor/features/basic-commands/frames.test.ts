/*
 * Checks that stepping through frames on a social board follows the order of its posts, and that
 * the view isn't moved while a single post is shown.
 */
import { expect, test } from 'vitest'
import { postsInOrder, socialOf } from '../../social/board.ts'
import { addTestLayer, closeBoard, createTestBoard } from '../../social/fixture.ts'
import { newStepRunner } from '../../social/post-data.ts'
import { addPostToPage } from '../../social/posts.ts'
import { selectAdjacentFrame } from './frames.ts'

test('on a board, the next frame is the next post; if a single post is shown, the next one replaces it', async () => {
  const ed = await createTestBoard()
  // This frame isn't a post, so stepping has to pass over it.
  addTestLayer(ed, ed.store.page, [-900, 0, 100, 100], { type: 'FRAME' })
  const post = () => addPostToPage(ed, newStepRunner(ed), { formatId: 'instagram.post' })
  const posts = [post(), post(), post()]
  expect(postsInOrder(socialOf(ed).get())).toEqual(posts)
  ed.engine.setSelection([posts[1]!])
  selectAdjacentFrame(ed, 1)
  expect(ed.engine.getSelection().refs).toEqual([posts[2]])
  ed.ui.set({ socialView: 'asset' })
  const view = ed.engine.viewCenter()
  // Wraps around: from index 2 of 3 posts, (2 + 1 + 3) % 3 gives 0.
  selectAdjacentFrame(ed, 1)
  expect(ed.engine.getSelection().refs).toEqual([posts[0]])
  expect(ed.engine.viewCenter()).toEqual(view)
  closeBoard(ed)
})
