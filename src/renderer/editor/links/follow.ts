import { type NodeRecord, OK } from '../../../../engine/index.ts'
import { fileLink, type LinkTarget } from '../../../shared/links.ts'
import { isLocalLibraryKey } from '../../../shared/store/records.ts'
import { editorUrl } from '../../files/open.ts'
import type { EditorController } from '../controller/controller.ts'
import { upFrom } from '../controller/geometry.ts'
import { editorBridge } from '../route/adoption.ts'
import { pageOf } from '../session/thumbnail.ts'
import { openFile } from './open-file.ts'

export const fileKeyOf = (ed: EditorController): string | null => ed.source.fileKey ?? null

/** The key by which a browser's address names the file, for all who may open it. */
const addressKey = (): string | null =>
  editorBridge() ? null : new URLSearchParams(location.search).get('file')

/** All that links may call the open file. */
export const namesOf = (ed: EditorController): string[] =>
  [fileKeyOf(ed), ed.source.libraries?.libraryKey, addressKey()].filter((name) => typeof name === 'string')

/**
 * What is copied names its file so: in an organisation as everybody there knows it, like its library. A branch names its
 * main file, since its layers and assets are the same.
 */
export const originKeyOf = (ed: Pick<EditorController, 'source'>): string | null =>
  ed.source.libraries?.names().key ?? ed.source.fileKey ?? null

/** Goes to a layer of this file, on whatever page it lies. */
export function land(ed: EditorController, nodeId: string): void {
  const page = pageOf(ed, nodeId)
  if (!page || ed.engine.setCurrentPage(page.guid) !== OK || page.guid === nodeId) return
  ed.engine.setSelection([nodeId])
  ed.engine.command('ZOOM_TO_SELECTION')
}

/** The name of the frame that holds a layer, looking through sections. */
export function placeName(ed: EditorController, nodeId: string): string | null {
  let place: NodeRecord | null = null
  for (const node of upFrom(ed, nodeId)) {
    const isPage = node.type === 'CANVAS'
    if (!place || !(isPage || node.type === 'SECTION')) place = node
    if (isPage) break
  }
  return place?.name || null
}

export function followLink(
  ed: EditorController,
  target: LinkTarget,
  toLayer: (nodeId: string) => void = (nodeId) => land(ed, nodeId),
): void {
  if (target.kind === 'url') {
    const bridge = editorBridge()
    if (bridge) bridge.openExternal(target.url)
    else window.open(target.url, '_blank', 'noopener')
    return
  }
  const { fileKey, nodeId } = target
  if (fileKey === null || namesOf(ed).includes(fileKey)) return toLayer(nodeId)
  void showIn(ed, fileKey, nodeId)
}

/** What was copied in an organisation names a file of that; here it may have to come first. */
async function showIn({ source }: EditorController, key: string, nodeId: string) {
  const isHere = isLocalLibraryKey(key)
  const fileKey = isHere ? key : await source.libraries?.fileOf(key).catch(() => null)
  await openFile(fileKey ?? key, { nodeId })
}

/** What the chip under a link says. */
export function targetLabel(ed: EditorController, target: LinkTarget): string {
  if (target.kind === 'url') return target.url.replace(/^(?:https?:\/\/|mailto:|tel:)/, '').replace(/\/$/, '')
  if (target.fileKey !== null) return fileLink(target.fileKey, target.nodeId)
  return ed.store.readNode(target.nodeId)?.name || placeName(ed, target.nodeId) || target.nodeId
}

/** Null for a layer of a file that only this page knows. */
export function layerLink(ed: EditorController, ref: string): string | null {
  const key = fileKeyOf(ed)
  return key && fileLink(key, ref, placeName(ed, ref))
}

/** The same for others: a browser's page has an address that opens wherever somebody may see the file. */
export function linkForOthers(ed: EditorController, ref: string): string | null {
  const key = addressKey()
  return key ? new URL(editorUrl(key, { nodeId: ref }), location.href).href : layerLink(ed, ref)
}
