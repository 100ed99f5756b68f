import { copyToOtherFileAndBack, drawMobileScreen, undoOrRedoAll } from '../../e2e/mobile-screen.ts'
import type { EditorBench } from './_large-editor.ts'

/**
 * Designs a new screen next to the existing content of a page, copies it to another file and back, and then undoes and
 * redoes everything.
 */
export async function runDesignSession({ app, editor, other, step }: EditorBench) {
  await editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const children = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!
    const box = engine.pageBox(children)!
    engine.setSelection([])
    engine.centerOn(box.x - 600, box.y + 400, 1)
  })
  await editor.click(1000, 700)
  const hands = { app, hands: editor, step }
  await drawMobileScreen({ ...hands, at: [400, 120] })
  await copyToOtherFileAndBack(other, hands)
  await undoOrRedoAll('undo', hands)
  await undoOrRedoAll('redo', hands)
}
