import type { PlayerView } from '../core-interfaces.ts'
import { E_BUSY, E_NOT_FOUND, OK, type Status } from '../engine.ts'
import type { VisibleArea } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Vector } from '../layer.ts'
import type { CanvasPainter } from '../paint/canvas.ts'
import { prepareLinkedScreens } from './prepare-designs.ts'
import { PrototypeRun } from './run.ts'
import { restoreRun, serializeRun } from './save-restore.ts'
import { screenContaining, startingScreenOf } from './screens.ts'
import { clampFromZero } from './scroll-offsets.ts'
import { PrototypeStage } from './stage.ts'
import type { MediaReport, PresentationScale, PresentOptions } from './types.ts'

/** The player's settings. `scale` and `baseScroll` are null until they are set. */
export type Options = Omit<PresentOptions, 'scale' | 'baseScroll'> & {
  scale: PresentationScale | null
  baseScroll: [x: number, y: number] | null
}

const DEFAULTS: Options = {
  host: 'other',
  websiteBehaviours: true,
  scale: null,
  responsive: false,
  hints: true,
  shortcuts: true,
  deviceFrame: true,
  ignoreDevice: false,
  baseScroll: null,
  windowTop: 0,
  bars: { top: 0, bottom: 0, under: false },
  around: [0, 0, 0, 0],
}

/** Plays the prototypes of one engine instance. The options are kept from one run to the next. */
export class Player implements PlayerView {
  readonly options: Options = { ...DEFAULTS }
  run: PrototypeRun | null = null
  /** The state of the last stopped run, so that a new run can continue it. */
  #kept: { page: string; start: string; screen: string; text: string } | null = null
  #viewer: EngineInstance['viewer'] = null
  /** Returns the current time in milliseconds. Tests replace it. */
  now = () => performance.now()
  /** How far the view of a device larger than the canvas has been scrolled, in CSS pixels. */
  deviceViewOffset: Vector = { x: 0, y: 0 }

  /**
   * How many jumps were requested for each layer's video. The web page compares these numbers across runs, so they
   * aren't reset.
   */
  readonly jumpCounts = new Map<string, number>()

  constructor(readonly it: EngineInstance) {}

  get active(): boolean {
    return this.run !== null
  }

  start({ page, node, resume }: { page?: string; node?: string; resume?: boolean }): Status {
    const { it } = this
    if (it.steps.open) return E_BUSY
    this.stop()
    const asked = it.doc.node(node)
    // a link may name a screen without its page
    const home = page === undefined ? (asked?.page ?? it.shownPage) : it.doc.node(page)
    if (!home || home.page !== home) return E_NOT_FOUND
    const chosen = asked?.page === home ? screenContaining(asked) : null
    const kept = resume && this.#kept?.page === home.key ? this.#kept : null
    const goesOn = kept && (!chosen || chosen.key === kept.start || chosen.key === kept.screen)
    const first = (goesOn && it.doc.node(kept.start)) || chosen || startingScreenOf(home)
    if (!first) return E_NOT_FOUND
    it.showPage(home)
    it.completeLayoutAround(first)
    it.updateDerivedState()
    const run = new PrototypeRun(this, home, first.key, first.key)
    this.run = run
    // make the document read-only while the prototype is running
    this.#viewer = it.viewer
    it.viewer ??= { devEdits: false, inspect: false }
    run.prepareScene()
    if (goesOn) restoreRun(run, kept.text)
    const canvas = it.canvas as CanvasPainter | null
    if (canvas) {
      const stage = new PrototypeStage(run)
      canvas.stage = stage
      run.sceneTransition.createSceneImage = (of) => stage.captureScene(of)
    }
    it.redraw()
    return OK
  }

  /** Starts the prototype again from its first screen, without any changes of the last run. */
  restart() {
    const { run } = this
    if (!run || !startingScreenOf(run.page)) return
    const { start } = run.state
    const events = run.events
    this.start({ page: run.page.key, node: start })
    if (this.run) this.run.events = [...events, { type: 'RESTARTED' }]
  }

  stop() {
    const { it, run } = this
    if (!run) return
    const { start, screen } = run.state
    this.#kept = { page: run.page.key, start, screen, text: serializeRun(run) }
    run.end()
    this.run = null
    it.viewer = this.#viewer
    const canvas = it.canvas as CanvasPainter | null
    canvas?.stage?.end()
    if (canvas) {
      canvas.stage = null
      // the canvas didn't track changes of the page during the run, so its cached pixels are outdated
      canvas.discardCachedPixels()
    }
    it.redraw()
  }

  handleMediaReport(layerId: string, report: MediaReport): boolean {
    const { run } = this
    if (!run) return false
    run.invalidatePositions()
    return run.media.handleReport(layerId, report)
  }

  get view(): VisibleArea | null {
    return this.run?.view ?? null
  }

  /** Scrolls the view of a device that is larger than the canvas. Returns false if it can't be scrolled further. */
  scrollDeviceView({ x, y }: Vector): boolean {
    const { run, it } = this
    const device = run?.area.device
    if (!run || !device) return false
    const [left, top, right, bottom] = this.options.around
    const most = {
      x: Math.max(0, device.width - (it.viewport.width - left - right)),
      y: Math.max(0, device.height - (it.viewport.height - top - bottom)),
    }
    const pushed = {
      x: clampFromZero(this.deviceViewOffset.x + x, most.x),
      y: clampFromZero(this.deviceViewOffset.y + y, most.y),
    }
    if (pushed.x === this.deviceViewOffset.x && pushed.y === this.deviceViewOffset.y) return false
    this.deviceViewOffset = pushed
    run.changed()
    return true
  }

  applyRemoteChange<T>(apply: () => T): T {
    return this.run ? this.run.applyRemoteChange(apply) : apply()
  }

  withoutPrototypeChanges<T>(fn: () => T): T {
    return this.run ? this.run.runChanges.withoutRunChanges(fn) : fn()
  }

  prepareNext(until: number): boolean {
    return this.run ? prepareLinkedScreens(this.run, until) : false
  }

  pause() {
    this.run?.clock.pause()
  }

  tick() {
    const { run } = this
    if (!run) return
    run.clock.hasNewTimer = false
    run.tick(this.now())
  }

  get waits(): boolean {
    return this.run?.clock.hasNewTimer ?? false
  }

  nextFrame(): number | null {
    return this.run?.nextFrame ?? null
  }
}

const players = new WeakMap<EngineInstance, Player>()

export function playerOf(engine: EngineInstance): Player {
  let player = players.get(engine)
  if (!player) {
    players.set(engine, (player = new Player(engine)))
    engine.player = player
  }
  return player
}
