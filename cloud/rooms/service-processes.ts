import { type Db, firstRow } from '../engines/db.ts'
import { randomCharacters } from '../secrets.ts'
import { SettingError } from '../settings.ts'

/** Time after which a silent process counts as dead, in ms */
const DEAD_AFTER_MS = 10_000
/** How often each process reports that it is alive, in ms */
const REPORT_INTERVAL_MS = 3000
/** How long a starting process waits for the previous one to end, in ms */
const MAX_START_WAIT_MS = 5000
/** How often to check which processes have died, in ms */
const CHECK_INTERVAL_MS = 500

/**
 * The processes of the service that share a database. Each room (a file's live session) belongs to one of them at a
 * time.
 */
export interface ProcessRegistry {
  /** ID of this process, by which rooms name their owner */
  readonly id: string
  /** Whether no other process uses the database */
  readonly isAlone: boolean
  /** Whether this process runs the background jobs. Only one process at a time does. */
  runsBackgroundJobs(): boolean
  /**
   * Returns the service's time in ms. Tests can't change it through `/dev`, because it decides which processes are
   * alive.
   */
  clock(): number
  /** Returns the address of another living process that owns a room, or null if this process may take the room. */
  otherRoomOwner(key: string): Promise<string | null>
  /** Whether the process at this address is alive, as far as this process knows. */
  isAlive(address: string): boolean
  /**
   * Calls `listener` when this process continues after hanging for so long that others may have taken over its rooms.
   */
  onResumed(listener: () => void): void
  /** Calls `listener` every half second, so that it can check with `isAlive` which processes have died. */
  onCheck(listener: () => void): void
  stop(): Promise<void>
}

/** Creates the `ProcessRegistry` object of a service that consists of a single process. */
export const createSingleProcessRegistry = (): ProcessRegistry => ({
  id: randomCharacters(12),
  isAlone: true,
  runsBackgroundJobs: () => true,
  clock: Date.now,
  otherRoomOwner: async () => null,
  isAlive: () => true,
  onResumed() {},
  onCheck() {},
  stop: async () => {},
})

interface NodeRow {
  id: string
  address: string
  alive_until: number
}

/**
 * Registers this process with the others that share the database. `address` is where they can reach it, or null if it
 * must be the only one.
 */
export async function registerProcess(
  db: Db,
  address: string | null,
  masterKeyName: string,
  printLine: (line: string) => void,
): Promise<ProcessRegistry> {
  const id = randomCharacters(12)
  const woken: (() => void)[] = []
  const looks: (() => void)[] = []
  let distance = (await db.clock()) - Date.now()
  let living = new Map<string, number>()
  let leading = false
  const clock = () => Date.now() + distance

  const others = () =>
    db.all<NodeRow>('SELECT id, address, alive_until FROM nodes WHERE alive_until > $1 AND id <> $2', [
      clock(),
      id,
    ])
  const enter = () =>
    db.all('INSERT INTO nodes (id, address, alive_until, key_name) VALUES ($1, $2, $3, $4)', [
      id,
      address ?? '',
      clock() + DEAD_AFTER_MS,
      masterKeyName,
    ])

  const end = Date.now() + MAX_START_WAIT_MS
  while (!(await db.reserve(address === null))) {
    if (Date.now() > end)
      throw new SettingError(
        'Another service works on this database already. Where several are to, each needs MIRELO_CLOUD_PEER.',
      )
    await new Promise((done) => setTimeout(done, CHECK_INTERVAL_MS))
  }
  // Delete the rows of dead processes. If this process has the database for itself, all others are dead.
  await db.all('DELETE FROM nodes WHERE alive_until <= $1', [
    address === null ? Number.MAX_SAFE_INTEGER : clock(),
  ])
  // Don't start if another process has a different master key. The processes would reject each other's signatures, so
  // logins would fail at random.
  const strange = await db.all("SELECT id FROM nodes WHERE alive_until > $1 AND key_name NOT IN ('', $2)", [
    clock(),
    masterKeyName,
  ])
  if (strange.length > 0)
    throw new SettingError(
      'The other processes on this database have another MIRELO_CLOUD_KEY. All of them need the same.',
    )
  await enter()

  async function renew() {
    distance = (await db.clock()) - Date.now()
    const now = clock()
    const renewed = await firstRow(
      db.all('UPDATE nodes SET alive_until = $1 WHERE id = $2 AND alive_until > $3 RETURNING id', [
        now + DEAD_AFTER_MS,
        id,
        now,
      ]),
    )
    if (!renewed) {
      await db.all('DELETE FROM nodes WHERE id = $1', [id])
      await enter()
      for (const hear of woken) hear()
    }
    const all = await others()
    // If a process claims to live longer than possible, the database's clock was set back. Delete its row. If it is
    // alive, it registers again.
    const longest = now + 2 * DEAD_AFTER_MS
    const rows = all.filter((node) => node.alive_until <= longest)
    if (rows.length < all.length) await db.all('DELETE FROM nodes WHERE alive_until > $1', [longest])
    living = new Map(rows.map((node) => [node.address, node.alive_until]))
    leading = rows.every((node) => id < node.id)
  }

  let renewing = false
  const renewal = setInterval(async () => {
    if (renewing) return
    renewing = true
    await renew().catch((error) => printLine(`The database doesn’t answer: ${(error as Error).message}`))
    renewing = false
  }, REPORT_INTERVAL_MS)
  const looking = setInterval(() => {
    for (const hear of looks) hear()
  }, CHECK_INTERVAL_MS)
  await renew()

  return {
    id,
    isAlone: false,
    runsBackgroundJobs: () => leading,
    clock,
    async otherRoomOwner(key) {
      const owner = await firstRow(
        db.all<NodeRow>(
          `SELECT n.id, n.address, n.alive_until FROM rooms r JOIN nodes n ON n.id = r.owner
           WHERE r.key = $1 AND n.id <> $2 AND n.alive_until > $3`,
          [key, id, clock()],
        ),
      )
      if (!owner) return null
      living.set(owner.address, Math.max(owner.alive_until, living.get(owner.address) ?? 0))
      return owner.address
    },
    isAlive: (other) => (living.get(other) ?? 0) > clock(),
    onResumed: (hear) => woken.push(hear),
    onCheck: (hear) => looks.push(hear),
    async stop() {
      clearInterval(renewal)
      clearInterval(looking)
      await db.all('DELETE FROM nodes WHERE id = $1', [id]).catch(() => {})
    },
  }
}
