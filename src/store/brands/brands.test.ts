import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { BrandsRepository } from '../../shared/store/index.ts'
import { createBrandFileStorage } from './files.ts'
import { BrandsService } from './service.ts'

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

let root: string
let brands: BrandsRepository
let told: string[]
function open() {
  const service = new BrandsService({
    files: createBrandFileStorage(join(root, 'brands'), root),
    log: () => {},
    now: Date.now,
  })
  told = []
  service.events.on((id) => told.push(id))
  brands = service.createRepository()
}
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'brands-'))
  open()
})
afterEach(() => rm(root, { recursive: true, force: true }))

const refusal = (call: Promise<unknown>) =>
  call.then(
    () => null,
    (error: Error) => error.message,
  )

test('brands and products survive a restart, and a series has one spelling in all its products', async () => {
  const humus = await brands.saveBrand({
    name: ' Şeker Humus ',
    colors: [{ name: 'Primary', hex: '#fa0' }],
    fonts: ['Lora', '', 'Inter'],
  })
  await brands.saveProduct({ brandId: humus.id, name: 'Klasik', series: 'Venta Line' })
  const second = await brands.saveProduct({
    brandId: humus.id,
    name: 'Acılı',
    series: 'venta  line',
    labels: [
      { text: ' 250 g ', tier: 'sharp' },
      { text: ' ', tier: 'soft' },
    ],
    labelsConfirmed: true,
  })
  expect(second).toMatchObject({ series: 'Venta Line', labelsConfirmed: true, labels: [{ text: '250 g' }] })
  const logo = await brands.addImage({
    brandId: humus.id,
    role: 'logo',
    data: `data:image/png;base64,${PNG}`,
  })
  expect(logo).toMatchObject({ name: 'logo.png', width: 1, height: 1 })
  open()
  expect(await brands.list()).toMatchObject([
    { name: 'Şeker Humus', colors: [{ hex: '#FA0' }], fonts: ['Lora', 'Inter'], products: [{}, second] },
  ])
  expect((await brands.image(humus.id, logo.id)).data).toBe(PNG)
  expect((await brands.find('seker')).brands).toHaveLength(1)
  expect((await brands.find('acili')).products).toMatchObject([{ name: 'Acılı' }])
  const again = await brands.saveProduct({
    brandId: humus.id,
    id: second.id,
    name: second.name,
    labels: [{ text: '300 g', tier: 'sharp' }],
  })
  expect(again.labelsConfirmed).toBe(false)
  await brands.removeImage(humus.id, logo.id)
  expect(await readdir(join(root, 'brands', humus.id))).not.toContain(`${logo.id}.png`)
})

test('invalid input changes nothing and emits no events', async () => {
  const { id } = await brands.saveBrand({ name: 'Lora' })
  told.length = 0
  const gif = btoa('GIF89a______________________')
  const cases: [Promise<unknown>, string][] = [
    [brands.saveBrand({ name: ' ' }), 'A brand needs a name'],
    [brands.saveBrand({ name: 'LORA' }), 'There is already a brand named LORA'],
    [
      brands.saveBrand({ id, name: 'New', colors: [{ name: '', hex: 'red' }] }),
      '"red" isn\'t a colour (use #RRGGBB)',
    ],
    [
      brands.saveBrand({ id, name: 'New', formats: [{ id: '', name: 'Tiny', width: 15, height: 100 }] }),
      'Format "Tiny" needs a width and a height between 16 and 8192',
    ],
    [brands.saveProduct({ brandId: 'gone', name: 'A' }), "That brand isn't in the library"],
    [brands.addImage({ brandId: id, role: 'packshot', data: PNG }), 'A product photo belongs to a product'],
    [brands.addImage({ brandId: id, role: 'logo', data: '*' }), "The picture isn't base64"],
    [
      brands.addImage({ brandId: id, role: 'logo', data: gif }),
      'Only PNG, JPEG and WebP pictures can be added',
    ],
    [
      brands.addImage({ brandId: id, role: 'logo', data: 'A'.repeat(30 << 20) }),
      'Pictures are at most 20 MB',
    ],
    [brands.removeBrand('../x'), 'Bad brand id'],
  ]
  for (const [call, message] of cases) expect(await refusal(call)).toBe(message)
  expect(told).toEqual([])
  expect(await brands.get(id)).toMatchObject({ name: 'Lora', colors: [], logos: [] })
})

test('a damaged record affects no other brand, and can’t point to files elsewhere', async () => {
  const { id } = await brands.saveBrand({ name: 'Kept' })
  await brands.saveBrand({ id, name: 'Kept', tone: 'Warm' })
  const folder = (name: string) => join(root, 'brands', name)
  await writeFile(join(folder(id), 'brand.json'), 'null')
  const outside = { id: '../../secret', role: 'logo', mime: 'image/png', name: '', width: 1, height: 1 }
  const records = {
    lost: '{"name":"Lost"',
    list: JSON.stringify({ name: 'No lists' }),
    evil: JSON.stringify({ name: 'Evil', products: [], logos: [outside] }),
  }
  for (const [name, text] of Object.entries(records)) {
    await mkdir(folder(name))
    await writeFile(join(folder(name), 'brand.json'), text)
  }
  open()
  expect(await brands.list()).toMatchObject([{ name: 'Evil', logos: [] }, { name: 'Kept' }])
  expect(await refusal(brands.image('evil', outside.id))).toBe("That picture isn't in the library")
})
