// Measures the fields of the design panel with 1,000 selected layers. Goal: each step takes less than a frame of 16 ms.
import { median } from './_large-editor.ts'
import { measurePanelSteps, type StepTimes } from './_panel-fields.ts'

const FRAME = 16
/**
 * Number of runs. Each run starts the application again. Its first steps therefore run code that the browser hasn't
 * compiled yet, as for users.
 */
const RUNS = 3

const runs: Map<string, StepTimes>[] = []
for (let run = 0; run < RUNS; run++) runs.push(await measurePanelSteps())

const print = (name: string, value: number, unit: string) =>
  console.log(`${name} ${value.toFixed(2)} ${unit}`)

/**
 * The median of all runs, for each step. This hides delays by other programs, which differ between runs, but not the
 * cost of the step itself.
 */
const fields = [...runs[0]!].map(([name, ways]) => ({
  name,
  ways: (Object.keys(ways) as (keyof StepTimes)[]).map((way) =>
    ways[way].map((_, step) => median(runs.map((run) => run.get(name)![way][step]!))),
  ),
}))
for (const { name, ways } of fields) {
  // the result of the slowest kind of input
  print(`ui.panel.${name}.usual`, Math.max(...ways.map(median)), 'ms')
  print(`ui.panel.${name}`, Math.max(...ways.flat()), 'ms')
}
const steps = fields.flatMap(({ ways }) => ways.flat())
const every = runs.flatMap((run) => [...run.values()].flatMap((ways) => Object.values(ways).flat()))
print('ui.panel.over', (100 * steps.filter((ms) => ms >= FRAME).length) / steps.length, '%')
print('ui.panel', Math.max(...steps), 'ms')
// also print the results without the median of all runs. They include delays by other programs
print('ui.panel.single.over', (100 * every.filter((ms) => ms >= FRAME).length) / every.length, '%')
print('ui.panel.single', Math.max(...every), 'ms')
