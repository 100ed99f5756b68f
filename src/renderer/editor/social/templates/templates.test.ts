import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Brand, defaultFormats, type Product } from '../../../../shared/brands/records.ts'
import { createGreyFill } from '../../../../shared/look/new-layer-defaults.ts'
import { currentToast } from '../../../design/index.ts'
import { replaceInLayers } from '../../features/find/replace.ts'
import { searchLayers } from '../../features/find/search.ts'
import { readPageForFind } from '../../features/find/searchable-layers.ts'
import { insertTemplateAsPost } from '../../features/social-templates/insert-template.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { localAssets } from '../../variables/variable-index.ts'
import { postsInOrder, socialOf } from '../board.ts'
import { updateBrandLibrary } from '../brand-library/update-library.ts'
import { attachAutoCheck } from '../checks/auto-check.ts'
import { checkPost, storeProblemsWithoutUndo, storeProblemsWithUndo } from '../checks/check-post.ts'
import { fixProblem } from '../checks/fix-problem.ts'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from '../fixture.ts'
import { importCsvPosts, pasteCellsIntoPosts } from '../many-posts.ts'
import { newStepRunner, readPost } from '../post-data.ts'
import { syncPostNamesWithHeadlines } from '../post-names.ts'
import { addPostToPage, changePostFormat, updatePostData } from '../posts.ts'
import {
  applyBrandToPosts,
  fillPostSlots,
  isImageLocked,
  replaceImageInPost,
  writeAndRefitLogos,
} from './fill-posts.ts'
import { addPostFromTemplate, applyTemplate } from './posts-from-templates.ts'
import { type SaveTemplateOptions, type SaveTemplateResult, saveAsTemplate } from './save-template.ts'
import { findLogos, guessSlots, slotsOf } from './slots.ts'
import { localTemplates } from './template-list.ts'

let ed: TestBoard
beforeEach(async () => {
  ed = await createTestBoard()
})
afterEach(() => closeBoard(ed))

// the test has no store for brands, so their images can't be read
vi.mock('../../../brands/brands-repository.ts', async (original) => ({
  ...(await original<typeof import('../../../brands/brands-repository.ts')>()),
  loadBrand: async (id: string) => brands.find((each) => each.id === id) ?? null,
  findLoadedBrand: (id: string) => brands.find((each) => each.id === id) ?? null,
}))

const write: typeof newStepRunner extends (...a: never[]) => infer W ? W : never = (label, change) =>
  newStepRunner(ed)(label, change)
const run = (name: Parameters<TestBoard['engine']['runCommand']>[0], args: Record<string, unknown>) =>
  expect(ed.engine.runCommand(name, args)).toMatchObject({ status: 0 })

const brand = (id: string, name: string, hex: string, fonts: string[]): Brand => ({
  id,
  name,
  colors: [{ name: 'Primary', hex }],
  fonts,
  tone: '',
  logos: [],
  products: [],
  formats: defaultFormats(),
  libraryFileKey: null,
  created: 0,
  updated: 1,
})
const brands = [
  brand('a', 'Ada', '#FF0000', ['Lora']),
  brand('b', 'Bora', '#00FF00', ['Karla', 'Inter']),
] as const

const pictureCalled = (name: string) => ({
  type: 'IMAGE' as const,
  image: { hash: Array<number>(20).fill(0), name },
  visible: true,
})
const newPhoto = { hash: 'ab'.repeat(20), width: 9, height: 9, name: 'new' } as ImportedImage

const words = (characters: string, fontSize: number, more = {}) => ({
  type: 'TEXT' as const,
  textData: { characters },
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  fontSize,
  ...more,
})

/** Creates a post with a headline, a text, a button, the brand's logo and a background in the brand's colour. */
async function finishedPost() {
  await updateBrandLibrary(ed, write, brands)
  const post = addPostToPage(ed, write, { formatId: 'instagram.post', brandId: 'a' })
  const headline = addTestLayer(ed, post, [80, 80, 900, 120], words('Big news', 96, { name: 'Title' }))
  addTestLayer(ed, post, [80, 240, 900, 60], words('All about it', 32, { name: 'More' }))
  addTestLayer(ed, post, [80, 1200, 300, 60], words('Buy', 120, { name: 'CTA' }))
  const logos = ed.engine.pages().find(({ name }) => name === 'Logos')!
  const [set] = ed.engine.readNode(logos.guid, { childIds: true })!.childIds!
  run('INSERT_INSTANCE', { main: set, parent: post, x: 700, y: 1100 })
  const primary = ed.engine.localAssets({ listOnly: true }).find(({ name }) => name === 'Color/Primary')!
  run('BIND_VARIABLE', { refs: [post], target: 'fillPaints[0].color', variable: primary.id })
  return { post, headline }
}

function save(
  post: string,
  options: Partial<SaveTemplateOptions> = {},
): Exclude<SaveTemplateResult, { error: string }> {
  const saved = write('Save as template', () => saveAsTemplate(ed, post, { name: 'News', ...options }))
  if ('error' in saved) throw new Error(saved.error)
  return saved
}
const fill = (id: string) => ed.engine.readNode(id, { fields: ['fillPaints'] })!.fillPaints![0]!.color
const textOf = (id: string, role: string) =>
  slotsOf(ed, id).find(({ data }) => data.role === role)?.characters

test('fits a brand’s new logo into posts, and restores the size with the old one', async () => {
  const { post } = await finishedPost()
  const [own] = findLogos(ed, post)
  const { ref: main } = ed.engine.componentInfo(own!)!.main!
  const reshape = (x: number, y: number) =>
    write('Logo', () => writeAndRefitLogos(ed, () => void ed.engine.setProps([main], { size: { x, y } })))
  reshape(400, 100)
  const { post: made, key } = save(post)
  const second = (await addPostFromTemplate(ed, write, { key }))!
  const sized = addPostToPage(ed, write, { formatId: 'instagram.post', brandId: 'a' })
  run('INSERT_INSTANCE', { main, parent: sized, x: 700, y: 1100 })
  const all = [made!, second, sized].map((id) => findLogos(ed, id)[0]!)
  ed.engine.setProps([all[1]!, all[2]!], { size: { x: 200, y: 50 } })
  const boxes = () => all.map((id) => ed.engine.pageBox([id])!)
  const before = boxes()
  reshape(400, 400)
  for (const [i, { x, y, width, height }] of boxes().entries()) {
    expect(width).toBe(height)
    expect(width).toBeLessThanOrEqual(before[i]!.width)
    expect([x, y].every(Number.isFinite)).toBe(true)
  }
  reshape(400, 100)
  expect(boxes()).toEqual(before)
})

test('creates a template with two formats from a post, which becomes its instance', async () => {
  const { post } = await finishedPost()
  expect(guessSlots(ed, post).map(({ role }) => role)).toEqual([
    ...['background', 'logo', 'cta', 'headline', 'body'],
  ])
  ed.engine.setSelection([post])
  const { post: made, set, key } = save(post, { formats: ['instagram.story', 'instagram.post'] })
  expect(ed.engine.getSelection().refs).toEqual([made])
  expect(socialOf(ed).now().posts).toMatchObject([{ id: made, width: 1080, height: 1350 }])
  expect(readPost(ed, made!)).toMatchObject({ brandId: 'a', template: { key, variant: 'Instagram post' } })
  const variants = ed.engine.readNodes(ed.engine.readNode(set, { childIds: true })!.childIds!)
  expect(variants.map(({ name, size }) => [name, size])).toEqual([
    ['Format=Instagram post', { x: 1080, y: 1350 }],
    ['Format=Instagram story', { x: 1080, y: 1920 }],
  ])
  expect(variants.map(({ guid }) => readPost(ed, guid))).toEqual([null, null])
  expect(localTemplates(ed)).toMatchObject([
    { key, name: 'News', data: { platforms: ['instagram'], origin: 'owner' } },
  ])

  // the texts stay when the post gets another format
  write('Fill', () => fillPostSlots(ed, made!, { headline: 'Şölen', body: 'Bugün' }))
  expect(changePostFormat(ed, write, [made!], 'instagram.story')).toEqual([made])
  expect(socialOf(ed).now().posts).toMatchObject([{ id: made, width: 1080, height: 1920 }])
  expect(readPost(ed, made!)?.template?.variant).toBe('Instagram story')
  expect([textOf(made!, 'headline'), textOf(made!, 'body')]).toEqual(['Şölen', 'Bugün'])

  // the template has no variant for this format, so the post becomes a normal frame with an adapted layout
  const [frame] = changePostFormat(ed, write, [made!], 'instagram.square')
  expect(socialOf(ed).now().posts).toMatchObject([{ id: frame, width: 1080, height: 1080 }])
  expect(readPost(ed, frame!)?.template).toBeNull()
  expect(textOf(frame!, 'headline')).toBe('Şölen')
})

test('switches a post to another brand, except for a locked slot', async () => {
  const { post, headline } = await finishedPost()
  // a post can get another brand before its layers have roles
  write('Brand', () => applyBrandToPosts(ed, [post], brands[1]))
  const [own] = findLogos(ed, post)
  expect(ed.engine.componentInfo(own!)!.properties).toMatchObject([{ name: 'Brand', value: 'Bora' }])
  write('Brand', () => applyBrandToPosts(ed, [post], brands[0]))
  const slots = guessSlots(ed, post).map((slot) => ({
    ...slot,
    locked: slot.nodeId === headline,
    maxChars: 4,
  }))
  const { key } = save(post, { slots })
  const id = (await addPostFromTemplate(ed, write, { key, brandId: null }))!
  expect(ed.engine.getSelection().refs).not.toContain(id)
  write('Brand', () => applyBrandToPosts(ed, [id], brands[1]))
  const logo = slotsOf(ed, id).find(({ data }) => data.role === 'logo')!.nodeId
  expect(ed.engine.componentInfo(logo)!.properties).toMatchObject([{ name: 'Brand', value: 'Bora' }])
  expect(fill(id)).toMatchObject({ r: 0, g: 1, b: 0 })
  const fontOf = (role: string) => {
    const { nodeId } = slotsOf(ed, id).find(({ data }) => data.role === role)!
    return ed.engine.readNode(nodeId, { fields: ['fontName'] })!.fontName!.family
  }
  expect([fontOf('headline'), fontOf('body')]).toEqual(['Karla', 'Inter'])
  expect(readPost(ed, id)?.brandId).toBe('b')
  const again = addPostToPage(ed, write, { formatId: 'instagram.post', template: { key }, brand: brands[1] })
  expect(fill(again)).toMatchObject({ r: 0, g: 1, b: 0 })
  expect(() => addPostToPage(ed, write, { formatId: 'instagram.post', template: { key: 'gone' } })).toThrow(
    "The template gone isn't in this file yet",
  )
  const report = write('Fill', () => fillPostSlots(ed, id, { headline: 'New', body: 'Fresh', label: 'x' }))
  expect(report).toEqual({
    filled: ['body'],
    locked: ['headline'],
    missing: ['label'],
    over: [{ role: 'body', chars: 5, maxChars: 4 }],
  })
  expect([textOf(id, 'headline'), textOf(id, 'body')]).toEqual(['Big news', 'Fresh'])
})

test('new posts can have a brand that isn’t on this device', async () => {
  const { key } = save((await finishedPost()).post)
  const brandId = 'elsewhere'
  const known = addPostToPage(ed, write, { formatId: 'instagram.post', template: { key }, brand: brands[1] })
  updatePostData(ed, write, [known], { brandId })
  const one = await addPostFromTemplate(ed, write, { key, brandId })
  const row = { values: {}, caption: '', hashtags: [], altText: '', product: '', brand: '' }
  const options = { key, brands, brandId, name: 'Spring', formats: ['instagram.post'] }
  const rows = await importCsvPosts(ed, newStepRunner(ed), [row, { ...row, brand: 'Bora' }], options)
  const wearing = [one!, ...rows].map((id) => readPost(ed, id)?.brandId)
  expect(wearing).toEqual([brandId, brandId, 'b'])
  // they look like the existing post of that brand
  for (const id of [one!, ...rows]) expect(fill(id)).toMatchObject({ r: 0, g: 1, b: 0 })
})

test('imports posts without a photo that can’t be read, and names its product', async () => {
  const { key } = save((await finishedPost()).post)
  const image = { id: 'i', role: 'packshot', name: 'Lamp', mime: 'image/png', width: 9, height: 9 } as const
  const lamp = { id: 'p', brandId: 'a', name: 'Lamp', images: [image] } as unknown as Product
  brands[0].products.push(lamp)
  const row = { values: {}, caption: '', hashtags: [], altText: '', product: 'Lamp', brand: 'Ada' }
  const options = { key, brands, brandId: null, name: 'Spring', formats: ['instagram.post'] }
  const made = await importCsvPosts(ed, newStepRunner(ed), [row, row], options)
  expect(made).toHaveLength(2)
  expect(currentToast()).toMatchObject({
    kind: 'error',
    message: expect.stringContaining("A product's photo couldn't be read. Lamp: "),
  })
})

test('a post that becomes a template keeps its position and name', async () => {
  const { post } = await finishedPost()
  const next = addPostToPage(ed, write, { formatId: 'instagram.post' })
  ed.engine.setProps([post], { name: 'Spring' })
  const { post: made } = save(post)
  expect(postsInOrder(socialOf(ed).now())).toEqual([made, next])
  expect(ed.engine.readNode(made!)?.name).toBe('Spring')
})

test('clicking a template several times adds slides to one carousel', async () => {
  const { post } = await finishedPost()
  const { key } = save(post, { formats: ['instagram.carousel'] })
  const press = () => insertTemplateAsPost(ed, { key }, { brand: null, formatId: 'instagram.carousel' })
  const groupOf = (id: string | null) => readPost(ed, id!)!.group!
  const [first, second] = [await press(), await press()]
  expect(groupOf(second)).toEqual({ id: groupOf(first).id, index: 1 })
  ed.engine.setSelection([])
  expect(groupOf(await press()).id).not.toBe(groupOf(first).id)
})

test('adds a post from a template even if the file is closed while the photo loads', async () => {
  const { post } = await finishedPost()
  const { key } = save(post)
  const { length } = socialOf(ed).now().posts
  vi.spyOn(ed, 'whenFree').mockImplementationOnce(() => new Promise((free) => setTimeout(free, 50, true)))
  void insertTemplateAsPost(ed, { key }, { brand: null, formatId: 'instagram.post' })
  await ed.flush('leave')
  expect(socialOf(ed).now().posts).toHaveLength(length + 1)
})

test('a blank post that gets a template keeps its texts and position', async () => {
  const { post } = await finishedPost()
  const { key } = save(post)
  const plain = addPostToPage(ed, write, { formatId: 'instagram.post' })
  addTestLayer(ed, plain, [10, 10, 500, 100], words('Mine', 80))
  const place = () => socialOf(ed).now().posts.at(-1)!
  const { x, y } = place()
  const [made] = await applyTemplate(ed, write, [plain], { key })
  expect(place()).toMatchObject({ id: made, x, y })
  expect(ed.engine.readNode(plain)).toBeNull()
  expect(textOf(made!, 'headline')).toBe('Mine')
  expect(() => save(made!)).toThrow('Detach the instance first')
})

test('creates a template from a plain frame, and names its posts after their headlines', async () => {
  const frame = addTestLayer(ed, ed.store.page, [0, 0, 1080, 1350], { type: 'FRAME', name: 'Plain' })
  addTestLayer(ed, frame, [80, 80, 500, 100], words('Old', 80))
  addTestLayer(ed, frame, [0, 500, 1080, 600], {
    type: 'ROUNDED_RECTANGLE',
    name: 'Photo',
    fillPaints: [{ type: 'IMAGE', image: { hash: Array(20).fill(0) }, visible: true }],
  })
  const { key } = save(frame)
  const id = (await addPostFromTemplate(ed, write, { key }))!
  expect(readPost(ed, id)?.formatId).toBe('instagram.post')
  ed.engine.setProps([id], { name: 'Old' })
  pasteCellsIntoPosts(ed, newStepRunner(ed), [{ id, column: 'headline', value: 'New' }])
  const name = () => ed.engine.readNode(id)!.name
  expect(name()).toBe('New')
  // a new post is named after its format, which may be replaced, too
  const fresh = (await addPostFromTemplate(ed, write, { key }))!
  pasteCellsIntoPosts(ed, newStepRunner(ed), [{ id: fresh, column: 'headline', value: 'First' }])
  expect(ed.engine.readNode(fresh)!.name).toBe('First')
  // typing on the canvas renames the post, and undo restores the name
  const stop = syncPostNamesWithHeadlines(ed)
  const headline = slotsOf(ed, id).find(({ data }) => data.role === 'headline')!.nodeId
  ed.engine.setSelection([headline])
  ed.engine.pump()
  ed.engine.setProps([headline], { textData: { characters: 'Typed' } })
  await expect.poll(name).toBe('Typed')
  ed.engine.undo()
  await expect.poll(name).toBe('New')
  // replacing text in all posts also renames posts that aren't selected
  ed.engine.setSelection([])
  const find = { query: 'New', matchCase: true, wholeWords: true }
  const found = searchLayers(readPageForFind(ed, ed.store.page), find.query, find)
  replaceInLayers(ed, { ...find, replaceWith: 'Newest' }, found)
  expect(name()).toBe('Newest')
  ed.engine.undo()
  expect(name()).toBe('New')
  ed.engine.setSelection([headline])
  // this works even if a check stores its result at the same time
  ed.engine.setProps([headline], { textData: { characters: 'Checked' } })
  storeProblemsWithoutUndo(ed, id, [
    { id: 'check:logo', kind: 'logo', detail: 'No logo', fix: '', source: 'check' },
  ])
  await expect.poll(name).toBe('Checked')
  stop()
  ed.engine.setProps([id], { name: 'Mine' })
  pasteCellsIntoPosts(ed, newStepRunner(ed), [{ id, column: 'headline', value: 'Newer' }])
  expect(ed.engine.readNode(id)!.name).toBe('Mine')

  const photo = { hash: 'ab'.repeat(20), width: 9, height: 9, name: 'beach' }
  expect(replaceImageInPost(ed, [id], photo as never)).toBe(true)
  const { nodeId } = slotsOf(ed, id).find(({ data }) => data.role === 'picture')!
  const shown = () => ed.engine.readNode(nodeId)!.fillPaints![0]!.image!.name
  expect(shown()).toBe('beach')
  // a post from a template can't get new layers, so the photo replaces its image although a text was selected
  expect(replaceImageInPost(ed, [headline], { ...photo, name: 'dunes' } as never)).toBe(true)
  expect(shown()).toBe('dunes')
})

test.each([1, 2])('replaces the photo on which the user has put the new one (%i tagged)', async (tagged) => {
  const frame = addTestLayer(ed, ed.store.page, [0, 0, 1080, 1350], { type: 'FRAME', name: 'Two' })
  const photos = [0, 600].map((y) =>
    addTestLayer(ed, frame, [100, y, 800, 500], {
      type: 'ROUNDED_RECTANGLE',
      fillPaints: [pictureCalled('old')],
    }),
  )
  const { key } = save(frame, {
    slots: photos.slice(0, tagged).map((nodeId) => ({ nodeId, role: 'picture' })),
  })
  const id = (await addPostFromTemplate(ed, write, { key }))!
  const inPost = ed.engine.readNode(id, { childIds: true })!.childIds!
  const shown = () => ed.engine.readNodes(inPost).map((node) => node.fillPaints![0]!.image!.name)
  expect(replaceImageInPost(ed, [inPost[1]!], newPhoto)).toBe(true)
  expect(shown()).toEqual(['old', 'new'])
  // put on the post as a whole
  expect(replaceImageInPost(ed, [id], newPhoto)).toBe(true)
  expect(shown()).toEqual(['new', 'new'])
  // a layer behind the post isn't replaced
  const behind = addTestLayer(ed, ed.store.page, [0, 0, 1080, 1350], {
    type: 'ROUNDED_RECTANGLE',
    fillPaints: [pictureCalled('old')],
  })
  expect(replaceImageInPost(ed, [id, behind], newPhoto)).toBe(true)
  expect(ed.engine.readNode(behind)!.fillPaints![0]!.image!.name).toBe('old')
})

test('keeps a template’s logo and locked image, and replaces the other photo', async () => {
  const { post } = await finishedPost()
  const photos = [300, 700].map((y) =>
    addTestLayer(ed, post, [0, y, 500, 300], {
      type: 'ROUNDED_RECTANGLE',
      fillPaints: [pictureCalled('old')],
    }),
  )
  const { post: made } = save(post, { slots: [{ nodeId: photos[0]!, role: 'picture', locked: true }] })
  const [locked, free] = ed.engine.readNode(made!, { childIds: true })!.childIds!.slice(-2)
  const [logo] = findLogos(ed, made!)
  for (const layer of [made!, locked!, logo!])
    expect([replaceImageInPost(ed, [layer], newPhoto), isImageLocked(ed, layer)]).toEqual([false, true])
  expect(replaceImageInPost(ed, [free!], newPhoto)).toBe(true)
})

test('a fixed colour changes with the brand, which also checks the posts again', async () => {
  await updateBrandLibrary(ed, write, brands)
  const post = addPostToPage(ed, write, { formatId: 'instagram.post', brandId: 'a' })
  addTestLayer(ed, post, [0, 0, 1080, 1350], {
    type: 'ROUNDED_RECTANGLE',
    name: 'Ground',
    fillPaints: [createGreyFill(0)],
  })
  const title = addTestLayer(
    ed,
    post,
    [80, 300, 900, 120],
    words('Big news', 96, { fillPaints: [createGreyFill(0.1)] }),
  )
  write('Brand', () => applyBrandToPosts(ed, [post], brands[0]))
  const found = checkPost(ed, post).filter(({ kind }) => kind === 'contrast')
  storeProblemsWithUndo(ed, write, post, found)
  expect(fixProblem(ed, post, found[0]!.id)).toBe(true)
  expect(fill(title)).toMatchObject({ r: 1, g: 0, b: 0 })
  write('Brand', () => applyBrandToPosts(ed, [post], brands[1]))
  expect(fill(title)).toMatchObject({ r: 0, g: 1, b: 0 })

  const stop = attachAutoCheck(ed)
  const { page } = ed.store
  const primary = localAssets(ed).variables.find(({ name }) => name === 'Color/Primary')!
  for (const mode of primary.values.keys())
    run('SET_VARIABLE_VALUE', { variable: primary.id, mode, value: { r: 0.1, g: 0.1, b: 0.1, a: 1 } })
  const kinds = () => readPost(ed, post)?.problems.map(({ kind }) => kind)
  await expect.poll(kinds).toContain('contrast')
  // also in Design mode, and while another page is shown
  ed.ui.set({ mode: 'design' })
  run('CREATE_PAGE', {})
  expect(ed.store.page).not.toBe(page)
  for (const at of primary.values.keys())
    run('SET_VARIABLE_VALUE', { variable: primary.id, mode: at, value: { r: 1, g: 1, b: 1, a: 1 } })
  await expect.poll(kinds).not.toContain('contrast')
  stop()
})

test('fits another brand’s logo into the space of the previous one', async () => {
  const { post } = await finishedPost()
  const [own] = findLogos(ed, post)
  const info = () => ed.engine.componentInfo(own!)!
  const sizeOf = (id: string) => ed.engine.readNode(id, { fields: ['size'] })!.size
  const wear = (id: string, brand: Brand) => write('Brand', () => applyBrandToPosts(ed, [id], brand))
  // make the logo of one brand wide
  wear(post, brands[1])
  ed.engine.setProps([info().main!.ref], { size: { x: 400, y: 100 } })
  wear(post, brands[0])
  expect(sizeOf(own!)).toEqual({ x: 200, y: 200 })
  wear(post, brands[1])
  expect(sizeOf(own!)).toEqual({ x: 400, y: 100 })
  wear(post, brands[0])

  const { post: made } = save(post)
  const [inside] = findLogos(ed, made!)
  wear(made!, brands[1])
  expect(sizeOf(inside!)).toEqual({ x: 200, y: 50 })
  wear(made!, brands[0])
  expect(sizeOf(inside!)).toEqual({ x: 200, y: 200 })
})
