/*
 * Exercises the brand library end to end on a fresh board for each test: updates write variable
 * modes, logo variants and a marker, and the assertions read them back from the engine. The marker
 * carries state from one update to the next, so the steps within a test depend on their order.
 * Passing a different brand list stands in for another device that opens the same file.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Brand, defaultFormats } from '../../../../shared/brands/records.ts'
import { reloadLocalAssets } from '../../variables/variable-index.ts'
import { closeBoard, createTestBoard, type TestBoard } from '../fixture.ts'
import { newStepRunner } from '../post-data.ts'
import { brandNamesFromOtherDevices } from './brand-modes.ts'
import { countChangedBrands, readMarker } from './marker.ts'
import { updateBrandLibrary } from './update-library.ts'

let ed: TestBoard
beforeEach(async () => {
  ed = await createTestBoard()
})
afterEach(() => closeBoard(ed))

/**
 * `updated` stays 1 unless overridden, and changes are detected by comparing it with the marker. A
 * brand with a new colour but the same `updated` would count as unchanged.
 */
const brand = (id: string, name: string, hex: string, more: Partial<Brand> = {}): Brand => ({
  id,
  name,
  colors: [{ name: 'Primary', hex }],
  fonts: ['Lora'],
  tone: '',
  logos: [],
  products: [],
  formats: defaultFormats(),
  libraryFileKey: null,
  created: 0,
  updated: 1,
  ...more,
})
const update = (...brands: Brand[]) => updateBrandLibrary(ed, newStepRunner(ed), brands)
/**
 * Reads the modes anew on each call, in collection order, so index 0 is the default mode. It
 * throws if no collection exists yet.
 */
const modes = () => reloadLocalAssets(ed).collections[0]!.modes.map(({ id, name }) => ({ id, name }))
const variable = (name: string) => reloadLocalAssets(ed).variables.find((each) => each.name === name)!
function logos() {
  const page = ed.engine.pages().find(({ name }) => name === 'Logos')!
  const children = (id: string) => ed.engine.readNode(id, { childIds: true })!.childIds!
  const [set, more] = children(page.guid)
  expect(more).toBeUndefined()
  return ed.engine.readNodes(children(set!)).map(({ guid, name = '' }) => ({ id: guid, name }))
}

test('a renamed brand keeps its mode and its logo, so whatever is bound to them stays bound', async () => {
  const page = ed.store.page
  await update(brand('a', 'Ada, Ltd.', '#FF0000'), brand('b', 'Bora', '#00FF00'))
  // The logo step switches to the Logos page to do its work and must return to the page that was
  // open before.
  expect(ed.engine.getSelection().pageId).toBe(page)
  expect(modes().map(({ name }) => name)).toEqual(['Ada， Ltd.', 'Bora'])
  const [[a, b], [logoA, logoB]] = [modes(), logos()]
  expect(logoA!.name).toBe('Brand=Ada， Ltd.')
  const primary = variable('Color/Primary')
  expect(primary.values.get(a!.id)).toMatchObject({ value: { r: 1, g: 0 } })
  expect(primary.values.get(b!.id)).toMatchObject({ value: { r: 0, g: 1 } })
  expect(variable('Color/On primary').values.get(b!.id)).toMatchObject({ value: { r: 0, g: 0, b: 0 } })

  const next = [
    brand('b', 'Ada', '#0000FF', { updated: 2, colors: [{ name: 'Gold v1.2', hex: '#FFD700' }] }),
    brand('c', 'Can', '#111111'),
  ]
  // Brand b counts because its `updated` is 2 and the marker holds 1, and c counts because the
  // marker has no entry for it. Brand a isn't in the list, so it adds nothing.
  expect(countChangedBrands(readMarker(ed), next)).toBe(2)
  expect(brandNamesFromOtherDevices(ed, next)).toEqual(['Ada， Ltd.'])
  await updateBrandLibrary(ed, newStepRunner(ed), next, ['Ada， Ltd.'])
  // Bora's mode is found by the old name in the marker and renamed. Its id must survive, and it
  // moves to the front once Ada's mode is deleted.
  expect(modes()[0]).toEqual({ id: b!.id, name: 'Ada' })
  expect(logos()[0]).toEqual({ id: logoB!.id, name: 'Brand=Ada' })
  expect(modes()).toHaveLength(2)
  expect(variable('Color/Primary').id).toBe(primary.id)
  expect(reloadLocalAssets(ed).styles).toHaveLength(4)
  expect(countChangedBrands(readMarker(ed), next)).toBe(0)

  const before = [modes(), logos()]
  await update(...next)
  expect([modes(), logos()]).toEqual(before)
  const [one, other] = next as [Brand, Brand]
  // Matching by current names alone would give each brand the other's mode. The expected result is
  // the same ids in the same order, with only the names exchanged.
  await update({ ...one, name: other.name }, { ...other, name: one.name })
  const swapped = <Item extends { name: string }>([first, second]: Item[]) => [
    { ...first, name: second!.name },
    { ...second, name: first!.name },
  ]
  expect([modes(), logos()]).toEqual(before.map(swapped))
})

test('updates and adds the brands of this device, and removes those of other devices only on request', async () => {
  const owners = [brand('a', 'Ada', '#FF0000'), brand('b', 'Bora', '#00FF00')]
  await update(...owners)
  const paint = { type: 'SOLID' as const, color: { r: 1, g: 0, b: 1, a: 1 }, opacity: 1, visible: true }
  const look = { fillPaints: [paint], size: { x: 400, y: 100 } }
  // Gives another device's logo a look that no update would produce, so that overwriting it would
  // show up below.
  ed.engine.setProps([logos()[0]!.id], look)
  const theirs = [modes(), logos()]
  const colorOfAda = (name: string) => variable(name).values.get(modes()[0]!.id)

  // a device without brands has nothing to update
  expect(countChangedBrands(readMarker(ed), [])).toBe(0)
  await update()
  expect([modes(), logos()]).toEqual(theirs)

  // the five colour slots are taken, so a separate variable is created for the sixth colour
  const colors = ['1', '2', '3', '4', '5', 'Gold'].map((name) => ({ name, hex: '#FFD700' }))
  const here = [brand('z', 'Zeki', '', { colors }), brand('n', 'Ada', '#0000FF')]
  // Only Zeki counts. Brand n is also called Ada, a name that brand a holds in the marker, and n
  // has no earlier name to fall back on, so it is left out.
  expect(countChangedBrands(readMarker(ed), here)).toBe(1)
  await update(...here)
  expect(modes().map(({ name }) => name)).toEqual(['Ada', 'Bora', 'Zeki'])
  expect([modes().slice(0, 2), logos().slice(0, 2)]).toEqual(theirs)
  expect(ed.engine.readNode(logos()[0]!.id)).toMatchObject(look)
  // Gold comes from Zeki's colours, but it needs a value in Ada's mode too. That value must be
  // Ada's own red, not #FFD700.
  for (const name of ['Color/Primary', 'Color/Gold'])
    expect(colorOfAda(name)).toMatchObject({ value: { r: 1, g: 0, b: 0 } })
  for (const brands of [here, owners]) expect(countChangedBrands(readMarker(ed), brands)).toBe(0)
  expect(brandNamesFromOtherDevices(ed, owners)).toEqual(['Zeki'])

  // when another device's brand is removed, the brand of the same name on this device replaces it
  expect(brandNamesFromOtherDevices(ed, here)).toEqual(['Ada', 'Bora'])
  await updateBrandLibrary(ed, newStepRunner(ed), here, ['Ada'])
  // The existing mode is matched by its name before removed modes are freed, so n takes it over in
  // place and its primary colour turns from red to blue.
  expect(colorOfAda('Color/Primary')).toMatchObject({ value: { r: 0, g: 0, b: 1 } })
  expect(modes().map(({ name }) => name)).toEqual(['Ada', 'Bora', 'Zeki'])
  expect(brandNamesFromOtherDevices(ed, here)).toEqual(['Bora'])
})

test('changes nothing if there are more brands than a collection can have modes', async () => {
  const many = Array.from({ length: 51 }, (_, at) => brand(`b${at}`, `Brand ${at}`, '#123456'))
  await expect(update(...many)).rejects.toThrow('room for 50 brands')
  expect(reloadLocalAssets(ed).collections).toHaveLength(0)
})

test('reports a brand whose logo can’t be read, and still counts it as changed', async () => {
  const logo = { id: 'l', role: 'logo', name: 'Logo', mime: 'image/png', width: 9, height: 9 } as const
  // The brand record names a logo, but no image is stored for it, so the import yields nothing for
  // Ada.
  const all = [brand('a', 'Ada', '#FF0000', { logos: [logo] }), brand('b', 'Bora', '#00FF00')]
  expect(await update(...all)).toEqual(['Ada'])
  // Ada's name is recorded without its `updated` value, so the comparison with 1 fails and the
  // next update tries again. Bora is complete and doesn't count.
  expect(countChangedBrands(readMarker(ed), all)).toBe(1)
})
