/*
 * Tests how layers become files and how those files reach the user. Tests mostly run on the fake
 * editor built below, whose files contain layer refs as text, so an assertion can read which
 * layers went where. The snapshot test needs a real engine, because it measures drawn sizes.
 * Finished files land in the shared `downloads` list, or go to `folder.save` while a test sets it,
 * and messages are read from the current toast. The list and the toast are cleared before each
 * test, but `folder.save` is not.
 */
import { unzipSync } from 'fflate'
import { beforeEach, expect, test, vi } from 'vitest'
import type { NodeRecord } from '../../../../engine/index.ts'
import { startPaintingInNode } from '../../../../engine/look/fixture.ts'
import { planExportPaths } from '../../../shared/export/file-names.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import { translation } from '../../../shared/geometry/matrix.ts'
import { currentToast, dismissToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { shownVersionOf } from '../controller/shown-version.ts'
import { writeStaticExportSettings } from '../panel/export/settings.ts'
import { getOriginalImageBytes } from '../plugins/host/images.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'
import { addTestLayer } from '../social/fixture.ts'
import { downloadTokenFiles } from '../variables/index.ts'
import { renderExportItems, takeDocumentSnapshot } from './render.ts'
import { exportFramesToPdf, exportItems, framesInReadingOrder } from './run.ts'

/**
 * Vitest moves `vi.mock` calls above the imports, so whatever their factories use has to be
 * created by `vi.hoisted` as well.
 */
const downloads = vi.hoisted(() => [] as { name: string; type: string; bytes: Uint8Array }[])
vi.mock('../../boot/download.ts', async (original) => ({
  ...(await original<object>()),
  downloadBytes: (bytes: Uint8Array, name: string, type: string) => downloads.push({ name, type, bytes }),
}))
/** Simulates the folder into which the desktop application saves files; null in a browser. */
const folder = vi.hoisted(() => ({ save: null as ((names: string[]) => string[]) | null }))
// With `folder.save` at null the bridge itself is null, so exports take the browser's route and
// end up in `downloads`.
vi.mock('../route/spare-page.ts', () => ({
  editorBridge: () =>
    folder.save && {
      files: {
        exportAssets: async (files: { name: string }[]) => ({
          paths: folder.save!(files.map(({ name }) => name)),
        }),
      },
    },
}))
beforeEach(() => {
  // Emptied in place, because the mocked `downloadBytes` holds this very array; a new one would
  // not receive its files.
  downloads.length = 0
  const toast = currentToast()
  if (toast) dismissToast(toast.id)
})

const SVG: Setting = { imageType: 'SVG' }
const PNG: Setting = { imageType: 'PNG' }

/**
 * Creates an editor whose engine writes the name of a layer instead of drawing it, and fails for the layer "broken".
 */
function editor(layers: object[] = [], ui: object = {}) {
  // A layer's position in the list gives its ref: the first is `1:0`, the second `1:1`. A `guid`
  // of its own would win, as the layer is spread last.
  const nodes = layers.map((layer, at) => ({ guid: `1:${at}`, ...layer })) as unknown as NodeRecord[]
  const find = (ref: string) => nodes.find(({ guid }) => guid === ref) ?? null
  const steps: string[] = []
  const engine = {
    destroyed: false,
    idle: () => true,
    colorProfile: 'SRGB',
    exportInfo: () => null,
    clearExportImages() {},
    takeMoment: () => null,
    on: () => () => {},
    // The content of a file is its refs joined by commas, so layers `a` and `b` in one file give
    // the bytes of "a,b".
    exportNodes: (refs: string[], { imageType }: Setting) =>
      refs.includes('broken')
        ? { status: 'error', code: 1, message: 'no memory' }
        : { status: 'ok', format: imageType, bytes: new TextEncoder().encode(refs.join()) },
    exportPage: (refs: string[]) => ({ status: 'ok', bytes: new TextEncoder().encode(refs.join()) }),
    // A layer without a `parentIndex` counts as a child of page `0:1`, the same page that the
    // store below reports.
    readNode: (ref: string) => ({
      childIds: nodes.flatMap(({ guid, parentIndex }) =>
        (parentIndex?.guid ?? '0:1') === ref ? [guid] : [],
      ),
    }),
    readNodes: (refs: string[]) => refs.map(find),
    // Writes change the records that `editor` returns as `nodes`, so a test can read the result
    // there.
    setEach: (writes: { refs: string[]; fields: object }[]) => {
      for (const { refs, fields } of writes) for (const ref of refs) Object.assign(find(ref)!, fields)
    },
  }
  const ed = {
    engine,
    images: { bytes: async () => null, hurry() {} },
    store: { page: '0:1', readNode: () => null, readNodes: (refs: string[]) => refs.map(find) },
    ui: { get: () => ({ fileName: 'Poster', ...ui }) },
    trackExport: (work: Promise<unknown>) => work,
    // Collects the label of each batch, which lets a test check that a change to several layers
    // was made in one step.
    batch: (label: string, write: () => void) => {
      steps.push(label)
      write()
    },
  }
  return { ed: ed as unknown as EditorController, nodes, steps }
}

test('a browser downloads one file as it is and several as an archive, without those that failed', async () => {
  const { ed } = editor()
  const item = (ref: string, ...settings: Setting[]) => ({ ref, name: 'icons/a', settings })
  expect(await exportItems(ed, [item('x', SVG)])).toBe(true)
  // A single file loses the folder of its name: `icons/a` becomes `a.svg`. Taking it off the list
  // leaves the archive as the first entry for the next export.
  expect(downloads.pop()).toMatchObject({ name: 'a.svg', type: 'image/svg+xml' })
  expect(currentToast()).toBeNull()

  // One failed item doesn't make the whole export fail: the result stays true, and the toast names
  // the item with the engine's message.
  expect(
    await exportItems(ed, [item('x', SVG), item('broken', SVG), item('y', { ...SVG, suffix: '-b' }, SVG)]),
  ).toBe(true)
  expect(currentToast()?.message).toBe("Couldn't export icons/a: no memory")
  const [archive] = downloads
  expect(archive).toMatchObject({ name: 'Poster.zip', type: 'application/zip' })
  const files = Object.entries(unzipSync(archive!.bytes)).map(([name, bytes]) => [
    name,
    String.fromCharCode(...bytes),
  ])
  // Folders are kept inside the archive. The suffix gives `icons/a-b.svg`; the last setting would
  // give `icons/a.svg` again, which `x` already has, so it becomes `icons/a1.svg`.
  expect(files).toEqual([
    ['icons/a.svg', 'x'],
    ['icons/a-b.svg', 'y'],
    ['icons/a1.svg', 'y'],
  ])
})

test('exporting to the same folder again tells the user that the new files were renamed', async () => {
  const { ed } = editor()
  const items = ['site', 'phone'].map((name) => ({ ref: name, name, settings: [SVG] }))
  // Outlives both exports like files on a disk: the first finds it empty and keeps its names, the
  // second finds both names taken.
  const taken = new Set<string>()
  folder.save = (names) => {
    const paths = planExportPaths(names, (path) => taken.has(path))
    for (const path of paths) taken.add(path)
    return paths.map((path) => `/home/ada/live/${path}`)
  }
  try {
    await exportItems(ed, items)
    expect(currentToast()).toBeNull()
    await exportItems(ed, items)
    expect(currentToast()?.message).toMatch(/^2 files got a number after their names/)
  } finally {
    // `beforeEach` doesn't reset this, so without it the later tests would save to the folder and
    // find `downloads` empty.
    folder.save = null
  }
})

test('all files and pages of an export show the document as it was at the start', async () => {
  await startPaintingInNode()
  const ed = await createTestEditor(EMPTY_DOCUMENT)
  const bars = ['site', 'phone'].map((name) => {
    const ref = addTestLayer(ed, ed.store.page, [0, 0, 10, 10], {
      type: 'RECTANGLE',
      fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }],
    })
    return { ref, name, settings: [SVG] }
  })
  const refs = bars.map(({ ref }) => ref)
  const grow = (x: number) => ed.engine.setProps(refs, { size: { x, y: 10 } })
  // Each progress report widens both layers to 55 in the live document. A file drawn from that
  // document afterwards would have the width 55 instead of 10.
  const { files } = await renderExportItems(ed, bars, { onProgress: () => grow(55) })
  const widths = files.map(({ bytes }) => /width="(\d+)"/.exec(new TextDecoder().decode(bytes))?.[1])
  expect(widths).toEqual(['10', '10'])

  // The layers are 55 wide when this snapshot is taken, and growing them to 77 between pages must
  // not show: both pages keep a width of 55.
  const moment = takeDocumentSnapshot(ed, 2, { onPage: () => grow(77) })
  const { bytes } = await moment.draw(refs, { imageType: 'PDF' })
  moment.end()
  expect(new TextDecoder().decode(bytes).match(/MediaBox\[.*?\]/g)).toEqual(
    Array(2).fill('MediaBox[0 0 55 10]'),
  )
  ed.engine.destroy()
})

test('encodes a few images while the next are drawn, and keeps their order', async () => {
  const { ed } = editor()
  const [begun, ended]: number[][] = [[], []]
  let most = 0
  vi.stubGlobal('ImageData', class {})
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      constructor(readonly width: number) {}
      getContext = () => ({ putImageData() {} })
      async convertToBlob() {
        begun.push(this.width)
        // The difference is the number of images being encoded at this moment; the maximum is kept
        // for the assertion.
        most = Math.max(most, begun.length - ended.length)
        // the first of every four images takes the longest
        await new Promise((done) => setTimeout(done, 40 - 10 * (this.width % 4)))
        ended.push(this.width)
        return new Blob([String(this.width)])
      }
    },
  )
  // The ref travels as the image's width, the one thing that the simulated canvas sees, and comes
  // back as the content of the file.
  const draw = ([ref]: readonly string[]) => {
    const pixels = { pixels: new Uint8ClampedArray(4), width: Number(ref), height: 1 }
    return { status: 'ok', format: 'PNG', pixels } as const
  }
  Object.assign(ed.engine, { exportNodes: draw })
  const items = Array.from({ length: 9 }, (_, i) => ({ ref: String(i), name: `${i}`, settings: [PNG] }))
  const { files } = await renderExportItems(ed, items).finally(() => vi.unstubAllGlobals())
  expect(files.map(({ name, bytes }) => [name, String.fromCharCode(...bytes)])).toEqual(
    items.map(({ ref }) => [`${ref}.png`, ref]),
  )
  // Exactly four: fewer would mean that encoding waits needlessly, more that the limit on
  // simultaneous images is gone.
  expect(most).toBe(4)
  // Delays run from 40 ms for image 0 down to 10 ms for image 3, so images finish out of order.
  // Without this check, the order of the files above would prove nothing.
  expect(ended).not.toEqual(begun)
})

test('a cancelled export ends at once, however many files are left', async () => {
  const { ed } = editor()
  const end = new AbortController()
  const waits = vi.spyOn(globalThis, 'setTimeout')
  const items = Array.from({ length: 50 }, (_, i) => ({ ref: String(i), name: `${i}`, settings: [SVG] }))
  const ended = renderExportItems(ed, items, { signal: end.signal })
  // Aborts before the export is awaited, so only its first synchronous part has run by now.
  end.abort()
  expect((await ended).files).toEqual([])
  // An export that still paused once for each remaining file would set about 50 timers.
  expect(waits.mock.calls.length).toBeLessThan(5)
  waits.mockRestore()
})

test('refuses with a message what the file’s owner doesn’t allow', async () => {
  const { ed } = editor([], { exportBlocked: true })
  expect(await exportItems(ed, [{ name: 'a', settings: [SVG] }])).toBe(false)
  await exportFramesToPdf(ed)
  downloadTokenFiles(ed, 'colors')
  // This function rejects instead of only showing a toast, so its caller gets an error to handle.
  await expect(getOriginalImageBytes({ ed }, 'photo')).rejects.toThrow('not allowed')
  expect(currentToast()?.message).toContain('doesn’t allow viewers')
  expect(downloads).toEqual([])
})

test('frames become pages in reading order', async () => {
  const at = (x: number, y: number, more: object = {}) => ({
    type: 'FRAME',
    transform: translation(x, y),
    size: { x: 100, y: 100 },
    ...more,
  })
  // The refs follow this order, `1:0` to `1:9`. Left out are `1:3` with `resizeToFit`, the hidden
  // `1:4`, the rectangle `1:5` and `1:9`, whose section is hidden. `1:7` lies at 0, 0 in a section
  // at 100, 0, so it counts as 100, 0 on the page, between `1:2` and `1:1`.
  const { ed } = editor([
    at(0, 300),
    at(200, 20, { type: 'INSTANCE' }),
    at(0, 0, { type: 'SYMBOL' }),
    at(0, 0, { resizeToFit: true }),
    at(0, 0, { visible: false }),
    at(0, 0, { type: 'RECTANGLE' }),
    // the frame in this section comes between the others, although the section starts at the top left
    at(100, 0, { type: 'SECTION' }),
    at(0, 0, { parentIndex: { guid: '1:6' } }),
    at(0, 500, { type: 'SECTION', visible: false }),
    at(0, 0, { parentIndex: { guid: '1:8' } }),
  ])
  expect(framesInReadingOrder({ engine: ed.engine, page: ed.store.page }).map(({ ref }) => ref)).toEqual([
    '1:2',
    '1:7',
    '1:1',
    '1:0',
  ])
  await exportFramesToPdf(ed)
  expect(downloads).toMatchObject([{ name: 'Poster.pdf' }])
  // The fake `exportPage` writes the refs as it gets them, so this is the order of the pages.
  expect(String.fromCharCode(...downloads[0]!.bytes)).toBe('1:2,1:7,1:1,1:0')
  await exportFramesToPdf(editor().ed)
  expect(currentToast()?.message).toBe('There are no frames on this page to export')
})

test('exports the frames of the earlier version that is shown, and nothing while it is loading', async () => {
  // A version is chosen but not yet shown, so there must be no fallback to the open document,
  // which does have a frame.
  const { ed } = editor([{ type: 'FRAME' }], { versionDialog: 'history', historyVersion: 'approved' })
  await exportFramesToPdf(ed)
  expect(downloads).toEqual([])
  // The frame is `1:1` here but `1:0` in the open document, so the exported ref tells which of the
  // two was used.
  const { engine } = editor([{}, { type: 'FRAME' }]).ed
  shownVersionOf(ed).set({ shown: { id: 'approved', engine, page: '0:1' } })
  await exportFramesToPdf(ed)
  expect(downloads.map(({ bytes }) => String.fromCharCode(...bytes))).toEqual(['1:1'])
})

test('new settings for still images leave a layer’s setting for its animation alone', () => {
  const [film, loop]: Setting[] = [{ imageType: 'MP4' }, { imageType: 'SVG', svgAnimated: true }]
  const { ed, nodes, steps } = editor([{ exportSettings: [PNG, film] }, { exportSettings: [loop, PNG] }, {}])
  writeStaticExportSettings(ed, ['1:0', '1:1', '1:2'], [SVG], 'Export settings')
  // The still PNG gives way to the new SVG, which comes first whether the animation's setting
  // stood before or after it. A layer without settings just gets the new one.
  expect(nodes.map(({ exportSettings }) => exportSettings)).toEqual([[SVG, film], [SVG, loop], [SVG]])
  expect(steps).toEqual(['Export settings'])
})
