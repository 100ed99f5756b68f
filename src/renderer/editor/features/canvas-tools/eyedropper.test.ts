/*
 * Checks that the picked colour is compared with a variable's value in each layer's own mode, both
 * when a match is looked up and when the colour is applied to several layers at once.
 */
import { expect, test } from 'vitest'
import { createTestEditor } from '../../controller/fixture.ts'
import { VARIABLES_DOCUMENT } from '../../samples/variables.ts'
import { applyOrCopyPickedColor, findMatchingVariableOrStyle } from './eyedropper.ts'

const BACKGROUND = '5:20'

test('binds layers to a variable only if it has the picked colour there', async () => {
  const ed = await createTestEditor(VARIABLES_DOCUMENT as never)
  const { engine } = ed
  const fillOf = (id: string) => engine.readNode(id)!.fillPaints![0]!
  const [light, dark] = ['2:1', '2:10']
  const pink = { r: 1, g: 0, b: 1, a: 1 }
  // Changes a single mode of the variable, so that it resolves to pink for the light layer but not
  // for the dark one.
  engine.command('SET_VARIABLE_VALUE', { variable: BACKGROUND, mode: '5:200', value: pink })
  expect(findMatchingVariableOrStyle(ed, pink, light)).toMatchObject({ kind: 'variable', id: BACKGROUND })
  expect(findMatchingVariableOrStyle(ed, pink, dark)).toBeNull()

  // The match is looked up in the mode of the first selected layer and then tested again for each
  // layer.
  engine.setSelection([light, dark])
  applyOrCopyPickedColor(ed, pink)
  expect(engine.boundVariables(light)).toContainEqual(
    expect.objectContaining({ target: 'fillPaints[0].color', variable: BACKGROUND }),
  )
  // Both layers end up pink, but the dark one has it as a plain colour without a variable.
  expect([fillOf(light).color, fillOf(dark).color]).toEqual([pink, pink])
  expect(fillOf(dark).colorVar).toBeUndefined()
})
