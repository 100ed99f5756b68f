import { COUNTS, ORDINALS } from '../../src/shared/cloud/limits.ts'
import type { FileRow } from '../access/access.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/** Maximum value of the counter in a layer's ID, which has 20 bits. */
const MAX_COUNTER = 2 ** 20

const noIdsLeftError = () =>
  new Refusal('capacity_reached', 'This file has no ids left for new layers on this computer')

/**
 * Reserves counters for the IDs of new layers, from `start` up to but not including `end`. A file and its branches (its
 * "family") share the counters, so that two layers never get the same ID and can be merged.
 */
export function reserveLayerIds(
  service: Service,
  { family }: FileRow,
  installationId: string | null,
  lastUsedCounter: number,
): Promise<{ ordinal: number; start: number; end: number }> {
  if (!installationId) throw new Refusal('invalid', 'This session belongs to no device yet')
  return service.db.tx(async (t) => {
    const known = await firstRow(
      t.all<{ ordinal: number; next: number }>(
        'SELECT ordinal, next FROM family_numbers WHERE family = $1 AND installation = $2',
        [family, installationId],
      ),
    )
    const ordinal = known?.ordinal ?? (await findFreeDeviceNumber(t, family, installationId))
    const start = Math.max(known?.next ?? 1, lastUsedCounter + 1)
    const end = start + COUNTS.idBlock
    if (end > MAX_COUNTER) throw noIdsLeftError()
    await t.all(
      `INSERT INTO family_numbers (family, ordinal, installation, next) VALUES ($1, $2, $3, $4)
       ON CONFLICT (family, ordinal) DO UPDATE SET next = $4`,
      [family, ordinal, installationId, end],
    )
    return { ordinal, start, end }
  })
}

/**
 * Returns the number with which the IDs of a device's layers begin in a file and its branches. If possible, this is the
 * device's own number, so that its IDs begin alike in all files.
 */
async function findFreeDeviceNumber(t: Db, family: string, installationId: string): Promise<number> {
  const own = await firstRow(
    t.all<{ ordinal: number }>('SELECT ordinal FROM devices WHERE installation = $1', [installationId]),
  )
  const rows = await t.all<{ ordinal: number }>('SELECT ordinal FROM family_numbers WHERE family = $1', [
    family,
  ])
  const taken = new Set(rows.map(({ ordinal }) => ordinal))
  if (own && !taken.has(own.ordinal)) return own.ordinal
  for (let ordinal: number = ORDINALS.first; ordinal <= ORDINALS.lastInFamily; ordinal++)
    if (!taken.has(ordinal)) return ordinal
  throw noIdsLeftError()
}
