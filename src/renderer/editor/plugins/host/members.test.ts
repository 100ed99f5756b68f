/*
 * Runs plugin scripts against the engine and checks how layer properties and functions behave. The
 * helpers in SAME are placed before each script and log only what differs from the expectation, so
 * a script that passes logs nothing and each test expects an empty list. Errors that a script
 * doesn't catch are logged too, which makes the test fail with their message and stack. Each test
 * starts with its own empty document, so layers from one test can't influence another.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { testEngine } from '../../../../../engine/fixture.ts'
import { startPaintingInNode } from '../../../../../engine/look/fixture.ts'
import { emptyDocument, runPluginAndGetLog } from './fixture.ts'
import { READ, VALUES } from './samples.ts'

/**
 * Filled by beforeAll. Code at the top level of the module must not read it, but the default
 * engine of tells can, because a default parameter is evaluated at each call.
 */
let kit: CanvasKit
// The kit is started once and shared by the tests, while documents are created for each of them.
beforeAll(async () => {
  kit = await startPaintingInNode()
})

/** Functions for the plugins in these tests. They log every value that differs from the expected one. */
const SAME = `
const plain = (value) => value === vuzir.mixed ? 'mixed' : JSON.stringify(value, (_key, each) =>
  typeof each === 'number' ? Math.round(each * 1e4) / 1e4 : each)
const same = (what, actual, expected) => {
  if (plain(actual) !== plain(expected)) console.log(what + ' is ' + plain(actual) + ', not ' + plain(expected))
}
const keeps = (node, values) => {
  for (const [name, value] of Object.entries(values)) {
    try { node[name] = value } catch (error) { console.log(name + ': ' + error.message) }
    same(name, node[name], value)
  }
}
const refuses = (run, reason) => {
  try { run() } catch (error) { return same('the refusal', error.message, reason) }
  console.log(reason + ' was not said')
}`

/**
 * Runs the code as the plugin's "run" handler and returns the log. The handler is async, so
 * scripts can use await. closePlugin comes after the catch, so the plugin is closed even if the
 * code throws. In the helpers, numbers are rounded to four decimal places before they are
 * compared, so 0.1 + 0.2 equals 0.3, and refuses also logs if nothing was thrown at all. A caller
 * passes its own engine if it needs the document afterwards.
 */
const tells = (code: string, engine = emptyDocument(kit)) =>
  runPluginAndGetLog(
    engine,
    `${SAME}
    vuzir.on('run', async () => {
      try { ${code} } catch (error) { console.log(error.message + ' ' + error.stack) }
      vuzir.closePlugin()
    })`,
  )

// The text part shows how ranges and the whole layer relate. In "one two", only the first three
// characters become bold. The range from 0 to 3 then has the weight 700, while the weight of the
// whole text is mixed and its fonts are listed as Regular, then Bold.
test('properties that depend on the parent or on each other return the written values', async () => {
  // Kept in a variable because the document is encoded after the script has ended.
  const engine = emptyDocument(kit)
  // The child is put into an auto-layout row first, because values such as FILL refer to the
  // parent's layout. keeps reads each property right after writing it, before it writes the next
  // one. A top padding of 3 and a bottom padding of 4 make verticalPadding mixed. The first
  // transform of the box must read as a rotation of -90. Later the box is placed at 5, 6 in a row
  // at 100, 200, which gives the absolute position 105, 206. Its size of 100 by 100 is the one a
  // new rectangle has.
  const told = await tells(
    `const page = vuzir.currentPage
    const row = vuzir.createFrame()
    row.layoutMode = 'HORIZONTAL'
    const child = vuzir.createFrame()
    row.appendChild(child)
    keeps(child, { layoutSizingHorizontal: 'FILL', layoutSizingVertical: 'FIXED', layoutAlign: 'STRETCH', layoutGrow: 0,
      layoutPositioning: 'ABSOLUTE', minWidth: 5, maxWidth: 900, minHeight: 6, maxHeight: 800 })
    keeps(row, { primaryAxisSizingMode: 'FIXED', counterAxisSizingMode: 'AUTO', paddingTop: 3, paddingBottom: 4,
      horizontalPadding: 7, layoutSizingHorizontal: 'HUG', layoutSizingVertical: 'FIXED' })
    same('verticalPadding', row.verticalPadding, vuzir.mixed)

    const box = vuzir.createRectangle()
    keeps(box, { strokeTopWeight: 1, strokeRightWeight: 2, strokeBottomWeight: 3, strokeLeftWeight: 4,
      topLeftRadius: 1, topRightRadius: 2, bottomLeftRadius: 3, bottomRightRadius: 4,
      relativeTransform: [[0, -1, 30], [1, 0, 40]] })
    same('rotation', box.rotation, -90)
    row.appendChild(box)
    box.layoutPositioning = 'ABSOLUTE'
    box.relativeTransform = [[1, 0, 5], [0, 1, 6]]
    row.x = 100
    row.y = 200
    same('absoluteTransform', box.absoluteTransform, [[1, 0, 105], [0, 1, 206]])
    same('absoluteBoundingBox', box.absoluteBoundingBox, { x: 105, y: 206, width: 100, height: 100 })
    same('top', box.getTopLevelFrame() === row, true)

    const line = vuzir.createLine()
    keeps(line, { strokeCap: 'ROUND', 
      variableWidthStrokeProperties: { widthProfile: 'CUSTOM', variableWidthPoints: [{ position: 0.25, width: 1 }] },
      complexStrokeProperties: { type: 'DYNAMIC', frequency: 1, wiggle: 2, smoothen: 0.5 } })
    line.complexStrokeProperties = { type: 'BASIC' }
    same('stroke', line.complexStrokeProperties, { type: 'BASIC' })

    for (const [kind, name] of [['Paint', 'fillStyleId'], ['Paint', 'strokeStyleId'], ['Effect', 'effectStyleId'], ['Grid', 'gridStyleId']])
      keeps(child, { [name]: vuzir['create' + kind + 'Style']().id })
    child.fillStyleId = ''
    same('fillStyleId', child.fillStyleId, '')

    const text = vuzir.createText()
    text.characters = 'one two'
    keeps(text, { textDecorationThickness: { unit: 'PERCENT', value: 10 }, listSpacing: 4, textStyleId: vuzir.createTextStyle().id })
    same('ranges', [text.getRangeParagraphSpacing(0, 2), text.getRangeIndentation(0, 2), text.getRangeTextStyleId(0, 2),
      text.getRangeListOptions(0, 2), text.getRangeBoundVariable(0, 2, 'fontSize')], [0, 0, '', { type: 'NONE' }, null])
    refuses(() => text.setRangeIndentation(0, 2, 1), 'setRangeIndentation is not supported in Mirelo yet')
    text.setRangeFontName(0, 3, { family: 'Inter', style: 'Bold' })
    same('fonts', text.getRangeAllFontNames(0, 7).map(({ style }) => style), ['Regular', 'Bold'])
    same('fontWeight', text.fontWeight, vuzir.mixed)
    same('range', text.getRangeFontWeight(0, 3), 700)

    page.selection = [box]
    same('selection', page.selection[0] === box, true)
    refuses(() => { page.selection = 3 }, 'in set_selection: Expected an array of nodes')
    box.name = 'Reopened'`,
    engine,
  )
  expect(told).toEqual([])

  // The second engine gets nothing but the encoded bytes, so what the next script finds must have
  // survived saving and loading.
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  // The box is found by the name that the first script gave it last. The expected 1, 4 and 4 are
  // its top stroke, left stroke and bottom right radius. The expected x is 5 from the second
  // transform, not 30 from the first.
  const again = await tells(
    `const box = vuzir.root.findOne((node) => node.name === 'Reopened')
    same('sides', [box.strokeTopWeight, box.strokeLeftWeight, box.bottomRightRadius, box.x], [1, 4, 4, 5])`,
    reopened,
  )
  expect(again).toEqual([])
})

// Covers a group, a boolean operation, an instance, a component set, a transform group and a text
// path. Each property in VALUES that a layer has is written first, and only then are the
// differences collected, so a later write that spoils an earlier value is noticed too.
test('layers that were created from other layers accept all their properties', async () => {
  const engine = emptyDocument(kit)
  // The values are pasted into the script as JSON, so samples must survive JSON.stringify.
  // createRectangle is called through a variable here, which means it has to work without vuzir as
  // its "this". A refused write is logged with the layer's type and the property's name, and the
  // loop goes on, so one run shows each property that fails.
  const told = await tells(
    `const VALUES = ${JSON.stringify(VALUES)}
    ${READ}
    const page = vuzir.currentPage
    const box = vuzir.createRectangle
    const component = vuzir.createComponent()
    component.appendChild(box())
    const ring = vuzir.createEllipse()
    const all = [vuzir.group([box(), box()], page), vuzir.union([box(), box()], page), component.createInstance(),
      vuzir.combineAsVariants([vuzir.createComponent(), vuzir.createComponent()], page),
      vuzir.transformGroup([box()], page, -1, [{ type: 'REPEAT', count: 3, unitType: 'PIXELS', offset: 30, repeatType: 'LINEAR', axis: 'HORIZONTAL' }]),
      vuzir.createTextPath(ring, 0, 0)]
    for (const node of all) {
      for (const [name, value] of Object.entries(VALUES))
        if (name in node) try { node[name] = value } catch (error) { console.log(node.type + '.' + name + ': ' + error.message) }
      for (const difference of differences(node)) console.log(difference)
    }`,
    engine,
  )
  expect(told).toEqual([])
})

// Rows come before columns in the positions: appendChildAt(a, 2, 1) puts the layer in row 2 and
// column 1, both counted from 0.
test('grids: rows, columns, positions of children and invalid values', async () => {
  // The row count is set to 3 before the three row sizes, because a list of sizes must be as long
  // as the count. That is also why an empty list of column sizes is refused. reorderRows(0, 2)
  // turns FIXED, FLEX, HUG into FLEX, FIXED, HUG: the target 2 is counted before the row is taken
  // out, so the row ends up at index 1.
  const told = await tells(
    `const grid = vuzir.createFrame()
    grid.layoutMode = 'GRID'
    keeps(grid, { gridRowCount: 3, gridColumnCount: 3, gridRowGap: 4, gridColumnGap: 5,
      gridRowSizes: [{ type: 'FIXED', value: 20 }, { type: 'FLEX', value: 2 }, { type: 'HUG' }] })
    const [a, b] = [vuzir.createRectangle(), vuzir.createRectangle()]
    grid.appendChildAt(a, 2, 1)
    same('place', [a.gridRowAnchorIndex, a.gridColumnAnchorIndex], [2, 1])
    keeps(a, { gridRowAnchorIndex: 0, gridColumnAnchorIndex: 2 })
    a.setGridChildPosition(1, 0)
    same('place', [a.gridRowAnchorIndex, a.gridColumnAnchorIndex], [1, 0])
    grid.reorderRows(0, 2)
    same('sizes', grid.gridRowSizes.map(({ type }) => type), ['FLEX', 'FIXED', 'HUG'])
    refuses(() => grid.appendChildAt(b, 9, 0), 'in appendChildAt: Row index 9 is out of bounds for a grid with 3 columns and 3 rows')
    refuses(() => { grid.gridRowCount = 1.5 }, 'in set_gridRowCount: Expected an integer greater than or equal to 1')
    refuses(() => { grid.gridColumnSizes = [] }, 'in set_gridColumnSizes: Grid track sizes must be the same length as the grid column count')
    keeps(grid, { gridAutoTracks: 'ROWS' })`,
  )
  expect(told).toEqual([])
})

// Much of the script builds on earlier steps. The frame has two children, and insertChild moves
// the text to the front instead of adding it again, so the count stays 2. The same box and frame
// are then resized, measured and linked, so a change to one step can alter the numbers expected
// later.
test('all functions that create, combine or measure layers work', async () => {
  // The box starts 100 wide in a frame that is 100 wide and stretches with it. Resizing the frame
  // to 200 without constraints leaves the box at 100. Resizing it to 300 with constraints adds
  // 100, so the box becomes 200 wide. Rescaling by 2 then gives a frame of 600, a box of 400 and a
  // stroke of 4 instead of 2, and the CSS width must agree with 400px.
  const told = await tells(
    `const page = vuzir.currentPage
    const pair = () => [vuzir.createRectangle(), vuzir.createEllipse()]
    for (const operation of ['union', 'subtract', 'intersect', 'exclude'])
      same(operation, vuzir[operation](pair(), page).type, 'BOOLEAN_OPERATION')
    const svg = vuzir.createNodeFromSvg('<svg width="20" height="10"><rect width="20" height="10" fill="red"/></svg>')
    same('svg', [svg.type, svg.width, svg.height, svg.x, svg.children.length], ['FRAME', 20, 10, 0, 1])
    const component = vuzir.createComponentFromNode(vuzir.createFrame())
    same('component', component.type, 'COMPONENT')
    refuses(() => vuzir.createComponentFromNode(component), 'Cannot create a component from a COMPONENT')
    const key = component.addComponentProperty('Shown', 'BOOLEAN', true)
    same('key', component.editComponentProperty(key, { name: 'Visible' }), key)
    same('definitions', Object.values(component.componentPropertyDefinitions)[0].type, 'BOOLEAN')

    const box = vuzir.createRectangle()
    const inner = vuzir.createText()
    const frame = vuzir.createFrame()
    frame.appendChild(box)
    frame.appendChild(inner)
    frame.insertChild(0, inner)
    same('order', [frame.children[0] === inner, frame.findChild((node) => node === box) === box, frame.findChildren().length], [true, true, 2])
    box.constraints = { horizontal: 'STRETCH', vertical: 'MIN' }
    frame.resizeWithoutConstraints(200, 100)
    same('alone', box.width, 100)
    frame.resize(300, 100)
    same('stretched', box.width, 200)
    box.strokeWeight = 2
    frame.rescale(2)
    same('scaled', [frame.width, box.width, box.strokeWeight], [600, 400, 4])
    const css = await box.getCSSAsync()
    same('css', css.width, '400px')

    box.setPluginData('a', 'b')
    box.setSharedPluginData('team', 'c', 'd')
    same('data', [box.getPluginData('a'), box.getPluginDataKeys(), box.getSharedPluginData('team', 'c'), box.getSharedPluginDataKeys('team')], ['b', ['a'], 'd', ['c']])
    same('relaunch', box.getRelaunchData(), {})

    const measured = page.addMeasurement({ node: box, side: 'LEFT' }, { node: frame, side: 'RIGHT' }, { freeText: 'Gap' })
    same('measured between', [page.measurements[0].start.node === box, page.measurements[0].end.node === frame], [true, true])
    same('measured', [page.measurements.length, measured.freeText, page.editMeasurement(measured.id, { freeText: 'Wide' }).freeText], [1, 'Gap', 'Wide'])
    refuses(() => page.addMeasurement({ node: box, side: 'LEFT' }, { node: frame, side: 'TOP' }),
      'in addMeasurement: Measurement start side LEFT and end side TOP must be on the same axis')

    await box.setReactionsAsync([{ trigger: { type: 'ON_CLICK' }, actions: [{ type: 'BACK' }] }])
    same('reactions', box.reactions[0].action.type, 'BACK')
    const twin = page.clone()
    same('twin', [twin.type, twin.children.length, twin === page], ['PAGE', page.children.length, false])
    twin.remove()
    vuzir.viewport.scrollAndZoomIntoView(page.children)
    const { zoom, center } = vuzir.viewport
    vuzir.viewport.zoom = zoom / 2
    vuzir.viewport.scrollAndZoomIntoView([page])
    same('page in view', [vuzir.viewport.zoom, vuzir.viewport.center], [zoom, center])
    const other = vuzir.createPage()
    vuzir.viewport.scrollAndZoomIntoView([other])
    same('empty page in view', [vuzir.viewport.zoom, vuzir.viewport.center], [zoom, center])
    await other.loadAsync()
    await vuzir.setCurrentPageAsync(other)
    same('page', vuzir.currentPage === other, true)
    refuses(() => { vuzir.currentPage = page }, "Cannot assign to read only property 'currentPage': call setCurrentPageAsync")
    same('colours', vuzir.getSelectionColors(), null)
    same('fonts', (await vuzir.listAvailableFontsAsync()).some(({ fontName }) => fontName.family === 'Inter'), true)
    await vuzir.loadFontAsync({ family: 'Inter', style: 'Regular' })
    const colors = vuzir.variables.createVariableCollection('Colours')
    frame.setExplicitVariableModeForCollection(colors, colors.defaultModeId)
    frame.clearExplicitVariableModeForCollection(colors)
    same('modes', frame.explicitVariableModes, {})
    const copy = component.createInstance()
    await box.editDevResourceAsync('https://example.com/1', { name: 'Ticket' })
    same('links', await frame.getDevResourcesAsync({ includeChildren: true }), [{ name: 'Ticket', url: 'https://example.com/1', nodeId: box.id }])
    same('remote', [component.remote, copy.detachedInfo], [false, null])
    copy.remove()
    same('removed', copy.removed, true)`,
  )
  // The zoom is halved in the script so that showing the page has something to restore; otherwise
  // that check would pass even if the call did nothing. Showing an empty page must leave the view
  // as it was. The measurement's text is read before the edit in the same array, hence "Gap" and
  // then "Wide". The link is added to the box but requested from the frame, so it is found only
  // because children are included.
  expect(told).toEqual([])
})
