import { type LinkRules, linkRuleViolation } from '../../src/shared/cloud/link-rules.ts'
import type { Db, Value } from '../engines/db.ts'
import { deletePreviews } from '../files/previews.ts'

/**
 * Closes links and deletes previews that break an organisation's rules. Call this before files are moved to a place
 * with other rules: until now the links and previews were only blocked, and they would start to work there.
 * `fileConditionSql` is an SQL condition that selects the files.
 */
export async function revokeForbiddenSharing(
  t: Db,
  rules: LinkRules,
  now: number,
  fileConditionSql: string,
  conditionArgs: Value[],
) {
  const linked = await t.all<{ key: string; link_password: string | null; link_expires_at: number | null }>(
    `SELECT key, link_password, link_expires_at FROM files
     WHERE (link_access <> 'none' OR proto_link_access <> 'none') AND (${fileConditionSql})`,
    conditionArgs,
  )
  for (const { key, link_password, link_expires_at: endsAt } of linked)
    if (linkRuleViolation(rules, { hasPassword: link_password !== null, endsAt }, now) !== null)
      await t.all("UPDATE files SET link_access = 'none', proto_link_access = 'none' WHERE key = $1", [key])
  const previews = await t.all<{ id: string; expires_at: number | null }>(
    `SELECT id, expires_at FROM previews WHERE file_key IN (SELECT key FROM files WHERE ${fileConditionSql})`,
    conditionArgs,
  )
  for (const { id, expires_at: endsAt } of previews)
    if (brokenPreviewRule(rules, endsAt, now) !== null) await deletePreviews(t, 'id', id)
}

/**
 * Checks a preview against an organisation's rules for links, and returns the broken rule or null. A preview counts as
 * a link without a password, because it never has one.
 */
export const brokenPreviewRule = (rules: LinkRules, endsAt: number | null, now: number): string | null =>
  linkRuleViolation(rules, { hasPassword: false, endsAt }, now)
