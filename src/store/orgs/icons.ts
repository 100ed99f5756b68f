import { t } from '../../shared/i18n/index.ts'
import { detectImageType } from '../../shared/media/detect-file-type.ts'
import {
  bytesToDataUrl,
  ICON_MAX_BYTES,
  ICON_URL,
  isStoreError,
  THUMBNAIL_URL,
} from '../../shared/store/index.ts'
import { invalidInputError } from '../workspace/rules.ts'
import type { AccountOrgCaches } from './account.ts'
import type { OrgCloud } from './host.ts'

/** Maximum number of cached icons. The oldest is dropped first. */
const MAX_CACHED_ICONS = 200

/** Checks an image that the user wants to upload as an icon. */
export function checkIcon(value: unknown): Uint8Array {
  if (!(value instanceof Uint8Array) || value.length === 0)
    throw invalidInputError("an icon is an image's bytes")
  if (value.length > ICON_MAX_BYTES) throw invalidInputError(t('The image is larger than 1 MB'))
  if (!detectImageType(value))
    throw invalidInputError(t('Only PNG, JPEG, WebP and GIF images can be used as an icon'))
  return value
}

/**
 * Loads an icon or thumbnail from the service and returns it as a data URL. Returns null if that fails. URLs of
 * anything else are never requested.
 */
export async function loadIconAsDataUrl(
  cloud: Pick<OrgCloud, 'client'>,
  account: AccountOrgCaches | null,
  path: unknown,
): Promise<string | null> {
  if (typeof path !== 'string') return null
  if (path.startsWith('data:image/')) return path
  const isThumbnail = THUMBNAIL_URL.test(path)
  if (!account || !(isThumbnail || ICON_URL.test(path))) return null
  const { icons } = account
  const known = icons.get(path)
  if (known) return known
  const loading = fetchIconAsDataUrl(cloud, path).catch((error) => {
    // remember files without a thumbnail, but try again after any other error
    const isMissing = isThumbnail && isStoreError(error) && error.code === 'not-found'
    if (!isMissing && icons.get(path) === loading) icons.delete(path)
    return null
  })
  icons.set(path, loading)
  if (icons.size > MAX_CACHED_ICONS) icons.delete(icons.keys().next().value!)
  return loading
}

async function fetchIconAsDataUrl(
  { client }: Pick<OrgCloud, 'client'>,
  path: string,
): Promise<string | null> {
  const [, kind, id, last] = /^\/(\w+)\/([^/]+)\/([^?]+)/.exec(path)!
  const icon = { id: id!, sha1: last! }
  const answer =
    kind === 'files'
      ? client.bytes('GET /files/:key/thumbnail', { params: { key: id! } })
      : client.bytes('GET /icons/:id/:sha1' as 'GET /schemas/:sha1', { params: icon })
  const { bytes, headers } = await answer
  const type = detectImageType(bytes) ?? headers.get('content-type') ?? ''
  return type.startsWith('image/') ? bytesToDataUrl(bytes, type) : null
}
