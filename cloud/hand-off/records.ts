import type { CodeConnectMapping } from '../../src/shared/dev/connect/mapping.ts'
import type { DevResourceRecord } from '../../src/shared/dev/resource.ts'
import type { Db } from '../engines/db.ts'

/**
 * Information that developers add to a file: links on layers, and the code of components. Each record is a row in the
 * database.
 */
interface HandOffRecords {
  link: DevResourceRecord
  code: CodeConnectMapping
}
type HandOffKind = keyof HandOffRecords

const recordId = (record: DevResourceRecord | CodeConnectMapping): string =>
  'id' in record ? record.id : `${record.nodeId} ${record.label}`

/** Returns a file's records of one kind, or only those of one layer. */
export async function handOffRecordsOf<K extends HandOffKind>(
  db: Db,
  fileKey: string,
  kind: K,
  nodeId: string | null = null,
): Promise<HandOffRecords[K][]> {
  const rows = await db.all<{ record: string }>(
    `SELECT record FROM hand_off WHERE file_key = $1 AND kind = $2${nodeId === null ? '' : ' AND node_id = $3'}`,
    nodeId === null ? [fileKey, kind] : [fileKey, kind, nodeId],
  )
  return rows.map(({ record }) => JSON.parse(record))
}

/** Stores a changed list of records. Only the rows that differ between `before` and `after` are written. */
export async function saveRecordChanges<K extends HandOffKind>(
  t: Db,
  fileKey: string,
  kind: K,
  before: readonly HandOffRecords[K][],
  after: readonly HandOffRecords[K][],
): Promise<void> {
  const ids = new Set(after.map(recordId))
  for (const gone of before.filter((record) => !ids.has(recordId(record))))
    await t.all('DELETE FROM hand_off WHERE file_key = $1 AND kind = $2 AND id = $3', [
      fileKey,
      kind,
      recordId(gone),
    ])
  for (const record of after.filter((record) => !before.includes(record)))
    await t.all(
      `INSERT INTO hand_off (file_key, kind, id, node_id, record) VALUES ($1, $2, $3, $4, $5)
       ON CONFLICT (file_key, kind, id) DO UPDATE SET record = excluded.record`,
      [fileKey, kind, recordId(record), record.nodeId, JSON.stringify(record)],
    )
}
