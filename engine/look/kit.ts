import type { CanvasKit, EmbindObject } from 'canvaskit-wasm'

let loaded: CanvasKit | null = null

/** Returns the drawing module, which is shared by all engines on the page. It is also needed to combine shapes. */
export function kit(): CanvasKit {
  if (!loaded) throw new Error('The drawing module is not loaded')
  return loaded
}

export const kitLoaded = (): boolean => loaded !== null

export function setKit(module: CanvasKit): void {
  loaded = module
}

/** Native objects that are needed to draw one layer, and are deleted together afterwards. */
export class TemporaryObjects {
  private held: EmbindObject<string>[] | null = null

  deleteLater<T extends EmbindObject<string>>(object: T): T {
    // the drawing module returns nothing if it can't use the given numbers
    if (!object) return object
    if (this.held) this.held.push(object)
    else this.held = [object]
    return object
  }

  deleteAll(): void {
    if (!this.held) return
    for (const object of this.held) object.delete()
    this.held = null
  }
}
