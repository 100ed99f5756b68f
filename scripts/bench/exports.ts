// Measures exporting 100 screens as PNG at 2x, and 30 screens as one PDF. Goals: 10 s and 5 s, without blocking the
// page for more than 200 ms at a time. `motion.export` measures videos.
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startApplication } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { generateFiles } from '../../e2e/generated-files.ts'
import { buildAll } from '../build.mjs'
import { startMeasuringPauses } from './_pauses.ts'

/**
 * This number also appears in the label of the export button and is the number of files to wait
 * for.
 */
const PICTURES = 100
const PAGES = 30

await buildAll()
const { userData, files } = await generateFiles(1, 6000)
const app = await startApplication({ userData })
try {
  const { page } = await openEditor(app, 'File 1', files[0])
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  // Lets the page finish its work after the first frame, so that it isn't counted as a pause of
  // the export.
  await sleep(5000)
  /** Selects this many screens for export, and hides everything else. */
  const choose = (most: number) =>
    page.evaluate((count) => {
      const { engine, store } = window.__quorixEditor!
      const ids = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!
      const all = engine
        .readNodes(ids, { fields: ['name'] })
        .filter(({ name = '' }) => /^Screen \d+$/.test(name))
      // Fails early, because waiting for the files has no limit and would never end with too few
      // screens.
      if (all.length < count) throw new Error(`The file has only ${all.length} screens`)
      const refs = all.slice(0, count).map(({ guid }) => guid)
      // Nothing is made visible again here. Choosing 30 after 100 works because the first 30 are
      // among the first 100. In the opposite order, screens 31 to 100 would stay hidden.
      engine.setEach([
        {
          refs,
          fields: { exportSettings: [{ imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value: 2 } }] },
        },
        { refs: ids.filter((id) => !refs.includes(id)), fields: { visible: false } },
      ])
      engine.setSelection(refs)
    }, most)
  // `isThere` looks at the disk, not at the page, so the polling doesn't add to the measured
  // pauses. It can make the time up to about 25 ms too long.
  const measure = async (name: string, begin: () => Promise<unknown>, isThere: () => boolean) => {
    const longest = await startMeasuringPauses(page)
    const start = performance.now()
    await begin()
    // wait without a limit, because a busy machine may need minutes
    while (!isThere()) await sleep(25)
    console.log(`exports.${name} ${Math.round(performance.now() - start)} ms`)
    console.log(`exports.${name}.pause ${Math.round(await longest())} ms`)
  }

  await choose(PICTURES)
  const folder = join(userData, 'pictures')
  // The folder must start empty, because the export counts as finished when it contains exactly
  // `PICTURES` entries.
  mkdirSync(folder)
  await app.setChosenFiles([folder])
  // The label contains the number of layers, so the click waits until the panel shows the new
  // selection.
  const go = page.getByRole('button', { name: `Export ${PICTURES} layers` })
  await measure(
    'png',
    () => go.click(),
    () => readdirSync(folder).length === PICTURES,
  )

  await choose(PAGES)
  const pdf = join(userData, 'screens.pdf')
  await app.setChosenFiles([pdf])
  // A file that exists but is still empty doesn't count as finished.
  await measure(
    'pdf',
    () => app.command('file.export-frames-to-pdf'),
    () => existsSync(pdf) && statSync(pdf).size > 0,
  )
} finally {
  await app.end()
  await sleep(500)
  rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 200 })
}
