// Benchmarks of the cloud service, run by `npm run bench cloud`. Prints one measured value per line.
import { editWhileServiceIsKilled } from './killed-service.ts'
import { editDuringOutages } from './outages.ts'
import { areServersInstalled, startDatabaseAndObjectStore } from './servers.ts'
import { editWhileProcessesFail } from './several-processes.ts'
import { measureLatencyAndThroughput, measureOneAndThreeProcesses } from './speed.ts'

/**
 * Writes one line such as “cloud.echo 12.3 ms”: name, value and unit, separated by spaces.
 */
const print = (name: string, value: number, unit: string) => console.log(`${name} ${value} ${unit}`)

const { kills, acknowledged, lost, problems } = await editWhileServiceIsKilled(50)
// Problems go to the error stream, so that standard output contains only measured values. At most
// 20 are shown; the printed counts cover all of them.
for (const problem of problems.slice(0, 20)) console.error(problem)
print('cloud.kills', kills, 'kills')
print('cloud.acknowledged', acknowledged, 'changes')
print('cloud.lost', lost, 'changes')

/**
 * The second argument lies between 0 and 999 and changes with the time, so runs differ from each
 * other.
 */
const outages = await editDuringOutages(300, Date.now() % 1000)
for (const problem of outages.problems.slice(0, 20)) console.error(problem)
print('cloud.computers.saved', outages.saved, 'layers')
print('cloud.computers.problems', outages.problems.length, 'layers')

const { echo, relayed, changes } = await measureLatencyAndThroughput()
print('cloud.echo', Number(echo.toFixed(1)), 'ms')
print('cloud.echo.relayed', Number(relayed.toFixed(1)), 'ms')
print('cloud.changes', Math.round(changes), 'changes/s')
// Without the installed servers, the values named cloud.shared are left out, and the benchmark
// still succeeds.
if (areServersInstalled()) {
  const servers = await startDatabaseAndObjectStore({ isSafe: true })
  // Processes started from here on inherit these variables, so they have to be set before the
  // measurements below.
  process.env.MIRELO_TEST_DATABASE = servers.database
  process.env.MIRELO_TEST_OBJECTS = servers.objects
  const shared = await measureOneAndThreeProcesses()
  print('cloud.shared.one', Math.round(shared.one), 'changes/s')
  print('cloud.shared.three', Math.round(shared.three), 'changes/s')
  // The throughput of three processes relative to one: 1500 against 1000 changes per second gives
  // 1.5.
  print('cloud.shared.ratio', Number((shared.three / shared.one).toFixed(2)), 'times')
  print('cloud.shared.database', Math.round(shared.database), 'changes/s')
  const { back, restarted, problems } = await editWhileProcessesFail(2, 30_000)
  for (const problem of problems.slice(0, 20)) console.error(problem)
  print('cloud.shared.frozen', Math.round(back), 'ms')
  print('cloud.shared.restarted', Math.round(restarted), 'ms')
  print('cloud.shared.lost', problems.length, 'changes')
  await servers.stop()
}
// Exits explicitly, so that handles left open can’t keep the program running. Lost changes or
// problems in the first two runs give code 1; speeds don’t affect it.
process.exit(lost === 0 && outages.problems.length === 0 ? 0 : 1)
