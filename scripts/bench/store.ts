// Checks that the store loses nothing when it is killed, and compares its speed with SQLite.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { simulatePowerCuts } from './_power-cuts.ts'
import { createSmallDisk } from './_small-disk.ts'
import { killStoreRepeatedly } from './_store-kills.ts'
import { measureStoreMemory } from './_store-memory.ts'
import { bundleStore, StoreHost } from './_store-process.ts'
import { compareAppends, compareOpening } from './_store-speed.ts'

/**
 * Runs four measurements in turn and prints each figure as a line with a name, a value and a unit.
 * Kills come first, then power cuts, the comparison with SQLite and the memory use. The kill,
 * speed and memory measurements share one temporary folder, which is removed at the end even if
 * one of them throws. Checks that need a mounted disk are skipped with a message on stderr, so
 * their figures can be missing or cover fewer rounds.
 */
const folder = mkdtempSync(join(tmpdir(), 'mirelo-bench-'))
const print = (name: string, value: number, unit: string) => console.log(`${name} ${value} ${unit}`)

async function measureLossAfterKills() {
  const entry = await bundleStore('scripts/bench/_store-room.ts')
  const reports = [await killStoreRepeatedly((on) => new StoreHost(entry, join(folder, 'kills'), on), 50)]
  const disk = createSmallDisk(24)
  if (disk) {
    try {
      // Odd rounds fill the disk by a random amount below 60,000 and even rounds free it, so that
      // kills under both conditions alternate.
      reports.push(
        await killStoreRepeatedly(
          (on) => new StoreHost(entry, join(disk.path, 'workspace'), on),
          20,
          (round) => (round % 2 === 1 ? disk.fill(Math.random() * 60_000) : disk.free()),
        ),
      )
    } finally {
      disk.remove()
    }
  } else {
    console.error('A full disk was left out: it takes the right to mount one.')
  }
  // Adds up one field over all reports. Without the small disk there is only one report, and the
  // totals cover just the first 50 rounds.
  const sum = (what: 'kills' | 'acknowledged' | 'lost') =>
    reports.reduce((total, report) => total + report[what], 0)
  print('store.kills', sum('kills'), 'kills')
  print('store.acknowledged', sum('acknowledged'), 'batches')
  print('store.lost', sum('lost'), 'batches')
}

async function measureLossAfterPowerCuts() {
  const report = await simulatePowerCuts(10)
  if (!report) return console.error('Power cuts were left out: they take the right to mount a disk.')
  print('store.cuts', report.cuts, 'cuts')
  print('store.cuts.lost', report.lost, 'changes')
}

async function compareSpeedWithSqlite() {
  const entries = {
    ours: await bundleStore('src/store/main.ts'),
    peer: await bundleStore('scripts/bench/_sqlite-store.ts'),
  }
  // Below 1 means that our value is the smaller one: 30 for ours and 40 for the peer give 0.75.
  const ratio = ({ ours, peer }: { ours: number; peer: number }) => Number((ours / peer).toFixed(3))
  const { burst, single } = await compareAppends(entries, folder)
  print('store.append', ratio(burst), 'ratio')
  print('store.acknowledge', ratio(single), 'ratio')
  const opening = await compareOpening(entries, folder)
  print('store.open', ratio(opening), 'ratio')
  print('store.open.ours', Math.round(opening.ours), 'ms')
}

try {
  await measureLossAfterKills()
  await measureLossAfterPowerCuts()
  await compareSpeedWithSqlite()
  const { store, worker } = await measureStoreMemory(folder)
  print('store.memory', Number(store.toFixed(1)), 'documents')
  print('store.memory.worker', Number(worker.toFixed(1)), 'documents')
} finally {
  rmSync(folder, { recursive: true, force: true })
}
// Ends the process even if something still keeps the event loop alive. An error above skips this
// line, so a failed run doesn't exit with 0.
process.exit(0)
