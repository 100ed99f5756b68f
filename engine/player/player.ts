import { E_BUSY, E_NOT_FOUND, OK, type Status } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { PlayerView } from '../kernel.ts'
import type { Vector } from '../layer.ts'
import type { CanvasPainter } from '../paint/canvas.ts'
import { Run } from './run.ts'
import { designAround, firstOf } from './screens.ts'
import { Stage } from './stage.ts'
import type { PresentOptions, Scale } from './types.ts'

/** `scale` and `baseScroll` are null until somebody chooses them. */
export type Options = Omit<PresentOptions, 'scale' | 'baseScroll'> & {
  scale: Scale | null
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

/** What plays an engine's prototypes. Options outlive the runs. */
export class Player implements PlayerView {
  readonly options: Options = { ...DEFAULTS }
  run: Run | null = null
  /** How far a device larger than the canvas is pushed. */
  pushed: Vector = { x: 0, y: 0 }

  constructor(readonly it: EngineInstance) {}

  get active(): boolean {
    return this.run !== null
  }

  start({ page, node }: { page?: string; node?: string; resume?: boolean }): Status {
    const { it } = this
    if (it.steps.open) return E_BUSY
    this.stop()
    const home = page === undefined ? it.shownPage : it.doc.node(page)
    if (!home || home.page !== home) return E_NOT_FOUND
    const asked = it.doc.node(node)
    const first = asked?.page === home ? (designAround(asked) ?? firstOf(home)) : firstOf(home)
    if (!first) return E_NOT_FOUND
    it.showPage(home)
    it.layOutAround(first)
    it.settle()
    this.run = new Run(this, home, first.key, first.key)
    const canvas = it.canvas as CanvasPainter | null
    if (canvas) canvas.stage = new Stage(this.run)
    it.redraw()
    return OK
  }

  stop() {
    const { it, run } = this
    if (!run) return
    this.run = null
    const canvas = it.canvas as CanvasPainter | null
    canvas?.stage?.end()
    if (canvas) canvas.stage = null
    it.redraw()
  }

  tick() {
    this.run?.renew()
  }

  nextFrame(): number | null {
    return null
  }
}

const players = new WeakMap<EngineInstance, Player>()

export function playerOf(it: EngineInstance): Player {
  let player = players.get(it)
  if (!player) {
    players.set(it, (player = new Player(it)))
    it.player = player
  }
  return player
}
