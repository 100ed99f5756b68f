import type { CanvasKit, EmbindObject } from 'canvaskit-wasm'

let loaded: CanvasKit | null = null

/** The module that draws; one serves the whole page. Shapes need it wherever areas are joined or cut. */
export function kit(): CanvasKit {
  if (!loaded) throw new Error('The drawing module is not loaded')
  return loaded
}

export const kitLoaded = (): boolean => loaded !== null

export function setKit(module: CanvasKit): void {
  loaded = module
}

/** Native objects made for one drawing, deleted together. */
export class Scratch {
  private held: EmbindObject<string>[] | null = null

  keep<T extends EmbindObject<string>>(object: T): T {
    // the module makes nothing of numbers that it can't draw with
    if (!object) return object
    if (this.held) this.held.push(object)
    else this.held = [object]
    return object
  }

  release(): void {
    if (!this.held) return
    for (const object of this.held) object.delete()
    this.held = null
  }
}
