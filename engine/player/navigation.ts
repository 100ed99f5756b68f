import { deepEqual } from '../../src/shared/document/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { closesOnOutsideClick } from './hit-testing.ts'
import type { PrototypeRun } from './run.ts'
import { copyScene, type OpenOverlay, type Scene, screenStateOf } from './run-state.ts'
import { screensOf } from './screens.ts'
import type { Transition, TransitionStyle } from './transition-types.ts'

/** Changes the scene of a prototype: navigates between screens, opens and closes overlays, and goes back. */

/** Maximum number of scenes in the history. */
const MOST_HISTORY = 500

/** Functions that revert a change, newest last. Null if the change won't be reverted. */
export type UndoCallbacks = (() => void)[] | null

interface SceneChange {
  scene: Scene
  history: Scene[]
  style?: TransitionStyle | null
  isReversed?: boolean
  openingOverlayId?: string
  closingOverlay?: OpenOverlay
}

function transitionToScene(
  run: PrototypeRun,
  { scene, history, style = null, isReversed = false, openingOverlayId, closingOverlay }: SceneChange,
) {
  const { state } = run
  run.sceneTransition.finishTransition()
  const whole = !openingOverlayId && !closingOverlay
  // everything about the old scene must be recorded here, before the state changes below
  const smart = style?.type === 'SMART_ANIMATE'
  // search only overlays, because the same frame may be shown both as the screen and as an overlay
  const at = closingOverlay
    ? run.visibleScreens.findIndex(({ overlay }) => overlay?.id === closingOverlay.id)
    : -1
  const [gone = null, above] = at < 0 ? [] : run.visibleScreens.slice(at, at + 2)
  // layers that exist on both screens are painted in front of everything while they move, so they can't do this if the
  // new scene has overlays
  const matches = !!style?.matches && whole && !isReversed && !scene.overlays.length
  const seen = smart || matches ? run.takeSceneSnapshot() : null
  const last = style && !seen && whole ? (run.sceneTransition.createSceneImage?.() ?? null) : null
  if (!smart && whole) run.layerAnimations.endAllAnimations()
  state.screen = scene.screen
  state.overlays = [...scene.overlays]
  state.history = history.slice(-MOST_HISTORY)
  run.prepareScene()
  run.changed()
  run.fields.endTypingIfHidden()
  if (smart) {
    run.layerAnimations.scene = style
    return run.animateChangesSince(seen!, style)
  }
  const parted = seen && run.layerAnimations.separateSharedLayers(seen, style!)
  const old = parted ? (run.sceneTransition.createSceneImage?.(parted) ?? null) : last
  if (style && (old || openingOverlayId || closingOverlay))
    run.sceneTransition.startTransition({
      style,
      isReversed,
      oldScene: old,
      openingOverlayId: openingOverlayId ?? null,
      closingOverlay: gone,
      frontOverlayId: above?.id,
      sharedLayers: parted?.apart,
      started: null,
    })
}

const isSame = (a: Scene, b: Scene) => a.screen === b.screen && deepEqual(a.overlays, b.overlays)

/**
 * Returns a function to call after a scene change. It adds a callback to `undo` that returns to the old scene, unless
 * another scene is shown by then.
 */
function createUndoRecorder(
  run: PrototypeRun,
  undo: UndoCallbacks,
  transition: TransitionStyle | null,
  openedOverlay: Pick<Transition, 'openingOverlayId'> | null = null,
) {
  if (!undo) return () => {}
  const [before, history] = [copyScene(run.state), [...run.state.history]]
  return () => {
    const after = copyScene(run.state)
    undo.push(() => {
      if (!isSame(run.state, after)) return
      const closingOverlay = openedOverlay?.openingOverlayId
        ? after.overlays.find(({ id }) => id === openedOverlay.openingOverlayId)
        : undefined
      transitionToScene(run, {
        scene: before,
        history,
        style: transition,
        isReversed: true,
        closingOverlay,
      })
    })
  }
}

export interface NavigationOptions {
  preserveScroll?: boolean
  resetScroll?: boolean
  resetStates?: boolean
  resetMedia?: boolean
}

export function navigateToScreen(
  run: PrototypeRun,
  screenId: string,
  transition: TransitionStyle | null,
  options: NavigationOptions = {},
  undo: UndoCallbacks = null,
) {
  const { state } = run
  const from = screenStateOf(state, state.screen)
  const to = screenStateOf(state, screenId)
  if (options.resetScroll) to.scrolls = {}
  if (options.resetStates) run.resetVariantsAndTexts(screenId)
  if (options.resetMedia) run.media.resetVideosOf(screenId)
  if (options.preserveScroll && from !== to) {
    const [x, y] = from.scrolls[state.screen] ?? [0, 0]
    to.scrolls = { ...to.scrolls, [screenId]: [x, y] }
    run.copyScrollPositions(state.screen, screenId)
  }
  if (screenId === state.screen && !state.overlays.length) return run.changed()
  const note = createUndoRecorder(run, undo, transition)
  transitionToScene(run, {
    scene: { screen: screenId, overlays: [] },
    history: [...state.history, copyScene(state)],
    style: transition,
  })
  note()
}

export function goBack(run: PrototypeRun, transition: TransitionStyle | null, undo: UndoCallbacks = null) {
  const { state } = run
  // skip screens that have been deleted
  const at = state.history.findLastIndex(({ screen }) => run.it.doc.node(screen)?.page === run.page)
  if (at < 0) return
  const scene = state.history[at]!
  const note = createUndoRecorder(run, undo, transition)
  const closed = state.overlays.length === scene.overlays.length + 1 && scene.screen === state.screen
  const closingOverlay = closed
    ? state.overlays.find(({ id }) => !scene.overlays.some((o) => o.id === id))
    : undefined
  transitionToScene(run, {
    scene,
    history: state.history.slice(0, at),
    style: transition,
    closingOverlay,
  })
  note()
}

export function openOverlay(
  run: PrototypeRun,
  overlay: OpenOverlay,
  transitionStyle: TransitionStyle | null,
  undo: UndoCallbacks = null,
) {
  const { state } = run
  const others = state.overlays.filter(({ id }) => id !== overlay.id)
  const isOpen = others.length < state.overlays.length
  const overlays = limitOverlayStack(run, [...others, overlay])
  // an overlay that is already open comes to the front without a transition
  const way = isOpen ? null : transitionStyle
  const note = createUndoRecorder(run, undo, way, { openingOverlayId: overlay.id })
  transitionToScene(run, {
    scene: { screen: state.screen, overlays },
    history: [...state.history, copyScene(state)],
    style: way,
    openingOverlayId: overlay.id,
  })
  if (transitionStyle) run.openingTransitions.set(overlay.id, transitionStyle)
  note()
}

/** If there are more overlays at the new overlay's position than its stack limit allows, closes the oldest ones. */
function limitOverlayStack(run: PrototypeRun, overlays: OpenOverlay[]): OpenOverlay[] {
  const node = run.shownNodeOf(overlays.at(-1)!.id)
  const max = node?.get('overlayStack')?.max
  if (!node || !max) return overlays
  const place = node.get('overlayPositionType') ?? 'CENTER'
  const together = overlays.filter(
    ({ id }) => (run.shownNodeOf(id)?.get('overlayPositionType') ?? 'CENTER') === place,
  )
  const closing = new Set(together.slice(0, Math.max(0, together.length - max)))
  return overlays.filter((overlay) => !closing.has(overlay))
}

export function swapOverlay(
  run: PrototypeRun,
  source: Layer,
  overlay: OpenOverlay,
  transitionStyle: TransitionStyle | null,
  undo: UndoCallbacks = null,
) {
  const { state } = run
  const old = overlayContaining(run, source)
  if (!old || old.id === overlay.id) return openOverlay(run, overlay, transitionStyle, undo)
  const others = state.overlays.filter(({ id }) => id !== overlay.id)
  const isOpen = others.length < state.overlays.length
  const overlays = others.map((each) => (each === old ? overlay : each))
  const note = createUndoRecorder(run, undo, transitionStyle)
  transitionToScene(run, {
    scene: { screen: state.screen, overlays },
    history: [...state.history, copyScene(state)],
    style: transitionStyle,
    // an overlay that is already open comes to the front without a transition
    openingOverlayId: isOpen ? undefined : overlay.id,
    closingOverlay: old,
  })
  note()
}

/** Returns the overlay that contains a layer, else the topmost one. */
function overlayContaining(run: PrototypeRun, source: Layer | null): OpenOverlay | null {
  const around = source && run.visibleScreenOf(source)?.overlay
  return around ?? run.state.overlays.at(-1) ?? null
}

/**
 * Returns the history without a closed overlay, so that "back" doesn't open it again. Only scenes of the current screen
 * are changed. Scenes that become duplicates are removed.
 */
function historyWithoutOverlay(
  history: readonly Scene[],
  currentScene: Scene,
  closedOverlay: OpenOverlay,
): Scene[] {
  const first = history.findLastIndex(({ screen }) => screen !== currentScene.screen) + 1
  const here = history
    .slice(first)
    .map(({ screen, overlays }) => ({
      screen,
      overlays: overlays.filter(({ id }) => id !== closedOverlay.id),
    }))
    .filter((scene, i, all) => i === 0 || !isSame(scene, all[i - 1]!))
  const again = here.findLastIndex((scene) => isSame(scene, currentScene))
  return [...history.slice(0, first), ...(again < 0 ? here : here.slice(0, again))]
}

/**
 * Closes the overlay that contains `layerInOverlay`, or the topmost one. If `transition` is undefined, the transition
 * that opened the overlay is played backwards.
 */
export function closeOverlay(
  run: PrototypeRun,
  layerInOverlay: Layer | null,
  transition?: TransitionStyle | null,
  undo: UndoCallbacks = null,
) {
  const { state } = run
  const closingOverlay = overlayContaining(run, layerInOverlay)
  if (!closingOverlay) return
  const scene = { screen: state.screen, overlays: state.overlays.filter((each) => each !== closingOverlay) }
  const history = historyWithoutOverlay(state.history, scene, closingOverlay)
  const note = createUndoRecorder(run, undo, transition ?? null)
  const opened = run.openingTransitions.get(closingOverlay.id) ?? null
  transitionToScene(run, {
    scene,
    history,
    style: transition === undefined ? opened : transition,
    isReversed: transition === undefined,
    closingOverlay,
  })
  note()
}

/** Closes an overlay after a click outside of it, if it is set to do so. Returns whether it closed. */
export function handleClickOutsideOverlay(run: PrototypeRun, overlayId: string): boolean {
  const overlay = run.state.overlays.find((each) => each.id === overlayId)
  const node = overlay && run.shownNodeOf(overlayId)
  if (!node || !closesOnOutsideClick(node)) return false
  closeOverlay(run, node)
  return true
}

/**
 * Returns the screens that "next" and "previous" step through. The current screen is included even if it has been
 * hidden.
 */
export const orderedScreensOf = ({ screens, state, page, it }: PrototypeRun): readonly DocNode[] =>
  screens.some(({ key }) => key === state.screen) ? screens : screensOf(page, it.doc.node(state.screen))

export function goToAdjacentScreen(run: PrototypeRun, direction: 1 | -1) {
  const screens = orderedScreensOf(run)
  const at = screens.findIndex(({ key }) => key === run.state.screen)
  const next = screens[at < 0 ? 0 : at + direction]
  if (next) navigateToScreen(run, next.key, null)
}
