import type { OrgState } from '../../src/shared/cloud/orgs/org-context.ts'
import { createDataKey } from '../engines/data-keys.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { idPrefixOf } from '../engines/regional-store.ts'
import { hashWhileReading, registerObject, storePermanently } from '../files/stored-data.ts'
import { frameEncryptionContext } from '../rooms/stored-changes.ts'
import type { Service } from '../service.ts'
import { readStatePart } from './org-state.ts'

/** Manages in which region an organisation's data is stored, and with which key it is encrypted. */

type StoredFileKind = 'file' | 'library'
/** The tables that refer to stored objects of a file or a library, each with the column that contains the file's key */
const TABLES_WITH_OBJECTS: Record<StoredFileKind, [table: string, file: string][]> = {
  file: [
    ['file_blobs', 'file_key'],
    ['snapshots', 'room'],
    ['versions', 'room'],
    ['branch_bases', 'branch'],
  ],
  library: [
    ['library_versions', 'library_key'],
    ['library_parts', 'library_key'],
  ],
}
/** Number of changes to encrypt in one transaction. New changes to the file have to wait until it ends. */
const CHANGES_AT_ONCE = 20

const encryptionKeyNameOf = async (t: Db, orgId: string): Promise<string | null> =>
  (await firstRow(t.all<{ name: string }>('SELECT name FROM data_keys WHERE org_id = $1', [orgId])))?.name ??
  null

/** Stores the region and key for the organisation's new objects, as a prefix for the objects' IDs. */
export async function updateNewObjectLocation(t: Db, orgId: string): Promise<void> {
  const { region } = await readStatePart(t, orgId, 'identity')
  const name = await encryptionKeyNameOf(t, orgId)
  const place = `${region === 'eu' ? 'eu-' : ''}${name ? `k${name}-` : ''}`
  await t.all('UPDATE orgs SET place = $2 WHERE id = $1', [orgId, place])
}

/**
 * Creates the organisation's key. All new data is encrypted with it from now on. `relocateNextFile` encrypts the
 * existing files, one after another.
 */
export async function createOrgEncryptionKey({ vault }: Service, t: Db, orgId: string): Promise<void> {
  const name = await createDataKey(t, vault, orgId)
  await t.all('UPDATE rooms SET key_name = $2 WHERE key IN (SELECT key FROM files WHERE org_id = $1)', [
    orgId,
    name,
  ])
  await updateNewObjectLocation(t, orgId)
}

/**
 * Returns an organisation's files and libraries with the region of their data, and whether all data of each file is
 * encrypted.
 */
export async function readFileStorageStatus(
  db: Db,
  orgId: string,
): Promise<Pick<OrgState['identity'], 'objects'> & Pick<OrgState['governance'], 'files'>> {
  const { region } = await readStatePart(db, orgId, 'identity')
  const keyName = await encryptionKeyNameOf(db, orgId)
  const elsewhere = region === 'eu' ? 'default' : 'eu'
  const files = await db.all<{ key: string; name: string; library: string | null; plain: number }>(
    `SELECT f.key, f.name, l.key AS library,
       (SELECT COUNT(*) FROM frames r WHERE r.room = f.key AND r.key_name IS NULL) AS plain
     FROM files f LEFT JOIN libraries l ON l.key = f.key
     WHERE f.org_id = $1 AND f.deleted_at IS NULL ORDER BY f.created_at, f.key`,
    [orgId],
  )
  const away = new Set<string>()
  const open = new Set<string>()
  for (const [kind, tables] of Object.entries(TABLES_WITH_OBJECTS))
    for (const [table, column] of tables) {
      const rows = await db.all<{ key: string; place: string }>(
        `SELECT DISTINCT f.key, substr(p.object, 1, length(p.object) - 20) AS place
         FROM ${table} p JOIN files f ON f.key = p.${column} WHERE f.org_id = $1 AND p.object IS NOT NULL`,
        [orgId],
      )
      for (const { key, place } of rows) {
        if (place.startsWith('eu-') !== (region === 'eu')) away.add(`${kind} ${key}`)
        if (!place.endsWith(`k${keyName}-`)) open.add(key)
      }
    }
  const objectOf = (kind: StoredFileKind, { key, name }: { key: string; name: string }) => ({
    key,
    kind,
    name,
    region: away.has(`${kind} ${key}`) ? elsewhere : region,
  })
  return {
    objects: [
      ...files.map((file) => objectOf('file', file)),
      ...files.filter(({ library }) => library).map((file) => objectOf('library', file)),
    ] as OrgState['identity']['objects'],
    files: files.map(({ key, name, plain }) => ({
      key,
      name,
      encrypted: keyName !== null && plain === 0 && !open.has(key),
    })),
  }
}

/** IDs of lost objects that were reported already */
const reportedObjects = new Set<string>()

/**
 * Moves the data of the next waiting file to the region that the organisation has chosen, and encrypts it with the
 * organisation's key. Skips files with lost data, so that the files after them don't have to wait. Returns the skipped
 * files.
 */
export async function relocateNextFile<F extends { key: string }>(
  service: Service,
  orgId: string,
  waitingFiles: readonly F[],
  kindsOf: (file: F) => StoredFileKind[],
): Promise<ReadonlySet<F>> {
  const skipped = new Set<F>()
  for (const file of waitingFiles) {
    const lost = await relocateFileObjects(service, orgId, file.key, kindsOf(file))
    if (lost.length === 0) break
    skipped.add(file)
    for (const object of lost)
      if (!reportedObjects.has(object)) {
        reportedObjects.add(object)
        service.settings.printLine(`The object ${object} of the file ${file.key} is lost: it stays as it is`)
      }
  }
  return skipped
}

/**
 * Copies a file's objects to the chosen region, encrypted with the organisation's key. The clean-up job deletes the old
 * objects later. Returns the IDs of lost objects, which may still be restored from a backup.
 */
async function relocateFileObjects(
  service: Service,
  orgId: string,
  fileKey: string,
  kinds: StoredFileKind[],
): Promise<string[]> {
  const { db, objects } = service
  const lost: string[] = []
  const org = await firstRow(db.all<{ place: string }>('SELECT place FROM orgs WHERE id = $1', [orgId]))
  for (const kind of kinds)
    for (const [table, column] of TABLES_WITH_OBJECTS[kind]) {
      const rows = await db.all<{ object: string; size: number }>(
        `SELECT DISTINCT p.object, o.size FROM ${table} p JOIN objects o ON o.id = p.object WHERE p.${column} = $1`,
        [fileKey],
      )
      for (const { object: old, size } of rows) {
        if (idPrefixOf(old) === org?.place) continue
        if (!(await objects.has(old, size))) {
          lost.push(old)
          continue
        }
        const id = await registerObject(service, size, { org_id: orgId })
        const { bytes, digest } = hashWhileReading(await objects.get(old))
        await objects.put(id, bytes, size)
        await storePermanently(service, { id, size, ...digest() }, (t, object) =>
          t.all(`UPDATE ${table} SET object = $1 WHERE object = $2 AND ${column} = $3`, [
            object,
            old,
            fileKey,
          ]),
        )
      }
    }
  return lost
}

/** Encrypts those changes of a file that were stored before the organisation had a key. */
export async function encryptStoredChanges(
  { db, keys }: Service,
  orgId: string,
  fileKey: string,
): Promise<void> {
  const name = await encryptionKeyNameOf(db, orgId)
  if (!name) return
  await db.all('UPDATE rooms SET key_name = $2 WHERE key = $1', [fileKey, name])
  for (let count = CHANGES_AT_ONCE; count === CHANGES_AT_ONCE; )
    count = await db.tx(async (t) => {
      const frames = await t.all<{ seq: number; bytes: Uint8Array }>(
        `SELECT seq, bytes FROM frames WHERE room = $1 AND key_name IS NULL ORDER BY seq LIMIT ${CHANGES_AT_ONCE}`,
        [fileKey],
      )
      for (const { seq, bytes } of frames)
        await t.all('UPDATE frames SET bytes = $3, key_name = $4 WHERE room = $1 AND seq = $2', [
          fileKey,
          seq,
          await keys.encrypt(name, frameEncryptionContext(fileKey, seq), bytes),
          name,
        ])
      return frames.length
    })
}
