import { expect, test } from 'vitest'
import { postsInOrder, socialOf } from '../../social/board.ts'
import { closeBoard, put, testBoard } from '../../social/fixture.ts'
import { newPost } from '../../social/posts.ts'
import { editorWriter } from '../../social/records.ts'
import { findFrame } from './frames.ts'

test('the next frame may lie in a section, and is brought to the middle of the view', async () => {
  const ed = await testBoard()
  ed.ui.set({ mode: 'design' })
  const { page } = ed.store
  const frame = (parent: string, x: number) => put(ed, parent, [x, 0, 100, 100], { type: 'FRAME' })
  const back = frame(page, 0)
  const section = put(ed, page, [1000, 0, 900, 200], { type: 'SECTION' })
  const [low, high] = [frame(section, 50), frame(section, 300)]
  const layer = frame(high, 10)
  const empty = put(ed, page, [3000, 0, 100, 100], { type: 'SECTION' })
  const stepsFrom = (selected: string | null, step: 1 | -1, times = 1) => {
    ed.engine.setSelection(selected ? [selected] : [])
    return Array.from({ length: times }, () => {
      findFrame(ed, step)
      return ed.engine.getSelection().refs[0]
    })
  }
  expect(stepsFrom(null, 1, 5)).toEqual([empty, high, low, back, empty])
  expect(stepsFrom(null, -1, 3)).toEqual([back, low, high])
  expect(ed.engine.viewCenter()).toMatchObject({ x: 1350, y: 50 })
  expect(stepsFrom(layer, 1)).toEqual([low])
  expect([...stepsFrom(section, 1), ...stepsFrom(section, -1)]).toEqual([high, empty])
  closeBoard(ed)
})

test('on a board the next frame is the next post, and one that is shown alone gives way to it', async () => {
  const ed = await testBoard()
  put(ed, ed.store.page, [-900, 0, 100, 100], { type: 'FRAME' })
  const post = () => newPost(ed, editorWriter(ed), { formatId: 'instagram.post' })
  const posts = [post(), post(), post()]
  expect(postsInOrder(socialOf(ed).get())).toEqual(posts)
  ed.engine.setSelection([posts[1]!])
  findFrame(ed, 1)
  expect(ed.engine.getSelection().refs).toEqual([posts[2]])
  ed.ui.set({ socialView: 'asset' })
  const view = ed.engine.viewCenter()
  findFrame(ed, 1)
  expect(ed.engine.getSelection().refs).toEqual([posts[0]])
  expect(ed.engine.viewCenter()).toEqual(view)
  closeBoard(ed)
})
