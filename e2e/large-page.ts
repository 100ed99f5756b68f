import type { Engine } from '../engine/index.ts'

/**
 * Performs typical actions on a large page and measures each of them. Returns counters, which are the same on every
 * machine, and times in ms for the benchmark. Runs in the browser, so it can't use anything outside this function.
 */
export async function measureLargePage(engine: Engine, documentBytes: Uint8Array) {
  const canvas = engine.canvas!
  const [width, height] = [canvas.width, canvas.height]
  const pause = (ms = 0) => new Promise((done) => setTimeout(done, ms))
  const median = (list: number[]) => list.toSorted((a, b) => a - b)[list.length >> 1]!
  const total = (name: string) => engine.stats()[name] as number
  /** Returns how much some of the engine's counters increase while `work` runs. */
  const counting = async (work: () => unknown) => {
    const names = ['layersPainted', 'recorded', 'tilesPainted', 'outlinesMade']
    const before = names.map(total)
    await work()
    const [layers, chunks, tiles, outlines] = names.map((name, i) => total(name) - before[i]!)
    return { layers: layers!, chunks: chunks!, tiles: tiles!, outlines: outlines! }
  }
  const frame = () => {
    const start = performance.now()
    engine.frameNow()
    return performance.now() - start
  }
  const pixels = () => {
    const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
    engine.frameNow()
    context.drawImage(canvas, 0, 0)
    return new Uint32Array(context.getImageData(0, 0, width, height).data.buffer)
  }
  const complete = async () => {
    const start = performance.now()
    do {
      engine.frameNow()
      await pause()
    } while (engine.stats().unfinished)
    return performance.now() - start
  }
  /** Waits until the engine has finished all work that it postponed when the document was opened. */
  const rest = async () => {
    while (engine.deriveNext(50)) await pause()
    await complete()
    await pause(600)
    await complete()
  }
  const pointer = (type: 0 | 1 | 2, x: number, y: number, buttons: number) =>
    engine.pointer(type, x, y, 0, buttons, 0, 0.5, 1, 0, 0)
  const [DOWN, MOVE, UP] = [0, 1, 2] as const
  const onScreen = (ref: string) => {
    const box = engine.pageBox([ref])!
    const { x, y, zoom } = engine.getCamera()
    return [(box.x + box.width / 2) * zoom + x, (box.y + box.height / 2) * zoom + y] as const
  }

  // The document's images can't be loaded here. A frame that waited for them would therefore never be finished.
  engine.loadKiwi(documentBytes)
  engine.command('ZOOM_TO_FIT')
  const fitted = engine.getCamera()
  const shown = (picture: Uint32Array) => picture.filter((pixel) => pixel !== picture[0]).length
  const standIns = shown(pixels())
  await rest()
  const firstFrame = { covered: standIns / shown(pixels()) }

  const page = engine.getSelection().pageId
  const nodes = engine.readNodes([page], { subtree: true, fields: ['parentIndex'] })
  const tops = nodes.filter((node) => node.parentIndex?.guid === page).map((node) => node.guid)

  const move = (by: number) => engine.setCamera({ ...fitted, x: fitted.x + by })
  for (const by of [-40, 40]) {
    move(by)
    await complete()
  }
  const panTimes: number[] = []
  const pan = await counting(async () => {
    for (let i = 0; i <= 40; i++) {
      move(40 - 2 * i)
      panTimes.push(frame())
      await pause()
    }
  })

  const zoomTo = (zoom: number) => {
    const by = zoom / fitted.zoom
    engine.setCamera({
      x: width / 2 + (fitted.x - width / 2) * by,
      y: height / 2 + (fitted.y - height / 2) * by,
      zoom,
    })
  }
  // Run all steps in one task. Otherwise, a pause on a busy machine could end the zoom gesture too early
  const zoom = await counting(() => {
    for (let i = 1; i <= 20; i++) {
      zoomTo(fitted.zoom * (0.25 / fitted.zoom) ** (i / 20))
      frame()
    }
  })
  const sharpAfter = await complete()
  await rest()

  const middle = engine.screenToWorld(width / 2, height / 2)
  const far = (ref: string) => {
    const box = engine.pageBox([ref])!
    return Math.hypot(box.x - middle.x, box.y - middle.y)
  }
  const screen = tops.reduce((a, b) => (far(a) < far(b) ? a : b))
  const inScreen = engine.readNodes([screen], {
    subtree: true,
    fields: ['type', 'name', 'fontSize', 'effects'],
  })
  const photo = inScreen.find((node) => node.name === 'Picture')!.guid
  const icon = inScreen.find((node) => node.type === 'VECTOR')!.guid

  const chrome = await counting(() => {
    const [x, y] = onScreen(photo)
    pointer(MOVE, x, y, 0)
    frame()
    engine.setSelection([photo])
    frame()
    engine.setPresence([
      { id: 'ada', name: 'Ada', color: '#f00', cursor: middle, selection: [screen], chat: null },
    ])
    frame()
    engine.setPresence([])
  })

  const [x, y] = onScreen(photo)
  const start = engine.pageBox([photo])!
  const drag = { layers: 0, meeting: 0, over: 0, chunks: 0, events: 0 }
  let events = 0
  const off = engine.on('NODES_CHANGED', () => events++)
  pointer(DOWN, x, y, 1)
  for (let i = 1; i <= 10; i++) {
    const from = engine.pageBox([photo])!
    events = 0
    const { layers, chunks, tiles } = await counting(() => {
      pointer(MOVE, x, y + 4 + i * 3, 1)
      frame()
    })
    const to = engine.pageBox([photo])!
    // a layer on the border of two tiles is painted twice, once into each tile
    const meeting =
      tiles *
      inScreen.filter(({ guid, type, fontSize, effects = [] }) => {
        const box = engine.pageBox([guid])!
        // shadows and characters extend beyond a layer's box, and antialiased edges by some pixels
        const shadows = effects.map((e) => (e.type === 'DROP_SHADOW' ? 1.5 * e.radius! + e.offset!.y : 0))
        const reach = Math.max(type === 'TEXT' ? fontSize! : 0, ...shadows) + 3 / 0.25
        const apart = (a: number, aSide: number, b: number, bSide: number) =>
          a - reach > b + bSide || b > a + aSide + reach
        return [from, to].some(
          (b) => !apart(box.x, box.width, b.x, b.width) && !apart(box.y, box.height, b.y, b.height),
        )
      }).length
    if (!drag.meeting || layers - meeting > drag.over)
      Object.assign(drag, { layers, meeting, over: layers - meeting })
    drag.chunks = Math.max(drag.chunks, chunks)
    drag.events = Math.max(drag.events, events)
  }
  pointer(UP, x, y + 34, 0)
  off()
  const dragged = { by: engine.pageBox([photo])!.y - start.y, label: engine.undoState().undoLabel }
  engine.undo()
  const undone = engine.pageBox([photo])!.y === start.y
  engine.setSelection([])
  await rest()

  const colour = await counting(async () => {
    engine.setProps([icon], { fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 1, a: 1 } }] })
    await rest()
  })

  for (const by of [0.5, 1]) {
    zoomTo(by)
    await complete()
  }
  let fitTime = 0
  const fit = await counting(async () => {
    engine.setCamera(fitted)
    fitTime = await complete()
  })

  engine.setSelection(tops)
  const [allX, allY] = onScreen(screen)
  const allTimes: number[] = []
  let step = 0
  const carry = () => {
    const begun = performance.now()
    pointer(MOVE, allX + 10 + (++step % 2) * 20, allY + 10, 1)
    frame()
    allTimes.push(performance.now() - begun)
  }
  pointer(DOWN, allX, allY, 1)
  // continue the drag until a frame no longer has to paint layers
  while ((await counting(carry)).layers > 0 && step < 2000) await pause()
  const catchingUp = allTimes.splice(0)
  const dragAll = await counting(() => {
    for (let i = 0; i < 21; i++) carry()
  })
  pointer(MOVE, allX + 60, allY + 10, 1)
  const underHand = pixels()
  await pause(200)
  await complete()
  // Count the pixels in which only one of the two images shows a layer, while the other shows the empty page
  const astray = pixels().filter(
    (pixel, i) => (pixel === underHand[0]) !== (underHand[i] === underHand[0]),
  ).length
  pointer(UP, allX + 60, allY + 10, 0)
  engine.undo()
  engine.setSelection([])
  await rest()

  const subjects = tops.slice(-1000)
  let thumbnailTime = 0
  const thumbnails = await counting(() => {
    const begun = performance.now()
    for (const node of subjects) engine.renderNodeThumbnailPixels({ node, maxSize: 48 })
    thumbnailTime = (performance.now() - begun) / subjects.length
    frame()
  })

  return {
    firstFrame,
    pan: { ...pan, time: median(panTimes) },
    zoom: { ...zoom, sharpAfter },
    chrome,
    drag: { ...drag, ...dragged, undone },
    colour,
    fit: { ...fit, tops: tops.length, time: fitTime },
    dragAll: {
      ...dragAll,
      time: median(allTimes),
      worst: Math.max(...catchingUp),
      catchingUp: catchingUp.reduce((a, b) => a + b),
      astray: astray / shown(underHand),
    },
    thumbnails: { ...thumbnails, time: thumbnailTime },
  }
}

export type LargePageCosts = Awaited<ReturnType<typeof measureLargePage>>

/**
 * Shows ten pages at several zoom levels, twice. Returns the engine's memory use on the first page before and after
 * each round.
 */
export async function measureMemoryOfTenPages(engine: Engine, documentBytes: Uint8Array) {
  const complete = async () => {
    do {
      engine.frameNow()
      await new Promise((done) => setTimeout(done))
    } while (engine.stats().unfinished)
  }
  /** Waits until the tiles next to the visible area are painted, too. Each frame paints only a few of them. */
  const rest = async () => {
    let painted: number | string | undefined
    while (painted !== (painted = engine.stats().tilesPainted))
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  }
  const show = async (page: string, zooms: number[]) => {
    engine.setCurrentPage(page)
    for (const zoom of zooms) {
      engine.setCamera({ x: 0, y: 0, zoom })
      await complete()
    }
    await rest()
    const { pictures, tiles, objects } = engine.stats()
    return { pictures, tiles, objects }
  }
  engine.loadKiwi(documentBytes)
  engine.deriveNext(Number.POSITIVE_INFINITY)
  const [first, ...others] = engine.pages().map(({ guid }) => guid)
  await show(others[0]!, [0.2])
  const start = await show(first!, [0.2])
  const rounds = []
  for (let round = 0; round < 2; round++) {
    let most = 0
    for (const page of others) most = Math.max(most, (await show(page, [0.05, 0.2])).objects)
    rounds.push({ held: await show(first!, [0.2]), most, memory: engine.memoryBytes() })
  }
  return { pages: others.length, start, rounds }
}
