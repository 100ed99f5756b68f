// A mobile screen drawn by mouse and keys inside a document of 50,000 layers, in the real application: script time
// between each input and the frame that shows it. Aims: 16 ms in the middle, 50 ms at the worst.
import { drawMobileScreen } from '../../e2e/mobile-screen.ts'
import { median, openLarge } from './_hands.ts'

const bench = await openLarge(50_000)
try {
  const { app, editor, step, steps } = bench
  // beside everything that is there
  await editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const children = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!
    const box = engine.pageBox(children)!
    engine.setSelection([])
    engine.centerOn(box.x - 600, box.y + 400, 1)
  })
  await editor.click(1000, 700)
  await drawMobileScreen({ app, hands: editor, step, at: [400, 120] })
  const times = steps.map(({ ms }) => ms)
  if (process.env.MIRELO_BENCH_STEPS) {
    for (const { name, ms } of [...steps].sort((a, b) => b.ms - a.ms).slice(0, 40))
      console.error(name.padEnd(18), ms.toFixed(1))
  }
  console.log(`use.median ${median(times).toFixed(1)} ms`)
  console.log(`use.worst ${Math.max(...times).toFixed(1)} ms`)
} finally {
  await bench.stop()
}
