import type { Body } from '../../../shared/cloud/routes.ts'
import type { OpenIntent } from '../../../shared/shared-link.ts'
import { StoreError } from '../../../shared/store/index.ts'

export type LinkPatch = Body<'PATCH /files/:key/link'>

type Fields = Record<string, unknown>
const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null

const isTextMatching = (value: unknown, form: RegExp): value is string =>
  typeof value === 'string' && form.test(value)

/**
 * Checks what a page wants to show first when it opens a shared file, such as a layer or a comment. Invalid values are
 * dropped.
 */
export function sanitizeOpenIntent(value: unknown): OpenIntent | undefined {
  if (!isObject(value)) return undefined
  const { devMode, nodeId, mode, commentId, versionId, review } = value
  return {
    ...(devMode === 'ready' && { devMode }),
    ...(isTextMatching(nodeId, /^\d+:\d+$/) && { nodeId }),
    ...((mode === 'dev' || mode === 'proto') && { mode }),
    ...(isTextMatching(commentId, /^[\w-]{6,64}$/) && { commentId }),
    ...(isTextMatching(versionId, /^[\w-]{1,64}$/) && { versionId }),
    ...(review === true && { review }),
  }
}

export const checkLinkAccess = (value: unknown): 'viewer' | 'editor' | 'none' =>
  value === 'viewer' || value === 'editor' ? value : 'none'

const cleanProto = (value: unknown) => (value === 'viewer' ? value : 'none')
export const checkPassword = (value: unknown) => (typeof value === 'string' && value ? value : null)

const LINK: { [F in keyof LinkPatch]-?: (value: unknown) => LinkPatch[F] } = {
  linkAccess: checkLinkAccess,
  orgLinkAccess: checkLinkAccess,
  linkPassword: checkPassword,
  linkExpiresAt: (value) => (Number.isFinite(value) ? (value as number) : null),
  viewersCanCopy: (value) => value === true,
  protoLinkAccess: cleanProto,
  protoOrgLinkAccess: cleanProto,
}

/** Checks a page's changes to the settings of a file's link. Settings that aren't in `value` stay unchanged. */
export function sanitizeLinkPatch(value: unknown): LinkPatch {
  if (!isObject(value)) throw new StoreError('invalid', 'updateLink needs the settings to change')
  const fields = Object.entries(LINK).filter(([name]) => value[name] !== undefined)
  return Object.fromEntries(fields.map(([name, clean]) => [name, clean(value[name])]))
}
