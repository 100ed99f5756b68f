import type { Gesture, PointerInput } from '../../core-interfaces.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { GUID } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'

/** Drags a ruler guide. Dropping it on the ruler removes it. */
export class GuideDrag implements Gesture {
  readonly label: string
  readonly cursor
  readonly #write: Write
  readonly #guid: GUID
  #over = false

  constructor(
    readonly it: EngineInstance,
    readonly page: DocNode,
    readonly axis: 'X' | 'Y',
    /** Distance from the canvas's edge to the end of the ruler, in CSS pixels. */
    readonly thickness: number,
    guide: GUID | null,
  ) {
    this.label = guide ? 'Move guide' : 'Add guide'
    this.cursor = { kind: 'RESIZE', angle: axis === 'X' ? 0 : 90 }
    this.#write = it.steps.begin('gesture', this.label)
    this.#guid = guide ?? it.doc.newGuid()
  }

  move(p: PointerInput) {
    const at = this.axis === 'X' ? p.page.x : p.page.y
    const offset = this.it.view.snapToPixelGrid ? Math.round(at) : at
    this.#over = (this.axis === 'X' ? p.x : p.y) < this.thickness
    const others = (this.page.rec.guides ?? []).filter((guide) => !isSameGuid(guide.guid, this.#guid))
    this.#write.set(this.page, { guides: [...others, { axis: this.axis, offset, guid: this.#guid }] })
    this.it.redraw()
  }

  finish() {
    if (!this.#over) return
    const others = (this.page.rec.guides ?? []).filter((guide) => !isSameGuid(guide.guid, this.#guid))
    this.#write.set(this.page, { guides: others.length ? others : undefined })
  }
}

export function isSameGuid(a: GUID | undefined, b: GUID | undefined): boolean {
  return a?.sessionID === b?.sessionID && a?.localID === b?.localID
}

/** Returns the ruler guide that is at most 3 pixels away from a position on the canvas. */
export function guideAt(engine: EngineInstance, x: number, y: number) {
  const page = engine.shownPage
  if (!page || !engine.view.rulers) return null
  for (const guide of page.rec.guides ?? []) {
    const at = engine.toScreen(guide.offset ?? 0, guide.offset ?? 0)
    if (Math.abs(guide.axis === 'Y' ? at.y - y : at.x - x) <= 3) return guide
  }
  return null
}
