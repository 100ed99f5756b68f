import { fileLink } from '../../../shared/links.ts'
import { type LinkedPlace, linkWith } from '../../../shared/shared-link.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { editorBridge } from '../route/adoption.ts'

/** A link to a place in a file: for everybody who may open that, or for this computer alone where it isn't shared. */
export async function linkInto(fileKey: string, place: LinkedPlace): Promise<string> {
  const info = await getStoreClient()
    .multiplayer.fileInfo(fileKey)
    .catch(() => null)
  const own = editorBridge() ? fileLink(fileKey) : location.href
  return linkWith(info?.link ?? own, place)
}
