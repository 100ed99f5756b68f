import type { CanvasKit, EmbindObject } from 'canvaskit-wasm'

let loaded: CanvasKit | null = null

/** Returns the drawing module, which all engines on the page share. Throws an error if it hasn't been loaded. */
export function kit(): CanvasKit {
  if (!loaded) throw new Error('The drawing module is not loaded')
  return loaded
}

export const kitLoaded = (): boolean => loaded !== null

export function setKit(module: CanvasKit): void {
  loaded = module
}

/** Collects the native objects that are created to draw a layer, so that they can be deleted together afterwards. */
export class TemporaryObjects {
  private held: EmbindObject<string>[] | null = null

  deleteLater<T extends EmbindObject<string>>(object: T): T {
    // the drawing module returns null instead of an object if it can't use the given numbers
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
