import type { Db } from '../engines/db.ts'

/**
 * Deletes a single preview, or all previews of a user or file: those whose `column` has this `value`. A regular cleanup
 * deletes their data later.
 */
export async function deletePreviews(
  t: Db,
  column: 'id' | 'user_id' | 'file_key',
  value: string,
): Promise<void> {
  await t.all(
    `DELETE FROM preview_files WHERE preview_id IN (SELECT id FROM previews WHERE ${column} = $1)`,
    [value],
  )
  await t.all(`DELETE FROM previews WHERE ${column} = $1`, [value])
}
