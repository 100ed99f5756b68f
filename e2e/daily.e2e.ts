import { expect, test } from 'vitest'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

// Everyday work of designers with mouse and keyboard. Layers must end up exactly where the user means them to.

const web = setUpWebBuild()

test('screens, pasted photos and new variables stay where the user put them', async () => {
  const page = await openSampleInEditor(web, 'empty')
  const drag = async (key: string, from: [number, number], to: [number, number]) => {
    await page.keyboard.press(key)
    await page.mouse.move(...from)
    await page.mouse.down()
    await page.mouse.move(...to, { steps: 4 })
    await page.mouse.up()
    return page.evaluate(() => window.__quorixEditor!.selection[0]!)
  }
  const screen = await drag('f', [320, 80], [713, 680])
  await drag('r', [336, 100], [697, 260])
  const headline = await drag('t', [336, 290], [336, 290])
  await page.keyboard.type('Coffee')
  await page.keyboard.press('Escape')
  const choose = (ref: string) =>
    page.evaluate((ref) => {
      window.__quorixEditor!.engine.setSelection([ref])
      window.__quorixEditor!.focusCanvas()
    }, ref)
  await choose(screen)
  await page.keyboard.press('Shift+A')
  const width = () => page.evaluate((ref) => window.__quorixEditor!.engine.readNode(ref)!.size!.x, screen)
  await page.evaluate((ref) => {
    const characters = 'Coffee that somebody roasted this very morning, just round the corner from you'
    window.__quorixEditor!.engine.setProps([ref], { textData: { characters } })
  }, headline)
  expect(await width()).toBe(393)
  for (const direction of ['Horizontal', 'Vertical']) {
    await page.getByRole('radio', { name: direction, exact: true }).click()
    expect(await width()).toBe(393)
  }

  const asks = await page.evaluate(async (screen) => {
    const ed = window.__quorixEditor!
    const isAsked = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
    await ed.flush()
    const before = isAsked()
    ed.engine.setSelection([])
    const clipboardData = new DataTransfer()
    for (let i = 0; i < 6; i++) {
      const canvas = new OffscreenCanvas(2000, 1500)
      canvas.getContext('2d')!.fillRect(i * 100, 0, 900, 900)
      const photo = await canvas.convertToBlob({ type: 'image/png' })
      clipboardData.items.add(new File([photo], `${i}.png`, { type: 'image/png' }))
    }
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    // select another layer while the pasted images are still being read
    ed.engine.setSelection([screen])
    const meanwhile = isAsked()
    // save as if the tab were closed while the images are being read
    await ed.flush('leave')
    return [before, meanwhile]
  }, screen)
  // a browser tab can't delay closing, so it asks for confirmation while images are being read
  expect(asks).toEqual([false, true])
  const lies = () =>
    page.evaluate((screen) => {
      const { engine, store, selection } = window.__quorixEditor!
      const inside = (ref: string) => engine.readNode(ref, { childIds: true })!.childIds!.length
      return [inside(store.page), inside(screen), selection.join() === screen]
    }, screen)
  expect(await lies()).toEqual([7, 2, true])

  await page.evaluate(() => window.__quorixEditor!.ui.set({ variablesOpen: true }))
  const variables = page.getByRole('dialog', { name: 'Variables' })
  await variables.getByRole('button', { name: 'Create collection', exact: true }).last().click()
  await page.keyboard.type('Theme')
  await page.keyboard.press('Enter')
  await variables.getByRole('button', { name: 'Create variable' }).click()
  await page.getByRole('menuitem', { name: 'Color' }).click()
  await page.keyboard.type('brand')
  await page.keyboard.press('Tab')
  await page.keyboard.type('ff0000')
  await page.keyboard.press('Enter')
  await variables.getByRole('button', { name: 'brand: FF0000' }).waitFor()
  await variables.getByText('Theme').first().waitFor()
})
