import { deviceSize } from '../../src/shared/prototype/devices.ts'
import { type Scale, scaleOrder } from '../../src/shared/prototype/screens.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { type Area, areaOf } from './area.ts'
import type { Player } from './player.ts'
import { screensOf } from './screens.ts'
import { Shifts } from './scrolls.ts'
import { type Design, type Shown, showOverlays, showScreen } from './shown.ts'
import { designState, newState, type OpenOverlay, type RunState } from './state.ts'
import type { PresentEvent } from './types.ts'

/** From this share of its height on a screen counts as wide. */
const WIDE = 1.3

/** One run of a prototype, from its start to its end. */
export class Run {
  readonly it: EngineInstance
  state: RunState
  /** What the page has to hear. */
  events: PresentEvent[] = []
  #shown: readonly Shown[] | null = null
  #area: Area | null = null
  readonly #shifts = new Map<Shown, Shifts>()
  #screens: { rev: number; list: readonly DocNode[] } | null = null

  constructor(
    readonly player: Player,
    readonly page: DocNode,
    start: string,
    screen: string,
  ) {
    this.it = player.it
    this.state = newState(start, screen)
  }

  /** Something moved or changed: where everything lies is worked out again when somebody asks. */
  renew() {
    this.#shown = null
    this.#area = null
    this.#shifts.clear()
  }

  /** The same, and it has to be seen. */
  changed() {
    this.renew()
    this.it.redraw()
  }

  // ---------------------------------------------------------------- screens and scales

  get screens(): readonly DocNode[] {
    const { rev } = this.page
    if (this.#screens?.rev !== rev) this.#screens = { rev, list: screensOf(this.page) }
    return this.#screens.list
  }

  /** The size of the simulated device's screen, while one shows. */
  get device(): Vector | null {
    return this.player.options.ignoreDevice ? null : deviceSize(this.page.rec.prototypeDevice)
  }

  get allWide(): boolean {
    const { screens } = this
    return screens.length > 0 && screens.every(({ size }) => size.x >= WIDE * size.y)
  }

  get scaleOrder(): readonly Scale[] {
    return scaleOrder({
      device: this.device !== null,
      deviceType: this.page.rec.prototypeDevice?.type ?? 'NONE',
      allWide: this.allWide,
      firstFrameWidth: this.screens[0]?.size.x ?? 0,
    })
  }

  get scale(): Scale {
    return this.player.options.scale ?? this.scaleOrder[0]!
  }

  // ---------------------------------------------------------------- what is on show

  /** What stands for a design while it is on show. */
  designNode(id: string): DocNode | null {
    return this.it.doc.node(id)
  }

  #design(id: string, overlay: OpenOverlay | null): Design[] {
    const node = this.designNode(id)
    return node ? [{ id, node, overlay, scrolls: designState(this.state, id).scrolls }] : []
  }

  get area(): Area {
    const { viewport } = this.it
    const { options } = this.player
    this.#area ??= areaOf({
      canvas: { x: viewport.width, y: viewport.height },
      screen: this.designNode(this.state.screen)?.size ?? { x: 1, y: 1 },
      device: this.device,
      scale: this.scale,
      responsive: options.responsive,
      ignoreDevice: options.ignoreDevice,
      bars: options.bars,
      around: options.around,
      pushed: this.player.pushed,
    })
    return this.#area
  }

  /** The screen, then the overlays over it. */
  get shown(): readonly Shown[] {
    if (this.#shown) return this.#shown
    const { area, state } = this
    const { baseScroll, windowTop } = this.player.options
    const base = baseScroll && { x: baseScroll[0], y: baseScroll[1] }
    const screens = this.#design(state.screen, null).map((design) => showScreen(design, area, base))
    const overlays = state.overlays.flatMap((overlay) => this.#design(overlay.id, overlay))
    this.#shown = [...screens, ...showOverlays(overlays, area, windowTop)]
    return this.#shown
  }

  shiftsOf(shown: Shown): Shifts {
    let shifts = this.#shifts.get(shown)
    if (!shifts) this.#shifts.set(shown, (shifts = new Shifts(shown)))
    return shifts
  }

  /** The design on show that a layer lies in. */
  shownAround(layer: Layer): Shown | null {
    const tops = new Map(this.shown.map((shown) => [shown.node as Layer, shown]))
    for (let up: Layer | null = layer; up; up = up.parent) {
      const found = tops.get(up)
      if (found) return found
    }
    return null
  }
}
