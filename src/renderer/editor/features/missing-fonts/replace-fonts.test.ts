/*
 * Checks font replacement on a real test board where fonts come from a text style, a variable and
 * a component's instance. The test builds the layers, replaces one family, and then undoes it to
 * show that everything was a single step.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from '../../social/fixture.ts'
import { newStepRunner } from '../../social/post-data.ts'
import { addPostToPage } from '../../social/posts.ts'
import { replaceFontsInFile } from './replace-fonts.ts'

let ed: TestBoard
beforeEach(async () => {
  ed = await createTestBoard()
})
afterEach(() => closeBoard(ed))

const regular = (family: string) => ({ family, style: 'Regular' })

test('replaces a font that comes from a text style, which stays applied, or from a variable in an instance', () => {
  const { engine, store } = ed
  // Runs an engine command and returns the ids that it created, which the later steps refer to.
  const make = (...args: Parameters<typeof engine.runCommand>) => engine.runCommand(...args).created
  const post = addPostToPage(ed, newStepRunner(ed), { formatId: 'instagram.post' })
  const words = (y: number, family: string) =>
    addTestLayer(ed, post, [0, y, 900, 100], {
      type: 'TEXT',
      textData: { characters: 'Hi' },
      fontName: { ...regular(family), postscript: '' },
    })
  // The first text will get its family from a variable, the second from a style.
  const [bound, styled] = [words(0, 'Lora'), words(200, 'Gone')]
  make('CREATE_STYLE', { type: 'TEXT', name: 'Body', from: styled, apply: true })
  const [collection] = make('CREATE_VARIABLE_COLLECTION', {})
  const [mode] = make('ADD_VARIABLE_MODE', { collection })
  const [variable] = make('CREATE_VARIABLE', { collection, type: 'STRING', value: 'Lora' })
  // The variable is Lora by default and Gone in the added mode, so the same text can have either
  // font depending on the mode.
  make('SET_VARIABLE_VALUE', { variable, mode, value: 'Gone' })
  make('BIND_VARIABLE', { refs: [bound], target: 'FONT_FAMILY', variable })
  make('CREATE_COMPONENT', { refs: [post] })
  const [instance] = make('INSERT_INSTANCE', { main: post, parent: store.page, x: 3000, y: 0 })
  // Switches the instance alone to the added mode: its copy of the bound text becomes Gone, while
  // the main component's stays Lora.
  make('SET_VARIABLE_MODE', { refs: [instance!], collection, mode })

  const read = (id: string) => engine.readNode(id, { fields: ['fontName', 'styleIdForText'] })!
  const style = read(styled).styleIdForText
  expect(style).toHaveProperty('guid')
  // The last two ids address the texts inside the instance: I, the instance's id, a semicolon and
  // the id of the text in the main component.
  const texts = [bound, styled, `I${instance};${bound}`, `I${instance};${styled}`]
  const families = () => texts.map((id) => read(id).fontName!.family)
  expect(families()).toEqual(['Lora', 'Gone', 'Gone', 'Gone'])
  replaceFontsInFile(ed, [{ from: regular('Gone'), to: regular('Karla') }])
  // The first text was never in the old font and must stay as it is.
  expect(families()).toEqual(['Lora', 'Karla', 'Karla', 'Karla'])
  expect(engine.documentFonts().map(({ family }) => family)).not.toContain('Gone')
  // The text must still refer to the same style, which shows that the font wasn't replaced by
  // detaching it.
  expect(read(styled).styleIdForText).toEqual(style)
  // One undo has to bring back all three changed texts.
  engine.undo()
  expect(families()).toEqual(['Lora', 'Gone', 'Gone', 'Gone'])
})
