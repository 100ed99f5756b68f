// Measures the Assets panel with a library of 2,000 components. Goals: 100 ms of script time for opening it, 16 ms for
// each frame while it scrolls, and 50 ms for each key in its search field.
import { startApplication } from '../../e2e/application.ts'
import { openEditor, publishAndEnableLibrary, switchToTab } from '../../e2e/editor.ts'
import { median, waitUntilRendered } from './_large-editor.ts'
import { traceFrames, traceTime } from './_trace-frames.ts'

/**
 * One file creates the components and publishes them as a library, and a second file uses it for
 * repeated rounds of opening, scrolling and searching. During the rounds, `stretch` only notes the
 * name, start and end of each action. Costs are computed afterwards, because `traceFrames` returns
 * its reader only once the trace has stopped. Noted times and trace events share one clock, which
 * is how an action finds its frames.
 */
const COMPONENTS = 2000
const TIMES = 7
const WORD = 'component 12'

const app = await startApplication()
try {
  const library = await openEditor(app, 'Library')
  await library.page.evaluate((count) => {
    const { engine } = window.__quorixEditor!
    // Component 85 is in group 5, at x = 5 × 140 = 700 and y = 2 × 60 = 120. Its position ends in
    // the characters 41 and 45, for 85 = 1 × 80 + 5, so positions sort in the order of creation.
    const nodeChanges = Array.from({ length: count }, (_, at) => ({
      guid: `9:${at + 1}`,
      phase: 'CREATED',
      type: 'SYMBOL',
      name: `Group ${at % 40}/Component ${at}`,
      parentIndex: {
        guid: '0:1',
        position: `a${String.fromCharCode(40 + Math.floor(at / 80), 40 + (at % 80))}`,
      },
      size: { x: 120, y: 40 },
      transform: { m00: 1, m01: 0, m02: (at % 40) * 140, m10: 0, m11: 1, m12: Math.floor(at / 40) * 60 },
      fillPaints: [
        { type: 'SOLID', color: { r: (at % 10) / 10, g: 0.4, b: 0.8, a: 1 }, opacity: 1, visible: true },
      ],
    }))
    if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not made')
  }, COMPONENTS)
  const user = await openEditor(app, 'User')
  await publishAndEnableLibrary(library, user)
  await switchToTab(app, 'User', user)
  const { page } = user
  const { keyboard } = app.window
  await keyboard.press('Alt+2')
  // The rounds start only when the library is listed, so its first appearance isn't measured.
  await page.locator('.library-card', { hasText: 'Library' }).waitFor()
  const cdp = await app.window.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  const stretches: [name: string, from: number, to: number][] = []
  const stretch = async (name: string, work: () => Promise<unknown>) => {
    // This first wait keeps rendering left over from the previous action out of the stretch. The
    // one after `work` includes the rendering that the action itself causes.
    await waitUntilRendered(page)
    const from = await traceTime(cdp)
    await work()
    await waitUntilRendered(page)
    stretches.push([name, from, await traceTime(cdp)])
  }
  const search = page.getByRole('searchbox', { name: 'Search assets' })
  const frames = await traceFrames(app.browser, page, async () => {
    for (let time = 0; time < TIMES; time++) {
      // click the canvas first, because the search field handles all keys while it has the focus
      await user.click(900, 300)
      // Pressed outside a stretch, so that only the Alt+2 after it counts as `open`.
      await keyboard.press('Alt+1')
      await stretch('open', () => keyboard.press('Alt+2'))
      await stretch('library', () => page.locator('.library-card', { hasText: 'Library' }).click())
      await stretch('scroll', () =>
        page.locator('.assets-body').evaluate(async (view) => {
          // Waiting for a frame after each step spreads the 30 steps over separate frames. In one
          // go they would be a single jump.
          for (let i = 0; i < 30; i++) {
            view.scrollTop += 300
            await new Promise(requestAnimationFrame)
          }
        }),
      )
      await search.focus()
      // Each letter is a stretch of its own, which gives 12 costs per round and 84 in all.
      // Emptying the field afterwards isn't measured.
      for (const letter of WORD) await stretch('search', () => keyboard.type(letter))
      await search.fill('')
    }
  })
  const LIMITS = { open: 100, library: 100, scroll: 16, search: 50 }
  for (const [name, limit] of Object.entries(LIMITS)) {
    const costs = stretches
      .filter((each) => each[0] === name)
      .map(([, from, to]) => {
        const times = frames(from, to).map(({ cpuMs }) => cpuMs)
        // Scrolling is judged by its slowest frame, the other actions by their whole work. Frames
        // of 4, 9 and 3 ms cost 9 ms for `scroll` and 16 ms for the others.
        return name === 'scroll' ? Math.max(...times) : times.reduce((sum, ms) => sum + ms, 0)
      })
    // The limit is only printed. A higher median doesn't make the run fail.
    console.log(
      `ui.assets.${name} ${median(costs).toFixed(2)} ms (under ${limit}), worst ${Math.max(...costs).toFixed(2)}`,
    )
  }
} finally {
  await app.stop()
}
