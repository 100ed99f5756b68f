import { createFileLink } from '../../../shared/links.ts'
import { addIntentToLink, type LinkedPosition } from '../../../shared/shared-link.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { editorBridge } from '../route/spare-page.ts'

/**
 * Returns a link to a position in a file. The link works for everyone who may open the file. If the file isn't shared,
 * it only works on this device.
 */
export async function createLinkToPosition(fileKey: string, position: LinkedPosition): Promise<string> {
  const info = await getStoreClient()
    .multiplayer.fileInfo(fileKey)
    .catch(() => null)
  const own = editorBridge() ? createFileLink(fileKey) : location.href
  return addIntentToLink(info?.link ?? own, position)
}
