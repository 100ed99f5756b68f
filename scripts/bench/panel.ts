// What each step of the design panel's fields over 1,000 selected layers costs the page, against one frame of 16 ms.
import { median } from './_hands.ts'
import { panelSteps, type Steps } from './_ui-panel.ts'

const FRAME = 16
/** Each in an application of its own, so that the first steps of all run code that no hand has used yet. */
const RUNS = 3

const runs: Map<string, Steps>[] = []
for (let run = 0; run < RUNS; run++) runs.push(await panelSteps())

const print = (name: string, value: number, unit: string) =>
  console.log(`${name} ${value.toFixed(2)} ${unit}`)

/** Of each single step the median of its runs: what the machine did beside it drops out, what it costs each time stays. */
const fields = [...runs[0]!].map(([name, ways]) => ({
  name,
  ways: (Object.keys(ways) as (keyof Steps)[]).map((way) =>
    ways[way].map((_, step) => median(runs.map((run) => run.get(name)![way][step]!))),
  ),
}))
for (const { name, ways } of fields) {
  // of the slowest way to change it
  print(`ui.panel.${name}.usual`, Math.max(...ways.map(median)), 'ms')
  print(`ui.panel.${name}`, Math.max(...ways.flat()), 'ms')
}
const steps = fields.flatMap(({ ways }) => ways.flat())
const every = runs.flatMap((run) => [...run.values()].flatMap((ways) => Object.values(ways).flat()))
print('ui.panel.over', (100 * steps.filter((ms) => ms >= FRAME).length) / steps.length, '%')
print('ui.panel', Math.max(...steps), 'ms')
// with all that the machine did beside
print('ui.panel.single.over', (100 * every.filter((ms) => ms >= FRAME).length) / every.length, '%')
print('ui.panel.single', Math.max(...every), 'ms')
