// Run by `npm run bench cloud`: prints one line a figure.
import { killRepeatedly } from './kills.ts'
import { drawThroughOutages } from './outages.ts'
import { measureSpeed } from './speed.ts'

const print = (name: string, value: number, unit: string) => console.log(`${name} ${value} ${unit}`)

const { kills, acknowledged, lost, problems } = await killRepeatedly(50)
for (const problem of problems.slice(0, 20)) console.error(problem)
print('cloud.kills', kills, 'kills')
print('cloud.acknowledged', acknowledged, 'changes')
print('cloud.lost', lost, 'changes')

const outages = await drawThroughOutages(300, Date.now() % 1000)
for (const problem of outages.problems.slice(0, 20)) console.error(problem)
print('cloud.computers.saved', outages.saved, 'layers')
print('cloud.computers.problems', outages.problems.length, 'layers')

const { echo, relayed, changes } = await measureSpeed()
print('cloud.echo', Number(echo.toFixed(1)), 'ms')
print('cloud.echo.relayed', Number(relayed.toFixed(1)), 'ms')
print('cloud.changes', Math.round(changes), 'changes/s')
process.exit(lost === 0 && outages.problems.length === 0 ? 0 : 1)
