/*
 * Gives the manager's tools their hold on the open document, the chat, the task queue and the
 * image tools, through one object of closures over a manager. Tool calls, steps, problem lists and
 * brand library updates share a single `write`, which passes each change to the turns under a
 * "Studio:" label; the first three also wait until the turns are idle. Chat and providers are
 * looked up on every call rather than captured, because tasks can outlive the response that
 * started them. The layer helpers likewise read the engine afresh each time.
 */
import type { AgentChat } from '../../../../shared/agents/chats.ts'
import { createErrorResult } from '../../../../shared/agents/tool-call.ts'
import { IDENTITY_MATRIX } from '../../../../shared/geometry/matrix.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { bytesToBase64 } from '../../../../shared/schema/base64.ts'
import type { ProblemBox } from '../../../../shared/social/index.ts'
import { brandsRepository } from '../../../brands/brands-repository.ts'
import { createLibraryFileCalls, openOrCreateBrandsLibrary } from '../../../brands/library-file.ts'
import type { EditorController } from '../../controller/controller.ts'
import { topmostImageFillOf } from '../../image-tools/image-target.ts'
import { blurAreas } from '../../image-tools/tools/areas.ts'
import { imageToolsOf } from '../../image-tools/tools.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { layerBounds } from '../../social/board.ts'
import { animateCameraTo, viewFittingSection } from '../../social/board-camera.ts'
import { isBrandsLibrary } from '../../social/brand-library/marker.ts'
import { updateBrandLibrary } from '../../social/brand-library/update-library.ts'
import { openStepRunner, readPost, type UndoStepRunner } from '../../social/post-data.ts'
import { updatePostData } from '../../social/posts.ts'
import { slotsOf } from '../../social/templates/slots.ts'
import { runTool, runToolWhenIdle } from '../calls/run-tool.ts'
import type { ToolEnv } from '../calls/tool-env.ts'
import { type AgentTurns, EngineBusy } from '../turns/turns.ts'
import type { Manager, ManagerMessageRef } from './manager.ts'
import type { LayerBox, ManagerEnv } from './manager-env.ts'

/** Longest side of a frame's image on a card, in px. */
const MAX_THUMBNAIL_SIDE = 480

/**
 * Returns null when the engine is destroyed or the node is missing, so a late task gets an answer
 * instead of calling a dead engine. The box and `size` differ for rotated layers: a 100 × 50 layer
 * turned by 90° keeps that size, while its box in the parent is 50 × 100.
 */
export function readLayerBox({ engine }: Pick<EditorController, 'engine'>, id: string): LayerBox | null {
  const node = engine.destroyed
    ? null
    : engine.readNode(id, { fields: ['name', 'transform', 'size'], childIds: true })
  if (!node) return null
  // Fields that the engine leaves out get neutral values: an empty name, the identity matrix, no
  // children and, below, a size of 0 × 0.
  const { name = '', type, transform = IDENTITY_MATRIX, size, childIds = [] } = node
  return {
    ...layerBounds(node),
    name,
    type,
    transform,
    size: { width: size?.x ?? 0, height: size?.y ?? 0 },
    childIds,
  }
}

const imageTargetIn = ({ engine }: EditorController, id: string) =>
  engine.destroyed ? null : topmostImageFillOf(engine.readNode(id))

async function readLayerImageBase64(ed: EditorController, id: string): Promise<string | null> {
  const target = imageTargetIn(ed, id)
  // A layer without an image fill leaves `target` null, which skips the lookup; missing bytes also
  // end as null in the next line.
  const bytes = target && (await ed.images.bytes(target.hash))
  return bytes ? bytesToBase64(bytes) : null
}

/**
 * Goes round the box from its origin, so that the points form an outline and not a crossed shape:
 * x 10, y 20, width 30, height 40 gives (10, 20), (40, 20), (40, 60), (10, 60).
 */
const cornersOf = ({ x, y, width, height }: ProblemBox) => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
]

async function blurImageAreas(ed: EditorController, id: string, boxes: readonly ProblemBox[]) {
  const target = imageTargetIn(ed, id)
  // Throws instead of returning quietly, so that the caller can't take an unchanged layer for a
  // blurred one.
  if (!target) throw new Error('There is no picture to blur.')
  // Nobody holds this controller, so the signal never aborts: a blur that has begun isn't
  // cancelled when the manager's response ends.
  await blurAreas(imageToolsOf(ed).env, target, boxes.map(cornersOf), {
    signal: new AbortController().signal,
  })
}

/** Returns an image of a frame for a card, as a data URL. */
export async function renderThumbnail(ed: EditorController, nodeId: string): Promise<string | null> {
  // Taking a screenshot needs no changes, so an attempt to write fails here rather than reaching
  // the undo history.
  const write = () => {
    throw new Error('read-only')
  }
  const { content, isError } = await runTool({ ed, write }, 'get_screenshot', {
    nodeId,
    maxSize: MAX_THUMBNAIL_SIDE,
  })
  const picture = content.find((item) => item.type === 'image')
  return isError || !picture ? null : `data:${picture.mimeType};base64,${picture.data}`
}

/** Changes the document as soon as the user isn't in the middle of an edit. */
async function changeWhenIdle<Result>(turns: AgentTurns, change: () => Result): Promise<Result> {
  // Another edit can begin between the end of the wait and the change. `EngineBusy` then leads to
  // another wait, while other errors go to the caller.
  for (;;) {
    await turns.idle()
    try {
      // Not awaited, so the catch only sees errors thrown synchronously. That is why `change` must
      // not return a promise: its rejection would never lead to another try.
      return change()
    } catch (error) {
      if (!(error instanceof EngineBusy)) throw error
    }
  }
}

/**
 * One object shared by all lookups of deleted chats, so callers must not modify it.
 */
const DELETED_CHAT: AgentChat = { id: '', title: '', updatedAt: 0, providerId: null, messages: [] }
const throwUnavailable = (what: string): never => {
  throw new Error(`${what} isn't available here.`)
}

/**
 * Creates the environment in which the manager's tools run. Tasks that a tool has started can use it even after the
 * manager's response has ended. Only `signal` is aborted then, to cancel questions that the user hasn't answered.
 */
export function createManagerEnv(
  manager: Manager,
  abortKey: string,
  messageRef: ManagerMessageRef,
): ManagerEnv {
  const { parts, talk, queue, abilities } = manager
  const { ed, api, state, turns } = parts
  const { signal } = manager.getAbortController(abortKey)
  /** Makes each change a step in the user's own undo history, because it can't be undone from the chat. */
  const write: ToolEnv['write'] = (label, fn, refs) => turns.writeAction(`Studio: ${label}`, fn, refs)
  // Fits `write` to a runner that takes only a label and a function; no layer refs are passed on.
  const writer: UndoStepRunner = (label, fn) => write(label, fn)
  return {
    chatId: messageRef.chat,
    messageId: messageRef.message,
    signal,
    queue,
    settings: manager.settings,
    team: manager.team,
    social: manager.isSocial,
    providers: () => state.get().providers,
    data: () => talk.chat(messageRef.chat) ?? DELETED_CHAT,
    setData: (change) => talk.patchChat(messageRef.chat, change),

    // Once the response has ended, a question counts as cancelled at once and no card appears.
    // `suggest` has no such check, as nothing waits for its answer.
    ask: async (card) => (signal.aborted ? { cancelled: true } : manager.ask(messageRef, abortKey, card)),
    suggest: (card) => manager.addCard(messageRef, card),

    noteTask: (taskId, extra) => queue.addDetails(taskId, extra),
    // `stopped` comes from the caller and is separate from `signal` above, so the end of the
    // response doesn't by itself stop a worker.
    runWorker: (task, prompt, stopped, attachments, member) =>
      manager.runWorker({ task, prompt, signal: stopped, attachments, member }),

    brands: brandsRepository(),
    // The tools are loaded on first need. Without that ability the manager gets an error result
    // that it can read, not an exception.
    library: async (name, args) =>
      abilities.library
        ? (await abilities.library()).runLibraryTool(ed, name, args)
        : createErrorResult(`Unknown tool ${name}`),
    async brandLibrary() {
      const brands = await brandsRepository().list()
      if (!brands.length) throw new Error('No brands yet: save a brand first (library_save_brand).')
      const names = brands.map(({ name }) => name)
      // Inside the library file itself, the contents are updated in place. From any other file,
      // the library is opened or created instead, and the user updates it there.
      if (isBrandsLibrary(ed, brands)) {
        const unread = await updateBrandLibrary(ed, writer, brands)
        return {
          fileKey: ed.source.fileKey,
          brands: names,
          ...(unread.length > 0 && { note: `These brands' logos couldn't be read: ${unread.join(', ')}` }),
        }
      }
      const fileKey = await openOrCreateBrandsLibrary(brands, createLibraryFileCalls())
      return {
        fileKey,
        brands: names,
        next: 'The file is open in a tab of its own. Its Update button brings in what changed in the brands.',
      }
    },
    async hasLibrary(fileKey) {
      const libraries = librariesOf(ed)
      // A list that is still loading could wrongly answer no, so it is refreshed first and the
      // state is read again afterwards.
      if (libraries.get().loading) await libraries.refresh()
      const { enabled, manifests } = libraries.get()
      return enabled.includes(fileKey) && manifests.has(fileKey)
    },

    async runImage(request, stopped) {
      // Don't pay for an image that couldn't be added to the file.
      if (ed.ui.get().viewOnly) throw new Error(t('The file is read-only.'))
      return abilities.pictures
        ? (await abilities.pictures()).runStudioImage(ed, request, stopped)
        : throwUnavailable('An image model')
    },
    // Without an image API, there are simply no routes.
    imageRoutes: async () => (await imageToolsOf(ed).env.hooks.api?.imageRoutes()) ?? [],
    blur: (id, boxes) => blurImageAreas(ed, id, boxes),
    async attach(files) {
      const answer = await api?.attach({ chatId: messageRef.chat, files: [...files] })
      return answer?.attachments.map(({ path, name, mime }) => ({ path, name, mime })) ?? []
    },

    tool: (name, args) => runToolWhenIdle({ ed, write }, () => turns.idle(), name, args),
    ed,
    step: (label, change) => changeWhenIdle(turns, () => write(label, change)),
    page: () => ed.store.page,
    // The camera moves on its own; the tool doesn't wait for the animation.
    show: (box) => void animateCameraTo(ed, viewFittingSection(box)),
    read: (id) => readLayerBox(ed, id),
    pictureOf: (id) => readLayerImageBase64(ed, id),
    // Null for a frame that isn't a post, and for a post whose picture slots are all locked.
    pictureSlot: (id) =>
      (readPost(ed, id) &&
        slotsOf(ed, id).find(({ data }) => data.role === 'picture' && !data.locked)?.nodeId) ??
      null,
    posts: {
      problems: (id) => readPost(ed, id)?.problems ?? [],
      // A task may call this after the manager's response has ended, while the user is editing. So wait until that edit
      // is finished.
      setProblems: (id, change) =>
        changeWhenIdle(turns, () =>
          write('Review', () => {
            // Read within the step, because the list may have changed during the wait. If the
            // frame is no longer a post by then, nothing is updated.
            const post = readPost(ed, id)
            if (post) updatePostData(ed, openStepRunner, [id], { problems: [...change(post.problems)] })
          }, [id]),
        ),
    },
  }
}
