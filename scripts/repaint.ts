// Searches for cases in which the canvas shows something else than the document says. It edits random documents and
// compares the canvas with that of a new engine.
//   npx tsx scripts/repaint.ts [first seed] [seeds] [steps]     edits random documents, and simplifies the failures
//   npx tsx scripts/repaint.ts file.json                        repeats a failure
// Failures are written to the folder REPAINT_OUT, with an image of both canvases and their difference. REPAINT_SHRINK
// is the time for simplifying one, in seconds.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { kit } from '../engine/look/kit.ts'
import { type Found, findRandomFault, shrink } from '../engine/paint/random-tests/hunt.ts'
import { type Fault, findFaultInPlay } from '../engine/paint/random-tests/play.ts'
import { HEIGHT, startStage, WIDTH } from '../engine/paint/random-tests/stage.ts'

await startStage()
const OUT = process.env.REPAINT_OUT ?? join(tmpdir(), 'mirelo-repaint')
mkdirSync(OUT, { recursive: true })
if (process.argv[2]?.endsWith('.json')) {
  const play = JSON.parse(readFileSync(process.argv[2], 'utf8'))
  const fault = findFaultInPlay(play, true) ?? findFaultInPlay(play)
  console.log(fault ? `${fault.step}: ${fault.what}` : 'nothing')
  if (fault) shrinkAndWriteReport(process.argv[2].replace('.json', ''), { fault, play })
} else {
  const [first = 1, count = 20, steps = 60] = process.argv.slice(2).map(Number)
  let played = 0
  for (let seed = first; seed < first + count; seed++) {
    // stop after 8 s, because a few documents would take minutes, such as those with blurs inside patterns
    const found = findRandomFault(seed, steps, Date.now() + 8000)
    played += found ? found.fault.step + 1 : steps
    // let the event loop run, so that the memory of finished engines is freed
    await new Promise(setImmediate)
    process.stdout.write(found ? '\n' : '.')
    if (!found) continue
    console.log(`${seed}: step ${found.fault.step}, ${found.fault.what}`)
    shrinkAndWriteReport(`${OUT}/${seed}`, found)
  }
  console.log(`\n${count} seeds, ${played} steps`)
}

function shrinkAndWriteReport(basePath: string, found: Found) {
  writeFileSync(`${basePath}.json`, JSON.stringify(found.play))
  const { fault, play } = shrink(found, Date.now() + Number(process.env.REPAINT_SHRINK ?? 40) * 1000)
  const text = JSON.stringify(play)
  console.log(`  least: ${fault.what}\n  ${text.length > 2000 ? `${text.slice(0, 2000)}…` : text}`)
  writeFileSync(`${basePath}.least.json`, text)
  if (fault.pictures) writeFileSync(`${basePath}.png`, encodeComparisonImage(fault))
}

/** Returns an image with the engine's canvas, the expected one and their difference next to each other. */
function encodeComparisonImage({ pictures }: Fault): Uint8Array {
  const [own, fresh] = pictures!
  const difference = own!.map((value, i) => (i % 4 === 3 ? 255 : 255 - Math.abs(value - fresh![i]!)))
  const all = new Uint8Array(own!.length * 3)
  for (let y = 0; y < HEIGHT; y++)
    for (const [i, each] of [own!, fresh!, difference].entries())
      all.set(each.subarray(y * WIDTH * 4, (y + 1) * WIDTH * 4), (y * 3 + i) * WIDTH * 4)
  const module = kit()
  const info = {
    width: WIDTH * 3,
    height: HEIGHT,
    alphaType: module.AlphaType.Opaque,
    colorType: module.ColorType.RGBA_8888,
    colorSpace: module.ColorSpace.SRGB,
  }
  const image = module.MakeImage(info, all, WIDTH * 12)!
  const bytes = image.encodeToBytes()!
  image.delete()
  return bytes
}
