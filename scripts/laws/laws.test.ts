/*
 * Runs the properties as tests, each with random cases from consecutive seeds, and fails a test
 * with the kinds of fault it found. The environment may name properties, set the first seed or
 * give a time limit; without names, those with a case count above 0 run. Slow dependencies of all
 * chosen properties start loading before the first test, and each test waits only for its own.
 * Within a test, several loops may share one seed counter and one set of known faults.
 */
import { beforeAll, expect, test } from 'vitest'
import { startStage } from '../../engine/paint/random-tests/stage.ts'
import { needs } from '../needs.ts'
import { backups } from './backups.ts'
import { animationExportInBrowser } from './browser-films.ts'
import { editsByPluginsAndAgents } from './callers.ts'
import { incrementalPainting } from './canvas.ts'
import { copiedCssLayout } from './code.ts'
import { colors } from './colors.ts'
import { copies } from './copies.ts'
import { svgRoundTrip } from './drawings.ts'
import { fields } from './fields.ts'
import { lottieExport } from './films.ts'
import { find } from './find.ts'
import { geometry } from './geometry.ts'
import { gifExport } from './gifs.ts'
import { homeLists } from './home.ts'
import { instances } from './instances.ts'
import { prototypeNavigation } from './journeys.ts'
import { kindOf, type PropertyTest, playSeed } from './law.ts'
import { libraryUpdates } from './libraries.ts'
import { layoutPreservation } from './organising.ts'
import { groupOrigins } from './origins.ts'
import { layoutPanelInput } from './panels.ts'
import { animationSeeking } from './playing.ts'
import { playerRendering } from './prototypes.ts'
import { layerReaders } from './readers.ts'
import { commandsOnSelections } from './selections.ts'
import { csvImport } from './tables.ts'
import { textField } from './text-field.ts'
import { typing } from './typing.ts'
import { undo } from './undo.ts'
import { concurrentUndo } from './undo-beside.ts'
import { vectors } from './vectors.ts'
import { wideColors } from './wide-colors.ts'
import { windowSync } from './windows.ts'
import { pdfText } from './words.ts'
import { appTextFields } from './written.ts'

/**
 * Each property with the number of random cases to run, which takes some seconds. Those with 0 run only when they are
 * named.
 */
const LAWS: Record<string, { law: PropertyTest<object>; cases: number; tool?: string }> = {
  instances: { law: instances, cases: 150 },
  copies: { law: copies, cases: 200 },
  organising: { law: layoutPreservation, cases: 340 },
  origins: { law: groupOrigins, cases: 100 },
  undo: { law: undo, cases: 100 },
  undoBeside: { law: concurrentUndo, cases: 100 },
  backups: { law: backups, cases: 30 },
  playing: { law: animationSeeking, cases: 60 },
  films: { law: lottieExport, cases: 30 },
  gifs: { law: gifExport, cases: 8 },
  prototypes: { law: playerRendering, cases: 30 },
  journeys: { law: prototypeNavigation, cases: 60 },
  libraries: { law: libraryUpdates, cases: 60 },
  panels: { law: layoutPanelInput, cases: 300 },
  callers: { law: editsByPluginsAndAgents, cases: 80 },
  fields: { law: fields, cases: 400 },
  readers: { law: layerReaders, cases: 60 },
  find: { law: find, cases: 300 },
  typing: { law: typing, cases: 250 },
  drawings: { law: svgRoundTrip, cases: 100 },
  words: { law: pdfText, cases: 3, tool: 'pdftotext' },
  tables: { law: csvImport, cases: 2000 },
  browserFilms: { law: animationExportInBrowser, cases: 0, tool: 'Chromium' },
  geometry: { law: geometry, cases: 400 },
  vectors: { law: vectors, cases: 25 },
  home: { law: homeLists, cases: 60 },
  canvas: { law: incrementalPainting, cases: 8 },
  windows: { law: windowSync, cases: 30 },
  textField: { law: textField, cases: 0, tool: 'Chromium' },
  code: { law: copiedCssLayout, cases: 0, tool: 'Chromium' },
  colors: { law: colors, cases: 0, tool: 'Chromium' },
  wideColors: { law: wideColors, cases: 0, tool: 'Chromium' },
  written: { law: appTextFields, cases: 0, tool: 'Chromium' },
  // Last, because its slow imports load while the others run.
  selections: { law: commandsOnSelections, cases: 150 },
}

/** The arguments of `npm run laws`; see `run.mjs`. */
const { names, seed, seconds } = JSON.parse(
  process.env.MIRELO_LAWS ?? '{"names":[],"seed":1,"seconds":0}',
) as {
  names: string[]
  seed: number
  /**
   * At 0, each property runs its number of cases. Any other value replaces that number with a time
   * limit per property.
   */
  seconds: number
}
/**
 * Checked while the module loads, so a mistyped name stops the run instead of silently testing
 * nothing.
 */
const unknown = names.filter((name) => !LAWS[name])
if (unknown.length)
  throw new Error(`No law is called ${unknown.join(', ')}. There are: ${Object.keys(LAWS).join(', ')}.`)
/**
 * Keeps the order of `LAWS`, whatever the order of the names, and runs a name given twice only
 * once.
 */
const played = Object.keys(LAWS).filter((name) =>
  names.length ? names.includes(name) : LAWS[name]!.cases > 0,
)

const loading = new Map<string, Promise<unknown>>()

beforeAll(async () => {
  await startStage()
  // The loads are started but not awaited, so later properties load while earlier ones are tested.
  for (const name of played) {
    const load = LAWS[name]!.law.load?.()
    // Without this handler, a load that fails before its test begins would be an unhandled
    // rejection. The map still holds the original promise, so the error appears in the test that
    // awaits it.
    load?.catch(() => {})
    loading.set(name, Promise.resolve(load))
  }
})

// Adds ten minutes to the time limit for loading and for reducing a fault: 30 seconds give 630,000
// ms.
test.each(played)('%s', { timeout: seconds * 1000 + 600_000 }, async (name) => {
  const { law, cases, tool } = LAWS[name]!
  if (tool) needs(tool)
  await loading.get(name)
  // Set after loading, so that a slow load doesn't use up the time for cases.
  const end = Date.now() + seconds * 1000
  // Also passed to `playSeed`, which then doesn't spend time reducing a kind of fault that is
  // already known.
  const found = new Set<string>()
  let next = seed
  const playOn = async () => {
    // With seed 1 and 60 cases, this runs seeds 1 to 60. A time limit is checked only between
    // cases, so the last one may end later.
    while (seconds ? Date.now() < end : next < seed + cases) {
      // Nothing is awaited between the check and this line, so loops running at once can't take
      // the same seed.
      const at = next++
      // Give modules that are loading in the background time to run.
      await new Promise<void>((done) => setImmediate(done))
      const fault = await playSeed(law, at, found)
      // A case that ran at the same time may have found this fault already.
      if (!fault || found.has(kindOf(fault.what))) continue
      const { what, least } = fault
      // Prints the seed so that the case can be generated again, and the reduced case as JSON.
      console.log(`${name} --seed ${at}: ${what}\n  ${JSON.stringify(least)}`)
      found.add(kindOf(what))
    }
  }
  // Starts the same loop `atOnce` times. Shared resources are closed only when all loops have
  // finished.
  await Promise.all(Array.from({ length: law.atOnce ?? 1 }, playOn))
  await law.end?.()
  if (seconds) console.log(`${name}: ${next - seed} cases`)
  // Checked at the end, so one run can report several kinds of fault.
  expect([...found]).toEqual([])
})
