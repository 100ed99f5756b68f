import type { Db } from '../engines/db.ts'

/** Previews of a kind, with what they hold; their bytes are swept away later. */
export async function dropPreviews(t: Db, by: 'id' | 'user_id' | 'file_key', value: string): Promise<void> {
  await t.all(`DELETE FROM preview_files WHERE preview_id IN (SELECT id FROM previews WHERE ${by} = $1)`, [
    value,
  ])
  await t.all(`DELETE FROM previews WHERE ${by} = $1`, [value])
}
