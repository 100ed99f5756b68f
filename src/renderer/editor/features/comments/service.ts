import { getStoreClient } from '../../../../store/page/index.ts'
import { isWebVisitor } from '../../../account/web-session.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import { readDeviceObject, writeDeviceValue } from '../../../device-storage.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors, layerToPageTransform } from '../../controller/geometry.ts'
import { modeOf } from '../../controller/modes.ts'
import { perFileService } from '../../file-services.ts'
import { createLinkToPosition } from '../../links/link-to-place.ts'
import { socialOf } from '../../social/board.ts'
import { focusPost, getFocusedPostId, setSocialView } from '../../social/board-camera.ts'
import { createAnchorAt, type LayerPositionReader, pinPositionOf } from './anchors.ts'
import {
  CommentsController,
  type CommentsHost,
  type CommentsRepository,
  type UnsentComments,
} from './controller.ts'

/** Gives access to the comments of one file in the store. */
export function createCommentsRepository(fileKey: string): CommentsRepository {
  const { comments } = getStoreClient()
  return {
    list: () => comments.list(fileKey),
    add: (input) => comments.add(fileKey, input),
    edit: (id, ...written) => comments.edit(fileKey, id, ...written),
    remove: (id) => comments.remove(fileKey, id),
    setResolved: (id, resolved) => comments.setResolved(fileKey, id, resolved),
    setRead: (ids, read) => comments.setRead(fileKey, ids, read),
    react: (id, emoji, on) => comments.react(fileKey, id, emoji, on),
    move: (id, anchor) => comments.move(fileKey, id, anchor),
    mentionable: () => comments.mentionable(fileKey),
    watch: (listener) => comments.watch((event) => event.fileKey === fileKey && listener()),
  }
}

export const createLayerPositionReader = (ed: EditorController): LayerPositionReader => ({
  parentOf: (id) => ed.store.readNode(id)?.parentIndex?.guid ?? null,
  placeOf(id) {
    const node = ed.store.readNode(id)
    if (!node?.transform) return null
    const page = [...layerAndAncestors(ed, id)].find(({ type }) => type === 'CANVAS')
    if (!page) return null
    const { m02: x, m12: y } = layerToPageTransform(ed, id)
    return { type: node.type, page: page.guid, x, y }
  },
})

const unsentStorageKey = (fileKey: string) => `quorix.comments.unsent.${fileKey}`
/**
 * Returns the storage key for the unsent comments of visitors without an account. It contains the `file` parameter of
 * the page's URL, because visitors get a new `fileKey` each time the file is loaded.
 */
const visitorStorageKey = () => unsentStorageKey(new URLSearchParams(location.search).get('file') ?? '')

/** Returns comments that weren't sent when the file was last closed or its page crashed. */
export function loadUnsentComments({ source: { fileKey } }: EditorController): UnsentComments | null {
  // The user may have written a comment as a visitor and then logged in to send it, so look for comments of visitors
  // first.
  const visitors = readDeviceObject(visitorStorageKey(), true)
  if (!isWebVisitor()) writeDeviceValue(visitorStorageKey(), null, true)
  const found = visitors.drafts ? visitors : readDeviceObject(unsentStorageKey(fileKey ?? ''))
  const { drafts, answers, sent, open } = found as Partial<UnsentComments>
  return drafts && answers ? { drafts, answers, sent, open: open ?? null } : null
}

function createCommentsHost(ed: EditorController, fileKey: string): CommentsHost {
  const { engine } = ed
  const layers = createLayerPositionReader(ed)
  let failed: ReturnType<typeof showToast> | null = null
  const isVisitor = isWebVisitor()
  const keptBy = isVisitor ? visitorStorageKey() : unsentStorageKey(fileKey)
  return {
    anchorAt(x, y) {
      const time = modeOf(ed) === 'motion' ? (ed.ui.get().motion?.timeUs ?? 0) / 1000 : undefined
      return createAnchorAt(layers, ed.store.page, engine.screenToWorld(x, y), engine.hitTest(x, y)[0], time)
    },
    showAnchor(anchor) {
      const { page, x, y } = pinPositionOf(anchor, layers)
      if (page !== ed.store.page) {
        if (!engine.pages().some(({ guid }) => guid === page)) return
        engine.setCurrentPage(page)
      }
      const { nodeId } = anchor
      const alone = getFocusedPostId(ed)
      if (alone && alone !== nodeId) {
        if (nodeId && socialOf(ed).post(nodeId)) return focusPost(ed, nodeId)
        setSocialView(ed, 'grid')
      }
      engine.centerOn(x, y, ed.store.camera.zoom)
    },
    selectCommentTool: () => ed.setTool('COMMENT'),
    showToast(toast) {
      const id = showToast(toast)
      if (toast.kind === 'error') failed = id
    },
    works() {
      if (failed !== null) dismissToast(failed)
      failed = null
    },
    linkTo: (commentId) => createLinkToPosition(fileKey, { commentId }),
    copy: (text) => navigator.clipboard.writeText(text),
    keep: (unsent) => void writeDeviceValue(keptBy, unsent && JSON.stringify(unsent), isVisitor),
  }
}

/** Creates the comments controller of each open file. It is null for documents that aren't stored as a file. */
const commentsIn = perFileService((ed: EditorController) => {
  const { fileKey } = ed.source
  const controller = fileKey
    ? new CommentsController(createCommentsRepository(fileKey), createCommentsHost(ed, fileKey))
    : null
  return { controller, dispose: () => controller?.dispose() }
})

export const commentsOf = (ed: EditorController): CommentsController | null => commentsIn(ed).controller

/** Opens a thread that a link or notification points to. */
export async function openLinkedThread(ed: EditorController, threadId: string): Promise<void> {
  const comments = commentsOf(ed)
  if (!comments) return
  ed.setTool('COMMENT')
  await comments.start()
  await comments.reload()
  if (!ed.engine.destroyed) comments.openThread(threadId, true)
}
