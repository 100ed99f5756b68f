import { deepEqual } from '../../src/shared/document/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { closesOnOutsideClick } from './hit-testing.ts'
import type { PrototypeRun } from './run.ts'
import { copyScene, designStateOf, type OpenOverlay, type Scene } from './run-state.ts'
import { screensOf } from './screens.ts'
import type { Transition, TransitionStyle } from './transition-types.ts'

/** Changes the scene of a prototype: navigates between screens, opens and closes overlays, and goes back. */

/** Maximum number of scenes in the history. */
const MOST_HISTORY = 500

/** Functions that revert a change, newest last. Null if the change won't be reverted. */
export type Undo = (() => void)[] | null

interface SceneChange {
  scene: Scene
  history: Scene[]
  move?: TransitionStyle | null
  back?: boolean
  coming?: string
  leaving?: OpenOverlay
}

function changeScene(
  run: PrototypeRun,
  { scene, history, move = null, back = false, coming, leaving }: SceneChange,
) {
  const { state } = run
  run.sceneTransition.finishTransition()
  const whole = !coming && !leaving
  // record the old scene before anything changes
  const smart = move?.type === 'SMART_ANIMATE'
  // the same design may be the screen and an overlay above it, so search only overlays
  const at = leaving ? run.visibleDesigns.findIndex(({ overlay }) => overlay?.id === leaving.id) : -1
  const [gone = null, above] = at < 0 ? [] : run.visibleDesigns.slice(at, at + 2)
  // layers that move on their own are painted in front of everything, so this isn't possible while an overlay opens
  const matches = !!move?.matches && whole && !back && !scene.overlays.length
  const seen = smart || matches ? run.takeSceneSnapshot() : null
  const last = move && !seen && whole ? (run.sceneTransition.picture?.() ?? null) : null
  if (!smart && whole) run.layerAnimations.endAllAnimations()
  state.screen = scene.screen
  state.overlays = [...scene.overlays]
  state.history = history.slice(-MOST_HISTORY)
  run.prepareScene()
  run.changed()
  run.fields.endTypingIfHidden()
  if (smart) {
    run.layerAnimations.scene = move
    return run.animateChangesSince(seen!, move)
  }
  const parted = seen && run.layerAnimations.separateSharedLayers(seen, move!)
  const old = parted ? (run.sceneTransition.picture?.(parted) ?? null) : last
  if (move && (old || coming || leaving))
    run.sceneTransition.startTransition({
      move,
      back,
      old,
      coming: coming ?? null,
      leaving: gone,
      above: above?.id,
      apart: parted?.apart,
      started: null,
    })
}

const isSame = (a: Scene, b: Scene) => a.screen === b.screen && deepEqual(a.overlays, b.overlays)

/**
 * Returns a function to call after a scene change. It adds the way back to `undo`, which works as long as the new scene
 * is still shown.
 */
function prepareUndo(
  run: PrototypeRun,
  undo: Undo,
  move: TransitionStyle | null,
  by: Pick<Transition, 'coming'> | null = null,
) {
  if (!undo) return () => {}
  const [before, history] = [copyScene(run.state), [...run.state.history]]
  return () => {
    const after = copyScene(run.state)
    undo.push(() => {
      if (!isSame(run.state, after)) return
      const leaving = by?.coming ? after.overlays.find(({ id }) => id === by.coming) : undefined
      changeScene(run, { scene: before, history, move, back: true, leaving })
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
  screen: string,
  move: TransitionStyle | null,
  flags: NavigationOptions = {},
  undo: Undo = null,
) {
  const { state } = run
  const from = designStateOf(state, state.screen)
  const to = designStateOf(state, screen)
  if (flags.resetScroll) to.scrolls = {}
  if (flags.resetStates) run.resetVariantsAndTexts(screen)
  if (flags.resetMedia) run.media.resetVideosOf(screen)
  if (flags.preserveScroll && from !== to) {
    const [x, y] = from.scrolls[state.screen] ?? [0, 0]
    to.scrolls = { ...to.scrolls, [screen]: [x, y] }
    run.copyScrollPositions(state.screen, screen)
  }
  if (screen === state.screen && !state.overlays.length) return run.changed()
  const note = prepareUndo(run, undo, move)
  changeScene(run, { scene: { screen, overlays: [] }, history: [...state.history, copyScene(state)], move })
  note()
}

export function goBack(run: PrototypeRun, move: TransitionStyle | null, undo: Undo = null) {
  const { state } = run
  // skip screens that have been deleted
  const at = state.history.findLastIndex(({ screen }) => run.it.doc.node(screen)?.page === run.page)
  if (at < 0) return
  const scene = state.history[at]!
  const note = prepareUndo(run, undo, move)
  const closed = state.overlays.length === scene.overlays.length + 1 && scene.screen === state.screen
  const leaving = closed
    ? state.overlays.find(({ id }) => !scene.overlays.some((o) => o.id === id))
    : undefined
  changeScene(run, { scene, history: state.history.slice(0, at), move, leaving })
  note()
}

export function openOverlay(
  run: PrototypeRun,
  overlay: OpenOverlay,
  move: TransitionStyle | null,
  undo: Undo = null,
) {
  const { state } = run
  const others = state.overlays.filter(({ id }) => id !== overlay.id)
  const isOpen = others.length < state.overlays.length
  const overlays = limitOverlayStack(run, [...others, overlay])
  // an overlay that is already open comes to the front without a transition
  const way = isOpen ? null : move
  const note = prepareUndo(run, undo, way, { coming: overlay.id })
  changeScene(run, {
    scene: { screen: state.screen, overlays },
    history: [...state.history, copyScene(state)],
    move: way,
    coming: overlay.id,
  })
  if (move) run.openingTransitions.set(overlay.id, move)
  note()
}

/** Closes the oldest overlays if there are more at one position than their stack allows. */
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
  move: TransitionStyle | null,
  undo: Undo = null,
) {
  const { state } = run
  const old = overlayContaining(run, source)
  if (!old || old.id === overlay.id) return openOverlay(run, overlay, move, undo)
  const others = state.overlays.filter(({ id }) => id !== overlay.id)
  const isOpen = others.length < state.overlays.length
  const overlays = others.map((each) => (each === old ? overlay : each))
  const note = prepareUndo(run, undo, move)
  changeScene(run, {
    scene: { screen: state.screen, overlays },
    history: [...state.history, copyScene(state)],
    move,
    // an overlay that is already open comes to the front without a transition
    coming: isOpen ? undefined : overlay.id,
    leaving: old,
  })
  note()
}

/** Returns the overlay that contains a layer, else the topmost one. */
function overlayContaining(run: PrototypeRun, source: Layer | null): OpenOverlay | null {
  const around = source && run.visibleDesignOf(source)?.overlay
  return around ?? run.state.overlays.at(-1) ?? null
}

/**
 * Removes a closed overlay from the history of the current screen, so that "back" doesn't open it again. Scenes that
 * become duplicates by this are removed too.
 */
function historyWithoutOverlay(history: readonly Scene[], now: Scene, closed: OpenOverlay): Scene[] {
  const first = history.findLastIndex(({ screen }) => screen !== now.screen) + 1
  const here = history
    .slice(first)
    .map(({ screen, overlays }) => ({ screen, overlays: overlays.filter(({ id }) => id !== closed.id) }))
    .filter((scene, i, all) => i === 0 || !isSame(scene, all[i - 1]!))
  const again = here.findLastIndex((scene) => isSame(scene, now))
  return [...history.slice(0, first), ...(again < 0 ? here : here.slice(0, again))]
}

/**
 * Closes the overlay that contains `source`, or the topmost one. Without `move`, the transition that opened it is
 * played backwards.
 */
export function closeOverlay(
  run: PrototypeRun,
  source: Layer | null,
  move?: TransitionStyle | null,
  undo: Undo = null,
) {
  const { state } = run
  const leaving = overlayContaining(run, source)
  if (!leaving) return
  const scene = { screen: state.screen, overlays: state.overlays.filter((each) => each !== leaving) }
  const history = historyWithoutOverlay(state.history, scene, leaving)
  const note = prepareUndo(run, undo, move ?? null)
  const opened = run.openingTransitions.get(leaving.id) ?? null
  changeScene(run, {
    scene,
    history,
    move: move === undefined ? opened : move,
    back: move === undefined,
    leaving,
  })
  note()
}

/** Closes an overlay after a click outside of it, if it is set to do so. Returns whether it closed. */
export function closeOnOutsideClick(run: PrototypeRun, id: string): boolean {
  const overlay = run.state.overlays.find((each) => each.id === id)
  const node = overlay && run.shownNodeOf(id)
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

/** Goes to the next or previous screen. */
export function goToNextScreen(run: PrototypeRun, direction: 1 | -1) {
  const screens = orderedScreensOf(run)
  const at = screens.findIndex(({ key }) => key === run.state.screen)
  const next = screens[at < 0 ? 0 : at + direction]
  if (next) navigateToScreen(run, next.key, null)
}
