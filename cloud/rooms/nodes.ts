import { type Db, one } from '../engines/db.ts'
import { random } from '../secrets.ts'
import { SettingError } from '../settings.ts'

/** ms that a process counts as living after its last word, and between two of them. */
const LIFE = 10_000
const RENEW = 3000
/** ms that one who starts waits for another's end. */
const PATIENCE = 5000
/** ms between two looks at who is dead by now. */
const LOOK = 500

/** The processes that serve one database together. Each room belongs to one of them at a time. */
export interface Nodes {
  /** This process, as rooms name their owner. */
  readonly id: string
  /** Nobody else works on the database. */
  readonly isAlone: boolean
  /** Does what only one process is to do, as long as it lives. */
  leads(): boolean
  /** The service's time now, in ms. Not moved by `/dev`: leases hold whatever a test does with the time. */
  clock(): number
  /** Where another living process is that has this room; null where this one may take it. */
  ownerOf(key: string): Promise<string | null>
  /** Whether the process at this address still lives, by what is known here. */
  lives(address: string): boolean
  /** Told when this process was silent for so long that others may have taken its rooms. */
  onWoken(hear: () => void): void
  /** Told a few times a second. */
  onLook(hear: () => void): void
  stop(): Promise<void>
}

/** For a database that one process holds. */
export const oneNode = (): Nodes => ({
  id: random(12),
  isAlone: true,
  leads: () => true,
  clock: Date.now,
  ownerOf: async () => null,
  lives: () => true,
  onWoken() {},
  onLook() {},
  stop: async () => {},
})

interface NodeRow {
  id: string
  address: string
  alive_until: number
}

/** Enters this process among the others; `address` is where they reach it, null where it is to be the only one. */
export async function joinNodes(
  db: Db,
  address: string | null,
  keyName: string,
  say: (line: string) => void,
): Promise<Nodes> {
  const id = random(12)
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
      clock() + LIFE,
      keyName,
    ])

  const end = Date.now() + PATIENCE
  while (!(await db.hold(address === null))) {
    if (Date.now() > end)
      throw new SettingError(
        'Another service works on this database already. Where several are to, each needs MIRELO_CLOUD_PEER.',
      )
    await new Promise((done) => setTimeout(done, LOOK))
  }
  // whoever has it alone knows that all others are dead
  await db.all('DELETE FROM nodes WHERE alive_until <= $1', [
    address === null ? Number.MAX_SAFE_INTEGER : clock(),
  ])
  // half of all log-ins would fail, and nobody would see why
  const strange = await db.all("SELECT id FROM nodes WHERE alive_until > $1 AND key_name NOT IN ('', $2)", [
    clock(),
    keyName,
  ])
  if (strange.length > 0)
    throw new SettingError(
      'The other processes on this database have another MIRELO_CLOUD_KEY. All of them need the same.',
    )
  await enter()

  async function renew() {
    distance = (await db.clock()) - Date.now()
    const now = clock()
    const renewed = await one(
      db.all('UPDATE nodes SET alive_until = $1 WHERE id = $2 AND alive_until > $3 RETURNING id', [
        now + LIFE,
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
    // whoever is to live for longer than anybody may: the database's clock was set back. The living enter again
    const longest = now + 2 * LIFE
    const rows = all.filter((node) => node.alive_until <= longest)
    if (rows.length < all.length) await db.all('DELETE FROM nodes WHERE alive_until > $1', [longest])
    living = new Map(rows.map((node) => [node.address, node.alive_until]))
    leading = rows.every((node) => id < node.id)
  }

  let renewing = false
  const renewal = setInterval(async () => {
    if (renewing) return
    renewing = true
    await renew().catch((error) => say(`The database doesn’t answer: ${(error as Error).message}`))
    renewing = false
  }, RENEW)
  const looking = setInterval(() => {
    for (const hear of looks) hear()
  }, LOOK)
  await renew()

  return {
    id,
    isAlone: false,
    leads: () => leading,
    clock,
    async ownerOf(key) {
      const owner = await one(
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
    lives: (other) => (living.get(other) ?? 0) > clock(),
    onWoken: (hear) => woken.push(hear),
    onLook: (hear) => looks.push(hear),
    async stop() {
      clearInterval(renewal)
      clearInterval(looking)
      await db.all('DELETE FROM nodes WHERE id = $1', [id]).catch(() => {})
    },
  }
}
