import { cp, mkdtemp, open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { seeded } from '../../src/store/cloud/fixture.ts'
import { startService } from '../start.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'
import { findFreePort } from '../testing/service-process.ts'
import { FirstSignInTest } from './first-sign-in.ts'
import {
  ACTIONS,
  expectedFilesOn,
  findMissingLayers,
  pickAt,
  shownFilesOn,
  TeamworkTest,
} from './teamwork.ts'

// Random tests in which Ada works on two computers and Ben on one. Whatever they do with their files, and whenever
// connections fail or programs end, each of them must find the expected files in the end.

// Skip waiting for the disk and locking the workspace, which would take half of the time. These tests neither cut the
// power nor start a second store.
vi.mock('../../src/store/disk/workspace-lock.ts', () => ({
  lockWorkspace: async () => ({ release: async () => {} }),
}))
vi.mock('node:fs', async (original) => ({
  ...(await original<typeof import('node:fs')>()),
  fdatasync: (_: number, done: (error: null) => void) => setImmediate(done, null),
}))

let cloud: TestCloud
beforeAll(async () => {
  const file = await open(tmpdir())
  const handles = Object.getPrototypeOf(file) as typeof file
  for (const sync of ['sync', 'datasync'] as const) vi.spyOn(handles, sync).mockResolvedValue()
  await file.close()
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/**
 * The random seeds to test. MIRELO_SEEDS sets their number, for example 1000, and MIRELO_FIRST_SEED the first one. The
 * tests run faster with TMPDIR=/dev/shm.
 */
const SEEDS = Array.from(
  { length: Number(process.env.MIRELO_SEEDS ?? 4) },
  (_, i) => i + Number(process.env.MIRELO_FIRST_SEED ?? 0),
)

/** Number of tests that run at the same time, since each spends most of its time waiting. */
const AT_ONCE = 8

/** Runs a number of random actions. */
async function act(day: TeamworkTest, random: () => number, times: number, acts = Object.keys(ACTIONS)) {
  for (let i = 0; i < times; i++) {
    const act = random() < 0.3 ? 'draws' : pickAt(acts, random())!
    const home = pickAt(day.homes, random())!
    day.doing = `${home.name} ${act}`
    await ACTIONS[act]!(day, { home, which: random(), other: random() })
  }
}

async function begin(day: TeamworkTest) {
  await day.setUpTeamAndComputers()
  for (const home of day.homes) await ACTIONS['makes a file']!(day, { home, which: 0, other: 0 })
}

async function allConnect(day: TeamworkTest) {
  day.told.push('all are online')
  for (const home of day.homes) if (home.isOffline) await home.reconnect()
}

async function playDay(seed: number) {
  const random = seeded(seed)
  const day = new TeamworkTest(cloud)
  return judged(seed, day, async () => {
    await begin(day)
    await act(day, random, 24)
    await allConnect(day)
    for (const home of day.homes)
      await expect
        .poll(async () => (await shownFilesOn(home, day)).sort(), {
          message: home.name,
          interval: 500,
          timeout: 40_000,
        })
        .toEqual(expectedFilesOn(home, day).sort())
  })
}

/** Tests that copies of a folder are merged if they were made before signing in. */
async function playBeginning(seed: number) {
  const random = seeded(seed)
  const day = new FirstSignInTest(cloud)
  return judged(seed, day, async () => {
    await day.setUpFirstComputer()
    for (let i = 0; i < 14; i++) await day.performRandomAction(random)
    for (const home of day.homes) await home.logIn()
    await expect.poll(() => day.findLayerProblems(), { interval: 500, timeout: 40_000 }).toEqual([])
  })
}

const THREE_WEEKS = 21 * 86_400_000

/** Tests a service that is restored from a backup that is three weeks old. */
async function playLoss(seed: number) {
  const random = seeded(seed)
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-service-'))
  const [data, backup] = [join(folder, 'data'), join(folder, 'backup')]
  const own = await startTestCloud({ data, port: await findFreePort() })
  const stop = () => {
    day.doing = 'the service ends'
    return own.service.stop()
  }
  const startAgain = async (ahead = 0) => {
    const service = await startService(own.service.settings)
    service.nodes.runsBackgroundJobs = () => false
    service.faults.ahead = ahead
    own.service = service
    for (const { at, isOffline } of day.homes) if (!isOffline) at.links.reconnectOfflineFiles()
  }
  const day = new TeamworkTest(own)
  const play = async () => {
    await begin(day)
    await act(day, random, 6)
    await stop()
    await cp(data, backup, { recursive: true })
    await startAgain()
    day.told.push('the service is backed up')
    await act(day, random, 16)
    await allConnect(day)
    // A computer that was restored from a backup first has to download what only the service has.
    await expect.poll(() => findMissingLayers(day), { interval: 500, timeout: 40_000 }).toEqual([])
    await stop()
    await rm(data, { recursive: true })
    await cp(backup, data, { recursive: true })
    await startAgain(THREE_WEEKS)
    day.told.push('the service comes back from its backup')
    // after three weeks, all sessions have expired
    for (const home of day.homes) await home.logInAgain()
    await act(day, random, 4, ['draws', 'starts again', 'makes a file'])
    await expect.poll(() => findMissingLayers(day), { interval: 500, timeout: 40_000 }).toEqual([])
  }
  return judged(seed, day, play, async () => {
    await stop()
    await rm(folder, { recursive: true })
  })
}

type Played = Pick<TeamworkTest, 'homes' | 'told' | 'doing'>

/** Time limit for a test, in ms. On a busy machine the longest one takes a minute. */
const FOR_EVER = 5 * 60_000

function unlessForEver(day: Played, work: Promise<unknown>): Promise<unknown> {
  let timer: NodeJS.Timeout
  const late = new Promise((_, fail) => {
    timer = setTimeout(() => fail(new Error(`it never ends: ${day.doing}`)), FOR_EVER)
  })
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}

/** Runs a test. Returns a description of what went wrong, or null. */
async function judged(seed: number, day: Played, play: () => Promise<void>, end = async () => {}) {
  const leave = async () => {
    for (const home of day.homes) {
      day.doing = `${home.name} ends`
      await home.end()
    }
    await end()
  }
  const faults: string[] = []
  for (const part of [play, leave])
    await unlessForEver(day, part()).catch((error: Error & { actual?: string[]; expected?: string[] }) => {
      const { stack, actual, expected } = error
      const unlike = [actual, expected]
        .map((each) => JSON.stringify(each, null, 1) ?? '')
        .join(' instead of ')
      faults.push(`${seed}: ${stack}\n${unlike}\n${day.told.join('\n')}`)
    })
  return faults[0] ?? null
}

it.each([
  ['all computers show what people did with their files', playDay],
  ['copies of a folder from before signing in are merged', playBeginning],
  ['a service that is restored from an old backup loses nobody’s work', playLoss],
])('%s', { timeout: 1e8 }, async (_, play) => {
  const wrong: string[] = []
  const seeds = SEEDS.values()
  const playOn = async () => {
    for (const seed of seeds) {
      const fault = await play(seed)
      if (!fault) continue
      wrong.push(fault)
      if (process.env.MIRELO_SEEDS) console.log(fault)
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, playOn))
  expect(wrong).toEqual([])
})
