/*
 * Runs short plugin scripts against an empty document and compares the values they log with a list
 * of expected ones. The fixture returns the arguments of successive `console.log` calls as one
 * flat list, so the expected array follows the order of the log calls and their arguments. Each
 * script ends with `vuzir.closePlugin()`, in asynchronous scripts after the last awaited call.
 * Where a test keeps its own engine, it can also inspect the document after the script has ended,
 * or run a second script on the same document.
 */
import { expect, test } from 'vitest'
import { emptyDocument, runPluginAndGetLog } from './fixture.ts'

// The script mixes variables, styles, components, groups and a clone, so that edits of very
// different kinds have to end up in the same undo step. Its work happens inside a `run` handler
// instead of at the top level of the script.
test('creating a small design system is one undo step and keeps the user’s selection', async () => {
  const engine = emptyDocument()
  engine.setViewport(1000, 800, 1, 1000, 800)
  const told = await runPluginAndGetLog(
    engine,
    `vuzir.on('run', async () => {
      const page = vuzir.currentPage
      const colors = vuzir.variables.createVariableCollection('Colours')
      const [{ modeId: light }] = colors.modes
      colors.renameMode(light, 'Light')
      const dark = colors.addMode('Dark')
      const surface = vuzir.variables.createVariable('surface', colors, 'COLOR')
      surface.setValueForMode(light, { r: 1, g: 1, b: 1 })
      surface.setValueForMode(dark, { r: 0, g: 0, b: 0 })
      const space = vuzir.variables.createVariable('space', colors, 'FLOAT')
      space.setValueForMode(light, 8)

      const accent = vuzir.createPaintStyle()
      accent.name = 'Accent'
      accent.paints = [{ type: 'SOLID', color: { r: 0, g: 0.5, b: 1 } }]
      const label = vuzir.createTextStyle()
      label.fontSize = 14

      const made = ['Small', 'Large'].map((size, i) => {
        const button = vuzir.createComponent()
        button.name = 'Size=' + size
        button.layoutMode = 'HORIZONTAL'
        button.setBoundVariable('paddingLeft', space)
        button.fillStyleId = accent.id
        const text = vuzir.createText()
        text.characters = 'Press'
        text.textStyleId = label.id
        button.appendChild(text)
        button.x = i * 200
        return button
      })
      const set = vuzir.combineAsVariants(made, page)
      const text = set.addComponentProperty('Label', 'TEXT', 'Press')
      const frame = vuzir.createFrame()
      const fill = vuzir.variables.setBoundVariableForPaint({ type: 'SOLID', color: { r: 0, g: 0, b: 0 } }, 'color', surface)
      frame.fills = [fill]
      const instance = set.children[0].createInstance()
      frame.appendChild(instance)
      instance.setProperties({ Size: 'Large', [text]: 'Go' })
      const boxes = [vuzir.createRectangle(), vuzir.createEllipse()]
      const group = vuzir.group(boxes, page, 0)
      const copy = group.clone()
      frame.setExplicitVariableModeForCollection(colors, dark)
      console.log(
        set.type, Object.keys(set.componentPropertyDefinitions).length, set.children.length,
        made[0].paddingLeft, made[0].boundVariables.paddingLeft.id === space.id,
        frame.fills[0].boundVariables.color.id === surface.id, frame.explicitVariableModes[colors.id] === dark,
        instance.componentProperties.Size.value, (await instance.getMainComponentAsync()).name,
        group.type, page.children[0] === group, copy.x === group.x, copy.children.length,
        (await vuzir.getLocalPaintStylesAsync()).map((style) => style.name).join(),
        page.selection.length)
      vuzir.closePlugin()
    })`,
  )
  // There are two property definitions because `Size` comes from the component names `Size=Small`
  // and `Size=Large`, and `Label` is added later. The padding of 8 comes from the variable
  // `space`, since the script sets no padding itself. After `setProperties` with `Size: 'Large'`,
  // the main component of the instance must be the one named `Size=Large`.
  expect(told).toEqual([
    ...['COMPONENT_SET', 2, 2, 8, true, true, true, 'Large', 'Size=Large'],
    ...['GROUP', true, true, 2, 'Accent', 0],
  ])
  // The list of events has to be read before the undo below, because the check is about what the
  // plugin run itself caused.
  expect(engine.events().filter(({ type }) => /SELECTION|CAMERA|CURRENT/.test(type))).toEqual([])
  // One call must take back everything. If the run had been split into several steps, some nodes,
  // variables or styles would remain, or `canUndo` would still be true.
  engine.undo()
  expect(engine.readNode('0:1', { childIds: true })?.childIds).toEqual([])
  expect([engine.variables(), engine.styles(), engine.undoState().canUndo]).toEqual([[], [], false])
})

// The text goes from 'one two' to 'one and two' and then to 'ne and two'. The word 'two' has size
// 20 at 4 to 7 at first and is at 7 to 10 afterwards, which is the range that the script asks for.
test('texts keep their formatting when characters are inserted and deleted', async () => {
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const text = vuzir.createText()
    text.characters = 'one two'
    text.setRangeFontSize(4, 7, 20)
    text.setRangeFills(0, 1, [{ type: 'SOLID', color: { r: 1, g: 0, b: 0 } }])
    text.insertCharacters(4, 'and ')
    text.deleteCharacters(0, 1)
    console.log(text.characters, text.fontSize === vuzir.mixed, text.getRangeFontSize(7, 10))
    const segments = text.getStyledTextSegments(['fontSize'])
    console.log(...segments.map(({ characters, fontSize }) => characters + fontSize))
    text.fontSize = 10
    console.log(text.fontSize, text.getRangeFontWeight(0, 2))
    vuzir.closePlugin()`,
  )
  // The inserted 'and ' sits on the border between sizes 12 and 20 and takes the 12 of the
  // characters before it, so there are two segments instead of three. Setting `fontSize` on the
  // whole text then replaces both sizes, which is why it reads as 10 and no longer as mixed.
  expect(told).toEqual(['ne and two', true, 20, 'ne and 12', 'two20', 10, 400])
})

// Filling the 300 wide column would give both layers a width of 300. A resize to 150 therefore
// only lasts if it also ends the filling in that direction.
test('plugins can resize groups and layers that fill their container, and an empty group is removed', async () => {
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const column = vuzir.createFrame()
    column.layoutMode = 'VERTICAL'
    column.resize(300, 300)
    const text = vuzir.createText()
    const group = vuzir.group([vuzir.createRectangle()], vuzir.currentPage)
    const [box] = group.children
    for (const node of [text, group]) {
      column.appendChild(node)
      node.layoutSizingHorizontal = 'FILL'
      node.resize(150, node.height)
      console.log(node.width)
    }
    console.log(box.width)
    box.remove()
    console.log(group.removed)
    vuzir.closePlugin()`,
  )
  // The third 150 is the rectangle in the group: a group has the size of its contents, so resizing
  // it has to resize the child. Removing that only child leaves the group empty, and `removed`
  // must then be true for the group although the plugin removed just the box.
  expect(told).toEqual([150, 150, 150, true])
})

// The criteria `pluginData: {}` names no keys and so matches any data of this plugin, which only
// 'b' has. The data of 'c' is shared data under the namespace 'team' and must not count as the
// plugin's own.
test('nodes can be found by type, name and data, also after a plugin has renamed them', async () => {
  const told = await runPluginAndGetLog(
    emptyDocument(),
    `const frame = vuzir.createFrame()
    const boxes = ['a', 'b', 'c'].map((name) => {
      const box = vuzir.createRectangle()
      box.name = name
      frame.appendChild(box)
      return box
    })
    boxes[1].setPluginData('key', 'mine')
    boxes[2].setSharedPluginData('team', 'key', 'ours')
    const names = (nodes) => nodes.map((node) => node.name).join('')
    console.log(
      names(vuzir.currentPage.findAllWithCriteria({ types: ['RECTANGLE'] })),
      names(frame.findAllWithCriteria({ pluginData: {} })),
      names(frame.findAllWithCriteria({ sharedPluginData: { namespace: 'team', keys: ['key'] } })),
      names(frame.findAll((node) => node.name > 'a')))
    boxes[0].name = 'z'
    console.log(names(frame.children), frame.findOne((node) => node.name === 'z') === boxes[0])
    vuzir.closePlugin()`,
  )
  // After the rename, the order of the children is still the old one, so 'abc' becomes 'zbc'. The
  // last value also checks identity: a search must return the same object that the plugin already
  // holds for a node, not an equal copy.
  expect(told).toEqual(['abc', 'b', 'c', 'bc', 'zbc', true])
})

// The same engine is used for two runs, because the frame has to exist before Dev Mode starts:
// creating layers is one of the things refused there.
test('plugins can only write statuses and annotations in Dev Mode', async () => {
  const engine = emptyDocument()
  // This run has no `editorType`, so the plugin can write as usual.
  await runPluginAndGetLog(engine, "vuzir.createFrame().name = 'A'; vuzir.closePlugin()")
  const told = await runPluginAndGetLog(
    engine,
    `const [frame] = vuzir.currentPage.children
    const fails = (run) => { try { run() } catch (error) { console.log(error.message) } }
    fails(() => { frame.name = 'B' })
    fails(() => vuzir.createRectangle())
    fails(() => frame.setPluginData('a', 'b'))
    fails(() => frame.remove())
    frame.devStatus = { type: 'READY_FOR_DEV' }
    frame.annotations = [{ label: 'Hi' }]
    console.log(frame.devStatus.type, frame.annotations[0].label)
    vuzir.closePlugin()`,
    { editorType: 'dev' },
  )
  // Renaming gives a message that names the node, whereas creating, writing plugin data and
  // removing share this general message. The two writes that follow are allowed, and the script
  // reads them back to show that they were stored.
  const refused = 'Cannot write to the document in Dev Mode'
  expect(told).toEqual([
    expect.stringMatching(/^Cannot write to node .* in Dev Mode$/),
    ...[refused, refused, refused],
    ...['READY_FOR_DEV', 'Hi'],
  ])
})

// The page is requested by its id '0:2', inside `Promise.all` to cover calls that are awaited
// together. The style's id is looked up as well, since a node's `parent` could be another way to
// reach a page.
test('plugins can’t access the internal page', async () => {
  const logged = await runPluginAndGetLog(
    emptyDocument(),
    `const run = async () => {
      const style = vuzir.createPaintStyle()
      const node = await vuzir.getNodeByIdAsync(style.id)
      const [hidden] = await Promise.all([vuzir.getNodeByIdAsync('0:2')])
      console.log(hidden, node && node.parent)
      vuzir.closePlugin()
    }
    run()`,
  )
  // The second value is null both when the style's id gives no node and when it gives a node
  // without a parent. Either result keeps the page out of reach.
  expect(logged).toEqual([null, null])
})

// Each function in the list must throw. The helper returns 'fine' for a call that goes through,
// and otherwise the first 40 characters of the error. The last two calls have ordinary numbers but
// impossible parents: a frame inside itself, and a group inside a text.
test('numbers that are too large for documents are refused before anything changes', async () => {
  const logged = await runPluginAndGetLog(
    emptyDocument(),
    `const refused = (run) => { try { run(); return 'fine' } catch (error) { return error.message.slice(0, 40) } }
    const page = vuzir.currentPage
    const box = vuzir.createRectangle()
    const other = vuzir.createRectangle()
    const colors = vuzir.variables.createVariableCollection('Sizes')
    const size = vuzir.variables.createVariable('wide', colors, 'FLOAT')
    const repeat = (offset) => ({ type: 'REPEAT', count: 3, unitType: 'PIXELS', repeatType: 'LINEAR', axis: 'HORIZONTAL', offset })
    const frame = vuzir.createFrame()
    frame.appendChild(other)
    const count = page.children.length
    for (const run of [
      () => box.rescale(1e300),
      () => box.rescale(1e6),
      () => size.setValueForMode(colors.modes[0].modeId, 1e300),
      () => { box.variableWidthStrokeProperties = { widthProfile: 'CUSTOM', variableWidthPoints: [{ position: 0, width: 1e30 }] } },
      () => page.addMeasurement({ node: box, side: 'LEFT' }, { node: frame, side: 'LEFT' }, { offset: { type: 'OUTER', fixed: 1e30 } }),
      () => vuzir.transformGroup([box], page, 0, [repeat(1e30)]),
      () => vuzir.transformGroup([frame], frame, 0, [repeat(10)]),
      () => vuzir.transformGroup([box], vuzir.createText(), 0, [repeat(10)]),
    ]) console.log(refused(run))
    console.log(box.width, page.measurements.length, page.children.length - count, box.parent === page)
    box.rescale(2)
    console.log(box.width)
    vuzir.closePlugin()`,
  )
  // The texts of the errors are left open here. The remaining values show that nothing was half
  // done: the box is still 100 wide and on the page, there is no measurement, and `rescale(2)`
  // still works and gives 200.
  expect(logged.slice(0, 8)).not.toContain('fine')
  // the plugin's text was created, but not the groups
  expect(logged.slice(8)).toEqual([100, 0, 1, true, 200])
})

// The size is requested right after creating the image and again after 200 ms, and both answers
// must be the same. The array is only 24 bytes long and has no pixel data, so the size has to come
// from the numbers 3 and 2 that are set from offset 16 on.
test('a plugin can use an image that it created before and after the image is saved', async () => {
  const logged = await runPluginAndGetLog(
    emptyDocument(),
    `const png = new Uint8Array(24)
    png.set([0x89, 0x50, 0x4e, 0x47])
    png.set([0, 0, 0, 3, 0, 0, 0, 2], 16)
    const run = async () => {
      const image = vuzir.createImage(png)
      console.log(await image.getSizeAsync())
      await new Promise((resolve) => setTimeout(resolve, 200))
      console.log(await image.getSizeAsync())
      vuzir.closePlugin()
    }
    run()`,
  )
  expect(logged).toEqual([
    { width: 3, height: 2 },
    { width: 3, height: 2 },
  ])
})
