import { expect, test } from 'vitest'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

const ROW = { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: 4 }
const GROUP = { type: 'FRAME', resizeToFit: true }
/** Groups of layers that are selected together. Each entry describes the layers; `inside` describes their parent. */
const SETS = [{}, ROW, { type: 'FRAME', stackMode: 'GRID' }, GROUP, { inside: ROW }, { inside: GROUP }]
const COUNT = 3

function createLayerSets() {
  const selections: string[][] = []
  const layers = SETS.flatMap(({ inside, ...fields }: Record<string, unknown>, set) => {
    const refs = Array.from({ length: COUNT }, (_, at) => `${20 + set}:${at + 1}`)
    selections.push(refs)
    const [key, holder] = [`b${set}`, `9:${set + 1}`]
    const made = refs.map((ref, at) =>
      createLayerRecord(ref, `${key}${at}`, at * 120, set * 80, {
        ...(inside ? { parentIndex: { guid: holder, position: `a${at}` } } : {}),
        ...fields,
      }),
    )
    return inside ? [createLayerRecord(holder, key, 0, set * 80, inside as typeof ROW), ...made] : made
  })
  return { selections, layers }
}

test('after random changes, the panel shows the same as after a full refresh', async () => {
  const page = await openSampleInEditor(web, 'empty')
  const hands = createPanelControls(page, page)
  const { selections, layers } = createLayerSets()
  await hands.make(layers, [])
  const faults = await page.evaluate(async (all) => {
    const { engine, store, frameQueue } = window.__quorixEditor!
    let seed = 7
    const random = (below: number) => {
      seed = (seed * 1103515245 + 12345) % 2147483648
      return Math.floor((seed / 2147483648) * below)
    }
    const paints = () => [
      { type: 'SOLID', color: { r: random(3) / 2, g: 0, b: 0, a: 1 }, opacity: 1, visible: true },
    ]
    const turned = (angle: number) => {
      const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
      return { m00: cos, m01: -sin, m10: sin, m11: cos, m02: random(4) * 50, m12: random(3) * 50 }
    }
    const few = () => random(3)
    const values: Record<string, () => unknown> = {
      transform: () => turned(random(4) ? 0 : 0.5),
      size: () => ({ x: 10 + random(3), y: 10 + random(2) }),
      stackSpacing: few,
      stackCounterSpacing: few,
      stackHorizontalPadding: few,
      stackPaddingRight: few,
      stackVerticalPadding: few,
      stackPaddingBottom: few,
      cornerRadius: few,
      strokeWeight: few,
      rectangleTopLeftCornerRadius: few,
      borderTopWeight: few,
      opacity: () => random(3) / 2,
      rectangleCornerRadiiIndependent: () => !random(2),
      borderStrokeWeightsIndependent: () => !random(2),
      fillPaints: paints,
      strokePaints: paints,
      visible: () => random(4) > 0,
      stackMode: () => ['HORIZONTAL', 'VERTICAL'][random(2)],
    }
    const names = Object.keys(values)
    const shown = async () => {
      await frameQueue.whenDone()
      const panel = document.querySelector('#right-panel-design')!
      const fields = [...panel.querySelectorAll('input')].map(
        ({ ariaLabel, value, placeholder }) => `${ariaLabel}: ${value || placeholder}`,
      )
      return `${fields.join('\n')}\n${panel.textContent}`
    }
    const found: string[] = []
    let told: string[] = []
    for (let step = 0; step < 480; step++) {
      const refs = all[Math.floor(step / 20) % all.length]!
      if (step % 20 === 0) engine.setSelection(refs)
      const write = (some: readonly string[]) => {
        const name = names[random(names.length)]!
        told.push(name)
        engine.setProps(some, { [name]: values[name]!() })
      }
      const holder = store.readNode(refs[0]!)?.parentIndex?.guid
      if (random(10) === 0) engine.undo()
      else if (random(6) === 0 && holder && holder !== '0:1') write([holder])
      else if (random(2)) write(refs)
      else for (const ref of refs) write([ref])
      // other code may have read the layers before the panel does, which must not hide the change from the panel
      if (random(8) === 0) engine.readNodes(refs)
      const seen = await shown()
      // often skip the full refresh, since the panel then updates from the changes alone
      if (random(3)) continue
      // compare with the panel after every section has read its layers again
      store.invalidateAllNodes()
      if (seen !== (await shown())) found.push(`${step}: ${refs[0]} ${told.join()}`)
      told = []
    }
    return found
  }, selections)
  expect(faults).toEqual([])
})
