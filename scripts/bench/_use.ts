import { copyThereAndBack, drawMobileScreen, goThroughHistory } from '../../e2e/mobile-screen.ts'
import type { Bench } from './_hands.ts'

/**
 * Designs a new screen next to the existing content of a page, copies it to another file and back, and then undoes and
 * redoes everything.
 */
export async function designBeside({ app, editor, other, step }: Bench) {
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
  await copyThereAndBack(other, hands)
  await goThroughHistory('undo', hands)
  await goThroughHistory('redo', hands)
}
