// Measures a table with 5,000 variables while it is scrolled, searched and edited. Goal: at most 16 ms for each frame.
import { startApplication } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { median } from './_large-editor.ts'
import { traceFrames, traceTime } from './_trace-frames.ts'

/**
 * Creates the variables in a new editor, opens their table, and repeats scrolling, searching and
 * renaming while the frames are traced. Each action is recorded as a stretch with its start and
 * end on the clock of the trace. After tracing, these times select the frames that belong to each
 * action. The printed figure is the median, over all repetitions, of the processor time of the
 * costliest frame.
 */
const COUNT = 5000
const TIMES = 12

const app = await startApplication()
try {
  const { page } = await openEditor(app, 'Variables')
  await page.evaluate((count) => {
    const { engine, ui } = window.__quorixEditor!
    const [collection, mode] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    const [other] = engine.runCommand('ADD_VARIABLE_MODE', { collection }).created
    window.__quorixEditor!.batch('Create variables', () => {
      // The names spread evenly over 50 groups of 100 variables: number 137 becomes `group
      // 37/color 137`.
      for (let i = 0; i < count; i++)
        engine.runCommand('CREATE_VARIABLE', {
          collection,
          type: 'COLOR',
          name: `group ${i % 50}/color ${i}`,
        })
    })
    if (mode && other) ui.set({ variablesOpen: true })
  }, COUNT)
  await page.locator('[data-variable-row]').first().waitFor()

  const cdp = await app.window.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  const stretches: [name: string, from: number, to: number][] = []
  const rest = () => new Promise((done) => setTimeout(done, 400))
  const stretch = async (name: string, work: () => Promise<unknown>) => {
    // The first pause keeps late work of the previous step out of this stretch. The second lies
    // inside it, so that frames which follow the action with a delay still count.
    await rest()
    const from = await traceTime(cdp)
    await work()
    await rest()
    stretches.push([name, from, await traceTime(cdp)])
  }
  const search = page.locator('.variables-title input')
  const frames = await traceFrames(app.browser, page, async () => {
    for (let time = 0; time < TIMES; time++) {
      await stretch('scroll', () =>
        page.locator('.variables-rows .ds-scroll-viewport').evaluate(async (view) => {
          for (let i = 0; i < 20; i++) {
            view.scrollTop += 200
            await new Promise(requestAnimationFrame)
          }
        }),
      )
      await search.focus()
      // Types one letter, going round the word: repetition 7 types `l`, because 7 % 5 is 2.
      // Focusing and clearing the field stay outside the stretch.
      await stretch('search', () => app.window.keyboard.type('color'[time % 5]!))
      await search.fill('')
      await page.locator('[data-variable-name]').nth(12).dblclick()
      await app.window.keyboard.type(`renamed ${time}`)
      // Only the key that confirms the name is timed. Opening the field and typing happen before
      // the stretch begins.
      await stretch('rename', () => app.window.keyboard.press('Enter'))
    }
  })
  for (const name of ['scroll', 'search', 'rename']) {
    const longest = stretches
      .filter((each) => each[0] === name)
      .map(([, from, to]) => Math.max(...frames(from, to).map(({ cpuMs }) => cpuMs)))
    console.log(`ui.variables.${name} ${median(longest).toFixed(2)} ms`)
  }
} finally {
  await app.stop()
}
