/**
 * Creates a smaller version of the interface's font, which only has the characters of the interface's own languages.
 * Each new page has to unpack the font before it can show text, and the complete font takes five times as long. It is
 * loaded only for other characters. Run this script again after updating `inter-ui` or changing the font's
 * `unicode-range`.
 */
import { readFile, writeFile } from 'node:fs/promises'
import woff2 from 'wawoff2'

const design = new URL('../src/renderer/design/', import.meta.url)
const CUT = 'fonts/InterVariable-Latin.woff2'
/** The font features that style sheets turn on, besides those that apply to every text. */
const FEATURES = ['tnum', 'ss03']
const LAYOUT_FEATURE_TAGS = 6

const sheet = await readFile(new URL('base.css', design), 'utf8')
const [, ranges] = /unicode-range:([^;]+);/.exec(sheet.slice(sheet.indexOf(CUT)))
const whole = await woff2.decompress(await readFile(new URL('fonts/InterVariable.woff2', design)))
const subsetter = await readFile(new URL(import.meta.resolve('harfbuzzjs/dist/harfbuzz-subset.wasm')))
const { exports: hb } = (await WebAssembly.instantiate(subsetter)).instance
hb._initialize?.()

const at = hb.malloc(whole.length)
new Uint8Array(hb.memory.buffer).set(whole, at)
const face = hb.hb_face_create(hb.hb_blob_create(at, whole.length, 2, 0, 0), 0)
const wanted = hb.hb_subset_input_create_or_fail()
for (const [, first, last = first] of ranges.matchAll(/U\+(\w+)(?:-(\w+))?/g)) {
  for (let code = Number.parseInt(first, 16); code <= Number.parseInt(last, 16); code++)
    hb.hb_set_add(hb.hb_subset_input_unicode_set(wanted), code)
}
for (const tag of FEATURES)
  hb.hb_set_add(hb.hb_subset_input_set(wanted, LAYOUT_FEATURE_TAGS), Buffer.from(tag).readUInt32BE())

const blob = hb.hb_face_reference_blob(hb.hb_subset_or_fail(face, wanted))
const cut = new Uint8Array(hb.memory.buffer, hb.hb_blob_get_data(blob, 0), hb.hb_blob_get_length(blob))
await writeFile(new URL(CUT, design), await woff2.compress(cut))
