/*
 * Exercises copying, cutting and pasting through the public calls of an engine that holds a small
 * document. The usual path is to set a selection, encode it to bytes, change the selection or
 * delete the layers, and paste those bytes. A paste selects the layers that it created, so the
 * tests find the copies, whose ids are usually new, through the selection or the child order of
 * the page. Encoding has to come before deleting, because it reads the selected layers, and the
 * selection at the time of pasting decides where the copies go.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'

test('links to layers that weren’t copied point to the original file', () => {
  // The linked id sits in a style override, so a paste has to adapt references deep inside the
  // text data too, not just on the layer itself.
  const link = (guid: string) => ({ styleID: 1, hyperlink: { guid } })
  const text = (guid: string, to: string) =>
    layer(guid, '0:1', guid, {
      type: 'TEXT',
      textData: { characters: 'ab', characterStyleIDs: [1], styleOverrideTable: [link(to)] },
    })
  // Of the two link targets, 1:1 is copied along with its link and 1:9 is left behind.
  const source = testEngine(documentOf(text('1:1', '1:9'), text('1:2', '1:1'), layer('1:9', '0:1', '~')))
  source.setFileKey('first')
  source.setSelection(['1:1', '1:2'])
  const copy = source.encodeSelectionKiwi()!
  const linksAfter = (fileKey: string) => {
    // This document has its own 1:9, so finding a layer with the right id isn't enough to keep a
    // link: the file key must match as well.
    const engine = testEngine(documentOf(layer('1:9', '0:1', '!')))
    engine.setFileKey(fileKey)
    engine.pasteKiwi(copy)
    const { refs } = engine.getSelection()
    const links = engine
      .readNodes(refs, { fields: ['textData'] })
      .map(({ textData }) => textData?.styleOverrideTable?.[0]?.hyperlink)
    return { refs, links }
  }
  const { refs, links } = linksAfter('second')
  // The second link follows its target to the new id of the copied 1:1, which is the first pasted
  // layer.
  expect(links).toEqual([{ url: 'quorix://file/first?node-id=1-9' }, { guid: refs[0] }])
  expect(linksAfter('first').links[0]).toEqual({ guid: '1:9' })
})

test('pasted layers keep their order, even if they come from different parents', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!'),
      layer('1:2', '0:1', '"', { type: 'FRAME' }),
      layer('1:3', '1:2', '!', { name: 'within' }),
      layer('1:4', '0:1', '#'),
    ),
  )
  // The selection is deliberately out of order. Grouped by parent, the message lists 1:1 and 1:4
  // for the page and then 1:3 for the frame, so pasting group by group would put "within" last.
  // With several parents, the order of the layers in the message counts instead.
  engine.setSelection(['1:4', '1:3', '1:1'])
  const copy = engine.encodeSelectionKiwi()!
  // With nothing selected, the copies go to the end of the page rather than next to the originals.
  engine.setSelection([])
  engine.pasteKiwi(copy)
  expect(engine.readNodes(['0:1'], { subtree: true }).map(({ name }) => name)).toEqual(
    ['Page 1', '1:1', '1:2', 'within', '1:4'].concat('1:1', 'within', '1:4'),
  )
})

test('other applications receive the visible text of instances, not that of their components', () => {
  const text = (guid: string, parent: string, characters: string, more: object = {}) =>
    layer(guid, parent, guid, { type: 'TEXT', textData: { characters }, ...more })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      text('1:2', '1:1', 'Title'),
      text('1:3', '1:1', 'Sold out', { visible: false }),
      ...['1:4', '1:5'].map((guid) =>
        layer(guid, '0:1', guid, { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      ),
      text('1:6', '0:1', 'Hidden for now', { visible: false }),
    ),
  )
  // I1:4;1:2 is the title inside the first instance. The second instance has no override and must
  // still give the component's "Title", even though texts of shared inner layers are read only
  // once.
  engine.setProps(['I1:4;1:2'], { textData: { characters: 'Tea' } })
  // Selected back to front, but the words come out in tree order. 1:6 is hidden and still counts
  // because it is selected itself, whereas the hidden "Sold out" is skipped as a descendant.
  engine.setSelection(['1:6', '1:5', '1:4'])
  expect(engine.selectionWords()).toBe('Tea\nTitle\nHidden for now')
  engine.setSelection(['I1:4;1:2'])
  expect(engine.selectionWords()).toBe('Tea')
})

test('layers pasted onto a boolean operation are put in front of it', () => {
  const joined = { type: 'BOOLEAN_OPERATION', booleanOperation: 'SUBTRACT' }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', joined),
      layer('1:2', '1:1', '!'),
      layer('1:3', '1:1', '"'),
      layer('1:4', '0:1', '"'),
    ),
  )
  engine.setSelection(['1:4'])
  const copy = engine.encodeSelectionKiwi()!
  engine.setSelection(['1:1'])
  engine.pasteKiwi(copy)
  const [pasted] = engine.getSelection().refs
  // The insert index is one past the selected 1:1, which puts the copy between it and 1:4.
  expect(engine.readNode('0:1', { childIds: true })?.childIds).toEqual(['1:1', pasted, '1:4'])
})

test('a component that is cut and pasted keeps its position', () => {
  const transform = { m00: 1, m01: 0, m02: 100, m10: 0, m11: 1, m12: 100 }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', transform }),
      layer('1:2', '0:1', '"', {
        type: 'INSTANCE',
        symbolData: { symbolID: '1:1' },
        transform: { ...transform, m02: 300 },
      }),
    ),
  )
  // Paste compares this key with the one in the message. Only a match lets a cut layer return
  // under its old id.
  engine.setFileKey('own')
  engine.setViewport(800, 600, 1, 800, 600)
  engine.setSelection(['1:1'])
  const copy = engine.encodeSelectionKiwi({ cut: true })!
  // Cutting takes two steps: the `cut` option merely marks the message, and this command removes
  // the layer.
  engine.runCommand('DELETE')
  engine.pasteKiwi(copy)
  const { refs } = engine.getSelection()
  // The instance at x 300 still uses the component, yet paste must bring back the component
  // itself, at its old place and not beside another layer.
  expect(engine.pageBox(refs)).toMatchObject({ x: 100, y: 100 })
})

test('references to a cut layer work again after pasting, and pasting once more creates a new layer', () => {
  const pattern = (sourceNodeId: string) => ({ fillPaints: [{ type: 'PATTERN' as const, sourceNodeId }] })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', name: 'Dot' }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '0:1', '"', pattern('1:1')),
    ),
  )
  engine.setFileKey('own')
  const top = () => engine.readNode('0:1', { childIds: true })!.childIds!
  const before = top()
  engine.setSelection(['1:1'])
  const copy = engine.encodeSelectionKiwi({ cut: true })!
  engine.runCommand('DELETE')
  // The first round finds 1:1 missing and reuses its id, so the pattern in 1:3 resolves again. The
  // second round finds it present and has to take a new id.
  for (let time = 0; time < 2; time++) {
    engine.setSelection([])
    engine.pasteKiwi(copy)
  }
  // Skips 1:3, the one top layer that was never cut.
  const [, back, second, ...others] = top()
  expect([back, others]).toEqual(['1:1', []])
  expect(engine.readNode('1:1', { childIds: true })!.childIds).toEqual(['1:2'])
  expect(before).not.toContain(second)
  // Three steps cover the deletion and both pastes; changing the selection adds none.
  for (let step = 0; step < 3; step++) engine.undo()
  expect(top()).toEqual(before)
  for (let step = 0; step < 3; step++) engine.redo()
  expect(top()).toEqual(['1:3', back, second])
})

test('a screen that was cut from a section returns to that section', () => {
  // `x` serves as the vertical position too, and `width` as the height, so all boxes are squares
  // on the diagonal.
  const box = (x: number, width: number) => ({
    transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: x },
    size: { x: width, y: width },
  })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SECTION', ...box(50, 400) }),
      layer('1:2', '1:1', '!', { type: 'SECTION', ...box(50, 300) }),
      layer('1:3', '1:2', '!', { type: 'FRAME', ...box(50, 100) }),
      layer('1:4', '0:1', '"', { type: 'FRAME', ...box(10, 100) }),
      { guid: '0:9', type: 'CANVAS', name: 'Page 2', parentIndex: { guid: '0:0', position: '~' } },
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(800, 600, 1, 800, 600)
  const homes = () =>
    engine.readNodes(['1:3', '1:4'], { fields: ['parentIndex'] }).map((each) => each.parentIndex?.guid)
  // 1:3 lies wholly within both sections. 1:4 spans 10 to 110 and so only overlaps the outer one,
  // which starts at 50; it has to stay on the page.
  engine.setSelection(['1:3', '1:4'])
  const copy = engine.encodeSelectionKiwi({ cut: true })!
  engine.runCommand('DELETE')
  engine.pasteKiwi(copy)
  expect(homes()).toEqual(['1:2', '0:1'])
  // Page 2 has no sections, so both layers become its direct children. Moving them back must find
  // the inner section again from their position alone.
  for (const page of ['0:9', '0:1']) {
    engine.moveNodes(['1:3', '1:4'], page, 0, { joinSections: true })
    expect(homes()).toEqual([page === '0:1' ? '1:2' : page, page])
  }
  // 50 + 50 + 50: the offsets of the two sections and of the screen add up, so no move has shifted
  // it.
  expect(engine.pageBox(['1:3'])).toMatchObject({ x: 150, y: 150 })
})

test('pasted layers are put in front of the whole selection', () => {
  const engine = testEngine(documentOf(...['!', '"', '#', '$'].map((at, i) => layer(`1:${i}`, '0:1', at))))
  engine.setSelection(['1:0', '1:2'])
  engine.pasteKiwi(engine.encodeSelectionKiwi()!)
  const names = engine.readNodes(['0:1'], { subtree: true }).map(({ name }) => name)
  // The copies follow 1:2, the frontmost selected layer, and not 1:0, but stay behind the
  // unselected 1:3.
  expect(names).toEqual(['Page 1', '1:0', '1:1', '1:2', '1:0', '1:2', '1:3'])
})

test('copies keep their order in a row that paints its first layer on top', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackReverseZIndex: true }
  // The string supplies one position key per card, "!" before the quotation mark.
  const cards = ['1:2', '1:3'].map((id, i) => layer(id, '1:1', '!"'[i]!))
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', row), ...cards))
  engine.setSelection(['1:3', '1:2'])
  engine.pasteKiwi(engine.encodeSelectionKiwi()!)
  const names = engine.readNodes(['1:1'], { subtree: true }).map(({ name }) => name)
  // The reversed painting affects only what covers what. The stored order of the copies must still
  // match that of the originals.
  expect(names).toEqual(['1:1', '1:2', '1:3', '1:2', '1:3'])
})

test('layers and their group are pasted in place after the group’s origin has moved', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', resizeToFit: true }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '1:1', '"', { transform: { m00: 1, m01: 0, m02: 200, m10: 0, m11: 1, m12: 0 } }),
      layer('1:4', '0:1', '"', { type: 'FRAME', size: { x: 800, y: 800 } }),
    ),
  )
  const pasted = (ref: string, into?: string) => {
    engine.setSelection([ref])
    engine.pasteKiwi(engine.encodeSelectionKiwi()!, into ? { into } : { inPlace: true })
    return engine.pageBox(engine.getSelection().refs)
  }
  // Moving the first child shifts the group's left edge to 50 while its right edge stays at 300.
  // The group is then 250 wide, so centring it in the 800 wide frame gives 400 - 125 = 275.
  engine.setSelection(['1:2'])
  engine.runCommand('NUDGE', { dx: 50, dy: 0 })
  expect(pasted('1:2')).toMatchObject({ x: 50 })
  expect(pasted('1:1')).toMatchObject({ x: 50 })
  // pastes it into the middle of that frame
  expect(pasted('1:1', '1:4')).toMatchObject({ x: 275 })
})

test('a screen is pasted next to a selected one that it would cover, and other layers inside it', () => {
  const box = (x: number, width: number, more: object = {}) => ({
    type: 'FRAME',
    transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 0 },
    size: { x: width, y: width },
    ...more,
  })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', box(0, 100)),
      layer('1:2', '0:1', '"', box(200, 100)),
      layer('1:3', '0:1', '#', box(400, 50)),
      layer('1:4', '1:2', '!', box(0, 100)),
      layer('1:5', '0:1', '$', box(500, 20, { stackMode: 'VERTICAL' })),
    ),
  )
  engine.setViewport(800, 600, 1, 800, 600)
  // Undoes the paste after reading the result, so that each case starts from the same layout and
  // no earlier copy takes up free space.
  const pasted = (ref: string, into = '1:1', inPlace = false) => {
    engine.setSelection([ref])
    const copy = engine.encodeSelectionKiwi()!
    engine.setSelection([into])
    engine.pasteKiwi(copy, { inPlace })
    const [{ guid, parentIndex } = {}] = engine.readNodes(engine.getSelection().refs)
    const { x } = engine.pageBox([guid!])!
    engine.undo()
    return [parentIndex!.guid, x]
  }
  // 1:2 is as large as the selected screen and goes beside it, 100 past the right edge of the last
  // layer (500 + 20). 1:3 is only 50 wide, so it goes inside, centred at 50 - 25.
  expect([pasted('1:2'), pasted('1:3')]).toEqual([
    ['0:1', 620],
    ['1:1', 25],
  ])
  // a screen that covered another screen is put inside; an auto layout list grows; a point chosen by the user always
  // counts
  expect([pasted('1:4'), pasted('1:2', '1:5'), pasted('1:2', '1:1', true)]).toEqual([
    ['1:1', 0],
    ['1:5', 500],
    ['1:1', 200],
  ])
})
