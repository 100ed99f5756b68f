import { type NodeRecord, OK } from '../../../../engine/index.ts'
import { createFileLink, type LinkTarget } from '../../../shared/links.ts'
import { isLocalLibraryKey } from '../../../shared/store/records.ts'
import { editorUrl } from '../../files/open-file.ts'
import type { EditorController } from '../controller/controller.ts'
import { layerAndAncestors } from '../controller/geometry.ts'
import { editorBridge } from '../route/spare-page.ts'
import { pageContaining } from '../session/thumbnail.ts'
import { openFile } from './open-file.ts'

export const fileKeyOf = (ed: EditorController): string | null => ed.source.fileKey ?? null

/**
 * Returns the file key in the browser's URL. It identifies the file for everyone who may open it. Null in the desktop
 * application.
 */
const fileKeyInUrl = (): string | null =>
  editorBridge() ? null : new URLSearchParams(location.search).get('file')

/** Returns all keys by which links can refer to the open file. */
export const linkKeysOf = (ed: EditorController): string[] =>
  [fileKeyOf(ed), ed.source.libraries?.libraryKey, fileKeyInUrl()].filter((name) => typeof name === 'string')

/**
 * Returns the key with which copied content remembers the file that it comes from. For an organisation's file, this is
 * a key that all members know. For a branch, it is the key of the main file, which has the same layers and assets.
 */
export const originKeyOf = (ed: Pick<EditorController, 'source'>): string | null =>
  ed.source.libraries?.names().key ?? ed.source.fileKey ?? null

/** Opens the page that contains a layer of this file, selects the layer and zooms to it. */
export function selectAndZoomToLayer(ed: EditorController, nodeId: string): void {
  const page = pageContaining(ed, nodeId)
  if (!page || ed.engine.setCurrentPage(page.guid) !== OK || page.guid === nodeId) return
  ed.engine.setSelection([nodeId])
  ed.engine.command('ZOOM_TO_SELECTION')
}

/** Returns the name of the outermost frame that contains a layer. Sections around this frame don't count. */
export function outermostFrameName(ed: EditorController, nodeId: string): string | null {
  let place: NodeRecord | null = null
  for (const node of layerAndAncestors(ed, nodeId)) {
    const isPage = node.type === 'CANVAS'
    if (!place || !(isPage || node.type === 'SECTION')) place = node
    if (isPage) break
  }
  return place?.name || null
}

export function followLink(
  ed: EditorController,
  target: LinkTarget,
  openLayer: (nodeId: string) => void = (nodeId) => selectAndZoomToLayer(ed, nodeId),
): void {
  if (target.kind === 'url') {
    const bridge = editorBridge()
    if (bridge) bridge.openExternal(target.url)
    else window.open(target.url, '_blank', 'noopener')
    return
  }
  const { fileKey, nodeId } = target
  if (fileKey === null || linkKeysOf(ed).includes(fileKey)) return openLayer(nodeId)
  void openFileAtLayer(ed, fileKey, nodeId)
}

/** Opens another file and shows a layer in it. An organisation's file may have to be downloaded first. */
async function openFileAtLayer({ source }: EditorController, linkedFileKey: string, nodeId: string) {
  const isHere = isLocalLibraryKey(linkedFileKey)
  const fileKey = isHere ? linkedFileKey : await source.libraries?.fileOf(linkedFileKey).catch(() => null)
  await openFile(fileKey ?? linkedFileKey, { nodeId })
}

/** Returns the text that is shown for a link's target. */
export function linkTargetLabel(ed: EditorController, target: LinkTarget): string {
  if (target.kind === 'url') return target.url.replace(/^(?:https?:\/\/|mailto:|tel:)/, '').replace(/\/$/, '')
  if (target.fileKey !== null) return createFileLink(target.fileKey, target.nodeId)
  return ed.store.readNode(target.nodeId)?.name || outermostFrameName(ed, target.nodeId) || target.nodeId
}

/** Returns a link to a layer, or null if the file isn't stored anywhere. */
export function createLayerLink(ed: EditorController, ref: string): string | null {
  const key = fileKeyOf(ed)
  return key && createFileLink(key, ref, outermostFrameName(ed, ref))
}

/**
 * Returns a link to a layer that also works for other users. In a browser, this is based on the page's own URL, which
 * everyone who may see the file can open.
 */
export function createSharedLayerLink(ed: EditorController, ref: string): string | null {
  const key = fileKeyInUrl()
  return key ? new URL(editorUrl(key, { nodeId: ref }), location.href).href : createLayerLink(ed, ref)
}
