// Draws the same page with two other canvas libraries, to compare their speed with the engine's. Follows the libraries'
// guides: groups are cached as images, groups outside the view are hidden, and a dragged shape is drawn separately.
import Konva from 'konva'
import { Application, BitmapText, Container, Graphics } from 'pixi.js'
import { type CanvasBench, HEIGHT, WIDTH, wholePageView } from './_canvas-steps.ts'
import { FONT, GROUP, groups, INNER, MIDDLE, OUTER, type Shape, SIZE, TEXT } from './_mixed-page.ts'

/**
 * Konva gets its colours as CSS strings. The padding keeps leading zeros: 0x3366 becomes #003366
 * instead of the invalid length #3366 would have as a six-digit colour.
 */
const hex = (color: number) => `#${color.toString(16).padStart(6, '0')}`

/** Whether a group is inside the view. Groups outside the view are hidden, so that they aren't drawn. */
const isGroupVisible = ({ x, y }: { x: number; y: number }, view: { x: number; y: number; zoom: number }) => {
  // The group's top left corner in canvas pixels: a group at x 50 with zoom 2 and view x -300
  // starts at -200.
  const [left, top] = [x * view.zoom + view.x, y * view.zoom + view.y]
  // A group that merely touches the edge counts as hidden, such as one whose left side is exactly
  // at WIDTH.
  return left < WIDTH && top < HEIGHT && left + GROUP.w * view.zoom > 0 && top + GROUP.h * view.zoom > 0
}

export function createKonvaBench(): CanvasBench {
  const box = document.createElement('div')
  document.body.append(box)
  const stage = new Konva.Stage({ container: box, width: WIDTH, height: HEIGHT })
  const layer = new Konva.Layer({ listening: false })
  // Has a canvas of its own above the groups, so a drag step can redraw the dragged shape without
  // them.
  const hand = new Konva.Layer({ listening: false })
  stage.add(layer, hand)
  let view = wholePageView
  // In the same order as groups, so an index such as MIDDLE finds the same group in both.
  const held: any[] = []
  // The zoom at which each group's image was made. Deleting an entry makes the next draw renew the
  // image if the group is visible.
  const kept = new Map<any, number>()
  const draw = () => {
    // Both layers need the same scale and position, or a dragged shape would jump when it changes
    // layers.
    for (const each of [layer, hand]) {
      each.scale({ x: view.zoom, y: view.zoom })
      each.position(view)
    }
    for (const [i, group] of held.entries()) {
      const visible = isGroupVisible(groups[i]!, view)
      group.visible(visible)
      // Panning keeps the zoom and so reuses the images. A hidden group keeps its old one until it
      // is visible again.
      if (!visible || kept.get(group) === view.zoom) continue
      group.clearCache()
      // The margin of 1 leaves room for the outer half of a card's stroke. With the zoom as pixel
      // ratio, one image pixel matches one canvas pixel: at zoom 0.5, a width of 200 + 2 becomes
      // 101 pixels.
      group.cache({ x: -1, y: -1, width: GROUP.w + 2, height: GROUP.h + 2, pixelRatio: view.zoom })
      kept.set(group, view.zoom)
    }
    layer.draw()
  }
  const shapeOf = ({ kind, x, y, color }: Shape) => {
    const common = { x, y, fill: hex(color), perfectDrawEnabled: false }
    const { w: width, h: height } = SIZE
    if (kind === 'text') return new Konva.Text({ ...common, text: TEXT, fontSize: FONT, fontFamily: 'Inter' })
    // Konva places an ellipse by its centre, but the shape's x and y are its top left corner.
    if (kind === 'ellipse')
      return new Konva.Ellipse({
        ...common,
        x: x + width / 2,
        y: y + height / 2,
        radiusX: width / 2,
        radiusY: height / 2,
      })
    // For other kinds this is false, and spreading false adds no properties.
    const card = kind === 'card' && { cornerRadius: 6, stroke: '#333333', strokeWidth: 1 }
    return new Konva.Rect({ ...common, width, height, ...card })
  }
  let dragged: any = null
  return {
    async open() {
      for (const { x, y, shapes } of groups) {
        const group = new Konva.Group({ x, y })
        group.add(...shapes.map(shapeOf))
        held.push(group)
      }
      layer.add(...held)
      draw()
    },
    look(next) {
      view = next
      draw()
    },
    // Resolves at once, because draw has already renewed the visible images for the current zoom.
    async whenSharp() {},
    drag(edge, step) {
      if (!step) {
        const group = held[MIDDLE]!
        dragged = group.children[edge ? OUTER : INNER]
        // The position in page coordinates, without the layer's zoom. It must be read before the
        // move, which keeps the shape's local numbers although they now count from another parent.
        const place = dragged.getAbsolutePosition(layer)
        dragged.moveTo(hand)
        dragged.position(place)
        // The group's image still contains the shape. Without a new one, the shape would also stay
        // visible at its old place.
        kept.delete(group)
        draw()
      }
      dragged.position({ x: dragged.x() + 1, y: dragged.y() + (step % 2) })
      // The groups haven't changed since step 0, so their layer isn't drawn again.
      hand.draw()
    },
    endDrag() {
      const { x, y } = groups[MIDDLE]!
      const place = dragged.position()
      dragged.moveTo(held[MIDDLE])
      // Back from page to group coordinates: 340 on the page is 40 in a group at 300.
      dragged.position({ x: place.x - x, y: place.y - y })
      kept.delete(held[MIDDLE])
      // Clears the shape from the upper layer, and the draw after it shows the shape in its
      // group's new image.
      hand.draw()
      draw()
    },
    close() {
      stage.destroy()
      box.remove()
    },
  }
}

export async function createPixiBench(): Promise<CanvasBench> {
  const app = new Application()
  // Without autoStart, Pixi draws no frames by itself, so rendering happens where this code calls
  // it.
  await app.init({ width: WIDTH, height: HEIGHT, preference: 'webgl', autoStart: false, antialias: true })
  document.body.append(app.canvas)
  const world = new Container()
  app.stage.addChild(world)
  const held: any[] = []
  const kept = new Map<any, number>()
  let view = wholePageView
  const draw = () => {
    world.scale.set(view.zoom)
    world.position.set(view.x, view.y)
    for (const [i, group] of held.entries()) {
      group.visible = isGroupVisible(groups[i]!, view)
      if (!group.visible || kept.get(group) === view.zoom) continue
      // Caching is switched off first, so that the group gets a new texture with the current
      // resolution and content.
      group.cacheAsTexture(false)
      group.cacheAsTexture({ resolution: view.zoom, antialias: true })
      kept.set(group, view.zoom)
    }
    app.render()
  }
  const shapeOf = ({ kind, x, y, color }: Shape) => {
    const { w, h } = SIZE
    const shape =
      kind === 'text'
        ? new BitmapText({ text: TEXT, style: { fontFamily: 'Inter', fontSize: FONT, fill: color } })
        : kind === 'ellipse'
          ? new Graphics().ellipse(w / 2, h / 2, w / 2, h / 2).fill(color)
          : kind === 'card'
            ? new Graphics().roundRect(0, 0, w, h, 6).fill(color).stroke({ width: 1, color: 0x333333 })
            : new Graphics().rect(0, 0, w, h).fill(color)
    // The shapes above are drawn from their own top left corner, the ellipse too, so one position
    // fits them all.
    shape.position.set(x, y)
    return shape
  }
  let dragged: any = null
  return {
    async open() {
      for (const { x, y, shapes } of groups) {
        const group = new Container()
        group.position.set(x, y)
        group.addChild(...shapes.map(shapeOf))
        held.push(group)
      }
      world.addChild(...held)
      draw()
    },
    look(next) {
      view = next
      draw()
    },
    async whenSharp() {},
    drag(edge, step) {
      if (!step) {
        const group = held[MIDDLE]
        dragged = group.children[edge ? OUTER : INNER]
        // Keeps the shape's place on screen while changing its parent, so no coordinates need
        // converting as with Konva. Added last, the shape lies above the groups.
        world.reparentChild(dragged)
        kept.delete(group)
        draw()
      }
      dragged.position.set(dragged.x + 1, dragged.y + (step % 2))
      // Enough for a drag step, as neither the view nor a group's texture has changed.
      app.render()
    },
    endDrag() {
      held[MIDDLE].reparentChild(dragged)
      kept.delete(held[MIDDLE])
      draw()
    },
    close() {
      // The first argument also removes the canvas from the page, and children destroys the groups
      // and shapes with the stage.
      app.destroy(true, { children: true })
    },
  }
}
