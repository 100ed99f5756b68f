/** A plugin that draws what other programs don't know: a brush stroke, words round a circle that begin elsewhere, a grid with fixed columns. */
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
