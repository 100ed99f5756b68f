/**
 * The code of a plugin that draws artwork which other programs don't support: a brush stroke, a text on a circle that
 * doesn't start at the circle's beginning, and a grid with fixed columns.
 */
export const POSTER = `vuzir.on('run', async () => {
  await vuzir.loadBrushesAsync('STRETCH')
  const poster = vuzir.createFrame()
  poster.name = 'Poster'
  poster.resize(400, 400)
  const black = [{ type: 'SOLID', color: { r: 0, g: 0, b: 0 } }]
  const line = vuzir.createEllipse()
  line.resize(120, 120)
  line.fills = []
  line.strokes = black
  line.strokeWeight = 16
  poster.appendChild(line)
  line.x = 20
  line.y = 20
  line.complexStrokeProperties = { type: 'BRUSH', brushType: 'STRETCH', brushName: 'INK', direction: 'FORWARD' }
  const round = vuzir.createEllipse()
  round.resize(140, 140)
  poster.appendChild(round)
  round.x = 220
  round.y = 30
  const words = vuzir.createTextPath(round, 1, 0.5)
  words.characters = 'Round and round'
  words.fontSize = 20
  const grid = vuzir.createFrame()
  poster.appendChild(grid)
  grid.resize(360, 160)
  grid.x = 20
  grid.y = 220
  grid.layoutMode = 'GRID'
  grid.gridColumnCount = 2
  grid.gridRowCount = 1
  grid.gridColumnSizes = [{ type: 'FIXED', value: 60 }, { type: 'FLEX', value: 1 }]
  for (const i of [0, 1]) {
    const box = vuzir.createRectangle()
    box.resize(30, 30)
    box.fills = black
    grid.appendChildAt(box, 0, i)
  }
  console.log(poster.id)
  vuzir.closePlugin()
})`

/**
 * The code of a plugin that creates a component with artwork which other programs don't support. It also creates
 * instances of the component: unchanged, wider, scaled, and with another text, colour and brush.
 */
export const INSTANCES = `vuzir.on('run', async () => {
  await vuzir.loadBrushesAsync('STRETCH')
  const [black, grey] = [0, 0.4].map((r) => [{ type: 'SOLID', color: { r, g: r, b: r } }])
  const ink = { type: 'BRUSH', brushType: 'STRETCH', brushName: 'INK', direction: 'FORWARD' }
  const card = vuzir.createComponent()
  card.resize(300, 140)
  card.fills = []
  const grid = vuzir.createFrame()
  card.appendChild(grid)
  grid.resize(300, 40)
  grid.x = grid.y = 0
  grid.constraints = { horizontal: 'STRETCH', vertical: 'MIN' }
  grid.layoutMode = 'GRID'
  grid.gridColumnCount = 3
  grid.gridRowCount = 1
  grid.gridColumnSizes = [{ type: 'FIXED', value: 60 }, { type: 'FLEX', value: 1 }, { type: 'FLEX', value: 2 }]
  for (const i of [0, 1, 2]) {
    const box = vuzir.createRectangle()
    box.resize(30, 30)
    box.fills = black
    grid.appendChildAt(box, 0, i)
  }
  for (const [i, name] of ['Brushed', 'Plain', 'Path'].entries()) {
    const round = vuzir.createEllipse()
    round.resize(70, 70)
    round.fills = []
    round.strokes = black
    round.strokeWeight = 10
    round.name = name
    card.appendChild(round)
    round.x = 10 + 90 * i
    round.y = 55
    if (name === 'Brushed') round.complexStrokeProperties = ink
    if (name === 'Path') {
      const words = vuzir.createTextPath(round, 1, 0.5)
      words.characters = 'Round and round'
      words.name = 'Words'
    }
  }
  const poster = vuzir.createFrame()
  poster.name = 'Poster'
  poster.resize(1000, 800)
  const place = (name, x, y) => {
    const instance = card.createInstance()
    instance.name = name
    poster.appendChild(instance)
    instance.x = x
    instance.y = y
    return { instance, find: (inner) => instance.findOne((layer) => layer.name === inner) }
  }
  place('As it is', 10, 10)
  place('Wider', 10, 160).instance.resize(600, 140)
  place('Scaled', 10, 310).instance.rescale(1.5)
  place('Words', 10, 560).find('Words').characters = 'Other words'
  place('Colour', 350, 560).find('Brushed').strokes = grey
  place('Brush', 650, 10).find('Plain').complexStrokeProperties = ink
  console.log(poster.id)
  vuzir.closePlugin()
})`
