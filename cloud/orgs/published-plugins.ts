import { randomInt } from 'node:crypto'
import type { ExtensionKind, PrivatePlugin } from '../../src/shared/cloud/orgs/library-plugin-records.ts'
import type { Body } from '../../src/shared/cloud/routes.ts'
import {
  listPluginPartNamesOrError,
  PUBLISHED_PLUGIN_ID_PATTERN,
} from '../../src/shared/plugins/published-plugin.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import type { Org } from './orgs.ts'

/** The description of a plugin's version, stored as JSON in `plugin_versions` */
type PluginVersionRecord = Pick<PrivatePlugin, 'name' | 'description'> & {
  kind: ExtensionKind
  manifest: Record<string, unknown>
}

interface Row {
  id: string
  org_id: string
  user_id: string
  user_name: string | null
  version: number
  record: string
  created_at: number
  updated_at: number
}
interface PluginPart {
  plugin_id: string
  name: string
  sha1: string
  size: number
}
/** A published plugin with a list of the parts of its current version */
export type PublishedPlugin = PrivatePlugin & {
  parts: { name: string; sha1: string; size: number }[]
}

/**
 * Returns the published plugins of an organisation, or only the one with `pluginId`. Each says whether the user
 * `userId` may manage it.
 */
export async function findPublishedPlugins(
  db: Db,
  { id: orgId, role }: Pick<Org, 'id' | 'role'>,
  userId: string,
  pluginId: string | null = null,
): Promise<PublishedPlugin[]> {
  const rows = await db.all<Row>(
    `SELECT p.*, v.record, u.name AS user_name FROM plugins p
     JOIN plugin_versions v ON v.plugin_id = p.id AND v.version = p.version
     LEFT JOIN users u ON u.id = p.user_id
     WHERE p.org_id = $1 AND (p.id = $2 OR $2 = '') ORDER BY p.created_at, p.id`,
    [orgId, pluginId ?? ''],
  )
  const parts = await db.all<PluginPart>(
    `SELECT q.plugin_id, q.name, q.sha1, q.size FROM plugin_parts q
     JOIN plugins p ON p.id = q.plugin_id AND p.version = q.version
     WHERE p.org_id = $1 AND (p.id = $2 OR $2 = '') ORDER BY q.name`,
    [orgId, pluginId ?? ''],
  )
  return rows.map((row) => {
    const record: Pick<PrivatePlugin, keyof PluginVersionRecord> = JSON.parse(row.record)
    return {
      id: row.id,
      orgId,
      ...record,
      version: row.version,
      parts: parts.flatMap(({ plugin_id, name, sha1, size }) =>
        plugin_id === row.id ? { name, sha1, size } : [],
      ),
      publishedBy: { id: row.user_id, name: row.user_name || null },
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      canManage: role === 'admin' || row.user_id === userId,
    }
  })
}

/**
 * Returns the organisation and the current version of a plugin. Version 0 means that none was published yet, or that
 * the plugin was deleted.
 */
export const findPluginOrgAndVersion = (db: Db, id: string) =>
  firstRow(
    db.all<{ org_id: string; version: number }>('SELECT org_id, version FROM plugins WHERE id = $1', [id]),
  )

/**
 * Starts a new version of a plugin. Returns which of its parts must be uploaded, because no earlier version contains
 * them.
 */
export async function createPendingPluginVersion(
  t: Db,
  org: Org,
  userId: string,
  now: number,
  { pluginId, manifest, parts, name, description = '' }: Body<'POST /orgs/:org/plugins'>,
) {
  const wanted = listPluginPartNamesOrError(manifest)
  const given = parts.map((part) => part.name)
  if (typeof wanted === 'string' || [...wanted].sort().join() !== [...given].sort().join())
    throw new Refusal(
      'invalid',
      typeof wanted === 'string' ? wanted : `The manifest asks for the parts ${wanted.join(', ')}`,
      { field: 'parts' },
    )
  const id = pluginId ?? (await chooseFreePluginId(t, manifest.id))
  if (pluginId === undefined)
    await t.all(
      'INSERT INTO plugins (id, org_id, user_id, created_at, updated_at) VALUES ($1, $2, $3, $4, $4)',
      [id, org.id, userId, now],
    )
  else {
    const [known] = await findPublishedPlugins(t, org, userId, pluginId)
    if (!known) throw notFound()
    if (!known.canManage) throw forbidden()
  }

  const [{ last }] = await t.all<{ last: number }>(
    'SELECT CAST(COALESCE(MAX(version), 0) AS BIGINT) AS last FROM plugin_versions WHERE plugin_id = $1',
    [id],
  )
  const version = last + 1
  const fallback = typeof manifest.name === 'string' ? manifest.name.trim().slice(0, 100) : ''
  const record: PluginVersionRecord = {
    kind: manifest.containsWidget === true ? 'widget' : 'plugin',
    name: name?.trim() || fallback || id,
    description,
    manifest,
  }
  await t.all(
    'INSERT INTO plugin_versions (plugin_id, version, user_id, record, created_at) VALUES ($1, $2, $3, $4, $5)',
    [id, version, userId, JSON.stringify(record), now],
  )
  const missing: string[] = []
  for (const { name, sha1, size } of parts) {
    const same = await firstRow(
      t.all<{ object: string }>(
        `SELECT p.object FROM plugin_parts p JOIN objects o ON o.id = p.object
         WHERE o.lost_at IS NULL AND p.plugin_id = $1 AND p.sha1 = $2 AND p.size = $3`,
        [id, sha1, size],
      ),
    )
    if (!same) missing.push(name)
    await t.all(
      `INSERT INTO plugin_parts (plugin_id, version, name, sha1, size, object) VALUES ($1, $2, $3, $4, $5, $6)`,
      [id, version, name, sha1, size, same?.object ?? null],
    )
  }
  return { plugin: { id }, version, missing }
}

/**
 * Makes a version the current one after all its parts were uploaded. The previous version is kept for clients that are
 * still loading it, and older ones are deleted.
 */
export async function publishPluginVersion(
  t: Db,
  pluginId: string,
  version: number,
  userId: string,
  now: number,
) {
  const started = await firstRow(
    t.all<{ user_id: string }>('SELECT user_id FROM plugin_versions WHERE plugin_id = $1 AND version = $2', [
      pluginId,
      version,
    ]),
  )
  if (started?.user_id !== userId) throw notFound()
  const [{ n }] = await t.all<{ n: number }>(
    'SELECT COUNT(*) AS n FROM plugin_parts WHERE plugin_id = $1 AND version = $2 AND object IS NULL',
    [pluginId, version],
  )
  if (n > 0) throw new Refusal('invalid', 'Parts of this version are missing', { field: 'parts' })
  const [before] = await t.all<{ version: number }>('SELECT version FROM plugins WHERE id = $1', [pluginId])
  if (before.version > version)
    throw new Refusal('head_moved', 'Somebody published a newer version meanwhile')
  await t.all('UPDATE plugins SET version = $2, user_id = $3, updated_at = $4 WHERE id = $1', [
    pluginId,
    version,
    userId,
    now,
  ])
  for (const table of ['plugin_parts', 'plugin_versions'])
    await t.all(`DELETE FROM ${table} WHERE plugin_id = $1 AND version < $2`, [
      pluginId,
      Math.min(before.version, version),
    ])
}

/**
 * Deletes all versions of plugins. The plugins' own rows stay, so that no other plugin can get their IDs. The clean-up
 * job deletes the stored data later.
 */
export async function deletePluginVersions(t: Db, column: 'id' | 'org_id', value: string): Promise<void> {
  for (const table of ['plugin_parts', 'plugin_versions'])
    await t.all(`DELETE FROM ${table} WHERE plugin_id IN (SELECT id FROM plugins WHERE ${column} = $1)`, [
      value,
    ])
  await t.all(`UPDATE plugins SET version = 0 WHERE ${column} = $1`, [value])
}

/** Deletes versions that were started before the time `before` and never published. */
export async function deleteUnfinishedPluginVersions(db: Db, before: number): Promise<void> {
  const old = await db.all<{ plugin_id: string; version: number; current: number }>(
    `SELECT v.plugin_id, v.version, p.version AS current FROM plugin_versions v JOIN plugins p ON p.id = v.plugin_id
     WHERE v.version > p.version AND v.created_at <= $1`,
    [before],
  )
  for (const { plugin_id: id, version, current } of old)
    await db.tx(async (t) => {
      if (current === 0) await t.all('DELETE FROM plugins WHERE id = $1', [id])
      for (const table of ['plugin_parts', 'plugin_versions'])
        await t.all(`DELETE FROM ${table} WHERE plugin_id = $1 AND version = $2`, [id, version])
    })
}

/**
 * Returns the ID for a new plugin, by which admins approve it. This is the ID in its manifest, or a random one if
 * another plugin already has that ID.
 */
async function chooseFreePluginId(t: Db, preferredId: unknown): Promise<string> {
  const isFree =
    typeof preferredId === 'string' &&
    PUBLISHED_PLUGIN_ID_PATTERN.test(preferredId) &&
    (await findPluginOrgAndVersion(t, preferredId)) === undefined
  if (isFree) return preferredId
  return `${randomInt(1, 10)}${Array.from({ length: 18 }, () => randomInt(0, 10)).join('')}`
}
